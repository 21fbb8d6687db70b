import { isInactiveWorkStatus, type WorkActor } from "@corvane/client-sdk/workItems/vocabulary.ts";
import type { WorkItem } from "./services.ts";

/** Whoever is to work on an item and is no member: agents, squads and orchestrations. */
export function workersOn({
  assignees,
  conversationExecutorId,
  taskCollaboration,
}: Pick<WorkItem, "assignees" | "conversationExecutorId" | "taskCollaboration">): WorkActor[] {
  const agents = [conversationExecutorId ?? [], taskCollaboration?.workerIds ?? []].flat();
  const workers = [
    ...assignees.filter(({ type }) => type !== "MEMBER"),
    ...agents.map((id) => ({ type: "AGENT", id }) as const),
  ];
  return [...new Map(workers.map((worker) => [worker.id, worker])).values()];
}

/** Since when each of them is to work on it: since it was put there, or since the item was opened again. */
export function workersSince(previous: WorkItem, next: WorkItem, now: string): WorkItem["workersSince"] {
  const isOpened = isInactiveWorkStatus(previous.status) && !isInactiveWorkStatus(next.status);
  const before = isOpened ? [] : workersOn(previous).map(({ id }) => id);
  const since = workersOn(next).flatMap(({ id }) => {
    const at = before.includes(id) ? previous.workersSince?.[id] : now;
    return at === undefined ? [] : [[id, at] as const];
  });
  return since.length > 0 ? Object.fromEntries(since) : undefined;
}
