/*
 * Sends a request as JSON to a child process and parses what it prints as the response. A non-zero
 * exit code, a kill (which leaves the code null) and output that can't be parsed all end in the
 * same error.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { parseJson } from "@corvane/client-sdk/validation/values.ts";
import type { DevelopmentCommand } from "../../main/developmentInput/service.ts";
import { createAgenticChildEnvironment } from "../processes/childEnvironment.ts";
import type { Environment } from "../processes/searchPath.ts";
import { signalProcessTree } from "../processes/stopTree.ts";

const TIMEOUT_MS = 120_000;
const MAX_OUTPUT_BYTES = 16 * 1024 * 1024;

/** Runs the agent runtime's development-workspace command, one process for each request. */
export const developmentCommand =
  (nodePath: string, script: string, environment: Environment): DevelopmentCommand =>
  async (request) => {
    const child = spawn(nodePath, [script], {
      env: createAgenticChildEnvironment(environment, nodePath),
      stdio: ["pipe", "pipe", "ignore"],
      detached: process.platform !== "win32",
      windowsHide: true,
    });
    // The kill reaches descendants outside Windows because `detached` made the child a group
    // leader. One left alive could hold stdout open and delay `close`.
    const kill = () => signalProcessTree(child, "SIGKILL");
    const timer = setTimeout(kill, TIMEOUT_MS);
    const chunks: Buffer[] = [];
    let length = 0;
    child.stdout.on("data", (chunk: Buffer) => {
      // Dropped chunks count too, so the total stays over the limit once past it. Exactly
      // 16,777,216 bytes are still accepted.
      length += chunk.length;
      if (length > MAX_OUTPUT_BYTES) kill();
      else chunks.push(chunk);
    });
    // A command that ends early is reported through its exit code.
    child.stdin.on("error", () => undefined).end(JSON.stringify(request));
    // `close` comes after stdout has ended, while `exit` may come with output still unread. A
    // failed start rejects here with its own error.
    const [code] = await once(child, "close").finally(() => clearTimeout(timer));
    const response = code === 0 ? parseJson(Buffer.concat(chunks).toString()) : undefined;
    if (response === undefined) throw new Error("WORK_DEVELOPMENT_INPUT_INVALID");
    return response;
  };
