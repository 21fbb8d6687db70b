import { once } from "node:events";
import { existsSync } from "node:fs";
import { homedir } from "node:os";
import path from "node:path";
import { setFlagsFromString } from "node:v8";
import { PROGRAM_VARIABLES, WORKER_VARIABLES } from "@corvane/client-sdk/hostProgram/commandProtocol.ts";
import { execute } from "../execution/execute.ts";
import { HOST_PROGRAM_VERSION } from "../version.ts";
import { claimExecutions } from "./claimLoop.ts";
import { receiveRegistration } from "./handoff.ts";
import { serveLocalSkills } from "./localSkills.ts";
import { createRunner } from "./runner.ts";
import { codeOf, openStatusFiles, type Log } from "./statusFiles.ts";

const OWNER_CHECK_MS = 1000;
/** The desktop kills the worker two seconds after asking it to stop. */
const SHUTDOWN_GRACE_MS = 1800;

function isAlive(pid: number): boolean {
  try {
    return process.kill(pid, 0);
  } catch (failure) {
    return (failure as NodeJS.ErrnoException).code !== "ESRCH";
  }
}

/** Aborts when the worker is asked to stop, or the desktop is gone. */
function shutdownSignal(ownerPid: number, log: Log): AbortSignal {
  const shutdown = new AbortController();
  const stop = (reason: string) => {
    if (shutdown.signal.aborted) return;
    log("stopping", { reason });
    shutdown.abort();
    setTimeout(() => process.exit(), SHUTDOWN_GRACE_MS).unref();
  };
  for (const name of ["SIGTERM", "SIGINT", "SIGHUP"] as const) process.on(name, () => stop(name));
  // A dead desktop keeps its id until it is reaped, but its children get a new parent at once.
  const parentPid = process.ppid;
  setInterval(() => {
    if (process.ppid !== parentPid || (ownerPid > 0 && !isAlive(ownerPid))) stop("owner-gone");
  }, OWNER_CHECK_MS);
  return shutdown.signal;
}

/**
 * The only WebAssembly here is the HTTP parser. Optimizing it after a few responses costs more processor time
 * and memory than it ever saves a process that mostly waits.
 */
function keepHttpParserUnoptimized(): void {
  // Loads the network client first: a changed flag invalidates its precompiled code.
  Reflect.get(globalThis, "Headers");
  setFlagsFromString("--no-wasm-dynamic-tiering");
  setFlagsFromString("--no-wasm-tier-up");
}

export async function runWorker(environment: NodeJS.ProcessEnv): Promise<never> {
  const configDirectory = environment[PROGRAM_VARIABLES.configDirectory];
  if (!configDirectory) throw new Error("CLI_CONFIG_DIR_REQUIRED");
  const status = openStatusFiles(configDirectory);
  const { log } = status;
  const shutdown = shutdownSignal(Number(environment[WORKER_VARIABLES.ownerPid]), log);
  log("started", { version: HOST_PROGRAM_VERSION, pid: process.pid });
  keepHttpParserUnoptimized();
  try {
    const runner = createRunner(await receiveRegistration(environment));
    void serveLocalSkills(runner, shutdown);
    const agentRuntime = {
      node: environment[PROGRAM_VARIABLES.nodePath] ?? process.execPath,
      entry: environment[PROGRAM_VARIABLES.agentRuntimePath] ?? "",
    };
    const workspacesRoot = path.resolve(
      environment["CORVANE_RUNNER_WORKSPACES"]?.trim() || path.join(homedir(), ".corvane", "workspaces"),
    );
    if (existsSync(agentRuntime.entry)) {
      const context = { runner, agentRuntime, workspacesRoot, log, shutdown };
      await claimExecutions(runner, status, (assignment) => execute(context, assignment), shutdown);
    } else {
      log("agent-runtime-missing");
      status.reportHealth("UNAVAILABLE");
      if (!shutdown.aborted) await once(shutdown, "abort");
    }
    log("stopped");
    process.exit();
  } catch (failure) {
    log("failed", { code: codeOf(failure) });
    process.exit(1);
  }
}
