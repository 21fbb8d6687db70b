/*
 * Feeds a member's past messages to the companion's learning, one per step, and records the result
 * of each with the conversations. A window can ask for `state` and `advance` itself, while
 * `reconcile` and `scheduleChange` set a timer that visits the signed-in member's workspaces in
 * turn. Both ways meet in `advance`, which runs once at a time for each member and workspace. The
 * login is checked again after waits, so that a result isn't recorded for someone else. A
 * generation number tells a running tick that its list of workspaces has been replaced.
 */
import {
  companionMemoryBatchWindow,
  companionMemorySourceErrorCode,
  pastMessageRequest,
} from "@corvane/client-sdk/digitalCompanion/memory/history.ts";
import type { CompanionMemoryOperation } from "@corvane/client-sdk/digitalCompanion/memory/requests.ts";
import {
  parseCompanionMemoryState,
  type CompanionMemoryState,
  type MemorySourceSyncState,
} from "@corvane/client-sdk/digitalCompanion/memoryResponses.ts";
import { isCount, valueAt } from "@corvane/client-sdk/validation/values.ts";
import type { Locale } from "@corvane/localization/locales.ts";
import type { DesktopAuthState } from "../../../shared/identity/authState.ts";
import type { WorkbenchChangeNotification } from "../../../shared/workbench/notifications.ts";
import { localScope, type LocalIdentity } from "../../identity/localScope.ts";
import { identityChanged } from "../../identity/ownerAccess.ts";
import type { DesktopWorkbench } from "../../workbench/desktopWorkbench.ts";
import type { WorkbenchMemorySource, CompanionMemorySourcePage } from "../../workbench/sessionStore.ts";
import { TERMINAL_SESSION_STATES } from "../conversations/sessions.ts";

interface HistoryScope {
  readonly workspaceId: string;
  readonly actorId: string;
  readonly locale: Locale;
}

export interface MemoryHistoryOptions {
  readonly identity: LocalIdentity;
  /** Runs as the member whose history it is. */
  readonly history: Pick<
    DesktopWorkbench,
    "memorySourcesPage" | "markMemorySource" | "skipMemorySources" | "retryMemorySources"
  >;
  readonly request: (
    workspaceId: string,
    actorId: string,
    request: CompanionMemoryOperation<"state"> | CompanionMemoryOperation<"learn-history">,
  ) => Promise<unknown>;
  readonly reportFailure?: (failure: unknown, workspaceId: string) => void;
}

const keyOf = (workspaceId: string, actorId: string) => `${actorId}:${workspaceId}`;
/**
 * A blocked history isn't work: the background leaves it alone until someone calls `advance` for
 * it.
 */
const hasWork = ({ phase }: MemorySourceSyncState) => phase === "scanning" || phase === "learning";

/**
 * The order decides: learning that is off hides everything else. With 2 pending and no item handed
 * out the phase is "blocked", and with 2 pending and one item it is "scanning".
 */
function phaseOf({ pending, items }: CompanionMemorySourcePage, learningEnabled: boolean) {
  if (!learningEnabled) return "disabled";
  if (pending === 0) return "complete";
  return items.length === 0 ? "blocked" : "scanning";
}

/**
 * The version joins those of the history and of the policy, so a change in either makes an older
 * one stale. `learningEnabled` comes separately because a pause on this desktop can overrule the
 * policy.
 */
function syncState(
  page: CompanionMemorySourcePage,
  policy: CompanionMemoryState,
  learningEnabled: boolean,
): MemorySourceSyncState {
  return {
    version: `${page.version}:${policy.version}`,
    memoryVersion: policy.memoryVersion,
    learningEnabled,
    phase: phaseOf(page, learningEnabled),
    processedSourceCount: page.processed,
    totalSourceCount: page.total,
    pendingSourceCount: page.pending,
    failedSourceCount: page.failed,
    learnedFactCount: 0,
    unsupportedSourceCount: 0,
    errorCode: page.errorCode ?? "",
  };
}

/**
 * Lets the companion learn from what its member said in past conversations, one message at a time. What is
 * done is kept with the conversations, so it goes on from there after a restart.
 */
export class DesktopCompanionMemoryHistoryService {
  readonly #options: MemoryHistoryOptions;
  /**
   * Where learning was switched off on this desktop and hasn't been resumed. Held in memory only.
   */
  readonly #paused = new Set<string>();
  readonly #advances = new Map<string, Promise<MemorySourceSyncState>>();
  /** The batch window in which each scope has nothing left to do. */
  readonly #doneIn = new Map<string, string>();
  #scopes: readonly HistoryScope[] = [];
  /**
   * Index of the scope that the next tick serves.
   */
  #next = 0;
  #timer: NodeJS.Timeout | undefined;
  /**
   * Keeps `#arm` from setting a timer during a tick, which sets the next one itself when it ends.
   */
  #isTicking = false;
  /** Rises with each change of the scopes. */
  #generation = 0;
  #isStopped = false;
  #isDisposed = false;

  constructor(options: MemoryHistoryOptions) {
    this.#options = options;
  }

  async state(workspaceId: string, actorId: string, locale: Locale): Promise<MemorySourceSyncState> {
    const { history, request } = this.#options;
    const key = keyOf(workspaceId, actorId);
    const verify = await this.#identify(workspaceId, actorId);
    const policy = parseCompanionMemoryState(
      await request(workspaceId, actorId, { operation: "state", locale }),
    );
    await verify();
    // The skipping comes before the key is removed. If it fails, the scope stays paused, and the
    // next call tries again before anything said meanwhile can be learned.
    if (policy.learningEnabled && this.#paused.has(key)) {
      // Resumed on another desktop: what was said here meanwhile stays unlearned.
      await history.skipMemorySources(workspaceId);
      await verify();
      this.#paused.delete(key);
    }
    // One item is enough: the counts cover the whole history, and the item only shows whether
    // anything can be handed out.
    const page = await history.memorySourcesPage(workspaceId, 1, 1);
    await verify();
    // Asks for the pause again, as `learningTransition` may have set it during the waits above.
    return syncState(page, policy, policy.learningEnabled && !this.#paused.has(key));
  }

  /** Learns from one message at most. A call while another runs gets that one's result. */
  advance(
    workspaceId: string,
    actorId: string,
    locale: Locale,
    version: string,
    isRetry = false,
  ): Promise<MemorySourceSyncState> {
    const key = keyOf(workspaceId, actorId);
    const running = this.#advances.get(key);
    // Version and `isRetry` of the second call are ignored here; it gets what the first one leads
    // to.
    if (running) return running;
    // The promise that is kept includes the removal, so whoever has awaited it can start the next
    // step at once. A failed step is removed too.
    const advance = this.#advanceOne({ workspaceId, actorId, locale }, version, isRetry).finally(() =>
      this.#advances.delete(key),
    );
    this.#advances.set(key, advance);
    return advance;
  }

  /** The member has switched learning on or off. What is said while it is off is never learned. */
  async learningTransition(workspaceId: string, actorId: string, enabled: boolean): Promise<void> {
    const key = keyOf(workspaceId, actorId);
    const verify = await this.#identify(workspaceId, actorId);
    // Paused before the first wait that follows, so a `state` call in between already reports
    // learning as off.
    if (!enabled) this.#paused.add(key);
    // Also runs when learning is switched on after a pause, to skip what was said during it. Only
    // then is the pause lifted. Switching on without a pause skips nothing.
    if (this.#paused.has(key)) await this.#options.history.skipMemorySources(workspaceId);
    await verify();
    if (enabled) this.#paused.delete(key);
    this.#armForNextWindow();
  }

  /** Learns in the background for whoever has signed in, in all of their workspaces. */
  reconcile(state: DesktopAuthState): void {
    if (this.#isStopped) return;
    // Raises the generation as well, so a tick that is still running won't record its result for
    // the new scopes.
    this.#disarm();
    this.#scopes = [];
    this.#next = 0;
    if (state.authenticated) {
      const { actorId, locale, workspaces, currentWorkspaceId } = state;
      const isCurrent = ({ id }: { readonly id: string }) => id === currentWorkspaceId;
      // The current workspace comes first, and the others keep their order.
      this.#scopes = [...workspaces.filter(isCurrent), ...workspaces.filter((each) => !isCurrent(each))].map(
        ({ id }) => ({ workspaceId: id, actorId, locale }),
      );
    }
    // During a tick this does nothing. The tick then sees the new generation and sets the timer
    // itself.
    this.#arm(0);
  }

  scheduleChange({ areas, sessionState, workspaceId, ownerScope }: WorkbenchChangeNotification): void {
    // Only sessions that start running or have ended count, and only in a scope that is being
    // served for the same member.
    const isTold =
      areas.includes("session") &&
      sessionState !== undefined &&
      (sessionState === "running" || TERMINAL_SESSION_STATES.has(sessionState)) &&
      this.#scopes.some(
        (scope) => scope.workspaceId === workspaceId && scope.actorId === ownerScope?.actorId,
      );
    if (isTold) this.#armForNextWindow();
  }

  /** For good; windows that are still open can go on asking. */
  stopBackground(): void {
    this.#isStopped = true;
    this.#disarm();
    this.#scopes = [];
  }

  dispose(): void {
    this.stopBackground();
    this.#isDisposed = true;
    this.#paused.clear();
  }

  /** Returns a check that the same login still stands behind the call. */
  async #identify(workspaceId: string, actorId: string): Promise<() => Promise<void>> {
    // Asks before and after the read, because the service may be disposed of while it waits.
    const whileRunning = async <Result>(read: () => Promise<Result>): Promise<Result> => {
      const requireRunning = () => {
        if (this.#isDisposed) throw new Error("COMPANION_MEMORY_LOCAL_SOURCE_STOPPED");
      };
      requireRunning();
      const result = await read();
      requireRunning();
      return result;
    };
    const scopeOf = localScope(this.#options.identity, { denied: identityChanged().message, isForAll: true });
    const scope = await whileRunning(() => scopeOf(workspaceId));
    // The login has to belong to the member named by the caller, and not merely have access to the
    // workspace.
    if (scope.actorId !== actorId) throw identityChanged();
    return () => whileRunning(scope.verify);
  }

  async #advanceOne(
    { workspaceId, actorId, locale }: HistoryScope,
    version: string,
    isRetry: boolean,
  ): Promise<MemorySourceSyncState> {
    const { history } = this.#options;
    const verify = await this.#identify(workspaceId, actorId);
    const state = await this.state(workspaceId, actorId, locale);
    // The caller's version must match what holds now, so a step decided on an outdated view is
    // refused before anything is changed.
    if (state.version !== version) throw new Error("COMPANION_MEMORY_LOCAL_SOURCE_VERSION_CONFLICT");
    await verify();
    if (state.learningEnabled) {
      // A direct call with the current version also lifts a block without `isRetry`. The
      // background doesn't get this far when blocked, as `hasWork` is false then.
      if (isRetry || state.phase === "blocked") await history.retryMemorySources(workspaceId);
      // Read again because a retry may have made messages available that the state didn't show.
      const [source] = (await history.memorySourcesPage(workspaceId, 1, 1)).items;
      if (!source) return state;
      await this.#learn(workspaceId, actorId, source, verify);
    } else await history.skipMemorySources(workspaceId);
    // Read anew after the step, so the version returned is the one the next call has to give.
    return this.state(workspaceId, actorId, locale);
  }

  async #learn(
    workspaceId: string,
    actorId: string,
    source: WorkbenchMemorySource,
    verify: () => Promise<void>,
  ): Promise<void> {
    const { history, request, reportFailure } = this.#options;
    const { sessionId, contentHash, sourceSequence, text, occurredAt } = source;
    try {
      await verify();
      const message = { sourceSequence, text, at: occurredAt };
      const answer = await request(workspaceId, actorId, pastMessageRequest(sessionId, contentHash, message));
      // An answer without a proper version counts as a failure, and the message isn't marked as
      // completed.
      if (!isCount(valueAt(answer, "version"))) throw new Error("COMPANION_MEMORY_LEARNING_RESPONSE_INVALID");
      // Between the answer and the mark, so a login that changed during the request completes
      // nothing.
      await verify();
      await history.markMemorySource(workspaceId, source, "completed");
    } catch (failure) {
      // If the login has changed, this throws out of the method, and the message keeps its status.
      // Otherwise the failure ends here: it is marked and reported, and `advance` still resolves.
      await verify();
      // A message that was changed or deleted meanwhile is looked at again as it is then.
      await history
        .markMemorySource(workspaceId, source, "failed", companionMemorySourceErrorCode(failure))
        .catch(() => undefined);
      reportFailure?.(failure, workspaceId);
    }
  }

  #disarm(): void {
    clearTimeout(this.#timer);
    this.#timer = undefined;
    this.#generation += 1;
  }

  /**
   * There is one timer at most, and one already set keeps its time even if the new delay is
   * shorter. That is why `reconcile` disarms first. `unref` lets the process end while the timer
   * is waiting.
   */
  #arm(delay: number): void {
    if (this.#isStopped || this.#timer || this.#isTicking || this.#scopes.length === 0) return;
    this.#timer = setTimeout(() => {
      // Cleared before the tick, since `#arm` would otherwise take the spent timer for a waiting
      // one.
      this.#timer = undefined;
      void this.#tick();
    }, delay).unref();
  }

  #armForNextWindow(): void {
    const now = new Date();
    this.#arm(companionMemoryBatchWindow(now).nextAt - now.getTime());
  }

  async #tick(): Promise<void> {
    const scope = this.#scopes[this.#next];
    if (!scope) return;
    this.#isTicking = true;
    // Moved on before the work, so a scope that fails doesn't hold up the next. With two scopes
    // the index goes 0, 1, 0.
    this.#next = (this.#next + 1) % this.#scopes.length;
    const generation = this.#generation;
    const key = keyOf(scope.workspaceId, scope.actorId);
    // Taken before the work: a step that runs on into the next window counts for the one in which
    // it began.
    const { id } = companionMemoryBatchWindow(new Date());
    let isLeft = false;
    try {
      // A scope that is done in this window is passed over without a request.
      isLeft = this.#doneIn.get(key) !== id && (await this.#serve(scope, generation));
    } catch (failure) {
      // `isLeft` stays false after a failure, so the scope rests until another window.
      this.#options.reportFailure?.(failure, scope.workspaceId);
    }
    this.#isTicking = false;
    // The scopes were replaced meanwhile. Nothing is noted as done, and the new list starts at
    // once.
    if (generation !== this.#generation) return this.#arm(0);
    if (!isLeft) this.#doneIn.set(key, id);
    if (isLeft || this.#next !== 0) this.#arm(0);
    else this.#armForNextWindow();
  }

  /** Whether more is left to learn. */
  async #serve({ workspaceId, actorId, locale }: HistoryScope, generation: number): Promise<boolean> {
    const state = await this.state(workspaceId, actorId, locale);
    // Nothing more is done for a scope from a replaced list; the tick starts over with the new
    // one.
    if (generation !== this.#generation) return false;
    if (!state.learningEnabled) await this.#options.history.skipMemorySources(workspaceId);
    // Without work `advance` isn't called. Otherwise the state after the step tells whether
    // another message is waiting.
    return hasWork(state) && hasWork(await this.advance(workspaceId, actorId, locale, state.version));
  }
}
