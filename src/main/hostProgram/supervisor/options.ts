/*
 * Turns the caller's partial options into complete settings, so the rest of the supervisor needs
 * no defaults or range checks of its own. Numbers and doctor metadata are validated and fail with
 * a code that names the bad option. The clock, wait, random and timer functions are taken as
 * given, which lets a test put in its own.
 */
import { parse } from "@corvane/client-sdk/validation/parse.ts";
import { integer, list } from "@corvane/client-sdk/validation/schemas.ts";
import * as z from "zod/mini";
import { sleep } from "../../../shared/async/sleep.ts";
import {
  CAPABILITY_STATUSES,
  MODEL_EGRESS_MODES,
  SANDBOX_MODES,
  type DesktopHostCapabilities,
} from "../../../shared/hostProgram/doctor.ts";
import type { DesktopHostLogSink } from "./structuredLog.ts";

/**
 * Three delays allow four attempts. The last comes 5250 ms after the first, not counting the time
 * the attempts take.
 */
const DEFAULT_RETRY_DELAYS_MS = [250, 1000, 4000];
const DEFAULT_CIRCUIT_OPEN_MS = 30_000;
/**
 * Shorter than the general period, for failures that availabilityFailure() recognises.
 */
const DEFAULT_AVAILABILITY_CIRCUIT_OPEN_MS = 5000;
const DEFAULT_HEALTH_CHECK_MS = 2000;
const DEFAULT_MAXIMUM_LOG_LINES = 200;

export interface DesktopHostDoctorMetadata extends DesktopHostCapabilities {
  readonly runnerVersion: string;
  readonly agenticRuntimeVersion: string;
}

export interface SupervisorSettings {
  readonly retryDelaysMs: readonly number[];
  readonly circuitOpenMs: number;
  readonly availabilityCircuitOpenMs: number;
  readonly healthCheckMs: number;
  readonly maximumInMemoryLogLines: number;
  readonly doctor: DesktopHostDoctorMetadata;
  readonly logSink?: DesktopHostLogSink;
  readonly now: () => number;
  readonly wait: (milliseconds: number) => Promise<void>;
  readonly random: () => number;
  readonly schedule: (callback: () => void, milliseconds: number) => unknown;
  readonly cancelScheduled: (handle: unknown) => void;
}

/**
 * Only the doctor metadata has no default, so it is the one option a caller must give.
 */
export type DesktopHostSupervisorOptions = Partial<SupervisorSettings> & Pick<SupervisorSettings, "doctor">;

/**
 * At most eight delays of up to a minute each. An empty list is valid and means that the first
 * failure is not retried.
 */
const retryDelays = z.readonly(list(integer(0, 60_000), 8));
/**
 * Excludes zero, which would make the health check a busy loop or leave a circuit open for no
 * time.
 */
const positiveInteger = integer(1);
/**
 * Needs at least one character that is not white space, so a blank version is refused.
 */
const version = z.string().check(z.regex(/\S/), z.maxLength(120));
const status = z.enum(CAPABILITY_STATUSES);
const doctorMetadata = z.object({
  runnerVersion: version,
  agenticRuntimeVersion: version,
  sandbox: z.readonly(z.object({ mode: z.enum(SANDBOX_MODES), status })),
  modelEgress: z.readonly(z.object({ mode: z.enum(MODEL_EGRESS_MODES), status })),
});

/**
 * Defaults replace undefined only; a null reaches the validation. The default timer is
 * unreferenced, so a pending health check does not keep the process alive.
 */
export function resolveSupervisorSettings({
  retryDelaysMs = DEFAULT_RETRY_DELAYS_MS,
  circuitOpenMs = DEFAULT_CIRCUIT_OPEN_MS,
  availabilityCircuitOpenMs = DEFAULT_AVAILABILITY_CIRCUIT_OPEN_MS,
  healthCheckMs = DEFAULT_HEALTH_CHECK_MS,
  maximumInMemoryLogLines = DEFAULT_MAXIMUM_LOG_LINES,
  doctor,
  logSink,
  now = Date.now,
  wait = sleep,
  random = Math.random,
  schedule = (callback, milliseconds) => setTimeout(callback, milliseconds).unref(),
  cancelScheduled = (handle) => clearTimeout(handle as NodeJS.Timeout),
}: DesktopHostSupervisorOptions): SupervisorSettings {
  return {
    retryDelaysMs: parse(retryDelays, retryDelaysMs, "DESKTOP_HOST_SUPERVISOR_RETRY_INVALID"),
    circuitOpenMs: parse(positiveInteger, circuitOpenMs, "DESKTOP_HOST_SUPERVISOR_CIRCUIT_INVALID"),
    availabilityCircuitOpenMs: parse(
      positiveInteger,
      availabilityCircuitOpenMs,
      "DESKTOP_HOST_SUPERVISOR_AVAILABILITY_CIRCUIT_INVALID",
    ),
    healthCheckMs: parse(positiveInteger, healthCheckMs, "DESKTOP_HOST_SUPERVISOR_HEALTH_CHECK_INVALID"),
    maximumInMemoryLogLines: parse(
      positiveInteger,
      maximumInMemoryLogLines,
      "DESKTOP_HOST_SUPERVISOR_LOG_LIMIT_INVALID",
    ),
    doctor: parse(doctorMetadata, doctor, "DESKTOP_HOST_SUPERVISOR_DOCTOR_INVALID"),
    logSink,
    now,
    wait,
    random,
    schedule,
    cancelScheduled,
  };
}
