/*
 * Opens conversations on this desktop for automation runs that are to be worked on there, and
 * tells the control plane how they fared. Runs arrive from a request for one work item, from the
 * wait after a manual start, or from the recovery that goes through the stored folders; all three
 * end in `prepareWorkspaceConversation`. Session ids are derived from the work item or the
 * automation, so a conversation that is already there is found again instead of being opened
 * twice. Background runs go through the queue under their actor's id and are held to a day, a
 * capacity and a delay. Recovery also searches the sessions for failed turns, which it reports, or
 * continues if the application was closed in the middle. An undefined result means that there is
 * nothing to open, while a thrown code says why a run is still waiting or has failed.
 */
import { setTimeout } from "node:timers/promises";
import { automationIdentifier } from "@corvane/client-sdk/automations/client.ts";
import type {
  AutomationRecoveryResult,
  AutomationWorkspaceConversation,
} from "@corvane/client-sdk/automations/commands.ts";
import {
  extractAutomationProfile,
  opensWorkspaceConversation,
  stripAutomationProfile,
  type AutomationProfile,
} from "@corvane/client-sdk/automations/profile.ts";
import { automationPrompt, CONTINUED_RUN, UNATTENDED_RUN } from "@corvane/client-sdk/automations/prompt.ts";
import type { AutomationDetail, AutomationRecord } from "@corvane/client-sdk/automations/records.ts";
import {
  CONVERSATION_INTERRUPTED,
  isAutomationWorkspaceConversationRun,
  isFinishedAutomationRun,
  type AutomationRun,
} from "@corvane/client-sdk/automations/runs.ts";
import { failureCode, failureText } from "@corvane/client-sdk/errors/failures.ts";
import type { CheckedStep, StepVerdict } from "@corvane/client-sdk/governance/stepChecks.ts";
import { sameWorkbenchOwner } from "@corvane/client-sdk/identity/sessionScope.ts";
import { modelFailureCodeIn } from "@corvane/client-sdk/modelProviders/modelFailures.ts";
import type { StoredWorkbenchSession } from "@corvane/client-sdk/workbench/sessions.ts";
import { mentionToken } from "@corvane/client-sdk/messages/mentionTokens.ts";
import {
  isLocalAutomationConversation,
  localAutomationConversationRunKey,
  localAutomationConversationSessionId,
} from "../../shared/automations/localConversations.ts";
import { conversationModel } from "../modelProviders/conversationModel.ts";
import { isManagedSelection } from "../directories/ports.ts";
import { bindWorkbenchAccess, canUseWorkbenchWorkspace, identityChanged } from "../identity/ownerAccess.ts";
import type { WorkbenchRequest } from "../workbench/ports.ts";
import { INTERRUPTED } from "../workbench/records/history.ts";
import { requireUuid } from "./definition.ts";
import { conversationFailure, DIRECTORY_REQUIRED, type AutomationDirectories } from "./directories.ts";
import {
  automationRecoveryRunning,
  automationRecoverySchedule,
  AutomationRecoveryQueue,
  RUNNING_STATES,
} from "./recovery.ts";
import type { AutomationScope, AutomationsSetup, ConversationWorkbench } from "./scope.ts";

/**
 * Holds back catch-ups in the background. A manual start isn't counted against it.
 */
const MAX_RUNNING_CONVERSATIONS = 3;
/** After this long, a desktop that wanted to open a conversation has lost its claim. */
const CLAIM_MS = 125_000;
/**
 * A run completed more recently than this skips the queue's delay.
 */
const FRESH_DELIVERY_MS = 60_000;
/**
 * The wait before each attempt, so the first starts at once and there are three in all.
 */
const ATTEMPT_DELAYS_MS = [0, 250, 750];
/**
 * Five looks over about a second and a half: 50 + 100 + 200 + 400 + 800 = 1550 ms.
 */
const CREATION_RACE_DELAYS_MS = [50, 100, 200, 400, 800];
/**
 * With the pauses in `waitForTriggeredWorkspaceConversation`, 30 looks take about 13.6 seconds,
 * plus the time of the requests.
 */
const MAX_LOOKS = 30;
/**
 * Counted in a row: a look that finds the run unfinished starts the count again.
 */
const MAX_TERMINAL_LOOKS = 8;
/**
 * Written into the artifacts by `withConversationLinks`, and also how it recognizes a run that has
 * its link already.
 */
const SESSION_LINK = "workbench-session://";

/** How often one goes on in a day: perhaps its own work closes the application. */
const MAX_CONTINUATIONS = 3;

/**
 * `#goOn` calls this with no id to get the bare prefix shared by the messages of all runs.
 */
const messageIdOf = (runId: string) => `automation-run:${runId}`;
/**
 * Run R continued for the second time becomes `R:2`. `turnsOf` relies on the colon to count it
 * among the turns of R.
 */
const continuationOf = (runId: string, count: number) => `${runId}:${count}`;

/**
 * Looks for the run's first message. In a conversation that several runs share, the session's
 * existence alone doesn't show that this run is in it.
 */
const holdsRun = ({ history }: StoredWorkbenchSession, runId: string) =>
  history.some((entry) => entry.kind === "user-message" && entry.messageId === messageIdOf(runId));

/**
 * Tests the code and the text separately. Patterns with `^` and `$` need one of them to match in
 * full, while the startup pattern also finds its codes inside a longer message.
 */
const names = (failure: unknown, codes: RegExp) =>
  [failureCode(failure) ?? "", failureText(failure)].some((text) => codes.test(text));

/** A manual start and a catch-up have reached the same session at once. */
export const isWorkspaceSessionCreationRace = (failure: unknown): boolean =>
  names(failure, /^(?:WORKBENCH_SESSION_RUNNING|WORKBENCH_SESSION_ID_CONFLICT)$/);

/** The agent runtime is still starting. */
export const isRetryableWorkspaceSessionStartup = (failure: unknown): boolean =>
  names(
    failure,
    /\b(?:WORKBENCH_CLI_NOT_FOUND|WORKBENCH_CLI_UNVERIFIED|WORKBENCH_CLI_VERIFICATION_TIMEOUT|WORKBENCH_ACP_STARTUP_TIMEOUT|WORKBENCH_RUNTIME_HOST_UNAVAILABLE)\b/,
  );

/** Another attempt would fail in the same way, so the run has failed. */
const isLasting = (failure: unknown): boolean =>
  names(
    failure,
    /^(?:DIRECTORY_(?:UNAVAILABLE|SCOPE_DENIED)|WORKER_\w+|SQUAD_\w+|RUDUZOROR_ACCESS_DENIED|AUTOMATION_MODEL_REQUIRED|DESKTOP_AUTOMATION_EXECUTOR_RELEASE_REQUIRED)$/,
  );

/**
 * Only a missing session becomes undefined. Other failures are passed on, or an unreadable session
 * would look like one still to be created.
 */
async function findSession(workbench: ConversationWorkbench, id: string) {
  try {
    // The `await` is needed: without it a rejection would bypass the catch.
    return await workbench.getSession(id);
  } catch (failure) {
    if (names(failure, /^WORKBENCH_SESSION_NOT_FOUND$/)) return undefined;
    throw failure;
  }
}

/** A work item outlives the automation that has made it. */
async function findRun({ api }: AutomationScope, runId: string): Promise<AutomationRun | undefined> {
  try {
    return await api.getAutomationRunV1(runId);
  } catch (failure) {
    if (failureCode(failure) === "AUTOMATION_RUN_NOT_FOUND") return undefined;
    throw failure;
  }
}

/**
 * Used once another start has taken the id: its session may not be readable yet. Undefined means
 * that it didn't appear in time.
 */
export async function waitForWorkspaceSession(
  { workbench }: { workbench: ConversationWorkbench },
  id: string,
) {
  for (const delay of CREATION_RACE_DELAYS_MS) {
    await setTimeout(delay);
    const session = await findSession(workbench, id);
    if (session) return session;
  }
  return undefined;
}

/**
 * Holds promises rather than records, so that automations are read once for a whole recovery pass.
 */
type Contexts = Map<string, Promise<AutomationContext>>;

interface AutomationContext extends AutomationRecord {
  readonly profile: AutomationProfile | undefined;
}

/**
 * `workItemId` equals `runId` when the run itself asked for the conversation and has no work item.
 * `run` and `contexts` spare requests when the caller has them already.
 */
interface Preparation {
  readonly workspaceId: string;
  readonly workItemId: string;
  readonly runId: string;
  /** Missed runs keep to their day, to a capacity and to a delay. */
  readonly background: boolean;
  /**
   * Who was signed in when the work was ordered. `#scopeFor` compares it again after waits.
   */
  readonly expectedActorId: string;
  readonly run?: AutomationRun;
  readonly contexts?: Contexts;
}

type SessionSummary = Awaited<ReturnType<ConversationWorkbench["findSessions"]>>[number];

/** The runs of automations whose work is done in conversations on their creator's desktop. */
export class AutomationConversations {
  readonly #setup: AutomationsSetup;
  readonly #scopeOf: (workspaceId: string) => Promise<AutomationScope>;
  readonly #directories: AutomationDirectories;
  readonly #queue: AutomationRecoveryQueue;
  /**
   * Made anew for each instance, so after a restart this desktop makes its claims under another
   * id.
   */
  readonly #desktop = crypto.randomUUID();
  /** When a conversation that has been searched for failed turns had last changed. */
  readonly #searched = new Map<string, number>();

  constructor(
    setup: AutomationsSetup,
    scopeOf: (workspaceId: string) => Promise<AutomationScope>,
    directories: AutomationDirectories,
  ) {
    this.#setup = setup;
    this.#scopeOf = scopeOf;
    this.#directories = directories;
    this.#queue = new AutomationRecoveryQueue(setup.random);
  }

  #now(): number {
    return this.#setup.now?.() ?? Date.now();
  }

  /**
   * The actor is read before queueing. If someone else has signed in by the time the run's turn
   * comes, `#scopeFor` throws instead of opening it in their name.
   */
  async openWorkspaceConversation(workspaceId: string, workItemId: string, runId: string) {
    const { actorId: expectedActorId } = await this.#scopeOf(workspaceId);
    return this.#queue.serial(expectedActorId, () =>
      this.prepareWorkspaceConversation({
        workspaceId,
        workItemId,
        runId,
        background: true,
        expectedActorId,
      }),
    );
  }

  /**
   * The steps run from those that change nothing to those that do: the run and its automation, the
   * folder, a session already there, capacity, claim, creation. Undefined means that nothing is to
   * be opened here, because the run has failed, lapsed, belongs to somebody else or was opened
   * before. A thrown code stands for something that is still missing, or for a failure.
   */
  async prepareWorkspaceConversation(
    preparation: Preparation,
  ): Promise<AutomationWorkspaceConversation | undefined> {
    const { workspaceId, runId, background, expectedActorId, contexts = new Map() as Contexts } = preparation;
    const runtime = this.#setup.conversations;
    if (!runtime) return undefined;
    const workItemId = requireUuid(preparation.workItemId);
    requireUuid(runId);
    const scope = await this.#scopeFor(workspaceId, expectedActorId);
    const run = preparation.run ?? (await findRun(scope, runId));
    if (!run) return undefined;
    const status = run.status.toUpperCase();
    if (["FAILED", "CANCELLED", "SKIPPED"].includes(status)) return undefined;
    // The run stands in for a work item. It must be completed, have no work item and be marked as
    // a conversation run. If not, a finished run gives up, because nothing more will come, while
    // an unfinished one throws the pending code so that it can be asked for again.
    if (workItemId === runId) {
      const isRequested =
        status === "COMPLETED" && !run.workItem && isAutomationWorkspaceConversationRun(run);
      if (!isRequested) {
        if (isFinishedAutomationRun({ status })) return undefined;
        throw conversationFailure("AUTOMATION_WORKSPACE_RUN_PENDING");
      }
    }
    const automationId = automationIdentifier(run.automationId);
    if (automationId === undefined) throw new Error("DESKTOP_AUTOMATION_RUN_INVALID");
    const automation = await loadContext(scope, automationId, contexts);
    const { profile, triggers, createdBy } = automation;
    // Only the creator's desktop opens it, since the work is done under their login and in their
    // folder.
    if (createdBy !== scope.actorId || !opensWorkspaceConversation(profile)) return undefined;

    // Decides where the run's day ends. Without a schedule the computer's own zone counts.
    const timeZone =
      triggers.find(({ kind }) => kind === "SCHEDULE")?.timezone ??
      Intl.DateTimeFormat().resolvedOptions().timeZone;
    // Functions, not values: the clock moves on during the requests and attempts below, and a run
    // that was in time at first may have lapsed before its session is created.
    const schedule = () => automationRecoverySchedule(run, timeZone, this.#now());
    const hasLapsed = () => background && !schedule().eligible;
    if (hasLapsed()) return undefined;

    const directory = profile?.localDirectoryPath;
    const binding = await this.#directories.findWorkspaceConversationBinding(scope, automationId, directory);
    // Thrown outside the try below, so the run isn't reported as failed and can still open once a
    // folder has been chosen.
    if (!binding) throw conversationFailure(DIRECTORY_REQUIRED);
    try {
      const { tenantId, actorId } = scope;
      // Inside the try, so that a refusal such as DIRECTORY_UNAVAILABLE is reported as the run's
      // failure.
      await runtime.directories.approve(
        { path: binding.directory, bookmark: binding.bookmark },
        { tenantId, workspaceId, actorId },
      );
      const reuses = profile?.reuseConversation === true;
      // With reuse, every run of the automation gets the same session id; otherwise each work item
      // has its own.
      const sessionId = localAutomationConversationSessionId(reuses ? automationId : workItemId);
      const existing = await findSession(runtime.workbench, sessionId);
      // A reused session is there from the second run on, so it must also hold this run's message.
      // If it doesn't, the run is queued into it below.
      if (existing?.workspaceId === workspaceId && (!reuses || holdsRun(existing, runId))) {
        await reportOpened(scope, run);
        return { sessionId, title: existing.title || automation.title, created: false };
      }
      // Another desktop has opened it, or the user has deleted it since.
      if (run.conversationOpenedAt !== undefined || hasLapsed()) return undefined;
      const delayKey = `${actorId}:${runId}`;
      // Capacity matters only to catch-ups. The key under which the delay is kept includes the
      // actor, since several people may use this computer.
      if (background && schedule().catchUp) await this.#requireCapacity(scope, run, delayKey);

      // Completed before the claim. A missing model or release then fails here, and no claim keeps
      // other desktops away for nothing.
      const order: WorkbenchRequest = {
        ...(await this.#orderOf(scope, automation, run)),
        directory: binding.directory,
        directoryBookmark: binding.bookmark,
        ...(existing ? { resumeSessionId: sessionId, delivery: "queue" } : { sessionId }),
        // Otherwise its dated folder would stand among the user's projects.
        directoryBinding:
          existing?.directoryBinding ?? (isManagedSelection(binding) ? "conversation" : "project"),
      };
      // The claim decides between desktops that reach the same run together. From here on the
      // others wait or give up.
      const { granted, hasStepRules } = await scope.api.claimAutomationConversationV1(runId, {
        desktop: this.#desktop,
      });
      if (!granted) {
        if (!background) return undefined;
        // Another desktop, or this one before it was closed: then nobody else would open it.
        throw conversationFailure(`AUTOMATION_WORKSPACE_RECOVERY_DELAY:${CLAIM_MS}`);
      }
      // Added only now, because the claim's answer says whether there are step rules.
      const request = { ...order, checkStep: this.#checkStep(scope, runId, hasStepRules) };
      const opened = await this.#open(request, sessionId, expectedActorId, hasLapsed);
      // The run's day ended between the attempts.
      if (!opened) return undefined;
      // False when another start won the race in `#open`. That start then does the tracking and
      // reporting.
      if (opened.created) {
        const readState = bindWorkbenchAccess(
          async () => (await runtime.workbench.getSession(opened.sessionId)).state,
        );
        // `#requireCapacity` adds the queue's active sessions to those that the workbench lists.
        if (background) this.#queue.track(actorId, opened.sessionId, readState);
        this.#queue.forget(delayKey);
        await reportOpened(scope, run);
      }
      return { ...opened, title: opened.title || automation.title };
    } catch (failure) {
      // Any other failure goes unreported, which leaves the run open for a later attempt. Both
      // kinds are thrown on.
      if (isLasting(failure)) await reportFailure(scope, run, failure, directory, automation);
      throw failure;
    }
  }

  /**
   * Shared by the first turn and by `#goOn`. The folder is left out because the first takes it
   * from the binding and the other from the session.
   */
  async #orderOf(
    scope: AutomationScope,
    automation: AutomationContext,
    run: AutomationRun,
  ): Promise<Omit<WorkbenchRequest, "directory" | "directoryBookmark">> {
    return {
      workspaceId: scope.workspaceId,
      prompt: await this.#promptFor(scope, automation, run),
      automationRunId: run.id,
      mode: "DEFAULT",
      approvalPolicy: "never",
      trustedContext: UNATTENDED_RUN,
      model: (await this.#modelFor(scope, automation.profile)) as NonNullable<WorkbenchRequest["model"]>,
    };
  }

  /** With rules, each step asks the control plane. They may come while the agent works. */
  #checkStep({ workspaceId, actorId }: AutomationScope, runId: string, hasRules = true) {
    // `hasRules` defaults to true for `#goOn`, which makes no claim and so has no answer about
    // rules. The check below runs for every step, so rules that the setup learns of later still
    // apply.
    return async (step: CheckedStep): Promise<StepVerdict> => {
      if (!hasRules && !this.#setup.hasStepRules(workspaceId)) return { isAllowed: true };
      // The login may have been renewed since.
      const { api } = await this.#scopeFor(workspaceId, actorId);
      // `runId` comes after the spread, so a step can't be checked against another run.
      return api.checkAgentStepV1({ ...step, runId });
    };
  }

  /** After the application was closed in the middle of it. False once its day is over. */
  async #goOn(
    scope: AutomationScope,
    automation: AutomationContext,
    run: AutomationRun,
    session: StoredWorkbenchSession,
  ): Promise<boolean> {
    const timeZone = run.inputSnapshot.timezone ?? Intl.DateTimeFormat().resolvedOptions().timeZone;
    // The first turn counts too, so a run that has never been continued has a count of 1.
    const turns = turnsOf(session, run.id);
    const count = turns.length;
    // If the last turn begins at entry 4, the search starts at entry 5. A message from another run
    // in a shared conversation isn't taken for the user's.
    const next = session.history.slice((turns.at(-1) ?? 0) + 1).find(({ kind }) => kind === "user-message");
    // The user has gone on with it themselves.
    if (next?.kind === "user-message" && !next.messageId?.startsWith(messageIdOf(""))) return true;
    const isToday = automationRecoverySchedule(run, timeZone, this.#now()).eligible;
    // Counts 1, 2 and 3 lead to the continuations `R:1`, `R:2` and `R:3`. At 4 this returns false,
    // and the caller reports the interruption as a failure.
    if (!isToday || count > MAX_CONTINUATIONS) return false;
    // The session keeps the folder it began in, even if the automation has been bound to another
    // since.
    const { id: resumeSessionId, directory, directoryBookmark, directoryBinding } = session;
    const { tenantId, workspaceId, actorId } = scope;
    await this.#setup.conversations?.directories.approve(
      { path: directory, bookmark: directoryBookmark },
      { tenantId, workspaceId, actorId },
    );
    // The order is spread first so that the continuation's own `automationRunId` and
    // `trustedContext` replace those of a first turn. No claim is needed, since the session
    // already lies on this desktop.
    await this.#setup.conversations?.workbench.createSession({
      ...(await this.#orderOf(scope, automation, run)),
      checkStep: this.#checkStep(scope, run.id),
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

  /**
   * To be called again after waiting: it fetches the current login and refuses if it belongs to
   * another actor.
   */
  async #scopeFor(workspaceId: string, expectedActorId: string): Promise<AutomationScope> {
    const scope = await this.#scopeOf(workspaceId);
    if (scope.actorId !== expectedActorId) throw identityChanged();
    return scope;
  }

  /** Conversations in all workspaces count, since they share the computer. */
  async #requireCapacity({ actorId }: AutomationScope, run: AutomationRun, delayKey: string): Promise<void> {
    const state = await this.#setup.identity.status();
    if (!state.authenticated || state.actorId !== actorId) throw identityChanged();
    const usable = state.workspaces.filter(({ id }) => canUseWorkbenchWorkspace(state, id));
    const sessions = await Promise.all(
      usable.map(
        async ({ id }) =>
          this.#setup.conversations?.workbench.findSessions(id, { states: RUNNING_STATES }) ?? [],
      ),
    );
    // The user's own conversations don't count.
    const running = sessions.flat().filter(({ id }) => isLocalAutomationConversation(id));
    // A set, because one session may come from both sides. If the workbench lists A and B and the
    // queue has B and C, that makes three, and the run has to wait.
    const active = new Set([...running.map(({ id }) => id), ...(await this.#queue.active(actorId))]);
    if (active.size >= MAX_RUNNING_CONVERSATIONS)
      throw conversationFailure("AUTOMATION_WORKSPACE_RECOVERY_BUSY");
    const now = this.#now();
    const deliveredAt = Date.parse(run.completedAt ?? "");
    // The control plane has already spread out what it has just delivered.
    if (now - deliveredAt < FRESH_DELIVERY_MS) return;
    // Run that completed 20 seconds ago has returned above; one from three minutes ago gets here.
    const delay = this.#queue.delay(delayKey, now);
    // The remaining milliseconds travel in the code, so the caller can tell when to try again.
    if (delay > 0) throw conversationFailure(`AUTOMATION_WORKSPACE_RECOVERY_DELAY:${delay}`);
  }

  /**
   * The profile is stored within the description, so it's taken out before the agent reads the
   * text. Without a valid executor id the runbook goes out with no mention.
   */
  async #promptFor(scope: AutomationScope, automation: AutomationContext, run: AutomationRun) {
    const runbook = automationPrompt(stripAutomationProfile(automation.description), run.inputSnapshot);
    const { executorId, executorKind, title } = automation;
    return automationIdentifier(executorId) === undefined
      ? runbook
      : workspaceAutomationPrompt(scope, executorId, title, runbook, executorKind);
  }

  /**
   * A provider without a model, or the reverse, counts as no choice.
   */
  async #modelFor(scope: AutomationScope, profile: AutomationProfile | undefined) {
    const { modelProvider: provider, modelId: model } = profile ?? {};
    return provider && model ? { provider, model } : this.defaultWorkspaceConversationModel(scope);
  }

  async defaultWorkspaceConversationModel({ api }: Pick<AutomationScope, "api">) {
    const model = await conversationModel(api);
    // One of the codes in `isLasting`, so the run is reported as failed instead of being tried
    // again.
    if (!model) throw new Error("AUTOMATION_MODEL_REQUIRED");
    return model;
  }

  async #open(
    request: WorkbenchRequest,
    sessionId: string,
    expectedActorId: string,
    hasLapsed: () => boolean,
  ): Promise<AutomationWorkspaceConversation | undefined> {
    const { workspaceId } = request;
    const runtime = this.#setup.conversations;
    for (const [attempt, delay] of ATTEMPT_DELAYS_MS.entries()) {
      await setTimeout(delay);
      // Checked before every attempt, because the wait and the attempt before it leave time for
      // another login or for the day to end.
      await this.#scopeFor(workspaceId, expectedActorId);
      if (!runtime || hasLapsed()) return undefined;
      try {
        const { id, title } = await runtime.workbench.createSession(request);
        return { sessionId: id, title: title ?? "", created: true };
      } catch (failure) {
        // The id is taken, so trying again wouldn't help. The other start's session is adopted if
        // it's in the same workspace; otherwise the failure stands.
        if (isWorkspaceSessionCreationRace(failure)) {
          const session = await waitForWorkspaceSession(runtime, sessionId);
          if (session?.workspaceId === workspaceId)
            return { sessionId, title: session.title ?? "", created: false };
          throw failure;
        }
        // Only a runtime that is still starting is worth another attempt, and after the last one
        // its failure is thrown.
        if (!isRetryableWorkspaceSessionStartup(failure) || attempt === ATTEMPT_DELAYS_MS.length - 1)
          throw failure;
      }
    }
    throw new Error("WORKBENCH_SESSION_CREATE_FAILED");
  }

  /** After a manual start. A run is terminal before its work item is linked, so it gets a few more looks. */
  async waitForTriggeredWorkspaceConversation(
    { api, workspaceId, actorId: expectedActorId }: AutomationScope,
    triggered: AutomationRun,
  ): Promise<AutomationWorkspaceConversation | undefined> {
    const { id: runId } = triggered;
    let run = triggered;
    let terminalLooks = 0;
    for (let look = 0; look < MAX_LOOKS; look += 1) {
      // Either the linked work item or, for a completed run that asked for a conversation itself,
      // the run's own id.
      const workItemId =
        automationIdentifier(run.workItem?.id) ??
        (run.status === "COMPLETED" && isAutomationWorkspaceConversationRun(run) ? runId : undefined);
      if (workItemId !== undefined) {
        // `background` is false: somebody is waiting for it, so neither the day nor the capacity
        // holds it back.
        const preparation = { workspaceId, workItemId, runId, background: false, expectedActorId, run };
        return this.prepareWorkspaceConversation(preparation);
      }
      // Eight finished looks in a row without a work item mean that none will be linked.
      terminalLooks = isFinishedAutomationRun({ status: run.status.toUpperCase() }) ? terminalLooks + 1 : 0;
      if (terminalLooks >= MAX_TERMINAL_LOOKS) return undefined;
      // Grows from 250 ms by 25 ms a look and stays at 500 ms from the eleventh on.
      await setTimeout(Math.min(250 + 25 * look, 500));
      run = await api.getAutomationRunV1(runId);
    }
    return undefined;
  }

  /** Opens what was requested while this desktop was away. Work items are left to the page, which hears of them. */
  async recoverWorkspaceConversations(workspaceId: string): Promise<AutomationRecoveryResult> {
    const conversations: AutomationWorkspaceConversation[] = [];
    const pendingRuns: AutomationRecoveryResult["pendingRuns"][number][] = [];
    let directoryAuthorizationRequired = false;
    const runtime = this.#setup.conversations;
    if (!runtime) return { conversations, pendingRuns, directoryAuthorizationRequired };
    const scope = await this.#scopeOf(workspaceId);
    const { actorId: expectedActorId, api } = scope;
    const bindings = await runtime.store.list(workspaceId, expectedActorId);
    // Without a stored folder there is nothing to recover, so the control plane isn't asked for
    // runs.
    if (bindings.length === 0) return { conversations, pendingRuns, directoryAuthorizationRequired };
    const contexts: Contexts = new Map();
    // Completed, asked for a conversation, and not yet reported as opened.
    const isRequested = (run: AutomationRun) =>
      automationIdentifier(run.id) !== undefined &&
      run.status === "COMPLETED" &&
      !run.workItem &&
      run.conversationOpenedAt === undefined &&
      isAutomationWorkspaceConversationRun(run);

    // Each automation has its own try, so one that can't be read doesn't keep the others from
    // being recovered.
    for (const { automationId } of bindings) {
      try {
        const runs = await api.listAutomationRunsV1(automationId, 200);
        const sessions = await this.#sessionsOf(workspaceId, automationId, runs);
        await this.#reportFailedTurns(scope, automationId, runs, sessions, contexts);
        for (const run of runs.toReversed().filter(isRequested)) {
          const { id: runId } = run;
          // The conversation was opened but the report got lost, so only the report is repeated.
          if (sessions.has(localAutomationConversationSessionId(runId))) {
            await reportOpened(scope, run);
            continue;
          }
          const preparation = {
            workspaceId,
            workItemId: runId,
            runId,
            background: true,
            expectedActorId,
            run,
          };
          // A failure keeps just this run waiting. Its reason goes to the caller, and the next run
          // is tried.
          try {
            const opened = await this.#queue.serial(expectedActorId, () =>
              this.prepareWorkspaceConversation({ ...preparation, contexts }),
            );
            // Conversations that were already there aren't announced as new.
            if (opened?.created) conversations.push(opened);
          } catch (failure) {
            const reason = failureText(failure);
            pendingRuns.push({ runId, workItemId: runId, reason });
            directoryAuthorizationRequired ||= reason === DIRECTORY_REQUIRED;
          }
        }
      } catch (failure) {
        if (failureCode(failure) === DIRECTORY_REQUIRED) directoryAuthorizationRequired = true;
        else
          console.warn("AUTOMATION_WORKSPACE_CONVERSATION_RECOVERY_FAILED", {
            workspaceId,
            automationId,
            failure,
          });
      }
    }
    return { conversations, pendingRuns, directoryAuthorizationRequired };
  }

  /** Only these are read: a workspace may have thousands, and this happens whenever the window is looked at. */
  async #sessionsOf(workspaceId: string, automationId: string, runs: readonly AutomationRun[]) {
    // A run may be known by its own id or by its run key, so both are looked up. `flat` drops a
    // missing key. The automation's id stands for the conversation that its runs share.
    const keys = runs.flatMap((run) => [run.id, localAutomationConversationRunKey(run) ?? []].flat());
    const ids = [automationId, ...keys].map(localAutomationConversationSessionId);
    const found = await this.#setup.conversations?.workbench.findSessions(workspaceId, { ids });
    return new Map(found?.map((session) => [session.id, session]));
  }

  /** So that the history says why a run failed, also after a restart, and the automation pauses at its limit. */
  async #reportFailedTurns(
    scope: AutomationScope,
    automationId: string,
    runs: readonly AutomationRun[],
    sessions: ReadonlyMap<string, SessionSummary>,
    contexts: Contexts,
  ): Promise<void> {
    const workbench = this.#setup.conversations?.workbench;
    const runsOf = new Map<SessionSummary, AutomationRun[]>();
    for (const run of runs.toReversed()) {
      // Only completed runs with a run key have a conversation to search.
      const key = run.status === "COMPLETED" && localAutomationConversationRunKey(run);
      if (!key) continue;
      const own = sessions.get(localAutomationConversationSessionId(key));
      // The run's own conversation comes first, then the shared one. An own conversation is read
      // only if its state is failed; a shared one is read whatever its state.
      const session = own ?? sessions.get(localAutomationConversationSessionId(automationId));
      // Others may have followed a failed turn in a conversation that the runs share.
      if (session && (!own || own.state === "failed"))
        runsOf.set(session, [...(runsOf.get(session) ?? []), run]);
    }
    for (const [{ id, updatedAt }, candidates] of runsOf) {
      // Unchanged since its last complete search, so reading the whole history again would find
      // nothing new.
      if (!workbench || this.#searched.get(id) === updatedAt) continue;
      const session = await findSession(workbench, id);
      if (!session) continue;
      let isReported = true;
      for (const run of candidates) {
        const code = failedTurnCode(session, run.id);
        if (code === undefined) continue;
        const automation = await loadContext(scope, automationId, contexts);
        // `#goOn` returns true when a continuation has been queued or the user has taken over.
        // Either way there is no failure to report.
        if (code === CONVERSATION_INTERRUPTED && (await this.#goOn(scope, automation, run, session)))
          continue;
        const { executor } = automation;
        const failure = { code, ...(executor.name && { subject: executor.name }) };
        // After one report has failed, `&&=` sends no more for this session. It then isn't marked
        // as searched, so the next pass begins with it again.
        isReported &&= await report(scope, run, { failure, hasBegun: true });
      }
      if (isReported) this.#searched.set(id, updatedAt);
    }
  }

  /** Links each run to the conversation that it has opened on this desktop. */
  async withConversationLinks(scope: AutomationScope, detail: AutomationDetail): Promise<AutomationDetail> {
    const { automation, runs } = detail;
    const workbench = this.#setup.conversations?.workbench;
    // Conversations lie on their creator's desktop, so for anybody else the detail stays as it is.
    if (!workbench || automation.createdBy !== scope.actorId) return detail;
    // The runs are linked in parallel and may share a session. Keeping the promise lets them share
    // one read as well.
    const reads = new Map<string, Promise<StoredWorkbenchSession | undefined>>();
    const read = (id: string) => {
      const session =
        reads.get(id) ??
        findSession(workbench, id).catch((failure: unknown) => {
          // An unreadable session costs its runs their link, not the whole detail.
          console.warn("AUTOMATION_WORKSPACE_ARTIFACT_READ_FAILED", { sessionId: id, failure });
          return undefined;
        });
      reads.set(id, session);
      return session;
    };
    const link = async (run: AutomationRun): Promise<AutomationRun> => {
      const key = localAutomationConversationRunKey(run);
      if (key === undefined || run.artifacts.some(({ uri }) => uri.startsWith(SESSION_LINK))) return run;
      // The run's own conversation is tried before the one shared by the automation's runs.
      for (const id of [key, automation.id].map(localAutomationConversationSessionId)) {
        const session = await read(id);
        // The shared conversation may exist without this run in it, so its message must be there.
        if (!session || !isOwnLocalSession(session, scope) || !holdsRun(session, run.id)) continue;
        const artifact = {
          id: run.id,
          artifactType: "LINK" as const,
          name: session.title?.trim() || automation.title,
          uri: SESSION_LINK + id,
          metadata: JSON.stringify({ sessionId: id }),
          createdAt: run.completedAt ?? run.createdAt,
        };
        return { ...run, artifacts: [...run.artifacts, artifact] };
      }
      return run;
    };
    return { ...detail, runs: await Promise.all(runs.map(link)) };
  }
}

/**
 * A link is meant for a conversation of the same owner and workspace that lies on this desktop,
 * not for a cloud session or one with a remote record.
 */
const isOwnLocalSession = (session: StoredWorkbenchSession, scope: AutomationScope): boolean =>
  sameWorkbenchOwner(scope, session.ownerScope) &&
  session.workspaceId === scope.workspaceId &&
  session.executionLocation !== "cloud" &&
  !session.remoteRecord;

function loadContext({ api }: AutomationScope, id: string, contexts: Contexts): Promise<AutomationContext> {
  const context =
    contexts.get(id) ??
    api
      .getAutomationV1(id)
      .then((automation) => ({ ...automation, profile: extractAutomationProfile(automation.description) }));
  // Stored before it has settled, so that later callers join the same request. A failure stays in
  // the map too and is shared until the pass ends.
  contexts.set(id, context);
  return context;
}

/**
 * Gives false instead of throwing, since a lost report mustn't undo a conversation that is already
 * open. `#reportFailedTurns` uses the result to decide whether to search again.
 */
const report = (
  { api }: AutomationScope,
  { id }: AutomationRun,
  outcome: Parameters<AutomationScope["api"]["reportAutomationConversationV1"]>[1],
): Promise<boolean> =>
  api.reportAutomationConversationV1(id, outcome).then(
    () => true,
    (failure: unknown) => {
      console.warn("AUTOMATION_CONVERSATION_NOT_REPORTED", failure);
      return false;
    },
  );

/** Otherwise its history would say tomorrow that it was missed. A report that gets lost is repeated. */
async function reportOpened(scope: AutomationScope, run: AutomationRun): Promise<void> {
  // An outcome without a failure says that the conversation was opened.
  if (run.conversationOpenedAt === undefined) await report(scope, run, {});
}

/** So that its history says why, and it pauses at its limit instead of failing every time. */
async function reportFailure(
  scope: AutomationScope,
  run: AutomationRun,
  failure: unknown,
  directory: string | undefined,
  { executor }: AutomationRecord,
): Promise<void> {
  const code = failureCode(failure) ?? "AUTOMATION_START_FAILED";
  // The subject names what the failure is about: the folder for DIRECTORY_ codes, the executor for
  // others. It's cut to 400 characters, and left out if there is none.
  const subject = code.startsWith("DIRECTORY_") ? directory : executor.name;
  await report(scope, run, { failure: { code, ...(subject && { subject: subject.slice(0, 400) }) } });
}

/** Where the turns of a run begin: the first, and those that went on after the application was closed. */
function turnsOf({ history }: Pick<StoredWorkbenchSession, "history">, runId: string): number[] {
  // The first turn must match exactly and the continuations by the id with a colon. Without the
  // colon, an id that merely begins with this one would match as well.
  const first = messageIdOf(runId);
  return history.flatMap((entry, index) =>
    entry.kind === "user-message" && (entry.messageId === first || entry.messageId?.startsWith(`${first}:`))
      ? [index]
      : [],
  );
}

/** How the last turn of a run failed, if it did. */
function failedTurnCode({ history, state }: StoredWorkbenchSession, runId: string): string | undefined {
  // Only the last turn counts: an interrupted turn that was continued is judged by its
  // continuation.
  const start = turnsOf({ history }, runId).at(-1);
  if (start === undefined) return undefined;
  // The turn ends at the next user message, whoever sent it. If it starts at entry 3 and the next
  // message is entry 8, entries 3 to 7 belong to it.
  const next = history.findIndex((entry, index) => index > start && entry.kind === "user-message");
  // No later message and a session still running: the turn isn't over, so it can't have failed
  // yet.
  if (next < 0 && automationRecoveryRunning(state)) return undefined;
  const turn = history.slice(start, next < 0 ? undefined : next);
  // The last of these entries decides. An error followed by a status or by the user's stop isn't
  // the turn's end.
  const end = turn.findLast(({ kind }) => kind === "error" || kind === "status" || kind === "user-stopped");
  if (end?.kind !== "error") return undefined;
  if (end.message === INTERRUPTED.message) return CONVERSATION_INTERRUPTED;
  // A known model failure keeps its own code. Otherwise the entry's code is used, and an error
  // without one becomes `CONVERSATION_RUNTIME`.
  return modelFailureCodeIn(end.message) ?? `CONVERSATION_${(end.code ?? "runtime").toUpperCase()}`;
}

/** The mention that hands the runbook to its executor. One that no list shows can't be mentioned. */
export async function workspaceAutomationPrompt(
  { api }: Pick<AutomationScope, "api">,
  executorId: string,
  mentionName: string,
  runbook: string,
  executorKind = "AGENT",
): Promise<string> {
  // A squad is mentioned by its own name, which has to be read first. The other kinds use the name
  // passed in, which `#promptFor` fills with the automation's title.
  if (executorKind === "SQUAD") {
    const { name } = await api.getSquadV1(executorId);
    return `${mentionToken({ type: "SQUAD", id: executorId, name })} ${runbook}`;
  }
  if (executorKind === "ORCHESTRATION")
    return `${mentionToken({ type: "ORCHESTRATION", id: executorId, name: mentionName })} ${runbook}`;
  // Only WORKER_NOT_FOUND means no. A lost connection is thrown, or it would pass for an executor
  // that can't be mentioned.
  const exists = async (read: Promise<unknown>) => {
    try {
      await read;
      return true;
    } catch (failure) {
      if (failureCode(failure) !== "WORKER_NOT_FOUND") throw failure;
      return false;
    }
  };
  // The second request is made only if the first finds nothing.
  if ((await exists(api.getAgentV1(executorId))) || (await exists(api.getDigitalEmployeeV1(executorId))))
    return `${mentionToken({ type: "AGENT", id: executorId, name: mentionName })} ${runbook}`;
  // Known to neither, so the executor can't be mentioned. With a current release the runbook goes
  // out alone; without one the thrown code is lasting, and the run is reported as failed.
  const { currentRelease } = await api.getAgentAssetOverviewV1(executorId);
  if (!currentRelease) throw new Error("DESKTOP_AUTOMATION_EXECUTOR_RELEASE_REQUIRED");
  return runbook;
}
