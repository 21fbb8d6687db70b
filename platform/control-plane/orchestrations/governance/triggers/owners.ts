/*
 * Sends notices to the actor under whom a trigger runs. Notices about what a colleague did are put
 * together first and then pass through the general one, which looks up the orchestration's name
 * and hands translatable texts to the notifier. An optional key lets two places mark their notices
 * as the same news.
 */
import { notifier, type NewNotification } from "../../../notifications/services.ts";
import type { ControlPlane, WorkspaceCaller } from "../../../module.ts";
import { findAppearance } from "../../../workspaces/membership.ts";
import { orchestrationTable } from "../../store.ts";
import type { StoredTrigger } from "../store.ts";

/** What those who answer for triggers hear of them. */

type ColleaguesAct = "off" | "deleted" | "flowOff" | "flowDeleted" | "taken";

/** Nobody's trigger stops or changes hands behind their back. */
export function tellOfColleague(
  plane: ControlPlane,
  { actorId, workspaceId }: WorkspaceCaller,
  trigger: StoredTrigger,
  what: ColleaguesAct,
  key?: string,
): void {
  // Expects the trigger as it was before the change: after a takeover the new row names the actor,
  // and the former owner would hear nothing.
  if (trigger.runAsActorId === actorId) return;
  const actor = findAppearance(plane, workspaceId, actorId)?.displayName ?? "";
  const outcome =
    what === "taken" ? "orchestration.triggers.told.theirs" : "orchestration.triggers.told.stopped";
  tellOwner(
    plane,
    trigger,
    `orchestration.triggers.told.${what}`,
    (translate) => translate(outcome, { actor }),
    key,
    actor,
  );
}

/**
 * Shared by the notice of the deletion and by the failed start that may follow it, so both must
 * build it here.
 */
export const deletionKey = (orchestrationId: string, deletedAt: string | null) =>
  `orchestration-deleted:${orchestrationId}:${deletedAt}`;

/**
 * The notice links to the orchestration, except after its deletion, when the target carries no id.
 * A name that can't be found is shown as empty text.
 */
export function tellOwner(
  plane: ControlPlane,
  { workspaceId, orchestrationId, runAsActorId, locale, tenantId }: StoredTrigger,
  title:
    | "orchestration.runNotification.notStarted"
    | "orchestration.runNotification.missed"
    | `orchestration.triggers.told.${ColleaguesAct}`,
  body: NewNotification["title"],
  key?: string,
  actor = "",
): void {
  const name = orchestrationTable.find(plane, { tenantId, workspaceId }, orchestrationId)?.name ?? "";
  plane.service(notifier).notify({
    workspaceId,
    recipientIds: [runAsActorId],
    kind: "EXECUTION",
    source: "AUTOMATION",
    always: true,
    title: (translate) => translate(title, { name, actor }),
    body,
    fallbackLocale: locale,
    target: {
      type: "ORCHESTRATION",
      ...(title !== "orchestration.triggers.told.flowDeleted" && { id: orchestrationId }),
    },
    completed: true,
    ...(key && { key }),
  });
}
