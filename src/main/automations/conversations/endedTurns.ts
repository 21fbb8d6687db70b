import { isDeepStrictEqual } from "node:util";
import { CONTINUED_RUN, UNATTENDED_RUN } from "@corvane/client-sdk/automations/prompt.ts";
import { CONVERSATION_INTERRUPTED, type AutomationRun } from "@corvane/client-sdk/automations/runs.ts";
import type { StoredWorkbenchSession } from "@corvane/client-sdk/workbench/sessions.ts";
import {
  localAutomationConversationRunKey,
  localAutomationConversationSessionId,
} from "../../../shared/automations/localConversations.ts";
import { automationRecoveryRunning, automationRecoverySchedule } from "../recovery.ts";
import type { AutomationScope, AutomationsSetup, ConversationWorkbench } from "../scope.ts";
import { loadContext, type AutomationContext, type Contexts, type RunOrders } from "./orders.ts";
import { report } from "./reports.ts";
import {
  continuationOf,
  failedTurnCode,
  findSession,
  messageIdOf,
  omissionsOf,
  turnsOf,
} from "./runSessions.ts";

/** How often one goes on in a day: perhaps its own work closes the application. */
const MAX_CONTINUATIONS = 3;

/** Older runs, whose omissions nobody has told, aren't looked at again. */
const TOLD_WITHIN_MS = 2 * 24 * 60 * 60_000;

type SessionSummary = Awaited<ReturnType<ConversationWorkbench["findSessions"]>>[number];

/** How the turns of runs have ended is reported, or they go on after the application was closed. */
export class EndedTurns {
  readonly #setup: AutomationsSetup;
  readonly #orders: RunOrders;
  /** When a conversation that has been searched for them had last changed. */
  readonly #searched = new Map<string, number>();

  constructor(setup: AutomationsSetup, orders: RunOrders) {
    this.#setup = setup;
    this.#orders = orders;
  }

  /** An open question may have been answered since. */
  #isUntold({ omissions, createdAt }: AutomationRun): boolean {
    const now = this.#setup.now?.() ?? Date.now();
    const isOpen = omissions === undefined || omissions.some(({ reason }) => reason === "NO_REPLY");
    return isOpen && now - Date.parse(createdAt) < TOLD_WITHIN_MS;
  }

  /**
   * So that the history says why a run failed or what it couldn't do, also after a restart, and the automation pauses
   * at its limit.
   */
  async report(
    scope: AutomationScope,
    automationId: string,
    runs: readonly AutomationRun[],
    sessions: ReadonlyMap<string, SessionSummary>,
    contexts: Contexts,
  ): Promise<void> {
    const workbench = this.#setup.conversations?.workbench;
    const runsOf = new Map<SessionSummary, AutomationRun[]>();
    for (const run of runs.toReversed()) {
      const key = run.status === "COMPLETED" && localAutomationConversationRunKey(run);
      if (!key) continue;
      const own = sessions.get(localAutomationConversationSessionId(key));
      const session = own ?? sessions.get(localAutomationConversationSessionId(automationId));
      // Others may have followed a failed turn in a conversation that the runs share.
      if (session && (!own || own.state === "failed" || this.#isUntold(run)))
        runsOf.set(session, [...(runsOf.get(session) ?? []), run]);
    }
    for (const [{ id, updatedAt }, candidates] of runsOf) {
      if (!workbench || this.#searched.get(id) === updatedAt) continue;
      const session = await findSession(workbench, id);
      if (!session) continue;
      let isReported = true;
      for (const run of candidates) {
        const code = failedTurnCode(session, run.id);
        if (code === undefined) {
          const omissions = this.#isUntold(run) ? omissionsOf(session, run.id) : undefined;
          // Its end may change no more than the state.
          if (!omissions && automationRecoveryRunning(session.state)) isReported = false;
          if (omissions && !isDeepStrictEqual(omissions, run.omissions))
            isReported = (await report(scope, run, { hasBegun: true, omissions })) && isReported;
          continue;
        }
        const automation = await loadContext(scope, automationId, contexts);
        if (code === CONVERSATION_INTERRUPTED && (await this.#goOn(scope, automation, run, session)))
          continue;
        const { executor } = automation;
        const failure = { code, ...(executor.name && { subject: executor.name }) };
        isReported = (await report(scope, run, { failure, hasBegun: true })) && isReported;
      }
      if (isReported) this.#searched.set(id, updatedAt);
    }
  }

  /** After the application was closed in the middle of it. False once its day is over. */
  async #goOn(
    scope: AutomationScope,
    automation: AutomationContext,
    run: AutomationRun,
    session: StoredWorkbenchSession,
  ): Promise<boolean> {
    const timeZone = run.inputSnapshot.timezone ?? Intl.DateTimeFormat().resolvedOptions().timeZone;
    const turns = turnsOf(session, run.id);
    const count = turns.length;
    const next = session.history.slice((turns.at(-1) ?? 0) + 1).find(({ kind }) => kind === "user-message");
    // The user has gone on with it themselves.
    if (next?.kind === "user-message" && !next.messageId?.startsWith(messageIdOf(""))) return true;
    const isToday = automationRecoverySchedule(run, timeZone, this.#setup.now?.() ?? Date.now()).eligible;
    if (!isToday || count > MAX_CONTINUATIONS) return false;
    const { id: resumeSessionId, directory, directoryBookmark, directoryBinding } = session;
    const { tenantId, workspaceId, actorId } = scope;
    await this.#setup.conversations?.directories.approve(
      { path: directory, bookmark: directoryBookmark },
      { tenantId, workspaceId, actorId },
    );
    await this.#setup.conversations?.workbench.createSession({
      ...(await this.#orders.orderOf(scope, automation, run)),
      checkStep: this.#orders.checkStep(scope, run.id),
      directory,
      directoryBookmark,
      ...(directoryBinding && { directoryBinding }),
      resumeSessionId,
      delivery: "queue",
      automationRunId: continuationOf(run.id, count),
      trustedContext: `${UNATTENDED_RUN}\n\n${CONTINUED_RUN}`,
    });
    return true;
  }
}
