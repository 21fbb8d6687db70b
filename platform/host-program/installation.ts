import { existsSync } from "node:fs";
import { homedir } from "node:os";
import path from "node:path";
import { isSea } from "node:sea";
import { PROGRAM_VARIABLES } from "@corvane/client-sdk/hostProgram/commandProtocol.ts";
import { resolveSharedCliConfigRoot } from "@corvane/node/cliConfigRoot.ts";

/** In the resources directory, or where the install script puts it. */
const RUNTIME_FOLDERS = ["../agentic-cli", "../lib/corvane/agentic-cli"];

export const findAgentRuntime = (): string | undefined =>
  RUNTIME_FOLDERS.map((each) => path.join(import.meta.dirname, each)).find(existsSync);

/** What the desktop sets, and nobody does in a terminal. */
export function completeEnvironment(environment = process.env): void {
  const { configDirectory, agentRuntimePath, nodePath } = PROGRAM_VARIABLES;
  const variant = environment["CORVANE_APP_VARIANT"] === "development" ? "development" : "production";
  environment[configDirectory] ||= resolveSharedCliConfigRoot(process.platform, environment, homedir(), {
    variant,
  });
  // On Windows the program contains its script, and can run no other.
  if (isSea()) environment[nodePath] ||= path.join(import.meta.dirname, "node.exe");
  const runtime = findAgentRuntime();
  if (runtime !== undefined) environment[agentRuntimePath] ||= path.join(runtime, "dist/index.js");
}
