/*
 * Joins schedules and webhooks into one control plane module: it creates their tables, offers both
 * through a single service and adds the webhook routes. While the plane runs, one periodic task
 * fires due schedules and another deletes old deliveries.
 */
import { setImmediate } from "node:timers/promises";
import { controlPlaneModule } from "../module.ts";
import { runPeriodically } from "../periodic.ts";
import { provide } from "../services.ts";
import { fireDueSchedules, nextDueAt, schedulesMigration, setSchedule } from "./schedules.ts";
import { triggers as triggersKey } from "./services.ts";
import {
  deliveryIndexes,
  deliveryTable,
  hasWebhook,
  issueWebhook,
  listDeliveries,
  pruneDeliveries,
  removeWebhook,
  replayDelivery,
  webhookRoutes,
  webhooksMigration,
} from "./webhooks.ts";

const CHECK_INTERVAL_MS = 1000;
const PRUNE_INTERVAL_MS = 60 * 60_000;

export const triggers = controlPlaneModule({
  name: "triggers",
  migrations: {
    "create-schedules": schedulesMigration,
    "create-webhooks": webhooksMigration,
    "create-webhook-deliveries": deliveryTable.createTable(),
    "index-webhook-deliveries": deliveryTable.createIndex("triggerId", "deliveryKey"),
    "list-webhook-deliveries-by-index": deliveryIndexes,
  },
  provides: [
    provide(triggersKey, (plane) => ({
      setSchedule: (trigger, schedule) => setSchedule(plane, trigger, schedule),
      nextDueAt: (trigger) => nextDueAt(plane, trigger),
      issueWebhook: (trigger, options) => issueWebhook(plane, trigger, options),
      hasWebhook: (trigger) => hasWebhook(plane, trigger),
      listDeliveries: (trigger, page, search) => listDeliveries(plane, trigger, page, search),
      replayDelivery: (trigger, deliveryId, mayRepeat) =>
        replayDelivery(plane, trigger, deliveryId, mayRepeat),
      // One transaction covers both, so a failure can't leave a deleted trigger with a webhook but
      // no schedule, or the reverse.
      remove: (trigger) =>
        plane.transaction(() => {
          setSchedule(plane, trigger, undefined);
          removeWebhook(plane, trigger);
        }),
    })),
  ],
  rawRoutes: webhookRoutes,
  start(plane) {
    const stops = [
      runPeriodically(CHECK_INTERVAL_MS, async () => {
        // Gives the event loop a turn between passes, so that a long run of due schedules doesn't
        // hold up requests.
        while (fireDueSchedules(plane)) await setImmediate();
      }),
      runPeriodically(PRUNE_INTERVAL_MS, () => pruneDeliveries(plane)),
    ];
    // Waits for the tasks to stop one after the other, so the plane's shutdown can wait for both.
    return async () => {
      for (const stop of stops) await stop();
    };
  },
});
