/*
 * Shows the webhook calls a trigger has received and lets one be repeated. The listing decides for
 * each delivery whether its key and preview may be read and whether it may be repeated; both
 * answers depend on whether it came before the present run-as actor took the trigger over.
 * Replaying hands the same repeat test to the trigger service as a callback, then writes the audit
 * record.
 */
import type { TriggerDelivery } from "@corvane/client-sdk/orchestrations/governance/triggers.ts";
import { redactSecrets } from "@corvane/client-sdk/text/redaction.ts";
import { present } from "@corvane/client-sdk/validation/values.ts";
import type { ControlPlane, WorkspaceCaller } from "../../../module.ts";
import type { NumberedPageRequest } from "../../../storage/paging.ts";
import { triggers, type WebhookDelivery } from "../../../triggers/services.ts";
import { findMembership } from "../../../workspaces/membership.ts";
import { requireEditor } from "../../access.ts";
import { isAdministrator } from "../policy.ts";
import { triggerTable, type StoredTrigger } from "../store.ts";
import { audit, readsCalls, requireOwn, triggerOf } from "./trigger.ts";

const PREVIEW_LENGTH = 500;

/**
 * A trigger that never changed hands has no runAsSince, so its creation counts. The times are
 * compared as text: with a takeover at 10:00, a delivery of 09:59 is from before and one of
 * exactly 10:00 isn't.
 */
const answeredSince = ({ runAsSince, createdAt }: StoredTrigger): string => runAsSince ?? createdAt;

/** Whoever takes a webhook over learns nothing of what it has brought before. */
const isFromBefore = (trigger: StoredTrigger, { createdAt }: WebhookDelivery): boolean =>
  createdAt < answeredSince(trigger);

/** Its run would be read by whoever answers for the webhook now. */
const mayRepeat = (plane: ControlPlane, trigger: StoredTrigger, delivery: WebhookDelivery): boolean =>
  !isFromBefore(trigger, delivery) ||
  findMembership(plane, { actorId: trigger.runAsActorId }, trigger.workspaceId, "ADMIN") !== undefined;

/**
 * The isFromBefore mark follows isRepeatable and not the time alone: an old delivery stays
 * unmarked when the run-as actor is found as an administrator of the workspace. An empty delivery
 * key is left out like an unreadable one.
 */
const presentDelivery = (
  delivery: WebhookDelivery,
  isReadable: boolean,
  isRepeatable: boolean,
): TriggerDelivery => {
  const { id, deliveryKey, failureCode, body, replayCount, createdAt, updatedAt } = delivery;
  return present({
    id,
    deliveryKey: (isReadable && deliveryKey) || undefined,
    status: failureCode === null ? "ACCEPTED" : "REJECTED",
    failureCode: failureCode ?? undefined,
    preview: isReadable ? redactSecrets(body.slice(0, PREVIEW_LENGTH)) : undefined,
    isFromBefore: isRepeatable ? undefined : true,
    replayCount,
    createdAt,
    updatedAt,
  });
};

export function pageDeliveries(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  id: string,
  { query, ...paging }: NumberedPageRequest & { readonly query?: string },
) {
  requireEditor(plane, caller);
  const trigger = triggerTable.get(plane, caller, id);
  const isReadable = (delivery: WebhookDelivery) =>
    readsCalls(caller, trigger) && (isAdministrator(caller) || !isFromBefore(trigger, delivery));
  // Whether anything was found would tell others what a call has brought.
  const since = isAdministrator(caller) ? "" : answeredSince(trigger);
  // Without a query, or with an empty one, older deliveries are listed too, but those the caller
  // can't read come without key and preview.
  const search = query ? { text: query, since } : undefined;
  const found = plane.service(triggers).listDeliveries(triggerOf(trigger), paging, search);
  // Even the number of matches would answer the search, so the total is zeroed along with the
  // items.
  if (query && !readsCalls(caller, trigger)) return { ...found, items: [], total: 0 };
  const items = found.items.map((delivery) =>
    presentDelivery(delivery, isReadable(delivery), mayRepeat(plane, trigger, delivery)),
  );
  return { ...found, items };
}

export function replayDelivery(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  id: string,
  deliveryId: string,
  tag: string,
  reason: string,
): void {
  const trigger = requireOwn(plane, caller, id, tag);
  plane
    .service(triggers)
    .replayDelivery(triggerOf(trigger), deliveryId, (delivery) => mayRepeat(plane, trigger, delivery));
  // Reached only when the replay didn't throw, so a refused one leaves no audit record here.
  audit(plane, caller, "delivery-replayed", trigger, { deliveryId, reason: reason.trim() });
}
