/*
 * Fetches to-dos with the logins that members have shared, and stores them page by page. Four
 * workers go through the members side by side; for each member, a checkpoint from the last
 * complete run tells the engine how far back finished work matters. A failure is logged for its
 * member alone.
 */
import type { ControlPlane } from "../module.ts";
import { asKeltMember } from "./keltEngine.ts";
import { listKeltMembers, type KeltMember } from "./keltSessions.ts";
import { storeTodos } from "./todos.ts";

/** New to-dos also arrive while a member's desktop is off. */
export const fetchCheckpointsMigration = `
  CREATE TABLE kelt_fetch_checkpoints (
    binding TEXT PRIMARY KEY,
    done_since TEXT NOT NULL
  ) STRICT, WITHOUT ROWID`;

const CONCURRENT_MEMBERS = 4;

/** Codes alone: what else a failure says may name people or addresses. */
const codeOf = (failure: unknown) =>
  failure instanceof Error && /^[A-Z][A-Z0-9_]+$/.test(failure.message)
    ? failure.message
    : "OSTREL_KELT_SYNC_FAILED";

export async function fetchMemberTodos(plane: ControlPlane, member: KeltMember): Promise<void> {
  await asKeltMember(plane, member, async ({ engine, application, userId }) => {
    const { ostrelTodoSyncDate, synchronizeOstrelTodoPages } =
      await import("@corvane/assistant-runtime/ostrel-kelt/todoSync.ts");
    const { workspaceId, actorId } = member;
    // The checkpoint belongs to this exact combination. Another external user or a changed
    // application finds no row and starts without a date.
    const binding = JSON.stringify([workspaceId, actorId, application, userId]);
    const startedAt = new Date(plane.now()).toISOString();
    const row = plane.sql
      .get`SELECT done_since AS doneSince FROM kelt_fetch_checkpoints WHERE binding = ${binding}`;
    let observedAt = startedAt;
    await synchronizeOstrelTodoPages(
      (dimension, page) => {
        // Taken before the page is requested, so whatever a member does while it is under way
        // counts as newer than the page.
        observedAt = new Date(plane.now()).toISOString();
        return engine.todoSyncPage(
          member,
          application,
          dimension,
          page,
          row?.["doneSince"] as string | undefined,
        );
      },
      async (items) => storeTodos(plane, member, application.id, items, observedAt),
    );
    // Reached only after all pages are stored; a failure leaves the old checkpoint. The date comes
    // from the start of the run, so that what was finished meanwhile falls to the next one.
    plane.sql
      .run`INSERT OR REPLACE INTO kelt_fetch_checkpoints VALUES (${binding}, ${ostrelTodoSyncDate(startedAt)})`;
  });
}

export async function fetchNewTodos(plane: ControlPlane): Promise<void> {
  const members = listKeltMembers(plane).values();
  const fetchInTurn = async () => {
    for (const member of members) {
      await fetchMemberTodos(plane, member).catch((failure: unknown) =>
        console.error("[control-plane] A member's to-dos were not fetched.", codeOf(failure)),
      );
    }
  };
  // They share one iterator, so each member's turn comes once.
  await Promise.all(Array.from({ length: CONCURRENT_MEMBERS }, fetchInTurn));
}
