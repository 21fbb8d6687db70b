/*
 * Obtains an authorisation for an external to-do application, and gets the command line tool it
 * needs installed on the way. Without a target the host first tries directly, and only a failure
 * that asks for the tool's setup leads to a conversation, in which the agent calls host steps to
 * install, repair and authorise. The host waits for that turn to end and takes the result from the
 * recorded steps, not from what the agent says. Requests with the same user, login and application
 * share one run through a map, and the identity is checked again after slow steps so that a change
 * of user cancels the run.
 */
import { isOstrelCliSetupRequired } from "@corvane/assistant-runtime/ostrel-kelt/cliSetup.ts";
import {
  isUsableAuthorization,
  type ExternalTodoAuthorizationResult,
} from "@corvane/client-sdk/externalTodos/records.ts";
import type { WorkbenchSessionState } from "@corvane/client-sdk/workbench/sessions.ts";
import type { Locale } from "@corvane/localization/locales.ts";
import { createTranslator } from "@corvane/localization/translator.ts";
import { OstrelCliInstallationFailure } from "../../externalTodos/cliInstallation.ts";
import type {
  CompanionTodoAuthorization,
  TodoAuthorizationSettings,
  TodoAuthorizationTarget,
} from "../../externalTodos/members.ts";
import type { CompanionFrame } from "../frame.ts";
import type { HomePorts, KeltSetup } from "./homePorts.ts";
import type { HomeTurns } from "./homeTurns.ts";
import type { CompanionScope } from "../ports.ts";
import { TERMINAL_SESSION_STATES } from "../conversations/sessions.ts";
import type { CompanionTurns } from "../conversations/turn.ts";

const AUTHORIZATION_FAILED = "OSTREL_KELT_AUTHORIZATION_FAILED";

/**
 * Interval in milliseconds at which a waiting run verifies its scope.
 */
const LOGIN_CHECK_MS = 2000;

const cancelled = () => new Error("OSTREL_KELT_AUTHORIZATION_CANCELLED");

type Phase = Parameters<KeltSetup["execute"]>[0];
/**
 * Rejects once the user, workspace or login is no longer the one that started the run. Call it
 * again after an await and before acting on the result.
 */
type AssertCurrent = () => Promise<void>;

/**
 * One entry for each run in progress. Further requests with the same key await `outcome` instead
 * of starting their own.
 */
interface RunningAuthorization {
  readonly outcome: Promise<ExternalTodoAuthorizationResult>;
  /** Leads to the conversation, which may be waiting for its user. */
  showConversation?: (() => void) | undefined;
}

/** What one turn of the companion's agent may do on the way to an authorisation: the host decides each step. */
function setupTurn(
  assertCurrent: AssertCurrent,
  settings: TodoAuthorizationSettings,
  authorize: () => Promise<ExternalTodoAuthorizationResult>,
) {
  // Holds the promise of each phase, so a phase runs at most once in a turn and a repeated call
  // gets the first answer, even a failed one.
  const outcomes = new Map<Phase, Promise<unknown>>();
  let authorized: ExternalTodoAuthorizationResult | undefined;
  // Decides whether a repair may run, and is what `result` throws if no authorisation was
  // obtained.
  let lastFailure: unknown;
  let isReady = false;
  let isAccepting = true;

  function failureResult(phase: Phase, failure: unknown): object {
    lastFailure = failure;
    if (phase !== "authorize" && failure instanceof OstrelCliInstallationFailure) {
      const { step, reason } = failure;
      // Only a failed install offers a repair. The repair itself runs once, so its failure offers
      // none.
      return { ok: false, step, reason, repairAvailable: phase === "install" };
    }
    const message = failure instanceof Error ? failure.message : "";
    // Passes on only messages shaped like the codes of this area; other text is replaced by the
    // general code before it reaches the agent.
    return { ok: false, reason: /^OSTREL_KELT_[A-Z_]+$/.test(message) ? message : AUTHORIZATION_FAILED };
  }

  async function perform(phase: Phase): Promise<object> {
    if (phase === "authorize") {
      const result = await authorize();
      await assertCurrent();
      const ok = isUsableAuthorization(result);
      // An unusable result is reported to the agent but not kept, so `result` then throws.
      if (ok) authorized = result;
      return { ok, status: result.status, workflowAuthorized: result.workflowAuthorized };
    }
    // Reset before the tools are touched, so that authorising is refused while they are being
    // changed and after a failure.
    isReady = false;
    await settings.prepareOstrelTools(phase);
    await assertCurrent();
    // A repair that succeeds clears the failure of the install before it, which would otherwise be
    // thrown at the end.
    lastFailure = undefined;
    isReady = true;
    return { ok: true, verifiedCommands: ["node", "npm", "ostrel-work-cli"] };
  }

  return {
    async execute(phase: Phase): Promise<unknown> {
      await assertCurrent();
      if (!isAccepting) throw new Error("TODAY_HOME_TURN_SUPERSEDED");
      // This refusal and the next one are not stored in `outcomes`, so the agent can ask for the
      // same phase again once its condition is met.
      if (phase === "authorize" && !isReady)
        return { ok: false, reason: "OSTREL_KELT_CLI_INSTALLATION_REQUIRED" };
      if (phase === "repair" && !(lastFailure instanceof OstrelCliInstallationFailure))
        return { ok: false, reason: "OSTREL_KELT_REPAIR_REQUIRES_DIAGNOSTIC" };
      // The failure is turned into an answer before the promise is stored, so it does not reject.
      // There is no await between the lookup and the store, so two calls at the same time share
      // one run.
      const outcome =
        outcomes.get(phase) ?? perform(phase).catch((failure: unknown) => failureResult(phase, failure));
      outcomes.set(phase, outcome);
      return outcome;
    },
    hasAskedForLogin: () => outcomes.has("authorize"),
    isReady: () => isReady,
    close: () => void (isAccepting = false),
    result(): ExternalTodoAuthorizationResult {
      if (authorized) return authorized;
      throw lastFailure ?? new Error(AUTHORIZATION_FAILED);
    },
  };
}

/** Signs members in to the office platform, with a conversation in which its missing tool is installed first. */
export function companionTodoAuthorization(
  frame: CompanionFrame,
  home: HomePorts,
  homeTurns: HomeTurns,
  { sendTurn }: Pick<CompanionTurns, "sendTurn">,
): CompanionTodoAuthorization {
  const todoAuthorizations = new Map<string, RunningAuthorization>();

  // Gives undefined when the login cannot be read. If that happens at the start of a run, the
  // later checks leave the login out and compare the other values only.
  const loginSessionId = async () =>
    (await frame.identity.localSessionIdentity().catch(() => undefined))?.sessionId;

  function identityCheck(
    { workspaceId, tenantId, actorId }: CompanionScope,
    login: string | undefined,
    target: TodoAuthorizationTarget | undefined,
  ): AssertCurrent {
    return async () => {
      await target?.assertCurrent();
      const state = await frame.identity.localStatus();
      const isSame =
        state.authenticated &&
        state.actorId === actorId &&
        state.currentWorkspaceId === workspaceId &&
        state.workspaces.some((each) => each.id === workspaceId && each.tenantId === tenantId) &&
        (login === undefined || (await loginSessionId()) === login);
      if (!isSame) throw cancelled();
    };
  }

  /** The agent's own session has another id than the conversation. */
  async function isOwnTurn(workspaceId: string, sourceSessionId: string | undefined): Promise<boolean> {
    if (sourceSessionId === undefined) return false;
    const { workbench } = await frame.workbench();
    for (const id of homeTurns.runningSessions(workspaceId)) {
      // A session that cannot be read is still compared by its conversation id.
      const session = await workbench.getSession(id).catch(() => undefined);
      if (id === sourceSessionId || session?.agenticSessionId === sourceSessionId) return true;
    }
    return false;
  }

  async function waitForKeltTurn(
    scope: CompanionScope,
    sessionId: string | undefined,
    prompt: string,
    assertCurrent: AssertCurrent,
  ): Promise<WorkbenchSessionState> {
    if (sessionId === undefined) throw new Error("DIGITAL_COMPANION_SESSION_INVALID");
    const { workbench } = await frame.workbench();
    // Settled by whichever comes first: a terminal state, a failed read or a failed check of the
    // login.
    const ended = Promise.withResolvers<WorkbenchSessionState>();
    async function read(id: string): Promise<void> {
      await assertCurrent();
      const { state, queuedMessages = [] } = await workbench.getSession(id);
      // The message is sent with queued delivery, so the session may still show the end of an
      // earlier turn while the prompt waits. Without this check the wait would finish with that
      // earlier state.
      const isQueued = queuedMessages.some((message) => message.prompt === prompt);
      if (!isQueued && TERMINAL_SESSION_STATES.has(state)) ended.resolve(state);
    }
    const unsubscribe = workbench.subscribeChanges(({ sessionId: changed, areas }) => {
      if (changed === sessionId && areas.includes("session")) read(sessionId).catch(ended.reject);
    });
    // Reads once after subscribing, so an end reached before the subscription is not missed.
    read(sessionId).catch(ended.reject);
    // After a sign-out, nobody is told of the conversation's changes.
    const checkLogin = () => void scope.verify().catch(() => ended.reject(cancelled()));
    const checks = setInterval(checkLogin, LOGIN_CHECK_MS);
    // Stops the timer and the subscription on success and failure alike.
    return ended.promise.finally(() => {
      clearInterval(checks);
      unsubscribe();
    });
  }

  async function runTodayTodoAuthorization(
    scope: CompanionScope,
    applicationId: string,
    locale: Locale,
    settings: TodoAuthorizationSettings,
    assertCurrent: AssertCurrent,
    target: TodoAuthorizationTarget | undefined,
    onConversation: (show: (() => void) | undefined) => void,
  ): Promise<ExternalTodoAuthorizationResult> {
    const { workspaceId, actorId } = scope;
    await assertCurrent();
    const authorize = () =>
      target?.authorize(assertCurrent) ??
      settings.beginExternalTodoAuthorization(workspaceId, applicationId, locale, assertCurrent, {
        onOpened: () => undefined,
      });
    // With a target this attempt is skipped and the conversation starts at once. Any failure other
    // than a missing setup ends the run here.
    if (!target)
      try {
        return await authorize();
      } catch (failure) {
        if (!isOstrelCliSetupRequired(failure)) throw failure;
      }
    if (!home.tools) throw new Error("TODAY_HOME_TOOL_UNAVAILABLE");
    const applicationName =
      target?.name ?? (await settings.ostrelAuthorizationApplicationName(workspaceId, applicationId));
    const prompt = createTranslator(locale)("runtime.kelt.cliInstallPrompt", { applicationName });
    const turn = setupTurn(assertCurrent, settings, authorize);
    const announce = () =>
      settings.announceOstrelInstallation({ actorId, workspaceId, applicationId, applicationName });
    try {
      await assertCurrent();
      const homeContext = { version: 1, section: "unified", cards: [], locale };
      const { sessionId } = await sendTurn(
        workspaceId,
        prompt,
        undefined,
        { userText: "", approvalPolicy: "on-request", delivery: "queue", homeContext },
        {
          applicationId,
          execute: (phase) => turn.execute(phase),
          onSubmitted() {
            announce();
            // Showing the conversation again is of use only until the login has been asked for;
            // after that the function does nothing.
            onConversation(() => !turn.hasAskedForLogin() && announce());
          },
        },
      );
      const state = await waitForKeltTurn(scope, sessionId, prompt, assertCurrent);
      onConversation(undefined);
      // The agent has made the tools ready but ended its turn without asking for the login, so the
      // host takes that last step itself.
      if (state === "completed" && turn.isReady() && !turn.hasAskedForLogin()) {
        await assertCurrent();
        return await authorize();
      }
    } finally {
      // Also runs when the turn fails: a late call of the tool is then refused as superseded.
      turn.close();
    }
    return turn.result();
  }

  return {
    async authorizeTodayTodo(workspaceId, applicationId, locale, settings, target) {
      const scope = await frame.scope(workspaceId);
      const login = await loginSessionId();
      const assertCurrent = identityCheck(scope, login, target);

      if (target && (await isOwnTurn(workspaceId, target.sourceSessionId))) {
        // A turn of its own would wait for the end of the one that asks.
        await assertCurrent();
        // Does in the host what the agent would do in a conversation: install, then one repair if
        // the installation failed. Other failures, and that of the repair, go to the caller.
        await settings.prepareOstrelTools("install").catch(async (failure: unknown) => {
          if (!(failure instanceof OstrelCliInstallationFailure)) throw failure;
          await assertCurrent();
          await settings.prepareOstrelTools("repair");
        });
        await assertCurrent();
        return target.authorize(assertCurrent);
      }

      // As JSON the parts stay apart whatever characters they contain. The login is one of them,
      // so a new login does not join a run of the old one.
      const key = JSON.stringify([scope.tenantId, workspaceId, scope.actorId, login, applicationId]);
      const running = todoAuthorizations.get(key);
      if (running) {
        await assertCurrent();
        // A second request brings the open authorisation and its conversation back to the user,
        // then waits for the same outcome. Its own identity check runs before and after.
        await (target?.reopen() ??
          settings.reopenOstrelAuthorization(workspaceId, applicationId, scope.actorId));
        running.showConversation?.();
        const result = await running.outcome;
        await assertCurrent();
        return result;
      }
      // The callback uses `authorization` before its declaration below. This works because the run
      // awaits an identity check before it can call back, and by then the constant is set. For the
      // same reason the entry is stored before `finally` deletes it.
      const outcome = runTodayTodoAuthorization(
        scope,
        applicationId,
        locale,
        settings,
        assertCurrent,
        target,
        (show) => (authorization.showConversation = show),
      ).finally(() => todoAuthorizations.delete(key));
      const authorization: RunningAuthorization = { outcome };
      todoAuthorizations.set(key, authorization);
      return outcome;
    },
  };
}
