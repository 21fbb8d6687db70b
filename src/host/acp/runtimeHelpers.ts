import { isRecord } from "@corvane/client-sdk/validation/values.ts";
import { encodePowerShell, powerShellLiteral } from "../processes/powerShell.ts";
import { isCleanAbsolutePath } from "../processes/searchPath.ts";

/** Rules around starting the agent runtime. */

export { AGENT_RUNTIME_STEP_SCENARIOS as WORKBENCH_AGENT_STEP_SCENARIOS } from "@corvane/client-sdk/workbench/stepPolicy.ts";

/** Callers within this time after a verification share its result: one screen calls several times. */
export const AGENTIC_CLI_VERIFICATION_REUSE_WINDOW_MS = 2000;
/** The first one after an installation reads thousands of files, which a scanner may look into. */
export const AGENTIC_RUNTIME_VERIFICATION_TIMEOUT_MS = 60_000;

/** A function, so that a check after an await isn't narrowed to the earlier result. */
export const abortRequested = (signal: AbortSignal | undefined): boolean => signal?.aborted === true;

export const isAcpStartupTimeout = (failure: unknown): boolean =>
  failure instanceof Error && failure.message.startsWith("WORKBENCH_ACP_STARTUP_TIMEOUT:");

/** Whether the program was ended because it took too long. */
export function isAgentRuntimeVerificationTimeout(failure: unknown): boolean {
  if (!isRecord(failure)) return false;
  const { code, killed, signal } = failure;
  return code === "ETIMEDOUT" || (killed === true && (!signal || signal === "SIGTERM"));
}

export function requireAbsoluteRuntimePath(path: string, platform: NodeJS.Platform): string {
  if (isCleanAbsolutePath(path, platform)) return path;
  throw new Error("WORKBENCH_AGENTIC_RUNTIME_PATH_INVALID");
}

function pathLiteral(path: string): string {
  if (path === "" || /[\0\r\n]/.test(path)) throw new Error("WORKBENCH_MODEL_SETUP_PATH_INVALID");
  return powerShellLiteral(path);
}

/**
 * The runtime's own setup of its models, as PowerShell takes an encoded command. A runtime that is a
 * script is run by the executable; otherwise the executable knows its runtime itself.
 */
export function createWindowsModelSetupCommand(executable: string, cwd: string, script?: string): string {
  const setup = script === undefined ? "agent setup" : `${pathLiteral(script)} setup`;
  return encodePowerShell(`& ${pathLiteral(executable)} ${setup} --cwd ${pathLiteral(cwd)}`);
}
