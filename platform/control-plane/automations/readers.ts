import { createTranslator } from "@corvane/localization/translator.ts";
import { ApiError, type ControlPlane, type WorkspaceCaller } from "../module.ts";
import { visibleProjectIds } from "../projects/services.ts";
import { fragment, type Fragment } from "../storage/fragments.ts";
import { field } from "../storage/records.ts";
import { hasRole, lastNameOf } from "../workspaces/membership.ts";
import { automationTable, type StoredAutomation } from "./store.ts";

/**
 * An automation is read by those who may read what comes of it: its creator and whom it tells, and all who see its
 * tasks.
 */
export const automationsReadBy = ({ actorId }: Pick<WorkspaceCaller, "actorId">): Fragment => fragment`(
  ${field("createdBy")} = ${actorId}
  OR EXISTS (SELECT 1 FROM json_each(data, '$.subscriberIds') WHERE value = ${actorId})
  OR ${field("mode")} = 'CREATE_WORK_ITEM'
    AND (${field("projectId")} IS NULL OR ${field("projectId")} IN (${visibleProjectIds(actorId)})))`;

/** For a list. Administrators can stop all of them, but find by their texts only those that they may read. */
export const automationsFor = (
  { actorId, role }: WorkspaceCaller,
  containsText?: Fragment,
): Fragment | undefined => {
  if (containsText) return fragment`${automationsReadBy({ actorId })} AND ${containsText}`;
  return hasRole(role, "ADMIN") ? undefined : automationsReadBy({ actorId });
};

export function requireAutomation(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  automationId: string,
): StoredAutomation {
  const where = { id: automationId.toLowerCase() };
  const [found] = automationTable.list(plane, caller, { where, filter: automationsFor(caller) });
  if (!found) throw new ApiError(404, "AUTOMATION_NOT_FOUND");
  return found;
}

/** Of one that they can't read, administrators see whose it is and when it runs. */
export function withoutSecrets(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  automation: StoredAutomation,
): StoredAutomation & { readonly isPrivate?: true } {
  const { id, createdBy, executor, pause } = automation;
  const query = { where: { id }, filter: automationsReadBy(caller) };
  if (createdBy === caller.actorId || automationTable.count(plane, caller, query) > 0) return automation;
  const name = lastNameOf(plane, caller.workspaceId, createdBy);
  const translate = createTranslator(caller.locale);
  return {
    ...automation,
    isPrivate: true,
    title: name ? translate("automation.private.title", { name }) : translate("automation.private.unnamed"),
    description: "",
    executorId: id,
    executor: { ...executor, id, name: "" },
    subscriberIds: [],
    triggers: automation.triggers.map((trigger) => ({ ...trigger, eventFilters: undefined })),
    pause: pause && { code: pause.code, pausedAt: pause.pausedAt },
  };
}
