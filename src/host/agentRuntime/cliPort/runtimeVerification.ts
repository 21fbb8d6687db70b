/*
 * Runs the command-line program's own check of the agent runtime and reduces the outcome to a
 * verdict with its duration. The program's JSON answer is examined strictly, and failures on the
 * way become a verdict instead of an exception. Verdicts other than verified are logged, and so
 * are slow runs.
 */
import { isRecord, isVersion } from "@corvane/client-sdk/validation/values.ts";
import {
  AGENTIC_RUNTIME_VERIFICATION_TIMEOUT_MS,
  isAgentRuntimeVerificationTimeout,
} from "../../acp/runtimeHelpers.ts";
import { executeFile } from "../../processes/programs.ts";
import type { Environment } from "../../processes/searchPath.ts";

const MAXIMUM_OUTPUT_BYTES = 256 * 1024;
const SLOW_MS = 5000;

interface Verdict {
  readonly kind: "verified" | "failed" | "timeout";
  /** Of a runtime that is whole. */
  readonly version?: string;
}

export interface AgentRuntimeVerification extends Verdict {
  readonly durationMs: number;
}

/**
 * Schema, ok, integrity and version must all hold, otherwise there is no version. Output that
 * isn't JSON throws here, which verify catches and turns into failed.
 */
function verifiedVersion(output: string): string | undefined {
  const response: unknown = JSON.parse(output);
  if (!isRecord(response) || response.schema !== "corvane.cli.v1" || response.ok !== true) return undefined;
  const { data } = response;
  if (!isRecord(data) || data.integrity !== "verified" || !isVersion(data.version)) return undefined;
  return data.version;
}

async function verify(executable: string, environment: Environment): Promise<Verdict> {
  try {
    const { stdout } = await executeFile(executable, ["--output", "json", "agent", "verify"], {
      env: environment,
      timeout: AGENTIC_RUNTIME_VERIFICATION_TIMEOUT_MS,
      maxBuffer: MAXIMUM_OUTPUT_BYTES,
      windowsHide: true,
    });
    const version = verifiedVersion(stdout);
    return version === undefined ? { kind: "failed" } : { kind: "verified", version };
  } catch (failure) {
    return { kind: isAgentRuntimeVerificationTimeout(failure) ? "timeout" : "failed" };
  }
}

/** Has the platform's command-line program check that the agent runtime is whole. Never fails. */
export async function verifyAgentRuntime(
  executable: string,
  environment: Environment,
): Promise<AgentRuntimeVerification> {
  // This clock is monotonic, so a change of the system time during the check can't distort the
  // duration.
  const start = performance.now();
  const verdict = await verify(executable, environment);
  const durationMs = Math.round(performance.now() - start);
  // The rounded duration is compared: 4999.6 ms becomes 5000 and is logged, while a verified run
  // of 1200 ms stays silent.
  if (verdict.kind !== "verified" || durationMs >= SLOW_MS) {
    console.info("[desktop-runtime] Agent Runtime 完整性校验", { durationMs, result: verdict.kind });
  }
  return { ...verdict, durationMs };
}
