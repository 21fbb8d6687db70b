/*
 * Keeps the supervisor's visible condition by combining its own state with the current snapshots
 * of identity and daemon. A transition replaces the frozen health record and writes a log line
 * from it; publishing is a separate step that derives the snapshot for listeners from that record.
 * Callers therefore make the transition first and publish afterwards. The reconcile loop and the
 * health check set the last failure code directly, and later records fall back on it.
 */
import { present } from "@corvane/client-sdk/validation/values.ts";
import type {
  DesktopHostDoctorReport,
  DesktopHostSupervisorState,
} from "../../../shared/hostProgram/doctor.ts";
import type { DesktopRuntimeIdentitySnapshot } from "../../../shared/runtimeIdentity/snapshot.ts";
import { Listeners } from "../listeners.ts";
import { cloneDaemonSnapshot, type DesktopHostSnapshot, type HostBinding } from "../snapshot.ts";
import { retryableSupervisorFailure, safeEvent, safeFailureCode, supervisorFailureCode } from "./failures.ts";
import type { SupervisorSettings } from "./options.ts";
import { serializeDesktopHostSupervisorLog } from "./structuredLog.ts";

/**
 * In these states a known failure code replaces the daemon's own state. DEGRADED is absent, so the
 * daemon's state stays visible while a retry is pending.
 */
const FAILED_STATES = new Set<DesktopHostSupervisorState>([
  "FAILED",
  "CIRCUIT_OPEN",
  "REAUTH_REQUIRED",
  "OWNERSHIP_CONFLICT",
  "VERSION_INCOMPATIBLE",
]);

export interface DesktopHostSupervisorHealth {
  readonly schemaVersion: 1;
  readonly state: DesktopHostSupervisorState;
  readonly platform: DesktopRuntimeIdentitySnapshot["platform"];
  readonly updatedAt: string;
  readonly workspaceId?: string;
  readonly identity: DesktopRuntimeIdentitySnapshot;
  readonly daemon: DesktopHostSnapshot;
  /**
   * Zero in the initial record and when an open circuit refuses a reconcile; otherwise 1 unless
   * the transition gives a number.
   */
  readonly attempt: number;
  readonly retryAt?: string;
  readonly lastFailureCode?: string;
}

interface TransitionDetails {
  readonly attempt?: number;
  readonly failureCode?: string;
  /** Epoch milliseconds. */
  readonly retryAt?: number;
}

interface Observed {
  readonly daemon: { snapshot(): DesktopHostSnapshot };
  readonly identity: { snapshot(): DesktopRuntimeIdentitySnapshot };
}

/**
 * Gives UTC text, so 0 becomes 1970-01-01T00:00:00.000Z. A time that is not a valid date throws a
 * RangeError.
 */
const isoTime = (milliseconds: number) => new Date(milliseconds).toISOString();

/** What a supervisor shows of itself: health record, published snapshot, structured log and doctor report. */
export class SupervisorStatus {
  /** Of the last successful reconcile; none after a drain. */
  activeBinding: HostBinding | undefined;
  /** Survives until the next successful pass. */
  lastFailureCode: string | undefined;
  readonly listeners = new Listeners<DesktopHostSnapshot>();
  readonly #observed: Observed;
  readonly #settings: SupervisorSettings;
  readonly #logLines: string[] = [];
  #health: DesktopHostSupervisorHealth;
  /**
   * JSON text of the last snapshot emitted, kept to suppress repeats.
   */
  #published = "";

  constructor(observed: Observed, settings: SupervisorSettings) {
    this.#observed = observed;
    this.#settings = settings;
    // Reads both snapshots and the clock, so the two fields above must be assigned first.
    this.#health = this.#createHealth("STOPPED", { attempt: 0 });
  }

  get health(): DesktopHostSupervisorHealth {
    return this.#health;
  }

  /**
   * The code depends on the identity and daemon at the moment of the call, not on the failure
   * alone.
   */
  codeOf(failure: unknown): string {
    return supervisorFailureCode(
      failure,
      this.#observed.identity.snapshot(),
      this.#observed.daemon.snapshot(),
    );
  }

  isRetryable(failure: unknown): boolean {
    const { identity, daemon } = this.#observed;
    return retryableSupervisorFailure(failure, identity.snapshot(), daemon.snapshot());
  }

  /** Logs, but publishes nothing. */
  transition(state: DesktopHostSupervisorState, event: string, details: TransitionDetails = {}): void {
    // The log line takes its time and states from this record, so both describe the same moment.
    // Their failure codes can differ: the record falls back on the last code, while the line
    // carries only one passed with this transition.
    const health = (this.#health = this.#createHealth(state, details));
    const line = serializeDesktopHostSupervisorLog({
      schemaVersion: 1,
      timestamp: health.updatedAt,
      component: "desktop-host-supervisor",
      event: safeEvent(event),
      state,
      platform: health.platform,
      workspaceId: health.workspaceId,
      identityState: health.identity.state,
      registrationId: health.identity.registrationId,
      daemonState: health.daemon.state,
      attempt: health.attempt,
      failureCode: details.failureCode && safeFailureCode(details.failureCode),
      retryAt: health.retryAt,
    });
    // One line is added at a time, so removing one is enough: with a limit of 3, the fourth push
    // returns 4 and the oldest line goes.
    if (this.#logLines.push(line) > this.#settings.maximumInMemoryLogLines) this.#logLines.shift();
    try {
      this.#settings.logSink?.append(line);
    } catch {
      // Diagnostics never disturb the host's lifecycle.
    }
  }

  async flushLog(): Promise<void> {
    try {
      await this.#settings.logSink?.flush?.();
    } catch {
      // A failing disk never blocks the quit.
    }
  }

  structuredLogs(): string {
    // Lines already end in a newline, so they are joined without a separator.
    return this.#logLines.join("");
  }

  /** Shows a failure of the supervisor even where the manager's own snapshot says `stopped`. */
  observable(snapshot: DesktopHostSnapshot): DesktopHostSnapshot {
    // The record's code comes first because it belongs to the current state; the mutable field may
    // have changed since the last transition.
    const code = this.#health.lastFailureCode ?? this.lastFailureCode;
    if (!code || !FAILED_STATES.has(this.#health.state)) return cloneDaemonSnapshot(snapshot);
    return Object.freeze(
      cloneDaemonSnapshot({ ...snapshot, state: "failed", message: safeFailureCode(code) }),
    );
  }

  publish(snapshot: DesktopHostSnapshot): void {
    const observable = this.observable(snapshot);
    const json = JSON.stringify(observable);
    // Compares content, not object identity: a health check that observes nothing new stays
    // silent.
    if (json === this.#published) return;
    // Stored before emitting, so a listener that publishes the same content again does not cause
    // another round.
    this.#published = json;
    this.listeners.emit(observable);
  }

  /**
   * Identity and runner details are read afresh, whereas the supervisor state and workspace come
   * from the last transition. The two can differ if the daemon has changed since then.
   */
  doctor(): DesktopHostDoctorReport {
    const { platform, state, registrationId, logicalRuntimeId, readiness } =
      this.#observed.identity.snapshot();
    const daemon = this.#observed.daemon.snapshot();
    const { runtimeId, version, desiredVersion } = daemon;
    const { runnerVersion, agenticRuntimeVersion, sandbox, modelEgress } = this.#settings.doctor;
    return Object.freeze(
      present<DesktopHostDoctorReport>({
        schemaVersion: 1,
        capturedAt: isoTime(this.#settings.now()),
        platform,
        supervisorState: this.#health.state,
        workspaceId: this.#health.workspaceId,
        identity: present({ state, registrationId, logicalRuntimeId, readiness }),
        runner: present({ state: daemon.state, runtimeId, version, desiredVersion }),
        versions: { runner: runnerVersion, agenticRuntime: agenticRuntimeVersion },
        capabilities: { sandbox, modelEgress },
        lastFailureCode: this.lastFailureCode,
      }),
    );
  }

  /**
   * Defaults also apply to values passed as undefined, so a missing failure code becomes the last
   * known one. The workspace comes from the identity, then the daemon's binding, then the last
   * successful reconcile, so it can still be named when the identity has none.
   */
  #createHealth(
    state: DesktopHostSupervisorState,
    { attempt = 1, failureCode = this.lastFailureCode, retryAt }: TransitionDetails,
  ): DesktopHostSupervisorHealth {
    const identity = this.#observed.identity.snapshot();
    const daemon = this.#observed.daemon.snapshot();
    return Object.freeze(
      present<DesktopHostSupervisorHealth>({
        schemaVersion: 1,
        state,
        platform: identity.platform,
        updatedAt: isoTime(this.#settings.now()),
        workspaceId: identity.workspaceId ?? daemon.binding?.workspaceId ?? this.activeBinding?.workspaceId,
        identity: { ...identity },
        daemon: cloneDaemonSnapshot(daemon),
        attempt,
        retryAt: retryAt === undefined ? undefined : isoTime(retryAt),
        lastFailureCode: failureCode && safeFailureCode(failureCode),
      }),
    );
  }
}
