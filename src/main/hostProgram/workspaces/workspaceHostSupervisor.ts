/*
 * Keeps a host context for each account and workspace and answers callers from the one that
 * applies: that of the calling workbench session, else the selected one, else the initial one.
 * Reconciling, starting and ending take turns in one serial queue, so changes to the entries and
 * the selection don't interleave. Interrupting, pausing and quitting take effect at once, and
 * queued steps look at those flags when their turn comes. Events of a context reach subscribers
 * only while it is selected.
 */
import type { ExecutionLocationRollout } from "@corvane/client-sdk/runtimeIdentity/records.ts";
import type { WorkbenchOwnerScope } from "@corvane/client-sdk/identity/sessionScope.ts";
import { createSerialQueue } from "../../../shared/async/serialQueue.ts";
import type { DesktopHostDoctorReport } from "../../../shared/hostProgram/doctor.ts";
import type { DesktopHostPreferences } from "../../../shared/hostProgram/preferences.ts";
import {
  currentWorkspace,
  type DesktopAuthState,
  type SignedInState,
} from "../../../shared/identity/authState.ts";
import type { DesktopRuntimeIdentitySnapshot } from "../../../shared/runtimeIdentity/snapshot.ts";
import { currentWorkbenchAccess, withoutWorkbenchAccess } from "../../identity/ownerAccess.ts";
import type { DirectExecutionRequest } from "../../runtimeIdentity/directExecution.ts";
import type { EnqueuedDirectExecution } from "../../runtimeIdentity/supervisor/supervisor.ts";
import type { OriginAssertionConsumer } from "../executionOrigin.ts";
import { Listeners } from "../listeners.ts";
import type { ReconcileAction } from "../manager/hostManager.ts";
import { isRunning, type DesktopHostSnapshot } from "../snapshot.ts";
import type { DesktopHostSupervisorHealth } from "../supervisor/status.ts";
import type { ContextEntry, HostContext } from "./context.ts";
import { BackgroundRetirement } from "./retirement.ts";

const DEFAULT_RETIREMENT_INTERVAL_MS = 30_000;
/** How often a host in good health is reconciled all the same, as the workspace's policy may have changed. */
const POLICY_CHECK_INTERVAL_MS = 5 * 60_000;
/**
 * While the selected host is unhealthy, a repeated state counts as settled for this long, so that
 * polling pages don't set off an attempt each time.
 */
const RETRY_INTERVAL_MS = 30_000;

type EndMethod = "disconnect" | "shutdown" | "prepareForQuit" | "prepareForSessionEnd";

function scopeOf(state: DesktopAuthState): WorkbenchOwnerScope | undefined {
  const workspace = currentWorkspace(state);
  if (!state.authenticated || !workspace) return undefined;
  return { actorId: state.actorId, tenantId: workspace.tenantId, workspaceId: workspace.id };
}

/**
 * The actor is part of the key, so a1:t1:w1 and a2:t1:w1 have separate contexts, and a stop by one
 * account doesn't hold for the other.
 */
const contextKey = ({ actorId, tenantId, workspaceId }: WorkbenchOwnerScope) =>
  `${actorId}:${tenantId}:${workspaceId}`;

/**
 * The one host object that the rest of the application sees. It keeps a context for each workspace that still
 * has work: after a switch the previous worker finishes its executions in the background, and then retires.
 */
export class DesktopWorkspaceHostSupervisor {
  /**
   * Goes to the first workspace that is tracked. It also answers while nothing is selected, and
   * stays among the contexts after its entry is gone.
   */
  readonly #initial: HostContext;
  readonly #createContext: (state: SignedInState) => HostContext;
  readonly #whoIsSignedIn: () => Promise<DesktopAuthState>;
  readonly #entries = new Map<string, ContextEntry>();
  readonly #hostListeners = new Listeners<DesktopHostSnapshot>();
  readonly #identityListeners = new Listeners<DesktopRuntimeIdentitySnapshot>();
  readonly #serialize = createSerialQueue();
  readonly #retirement: BackgroundRetirement;
  #selected: ContextEntry | undefined;
  /** Whose host the user has stopped. It stays so until the user starts it, signs out or moves on. */
  #stoppedKey: string | undefined;
  /**
   * Never goes back to false: after a sign-out the next workspace gets a new context, not this one
   * again.
   */
  #initialUsed = false;
  #paused = false;
  /** How often the hosts were to end. */
  #ends = 0;
  #ending = false;
  #quitting = false;

  /** The runtime identity of the current workspace only. */
  readonly runtimeIdentity = {
    snapshot: () => this.#current().identity.snapshot(),
    checkStorage: () => this.#current().identity.checkStorage(),
    subscribe: (listener: (snapshot: DesktopRuntimeIdentitySnapshot) => void) =>
      this.#identityListeners.add(listener),
    // One turn of the queue covers both steps, so no switch can come between repairing the
    // identity and reconciling the same context's worker.
    repair: (state: DesktopAuthState) =>
      this.#serialize(async () => {
        if (!state.authenticated) throw new Error("DESKTOP_AUTH_REQUIRED");
        const { identity, supervisor } = this.#requireSelected(state.currentWorkspaceId);
        const repaired = await identity.repair(state);
        await supervisor.reconcileAfterRepair(state);
        return repaired;
      }),
    reconcile: async (state: DesktopAuthState) => {
      await this.reconcile(state);
      return this.#current().identity.snapshot();
    },
    prepareForSessionEnd: async () => {
      await this.prepareForSessionEnd();
      return this.#current().identity.snapshot();
    },
    withOriginAssertion: this.withOriginAssertion.bind(this),
  };

  constructor(
    initial: HostContext,
    createContext: (state: SignedInState) => HostContext,
    whoIsSignedIn: () => Promise<DesktopAuthState>,
    retirementIntervalMs = DEFAULT_RETIREMENT_INTERVAL_MS,
  ) {
    this.#initial = initial;
    this.#createContext = createContext;
    this.#whoIsSignedIn = whoIsSignedIn;
    // Compares the entry itself, not just its key: a workspace that was ended and tracked again
    // has a new entry under the same key, and a pass still holding the old one must leave it
    // alone.
    const canRetire = (entry: ContextEntry) =>
      !this.#paused && !this.#ending && this.#entries.get(entry.key) === entry && entry !== this.#selected;
    this.#retirement = new BackgroundRetirement(
      {
        entries: () => [...this.#entries.values()],
        isPaused: () => this.#paused,
        canRetire,
        retire: (entry) =>
          this.#serialize(async () => {
            // Asked again, as the user may have gone back to this workspace while the step waited
            // in the queue.
            if (!canRetire(entry)) return;
            await entry.context.supervisor.shutdown();
            this.#remove(entry);
          }),
      },
      retirementIntervalMs,
    );
  }

  reconcile(state: DesktopAuthState): Promise<DesktopHostSnapshot> {
    // Read when called, not when run: a reconcile queued at 4 that finds 5 on its turn just
    // returns the snapshot.
    const ends = this.#ends;
    // What has waited while the hosts were to end would only start what ends next.
    return this.#serialize(async () =>
      ends === this.#ends ? this.#run(state, "reconcile") : this.snapshot(),
    );
  }

  /** Whether there is nothing to reconcile for a state that is merely seen again, as pages poll it constantly. */
  isSettled(state: DesktopAuthState): boolean {
    const scope = scopeOf(state);
    const key = scope && contextKey(scope);
    if (key !== undefined && key === this.#stoppedKey) return true;
    const selected = this.#selected;
    if (!selected || selected.key !== key) return false;
    const { supervisor, identity } = selected.context;
    const isHealthy =
      isRunning(supervisor.snapshot()) &&
      supervisor.healthSnapshot().state === "READY" &&
      ["READY", "STOPPED"].includes(identity.snapshot().state);
    // A host reconciled 60 seconds ago is settled if healthy, being under 5 minutes, but not if
    // unhealthy, being over 30 seconds. A new entry's -Infinity gives an infinite age and a clock
    // set back a negative one; neither counts as settled.
    const age = Date.now() - selected.reconciledAt;
    return age >= 0 && age < (isHealthy ? POLICY_CHECK_INTERVAL_MS : RETRY_INTERVAL_MS);
  }

  start(state: DesktopAuthState): Promise<DesktopHostSnapshot> {
    // Cleared before queueing, so that a start requested while a quit is still ending the hosts
    // runs after it instead of being ignored.
    this.#quitting = false;
    return this.#serialize(() => this.#run(state, "start"));
  }

  restart(state: DesktopAuthState): Promise<DesktopHostSnapshot> {
    this.#quitting = false;
    this.#current().supervisor.interrupt();
    return this.#serialize(() => this.#run(state, "restart"));
  }

  disconnect(): Promise<DesktopHostSnapshot> {
    this.#interrupt();
    return this.#serialize(() => this.#endAll("disconnect"));
  }

  /** For the user's own "Stop". */
  shutdown(): Promise<DesktopHostSnapshot> {
    this.#interrupt();
    return this.#serialize(async () => {
      // Must be read before #endAll, which clears the selection. On a second stop nothing is
      // selected, and the key from the first is kept.
      this.#stoppedKey = this.#selected?.key ?? this.#stoppedKey;
      return this.#endAll("shutdown");
    });
  }

  /** As `shutdown`, but the next reconcile starts it again, unless the user had stopped it before. */
  stopForUpdate(): Promise<DesktopHostSnapshot> {
    // Neither interrupts nor raises #ends, so reconciles queued earlier still run in full first.
    return this.#serialize(() => this.#endAll("shutdown"));
  }

  prepareForSessionEnd(): Promise<DesktopHostSnapshot> {
    this.#stoppedKey = undefined;
    this.#interrupt();
    return this.#serialize(() => this.#endAll("prepareForSessionEnd"));
  }

  /** From here on a late status event cannot register the desktop again. */
  prepareForQuit(): Promise<DesktopHostSnapshot> {
    this.#quitting = true;
    this.#interrupt();
    return this.#serialize(() => this.#endAll("prepareForQuit"));
  }

  async wake(): Promise<DesktopHostSnapshot> {
    await this.#serialize(async () => {
      if (this.#isActive()) await this.#current().supervisor.wake();
    });
    // Outside the queue, because retiring takes a turn of its own, and a pass awaited within a
    // turn could wait for itself. A pause or quit may have come meanwhile, hence the second check.
    if (this.#isActive()) await this.#retirement.pass();
    return this.snapshot();
  }

  pauseForUpdate(): void {
    this.#paused = true;
    this.#retirement.cancel();
    for (const { supervisor } of this.#contexts()) supervisor.pauseForUpdate();
  }

  resumeAfterUpdateFailure(): void {
    this.#paused = false;
    for (const { supervisor } of this.#contexts()) supervisor.resumeAfterUpdateFailure();
    this.#retirement.schedule();
  }

  snapshot(): DesktopHostSnapshot {
    return this.#current().supervisor.snapshot();
  }

  /** Of all workspaces. */
  async runningExecutions(): Promise<number> {
    const counts = await Promise.all(this.#contexts().map((context) => context.runningExecutions()));
    return counts.reduce((sum, count) => sum + count, 0);
  }

  healthSnapshot(): DesktopHostSupervisorHealth {
    return this.#current().supervisor.healthSnapshot();
  }

  doctor(): DesktopHostDoctorReport {
    return this.#current().supervisor.doctor();
  }

  getPreferences(): Promise<DesktopHostPreferences> {
    return this.#current().supervisor.getPreferences();
  }

  async setPreferences(preferences: DesktopHostPreferences): Promise<DesktopHostPreferences> {
    // Leaves out the initial context, which is saved by name so that its result can be returned.
    // If one save fails the call rejects, though others may have gone through.
    const [, ...others] = this.#contexts();
    const [saved] = await Promise.all([
      this.#initial.supervisor.setPreferences(preferences),
      ...others.map(({ supervisor }) => supervisor.setPreferences(preferences)),
    ]);
    return saved;
  }

  logs(): Promise<string> {
    return this.#current().supervisor.logs();
  }

  openLogFile(): Promise<void> {
    return this.#current().supervisor.openLogFile();
  }

  async structuredLogs(): Promise<string> {
    const logs = await Promise.all(this.#contexts().map(({ supervisor }) => supervisor.structuredLogs()));
    return logs.join("");
  }

  subscribe(listener: (snapshot: DesktopHostSnapshot) => void): () => void {
    return this.#hostListeners.add(listener);
  }

  executionLocationRollout(workspaceId: string): Promise<ExecutionLocationRollout> {
    return this.#withHost(workspaceId, (supervisor) => supervisor.executionLocationRollout(workspaceId));
  }

  /** With `workspaceId`, a workspace switch in the meantime fails the call instead of redirecting it. */
  enqueueDirect(input: DirectExecutionRequest, workspaceId?: string): Promise<EnqueuedDirectExecution> {
    return this.#withHost(workspaceId, (supervisor) => supervisor.enqueueDirect(input));
  }

  /** Holds the queue until `consume` returns: it sends its one request, and must not call this supervisor. */
  withOriginAssertion<Result>(
    workspaceId: string,
    requestIntentDigest: string,
    consume: OriginAssertionConsumer<Result>,
  ): Promise<Result> {
    return this.#withHost(workspaceId, (supervisor) =>
      supervisor.withOriginAssertion(workspaceId, requestIntentDigest, consume),
    );
  }

  /** Work can begin before a page has asked who is signed in, from which the hosts learn of the workspace. */
  async #withHost<Result>(
    workspaceId: string | undefined,
    use: (supervisor: HostContext["supervisor"]) => Promise<Result>,
  ): Promise<Result> {
    if (!this.#initialUsed && this.#isActive()) {
      // Has to finish before this call queues its own step, since the reconcile needs a turn too.
      // A failure to learn who is signed in rejects the call; only the reconcile's own failure is
      // dropped.
      const state = await withoutWorkbenchAccess(this.#whoIsSignedIn);
      // What goes wrong with the worker need not concern this request.
      await withoutWorkbenchAccess(() => this.reconcile(state)).catch(() => undefined);
    }
    // The host is chosen on this step's turn, after any switch queued before it.
    return this.#serialize(() => use(this.#requireSelected(workspaceId).supervisor));
  }

  #isActive(): boolean {
    return !this.#paused && !this.#quitting;
  }

  /** A stop waits for no start. */
  #interrupt(): void {
    this.#ends += 1;
    for (const { supervisor } of this.#contexts()) supervisor.interrupt();
  }

  /** Each once, the initial one first. */
  #contexts(): HostContext[] {
    // The set drops the repeat when the initial context also belongs to an entry.
    return [...new Set([this.#initial, ...this.#entries.values().map(({ context }) => context)])];
  }

  /** A workbench session's background work reaches the host of its own workspace. */
  #ownerEntry(): ContextEntry | undefined {
    // An owner from another account than the selected one is ignored. For the same account the
    // entry may be one in the background.
    const owner = currentWorkbenchAccess()?.owner;
    return owner && owner.actorId === this.#selected?.actorId
      ? this.#entries.get(contextKey(owner))
      : undefined;
  }

  #current(): HostContext {
    return (this.#ownerEntry() ?? this.#selected)?.context ?? this.#initial;
  }

  /**
   * Unlike #current, this never falls back to the initial context. For a session of w1, still
   * tracked while w2 is selected, no id gives w1, the id w2 gives the selected host, and w3
   * throws.
   */
  #requireSelected(workspaceId: string | undefined): HostContext {
    const entry = [this.#ownerEntry(), this.#selected].find(
      (candidate) => candidate && (workspaceId === undefined || candidate.workspaceId === workspaceId),
    );
    if (!entry && this.#stoppedKey !== undefined) throw new Error("DESKTOP_HOST_STOPPED");
    if (this.#paused || !entry) throw new Error("DESKTOP_RUNTIME_IDENTITY_SCOPE_REQUIRED");
    return entry.context;
  }

  async #run(state: DesktopAuthState, action: ReconcileAction): Promise<DesktopHostSnapshot> {
    if (!this.#isActive()) return this.snapshot();
    if (!state.authenticated || !state.currentWorkspaceId) {
      this.#stoppedKey = undefined;
      // Called directly, as the public prepareForSessionEnd would queue behind the very turn that
      // is running.
      await this.#endAll("prepareForSessionEnd");
      return this.snapshot();
    }
    const scope = scopeOf(state);
    if (!scope) throw new Error("DESKTOP_RUNTIME_HANDOFF_WORKSPACE_INVALID");
    // Only a reconcile respects the user's stop. Start and restart go on and clear it, as does a
    // reconcile for another workspace.
    if (action === "reconcile" && contextKey(scope) === this.#stoppedKey) return this.snapshot();
    this.#stoppedKey = undefined;
    for (const entry of this.#entries.values()) {
      // Contexts of other accounts and of workspaces no longer listed end before a new one can
      // start. With entries for w1 and w2 and only w2 listed, w1 goes.
      const isListed = state.workspaces.some(({ id }) => id === entry.workspaceId);
      if (entry.actorId === state.actorId && isListed) continue;
      await entry.context.supervisor.prepareForSessionEnd();
      this.#remove(entry);
    }
    // A context made after the pause began would not have been paused with the others.
    if (!this.#isActive()) return this.snapshot();

    // Going back to a workspace that still works in the background takes up its entry again, with
    // no second worker beside it.
    const entry = this.#entries.get(contextKey(scope)) ?? this.#track(scope, state);
    this.#select(entry);
    // A failure is stamped too, or each poll would try again at once. The error still reaches the
    // caller.
    const snapshot = await entry.context.supervisor[action](state).finally(() => {
      entry.reconciledAt = Date.now();
    });
    // Subscribers last heard of the former workspace's identity, and the new one may not change by
    // itself.
    this.#identityListeners.emit(entry.context.identity.snapshot());
    // Not awaited, as retiring queues behind this turn.
    void this.#retirement.pass();
    this.#retirement.schedule();
    return snapshot;
  }

  #select(entry: ContextEntry): void {
    if (this.#selected && this.#selected !== entry) {
      this.#selected.context.setForeground(false);
      this.#selected.quiesced = false;
    }
    this.#selected = entry;
    entry.context.setForeground(true);
    entry.quiesced = false;
  }

  #track(scope: WorkbenchOwnerScope, state: SignedInState): ContextEntry {
    const context = this.#initialUsed ? this.#createContext(state) : this.#initial;
    this.#initialUsed = true;
    const whileSelected =
      <Value>(listeners: Listeners<Value>) =>
      (value: Value) => {
        // Tested for each event, so an entry falls silent in the background and is heard again
        // once selected, without subscribing anew.
        if (this.#selected === entry) listeners.emit(value);
      };
    const key = contextKey(scope);
    const subscriptions: (() => void)[] = [];
    const unsubscribe = () => subscriptions.forEach((end) => end());
    const { actorId, workspaceId } = scope;
    const entry: ContextEntry = {
      key,
      actorId,
      workspaceId,
      context,
      quiesced: false,
      reconciledAt: -Infinity,
      unsubscribe,
    };
    subscriptions.push(
      context.supervisor.subscribe(whileSelected(this.#hostListeners)),
      context.identity.subscribe(whileSelected(this.#identityListeners)),
    );
    this.#entries.set(key, entry);
    return entry;
  }

  /**
   * Only forgets the entry; its supervisor must have been ended first.
   */
  #remove(entry: ContextEntry): void {
    entry.unsubscribe();
    this.#entries.delete(entry.key);
    if (this.#selected === entry) this.#selected = undefined;
  }

  /** After a failure the entries stay, so that a later end tries them all again. */
  async #endAll(method: EndMethod): Promise<DesktopHostSnapshot> {
    this.#retirement.cancel();
    this.#ending = true;
    // Kept because removing the entries clears the selection, while the caller is to get the state
    // of the host just ended.
    const former = this.#current();
    // Waits for all of them, so that one rejection neither hides the others' progress nor leaves
    // #ending set too early or too long.
    const outcomes = await Promise.allSettled(
      this.#contexts().map((context) => {
        context.setForeground(false);
        return context.supervisor[method]();
      }),
    );
    this.#ending = false;
    const failed = outcomes.find((outcome) => outcome.status === "rejected");
    if (failed) throw failed.reason;
    for (const entry of this.#entries.values()) this.#remove(entry);
    return former.supervisor.snapshot();
  }
}
