import type { MissedTimes } from "@corvane/client-sdk/schedules/missedTimes.ts";
import { redactSecrets } from "@corvane/client-sdk/text/redaction.ts";
import { serviceKey } from "../services.ts";
import type { NumberedPage, NumberedPageRequest } from "../storage/paging.ts";
import type { StoredRecord, WorkspaceScope } from "../storage/records.ts";

/**
 * Starts a domain's work at set times and when an outside system calls:
 *
 *     provides: [provide(triggerOwners, (plane) => ({ type: "automation", fire: (trigger, occasion) => … }))]
 *
 *     plane.service(triggers).setSchedule({ ...scope, type: "automation", id }, schedule);
 */
export interface Trigger extends WorkspaceScope {
  /** Its owner's. */
  readonly type: string;
  readonly id: string;
}

export type Occasion =
  | { readonly kind: "SCHEDULE"; readonly dueAt: string }
  | {
      readonly kind: "WEBHOOK";
      readonly deliveryId: string;
      readonly contentType: string;
      readonly body: string;
    };

/** Provided by each domain that has triggers. */
export interface TriggerOwner {
  readonly type: string;
  /** Where outside systems call its webhooks, at the path itself or followed by "/" and the trigger's id. */
  readonly webhookPath?: string;
  /** Refuses a webhook's call, by an `ApiError`, before anything of it is kept. */
  admit?(trigger: Trigger, address: string): void;
  /**
   * Records the work to do, in the transaction that ticks the occasion off: neither a kill nor a restart
   * loses or repeats it. An `ApiError` refuses a webhook's delivery.
   */
  fire(trigger: Trigger, occasion: Occasion): void;
  /** Records what has passed while the control plane wasn't running, in the transaction that ticks it off. */
  miss?(trigger: Trigger, times: MissedTimes): void;
}

export const triggerOwners = serviceKey<TriggerOwner>("trigger owners");

export const MISFIRE_POLICIES = ["SKIP", "FIRE_ONCE", "CATCH_UP"] as const;

export interface Schedule {
  /** Five or six CRON fields, seconds first, or one local date and time, such as "2026-05-04T18:00:00". */
  readonly expression: string;
  readonly timeZone: string;
  /** For the times that pass while the control plane isn't running. */
  readonly misfirePolicy: (typeof MISFIRE_POLICIES)[number];
  /** How many of them "CATCH_UP" makes up for: the last ones, at most 100. */
  readonly maxCatchUp?: number;
  /** In milliseconds since the epoch. */
  readonly notBefore?: number;
}

/** Shown once. */
export interface WebhookCredential {
  readonly token: string;
  readonly signingSecret?: string;
  readonly issuedAt: string;
}

export type WebhookDelivery = StoredRecord<{
  readonly triggerType: string;
  readonly triggerId: string;
  /** The sender's name for it. */
  readonly deliveryKey: string | null;
  readonly contentType: string;
  readonly body: string;
  /** Why the owner refused it. */
  readonly failureCode: string | null;
  readonly replayCount: number;
}>;

const ORDER_LENGTH = 300;
/** So that a secret which is cut off there is still known as one. */
const READ_LENGTH = 2000;

/** Names what another program has ordered, for whoever has to see to it. */
export const orderExcerpt = (order: string): string =>
  redactSecrets(order.slice(0, READ_LENGTH).toWellFormed()).slice(0, ORDER_LENGTH).toWellFormed();

export interface DeliverySearch {
  readonly text: string;
  readonly since: string;
}

export interface Triggers {
  /**
   * Returns the next due time; without a schedule there is none. One whose times stay the same keeps those
   * that are due. Throws TRIGGER_SCHEDULE_INVALID for one that is malformed or will never be due.
   */
  setSchedule(trigger: Trigger, schedule: Schedule | undefined): string | undefined;
  nextDueAt(trigger: Trigger): string | undefined;
  /** Replaces an earlier credential. Calls of a signed webhook need a signature besides the token. */
  issueWebhook(trigger: Trigger, options: { readonly signed: boolean }): WebhookCredential;
  hasWebhook(trigger: Trigger): boolean;
  /** The latest first, or only those that hold the text and came since a time. */
  listDeliveries(
    trigger: Trigger,
    page: NumberedPageRequest,
    search?: DeliverySearch,
  ): NumberedPage<WebhookDelivery>;
  /** Fires with a kept delivery once more, if it may be. */
  replayDelivery(
    trigger: Trigger,
    deliveryId: string,
    mayRepeat?: (delivery: WebhookDelivery) => boolean,
  ): void;
  /** Call it when the trigger is deleted. */
  remove(trigger: Trigger): void;
}

export const triggers = serviceKey<Triggers>("triggers");
