import { toldByAutomation, type AnswerReader, type Readers } from "../audiences/services.ts";
import type { ControlPlane } from "../module.ts";
import { projectPeople } from "../projects/services.ts";
import { allRows, fragment } from "../storage/fragments.ts";
import { loadComment } from "./collaboration/commentStore.ts";
import { isVisibleTo, loadItem, projectOf } from "./store.ts";

const itemOf = (plane: ControlPlane, itemOrCommentId: string) =>
  loadItem(plane, itemOrCommentId) ?? loadItem(plane, loadComment(plane, itemOrCommentId)?.workItemId);

export function seesTask(plane: ControlPlane, actorId: string, itemOrCommentId: string): boolean {
  const item = itemOf(plane, itemOrCommentId);
  return item !== undefined && isVisibleTo(plane, actorId, item.id);
}

/**
 * Administrators see the tasks of private projects, too. They don't count unless they take part, or agents would find
 * nothing there that belongs to the team.
 */
export function readersOfTask(plane: ControlPlane, itemOrCommentId: string): Readers | undefined {
  const item = itemOf(plane, itemOrCommentId);
  if (!item) return undefined;
  const { projectId, createdBy, assignees, workspaceId, originType, originId } = item;
  const { askedActorIds = [], isConfidential = false } = item;
  const isOpen = projectId === undefined || projectOf(plane, item)?.visibility === "TENANT";
  if (isOpen && !isConfidential) return "everybody";
  const concerned = JSON.stringify([createdBy, ...askedActorIds, ...assignees.map(({ id }) => id)]);
  const others = isConfidential || !projectId ? fragment`NULL` : projectPeople(workspaceId, projectId);
  const people = allRows(
    plane,
    fragment`SELECT actor_id AS actorId, role FROM memberships WHERE workspace_id = ${workspaceId} AND (
      actor_id IN (SELECT value FROM json_each(${concerned})) OR actor_id IN (${others}))`,
  ) as unknown as AnswerReader[];
  const told =
    originType === "AUTOMATION" && originId ? (plane.service(toldByAutomation)(originId) ?? []) : [];
  return told.every((id) => people.some(({ actorId }) => actorId === id)) ? people : "everybody";
}
