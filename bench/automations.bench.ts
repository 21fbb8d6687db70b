/**
 * Finding and starting one due automation among 10,000 against one among 100, and starting 100 that are due
 * together against creating the same 100 work items directly.
 */
import { createControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import { testAgent } from "../platform/control-plane/agents/testing/workers.ts";
import { authorizeRuns, createAutomation } from "../platform/control-plane/automations/edits.ts";
import { startControlPlane } from "../platform/control-plane/controlPlane.ts";
import { actAs } from "../platform/control-plane/executions/queue.ts";
import { executionQueue } from "../platform/control-plane/executions/services.ts";
import { createAccount } from "../platform/control-plane/login/accounts.ts";
import { openLoginSession } from "../platform/control-plane/login/sessions.ts";
import { fireDueSchedules } from "../platform/control-plane/triggers/schedules.ts";
import { workItemRecords } from "../platform/control-plane/workItems/services.ts";
import { median, report } from "./report.ts";

const ROUNDS = 31;
const MINUTE_MS = 60_000;
const DAY_MS = 24 * 60 * MINUTE_MS;
const TOGETHER = 100;
/**
 * Noon and midnight keep the two comparisons apart: the single automation is due at one, the
 * hundred at the other.
 */
const AT_NOON = "0 12 * * *";
const AT_MIDNIGHT = "0 0 * * *";

async function workspaceWith(size: number) {
  // The control plane reads this variable as its clock. Assigning it in fireAt() is what makes
  // schedules fall due, without any waiting.
  let time = Date.parse("2026-05-04T08:00:00Z");
  const plane = await startControlPlane({ now: () => time });
  const { actorId, accessToken } = openLoginSession(plane, createAccount(plane, "owner@example.com").id);
  const client = createControlPlaneClient({ baseUrl: plane.baseUrl(), surface: "bench" });
  const names = { name: "Team", slug: "team", workItemPrefix: "TEAM", avatar: null };
  const { id: workspaceId, tenantId } = await client.createWorkspaceV1(names, accessToken);
  const agent = await client.createAgentV1(tenantId, workspaceId, testAgent("Ada"), accessToken);
  // A computer that never takes any work.
  plane.sql.run`INSERT INTO logical_runtimes (id, tenant_id, workspace_id, actor_id, display_name,
      machine_identity_id, machine_installation_id, scoped_key_id, public_key, key_algorithm, latest_registration_id)
    VALUES ('runtime', ${tenantId}, ${workspaceId}, ${actorId}, 'Desk', 'm', 'm', 'k', 'k', 'k', 'registration')`;
  // The computer's row above already names this registration as its latest, so the two ids have to
  // agree.
  plane.sql.run`INSERT INTO runtime_registrations (id, logical_runtime_id, process_boot_id, credential_hash,
      capability_attestation, platform_code, runner_version, agentic_runtime_version, total_slots, registered_at)
    VALUES ('registration', 'runtime', 'boot', 'hash', '', 'macos', '1', '1', 1, 0)`;
  const caller = actAs(plane, { actorId, workspaceId, locale: "en-US" });
  const title = "Sum up yesterday's work items";
  // Creates the automation and then authorizes its runs, both as the same caller. The id needed
  // for the second step comes from the first.
  const add = (schedule: string) => {
    const { id } = createAutomation(plane, caller, {
      title,
      description: title,
      mode: "CREATE_WORK_ITEM",
      concurrencyPolicy: "SKIP",
      executorKind: "AGENT",
      executorId: agent.id,
      subscriberIds: [],
      triggers: [{ kind: "SCHEDULE", enabled: true, schedule, timezone: "UTC" }],
    });
    authorizeRuns(plane, caller, id);
  };
  plane.transaction(() => {
    // Counts from 1 and so adds one automation less than size; the one due at noon completes the
    // number, as 99 + 1 or 9,999 + 1. These fall due on 1 January only, and the simulated days run
    // from May to August, so they are never due while the clock runs.
    for (let index = 1; index < size; index += 1) add("0 0 1 1 *");
  });
  const records = plane.service(workItemRecords);
  // Takes a synchronous action only: a promise would not be awaited, and the time would end too
  // early.
  const timed = (action: () => void) => {
    const start = performance.now();
    action();
    return performance.now() - start;
  };
  const queue = plane.service(executionQueue);
  /** The next round finds no work left over from this one. */
  const settle = (elapsed: number) => {
    plane.transaction(() => {
      for (const { id } of queue.list({ workspaceId, unfinished: true })) queue.cancel(id, "DONE");
    });
    return elapsed;
  };
  // The clock has to move before the due schedules are looked for, or nothing new would be due.
  const fireAt = (moment: number) => {
    time = moment;
    return settle(timed(() => void fireDueSchedules(plane)));
  };
  return {
    add,
    close: plane.close,
    /** On that day, counted from the first. */
    fireAtNoon: (day: number) => fireAt(Date.parse("2026-05-05T12:00:00Z") + day * DAY_MS),
    // The noons end on 4 June, 30 days after the first on 5 May. The midnights begin on 5 July, so
    // the clock never runs backwards.
    fireAtMidnight: (day: number) => fireAt(Date.parse("2026-07-05T00:00:00Z") + day * DAY_MS),
    // The yardstick for automations due together: the same title, text and agent, with one
    // transaction for each work item, and the same cleaning up afterwards.
    createDirectly: () =>
      settle(
        timed(() => {
          for (let index = 0; index < TOGETHER; index += 1)
            plane.transaction(() => {
              const assignees = [{ type: "AGENT", id: agent.id }] as const;
              records.start(caller, records.create(caller, { title, description: title, assignees }));
            });
        }),
      ),
  };
}

const [small, large] = [await workspaceWith(100), await workspaceWith(10_000)];
for (const { add } of [small, large]) add(AT_NOON);
const ones: Record<"small" | "large", number[]> = { small: [], large: [] };
// Each round moves on by a day, so the daily automation is due once more in both workspaces.
for (let day = 0; day < ROUNDS; day += 1) {
  ones.small.push(small.fireAtNoon(day));
  ones.large.push(large.fireAtNoon(day));
}
report("one due among 10,000", median(ones.large), "ms", median(ones.small) * 2);
// The second comparison needs the small workspace alone.
await large.close();

// Added only after the noon rounds, which would otherwise have found a hundred more automations
// due.
for (let index = 0; index < TOGETHER; index += 1) small.add(AT_MIDNIGHT);
/**
 * The type does not promise two elements, hence the optional calls and the empty defaults below.
 */
const [together, direct]: number[][] = [[], []];
for (let day = 0; day < ROUNDS; day += 1) {
  direct?.push(small.createDirectly());
  together?.push(small.fireAtMidnight(day));
}
report("100 due together", median(together ?? []), "ms", median(direct ?? []) * 1.5);
await small.close();
