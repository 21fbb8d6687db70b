/*
 * Collects usage facts from the stored sessions of the current workspace owner and sends them to a
 * transport in the background. Notifications only put session ids in a pending set and arm one
 * shared timer; the run it starts reads those sessions in batches, turns them into facts and sends
 * the resulting reports one after another. The first successful run for an owner also covers every
 * listed session. Nothing is scheduled until reconcile has set an owner. A run compares its
 * owner's key with the current one between awaits, so it stops soon after a change of owner.
 */
import { setTimeout as delay } from "node:timers/promises";
import { failureCode } from "@corvane/client-sdk/errors/failures.ts";
import { workbenchOwnerKey, type WorkbenchOwnerScope } from "@corvane/client-sdk/identity/sessionScope.ts";
import type { WorkbenchUsageReport } from "@corvane/client-sdk/workbench/usageFacts.ts";
import type { DesktopAuthState } from "../../../shared/identity/authState.ts";
import type {
  WorkbenchChangeNotification,
  WorkbenchHistoryDeltaNotification,
} from "../../../shared/workbench/notifications.ts";
import type {
  StoredWorkbenchSession,
  WorkbenchSessionState,
} from "@corvane/client-sdk/workbench/sessions.ts";
import { currentWorkspaceOwner } from "../../identity/workspaceAccess.ts";
import { agentOutcomeOf, sessionUsageFacts, usageReports, type SessionUsageFacts } from "./facts.ts";

interface UsageTransport {
  report(tenantId: string, workspaceId: string, bearer: string, report: WorkbenchUsageReport): Promise<void>;
}

interface UsageSessions {
  listSessions(workspaceId: string): Promise<readonly { readonly id: string }[]>;
  /** As many of these as can be read together. */
  usageSessions(workspaceId: string, ids: readonly string[]): Promise<readonly StoredWorkbenchSession[]>;
  usageSession(sessionId: string): Promise<StoredWorkbenchSession>;
}

interface UsageReporterOptions {
  readonly incrementalDelayMilliseconds?: number;
  readonly backfillDelayMilliseconds?: number;
  readonly onFailure?: (failure: unknown, workspaceId: string) => unknown;
}

/**
 * "running" is not among them, so a change to that state schedules nothing. The type admits
 * undefined only so that a notification without a state can be looked up; it is not found.
 */
const REPORTED_STATES: ReadonlySet<WorkbenchSessionState | undefined> = new Set([
  "starting",
  "completed",
  "completed_degraded",
  "cancelled",
  "failed",
] as const);

/**
 * 120 ids are read as 50, 50 and 20, with two pauses between them.
 */
const BATCH_LENGTH = 50;
/** Thousands of conversations take their time, so that a start belongs to its user. */
const BATCH_PAUSE_MS = 100;

/** These say nothing about the session that was being read. */
const IDENTITY_FAILURE = /^(?:DESKTOP_AUTH_|WORKBENCH_IDENTITY_CHANGED|WORKBENCH_OWNER_)/;

/** Reports the signed-in owner's sessions in the background; it never fails or delays their work. */
export class DesktopWorkbenchUsageReporter {
  readonly #transport: UsageTransport;
  readonly #authentication: { loadAccessToken(): Promise<string> };
  readonly #workbench: UsageSessions;
  readonly #incrementalDelay: number;
  readonly #backfillDelay: number;
  readonly #onFailure: UsageReporterOptions["onFailure"];
  /**
   * Ids for the next run. As a set it makes many changes to one session cost one read. The ids
   * belong to the current owner's workspace.
   */
  readonly #pending = new Set<string>();
  /**
   * Owner keys whose backfill was sent completely. It outlives a change of owner, so coming back
   * to an earlier owner starts no second backfill, but it is not kept beyond this object.
   */
  readonly #backfilled = new Set<string>();
  #owner: WorkbenchOwnerScope | undefined;
  #ownerKey: string | undefined;
  /**
   * While this is set #arm does nothing, so two runs never overlap; #run arms the next one itself
   * when it ends.
   */
  #isRunning = false;
  #isDisposed = false;
  #timer: { readonly handle: NodeJS.Timeout; readonly dueAt: number } | undefined;

  constructor(
    transport: UsageTransport,
    authentication: { loadAccessToken(): Promise<string> },
    workbench: UsageSessions,
    options: UsageReporterOptions = {},
  ) {
    this.#transport = transport;
    this.#authentication = authentication;
    this.#workbench = workbench;
    this.#incrementalDelay = Math.max(0, options.incrementalDelayMilliseconds ?? 1500);
    this.#backfillDelay = Math.max(0, options.backfillDelayMilliseconds ?? 15_000);
    this.#onFailure = options.onFailure;
  }

  reconcile(state: DesktopAuthState): void {
    const owner = this.#isDisposed ? undefined : currentWorkspaceOwner(state);
    const key = owner && workbenchOwnerKey(owner);
    // Owners are compared by key, so a new state for the same owner keeps its timer and pending
    // ids. For another owner both must go, or the old ids would be read in the new workspace.
    if (key !== this.#ownerKey) {
      this.#cancelTimer();
      this.#pending.clear();
    }
    this.#owner = owner;
    this.#ownerKey = key;
    // This also gives a failed backfill its next chance, as its key is still missing from
    // #backfilled.
    if (this.#needsBackfill()) this.#arm(this.#backfillDelay);
  }

  scheduleChange(notification: WorkbenchChangeNotification): void {
    const { areas, sessionState } = notification;
    if (areas.includes("session") && REPORTED_STATES.has(sessionState)) this.#schedule(notification);
  }

  scheduleHistoryDelta(notification: WorkbenchHistoryDeltaNotification): void {
    const { entry } = notification;
    const endsAgentCall = entry.actor?.type === "AGENT" && agentOutcomeOf(entry) !== undefined;
    if (entry.kind === "user-message" || endsAgentCall) this.#schedule(notification);
  }

  dispose(): void {
    this.#isDisposed = true;
    // The flag must be set before this call: it makes the owner undefined, which cancels the
    // timer, clears the ids and lets a run in progress stop at its next check.
    this.reconcile({ authenticated: false });
  }

  #needsBackfill(): boolean {
    return this.#ownerKey !== undefined && !this.#backfilled.has(this.#ownerKey);
  }

  #schedule({ workspaceId, sessionId }: { workspaceId: string; sessionId: string }): void {
    // This also turns away everything while no owner is set.
    if (workspaceId !== this.#owner?.workspaceId) return;
    this.#pending.add(sessionId);
    this.#arm(this.#incrementalDelay);
  }

  /** Brings the next run forward, and never postpones it. */
  #arm(delay: number): void {
    // With a timer due at 15000, a change at 1000 with a delay of 1500 moves it to 2500. Another
    // at 2000 would be due at 3500 and leaves it alone, so steady changes cannot put a run off
    // forever.
    const dueAt = Date.now() + delay;
    if (this.#isRunning || (this.#timer && this.#timer.dueAt <= dueAt)) return;
    this.#cancelTimer();
    // Without unref a waiting timer would keep the process from ending.
    this.#timer = { dueAt, handle: setTimeout(() => void this.#run(), delay).unref() };
  }

  #cancelTimer(): void {
    clearTimeout(this.#timer?.handle);
    this.#timer = undefined;
  }

  async #run(): Promise<void> {
    // The fired timer must be forgotten first, since its past due time would make #arm turn down
    // every later one.
    this.#timer = undefined;
    const owner = this.#owner;
    if (!owner) return;
    const key = workbenchOwnerKey(owner);
    const isCurrent = () => key === this.#ownerKey;
    this.#isRunning = true;
    try {
      const backfill = this.#needsBackfill();
      await this.#send(owner, await this.#collect(owner, backfill, isCurrent), isCurrent);
      // Only after everything was sent, and for the same owner; otherwise the backfill stays due.
      if (backfill && isCurrent()) this.#backfilled.add(key);
    } catch (failure) {
      if (isCurrent()) this.#reportFailure(failure, owner);
    }
    // This has to come before the arming below, which would otherwise return at once.
    this.#isRunning = false;
    // Nothing could be armed during the run. A failed backfill waits for the next occasion.
    if (this.#pending.size > 0) this.#arm(this.#incrementalDelay);
    else if (!isCurrent() && this.#needsBackfill()) this.#arm(this.#backfillDelay);
  }

  async #collect(owner: WorkbenchOwnerScope, backfill: boolean, isCurrent: () => boolean) {
    // Copied and cleared before the first await, so an id that arrives during the run waits for
    // the next one and is read again in its newer state.
    const ids = new Set(this.#pending);
    this.#pending.clear();
    if (backfill) for (const { id } of await this.#workbench.listSessions(owner.workspaceId)) ids.add(id);
    const rest = [...ids];
    const collected: SessionUsageFacts[] = [];
    while (rest.length > 0 && isCurrent()) {
      for (const session of await this.#read(owner, rest.splice(0, BATCH_LENGTH), isCurrent)) {
        const facts = sessionUsageFacts(session, owner);
        if (facts) collected.push(facts);
      }
      // There is no pause after the last batch, and the waiting does not keep the process alive.
      if (rest.length > 0) await delay(BATCH_PAUSE_MS, undefined, { ref: false });
    }
    return collected;
  }

  async #read(owner: WorkbenchOwnerScope, ids: readonly string[], isCurrent: () => boolean) {
    // One call covers the batch; only ids missing from its answer are read singly below.
    const together = await this.#workbench.usageSessions(owner.workspaceId, ids);
    const known = new Map(together.map((session) => [session.id, session]));
    const sessions: StoredWorkbenchSession[] = [];
    for (const id of ids) {
      if (!isCurrent()) break;
      try {
        sessions.push(known.get(id) ?? (await this.#workbench.usageSession(id)));
      } catch (failure) {
        // One unreadable session must not end all reports of its owner.
        const code = failureCode(failure) ?? "";
        // Such a failure would meet the other sessions as well, so it leaves the loop and ends the
        // run in #run.
        if (IDENTITY_FAILURE.test(code)) throw failure;
        if (code !== "WORKBENCH_SESSION_NOT_FOUND") this.#reportFailure(failure, owner);
      }
    }
    return sessions;
  }

  async #send(owner: WorkbenchOwnerScope, facts: readonly SessionUsageFacts[], isCurrent: () => boolean) {
    if (facts.length === 0 || !isCurrent()) return;
    // Loaded once for all reports of the run, and not at all when there is nothing to send.
    const bearer = await this.#authentication.loadAccessToken();
    for (const report of usageReports(facts)) {
      // The owner can change during each await, so this is asked again before every report.
      if (!isCurrent()) return;
      await this.#transport.report(owner.tenantId, owner.workspaceId, bearer, report);
    }
  }

  #reportFailure(failure: unknown, { workspaceId }: WorkbenchOwnerScope): void {
    // The async wrapper turns a throw in the callback into a rejection, which is swallowed. It is
    // not awaited, so a slow callback holds up no run.
    (async () => this.#onFailure?.(failure, workspaceId))().catch(() => undefined);
  }
}
