/*
 * Turns the caller's partial settings into a complete set, with defaults for clock, randomness,
 * timers and delays, and rejects values the supervisor could not run with. Clock and timers are
 * functions, so a caller can replace them.
 */
import { randomBytes, randomUUID } from "node:crypto";
import { isBoundedErrorCode, isCount, isUuid } from "@corvane/client-sdk/validation/values.ts";
import type { RuntimeIdentityPlatform } from "../../../shared/runtimeIdentity/snapshot.ts";

export interface SupervisorOptions {
  readonly platform: RuntimeIdentityPlatform;
  /** Set when the packaged runtime that requester V2 needs is missing or unverified. */
  readonly v2RuntimeFailureCode?: string | undefined;
  readonly processBootIdFactory?: () => string;
  /**
   * Takes precedence over the factory, which is called only when this is absent.
   */
  readonly processBootId?: string;
  readonly now?: () => number;
  readonly randomBytes?: (size: number) => Uint8Array;
  readonly wait?: (delayMs: number) => Promise<void>;
  /**
   * The length matters as well as the values, since the drain code uses it as its number of
   * retries.
   */
  readonly retryDelaysMs?: readonly number[];
  readonly heartbeatIntervalMs?: number;
  readonly heartbeatBackoffMs?: readonly number[];
  readonly drainTimeoutMs?: number;
  readonly drainHeartbeatIntervalMs?: number;
  readonly schedule?: (callback: () => void, delayMs: number) => unknown;
  readonly cancelScheduled?: (handle: unknown) => void;
}

export interface ResolvedOptions extends Required<Omit<SupervisorOptions, "v2RuntimeFailureCode">> {
  readonly v2RuntimeFailureCode?: string | undefined;
}

const DEFAULTS: Omit<ResolvedOptions, "platform" | "processBootId"> = {
  processBootIdFactory: () => randomUUID(),
  now: () => Date.now(),
  randomBytes,
  wait: (delayMs) => new Promise((resolve) => setTimeout(resolve, delayMs)),
  retryDelaysMs: [100, 300],
  heartbeatIntervalMs: 30_000,
  heartbeatBackoffMs: [1000, 3000, 10_000, 30_000],
  drainTimeoutMs: 30_000,
  drainHeartbeatIntervalMs: 5000,
  // unref keeps a pending heartbeat from holding the process open.
  schedule: (callback, delayMs) => setTimeout(callback, delayMs).unref(),
  cancelScheduled: (handle) => clearTimeout(handle as NodeJS.Timeout),
};

const isPositive = (value: number) => isCount(value) && value >= 1;

export function resolveOptions(given: SupervisorOptions): ResolvedOptions {
  // Given values are spread last and so replace the defaults.
  const options = { ...DEFAULTS, ...given };
  const { v2RuntimeFailureCode, heartbeatIntervalMs, drainTimeoutMs, drainHeartbeatIntervalMs } = options;
  if (v2RuntimeFailureCode !== undefined && !isBoundedErrorCode(v2RuntimeFailureCode)) {
    throw new Error("RUNTIME_IDENTITY_V2_RUNTIME_FAILURE_CODE_INVALID");
  }
  // Settled once here, so every reader of the resolved options sees the same boot id.
  const processBootId = options.processBootId ?? options.processBootIdFactory();
  if (!isUuid(processBootId)) throw new Error("RUNTIME_IDENTITY_PROCESS_BOOT_INVALID");
  if (!isPositive(heartbeatIntervalMs)) throw new Error("RUNTIME_IDENTITY_HEARTBEAT_INTERVAL_INVALID");
  if (!isPositive(drainTimeoutMs)) throw new Error("RUNTIME_IDENTITY_DRAIN_TIMEOUT_INVALID");
  // An interval longer than the timeout would leave no room for a full pause between two drain
  // heartbeats. Equal values are allowed and give one cycle.
  if (!isPositive(drainHeartbeatIntervalMs) || drainHeartbeatIntervalMs > drainTimeoutMs) {
    throw new Error("RUNTIME_IDENTITY_DRAIN_HEARTBEAT_INTERVAL_INVALID");
  }
  return { ...options, processBootId };
}
