import { failureText } from "@corvane/client-sdk/errors/failures.ts";

/** The agent runtime is still starting, which a busy computer may not have had the time for. */
export const isRetryableWorkspaceSessionStartup = (failure: unknown): boolean =>
  /\b(?:WORKBENCH_CLI_NOT_FOUND|WORKBENCH_CLI_UNVERIFIED|WORKBENCH_CLI_VERIFICATION_TIMEOUT|WORKBENCH_ACP_STARTUP_TIMEOUT|WORKBENCH_RUNTIME_HOST_UNAVAILABLE)\b/.test(
    failureText(failure),
  );
