import { createHash } from "node:crypto";
import { homedir } from "node:os";
import path from "node:path";

/**
 * Where the host program runs executions: each has the folder `<attempt>/<fencing token>`, with the agent's own
 * folder "workspace", its conversation in "session", and notes on what it is for and whose it is.
 */
export const executionFoldersRoot = (environment: NodeJS.ProcessEnv): string =>
  path.resolve(
    environment["CORVANE_RUNNER_WORKSPACES"]?.trim() || path.join(homedir(), ".corvane", "workspaces"),
  );

/** Beside them: which of other people's programs an owner has let start. */
export const startApprovalsFolder = (root: string, ownerKey: string): string =>
  path.join(root, "start-approvals", createHash("sha256").update(ownerKey).digest("hex"));

export const EXECUTION_NOTES = { use: "use", owner: "owner" } as const;

/** What an execution's folder is still for. Only there lies what could not be delivered. */
export type ExecutionFolderUse = "finished" | "working" | "undelivered";
