/*
 * Checks what a page says about to-dos against the to-dos themselves. It gathers the ids from the
 * selection, the references and the snapshots, reads them side by side into a map, and then keeps
 * only to-dos found there. References of other kinds pass unchanged.
 */
import type { ExternalTodo } from "../../externalTodos/records.ts";
import { present } from "../../validation/values.ts";
import type { TodayHomeAgentContext } from "../agentContext.ts";
import type { TodayHomeMessageReference } from "../messageReferences.ts";

type VerifiedTodoReferences = Pick<
  TodayHomeAgentContext,
  "selected" | "todoSnapshot" | "todoSnapshots" | "references" | "todoReadOnly"
>;

/** What a page claims about to-dos, as far as the member may see them now. */
export async function verifyTodayHomeTodoReferences(
  context: TodayHomeAgentContext,
  readTodo: (id: string) => Promise<ExternalTodo>,
): Promise<VerifiedTodoReferences> {
  const { selected, references = [], todoSnapshot, todoSnapshots = [], todoReadOnly } = context;
  const named = [selected, ...references].flatMap((each) => (each?.kind === "todo" ? [each.id] : []));
  const snapshots = [...(todoSnapshot ? [todoSnapshot] : []), ...todoSnapshots];
  // A to-do that is selected, referenced and in a snapshot is still read once.
  const ids = [...new Set([...named, ...snapshots.map(({ id }) => id)])];
  const todos = new Map<string, ExternalTodo>();
  const reading = ids.map(async (id) => todos.set(id, await readTodo(id)));
  // A failed read only leaves its id out of the map, so one lost to-do doesn't cost the others.
  await Promise.allSettled(reading);

  const isCurrent = (reference: TodayHomeMessageReference) =>
    reference.kind !== "todo" || todos.has(reference.id);
  /** The page's details with what the to-do itself says now. */
  const refresh = (snapshot: (typeof snapshots)[number]) => {
    const todo = todos.get(snapshot.id);
    if (!todo) return [];
    // These fields replace the page's; its other details stay. A list of none or one lets flatMap
    // drop lost to-dos.
    const { title, systemName, nodeName, initiatorName, dueAt, isRemark, version } = todo;
    return [
      { ...snapshot, ...present({ title, systemName, nodeName, initiatorName, dueAt, isRemark, version }) },
    ];
  };
  const verified = selected && isCurrent(selected) ? selected : undefined;
  const refreshed = todoSnapshots.flatMap(refresh);
  const kept = references.filter(isCurrent);
  return present({
    selected: verified,
    todoSnapshot: todoSnapshot && refresh(todoSnapshot)[0],
    todoSnapshots: refreshed.length > 0 ? refreshed : undefined,
    references: kept.length > 0 ? kept : undefined,
    todoReadOnly: todoReadOnly && verified?.kind === "todo" ? true : undefined,
  });
}
