import { CONVERSATION_INTERRUPTED } from "@corvane/client-sdk/automations/runs.ts";
import { modelFailureCodeIn } from "@corvane/client-sdk/modelProviders/modelFailures.ts";
import { isWorkbenchClarification } from "@corvane/client-sdk/workbench/clarifications.ts";
import { noteOmission, refusalIn, type Omission } from "@corvane/client-sdk/results/omissions.ts";
import type { StoredWorkbenchSession } from "@corvane/client-sdk/workbench/sessions.ts";
import { INTERRUPTED } from "../../workbench/records/history.ts";
import { automationRecoveryRunning } from "../recovery.ts";
import type { ConversationWorkbench } from "../scope.ts";
import { names } from "./failures.ts";

/** What a stored conversation tells of the runs that it holds. */

export const messageIdOf = (runId: string) => `automation-run:${runId}`;
export const continuationOf = (runId: string, count: number) => `${runId}:${count}`;

export const holdsRun = ({ history }: StoredWorkbenchSession, runId: string) =>
  history.some((entry) => entry.kind === "user-message" && entry.messageId === messageIdOf(runId));

export async function findSession(workbench: ConversationWorkbench, id: string) {
  try {
    return await workbench.getSession(id);
  } catch (failure) {
    if (names(failure, /^WORKBENCH_SESSION_NOT_FOUND$/)) return undefined;
    throw failure;
  }
}

/** Where the turns of a run begin: the first, and those that went on after the application was closed. */
export function turnsOf({ history }: Pick<StoredWorkbenchSession, "history">, runId: string): number[] {
  const first = messageIdOf(runId);
  return history.flatMap((entry, index) =>
    entry.kind === "user-message" && (entry.messageId === first || entry.messageId?.startsWith(`${first}:`))
      ? [index]
      : [],
  );
}

/** One of them, from its message on. Nothing while it goes on. */
function endedTurn({ history, state }: StoredWorkbenchSession, start: number) {
  const next = history.findIndex((entry, index) => index > start && entry.kind === "user-message");
  if (next < 0 && automationRecoveryRunning(state)) return undefined;
  return history.slice(start, next < 0 ? undefined : next);
}

/** Its agent has ended with a question that nobody has answered. The next run, which may follow there, is no answer. */
function isAsking(session: StoredWorkbenchSession, start: number): boolean {
  const next = session.history.slice(start + 1).find(({ kind }) => kind === "user-message");
  if (next?.kind !== "user-message") return session.state === "waiting_input";
  const last = endedTurn(session, start)?.findLast(({ kind }) => kind !== "status");
  const hasAsked = last?.kind === "tool" && isWorkbenchClarification(last.toolCall);
  return hasAsked && next.messageId?.startsWith(messageIdOf("")) === true;
}

/**
 * What the agent was refused in all turns of a run, once they have ended, and whether it still asks something. Nobody
 * was there.
 */
export function omissionsOf(session: StoredWorkbenchSession, runId: string): Omission[] | undefined {
  const starts = turnsOf(session, runId);
  const turns = starts.map((start) => endedTurn(session, start));
  if (turns.length === 0 || turns.includes(undefined)) return undefined;
  const refused = turns
    .flatMap((turn = []) => turn)
    .reduce<Omission[]>((noted, entry) => {
      if (entry.kind !== "tool" || !refusalIn(entry.toolCall.output)) return noted;
      return noteOmission(noted, { reason: "UNATTENDED", tool: entry.toolCall.name ?? "", count: 1 });
    }, []);
  return isAsking(session, starts.at(-1) ?? -1) ? [...refused, { reason: "NO_REPLY" }] : refused;
}

/** How the last turn of a run failed, if it did. */
export function failedTurnCode(session: StoredWorkbenchSession, runId: string): string | undefined {
  const start = turnsOf(session, runId).at(-1);
  const turn = start === undefined ? undefined : endedTurn(session, start);
  const end = turn?.findLast(({ kind }) => kind === "error" || kind === "status" || kind === "user-stopped");
  if (end?.kind !== "error") return undefined;
  if (end.message === INTERRUPTED.message) return CONVERSATION_INTERRUPTED;
  return modelFailureCodeIn(end.message) ?? `CONVERSATION_${(end.code ?? "runtime").toUpperCase()}`;
}
