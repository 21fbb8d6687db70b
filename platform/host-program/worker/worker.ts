import { once } from "node:events";
import { existsSync } from "node:fs";
import { PROGRAM_VARIABLES, WORKER_VARIABLES } from "@corvane/client-sdk/hostProgram/commandProtocol.ts";
import { executionFoldersRoot } from "@corvane/node/executionFolders.ts";
import { AgentProcesses } from "../execution/agentProcess.ts";
import { execute } from "../execution/execute.ts";
import { removeFinishedFolders } from "../execution/retention.ts";
import { HOST_PROGRAM_VERSION } from "../version.ts";
import { claimExecutions } from "./claimLoop.ts";
import { receiveRegistration } from "./handoff.ts";
import { serveLocalSkills } from "./localSkills.ts";
import { plainFetch } from "./plainFetch.ts";
import { createRunner, type RunnerRegistration } from "./runner.ts";
import { codeOf, openStatusFiles, type Log, type StatusFiles } from "./statusFiles.ts";

/** Only a fallback: the desktop's end breaks the open requests to its bridge, which prompts a check. */
const OWNER_CHECK_MS = 10_000;
/** The desktop kills the worker two seconds after asking it to stop. */
const SHUTDOWN_GRACE_MS = 1800;

function isAlive(pid: number): boolean {
  try {
    return process.kill(pid, 0);
  } catch (failure) {
    return (failure as NodeJS.ErrnoException).code !== "ESRCH";
  }
}

/** `shutdown` aborts when the worker is asked to stop, or the desktop is gone. A daemon has no owner. */
function watchForShutdown(ownerPid: number, log: Log) {
  const shutdown = new AbortController();
  const stop = (reason: string) => {
    if (shutdown.signal.aborted) return;
    log("stopping", { reason });
    shutdown.abort();
    setTimeout(() => process.exit(), SHUTDOWN_GRACE_MS).unref();
  };
  for (const name of ["SIGTERM", "SIGINT", "SIGHUP"] as const) process.on(name, () => stop(name));
  // On Windows, which can send none of them.
  if (ownerPid > 0) process.on("disconnect", () => stop("disconnected"));
  // A dead desktop keeps its id until it is reaped, but its children get a new parent at once.
  const parentPid = process.ppid;
  const checkOwner = () => {
    if (ownerPid > 0 && (process.ppid !== parentPid || !isAlive(ownerPid))) stop("owner-gone");
  };
  setInterval(checkOwner, OWNER_CHECK_MS);
  return { shutdown: shutdown.signal, checkOwner };
}

/** By then the desktop has started. */
const CLEAN_UP_DELAY_MS = 5 * 60_000;
const CLEAN_UP_INTERVAL_MS = 24 * 60 * 60_000;

interface WorkerOptions {
  readonly logFile?: string;
  /** By default the desktop hands its registration over. */
  readonly register?: (status: StatusFiles, shutdown: AbortSignal) => Promise<RunnerRegistration>;
}

export async function runWorker(
  environment: NodeJS.ProcessEnv,
  { logFile, register = () => receiveRegistration(environment) }: WorkerOptions = {},
): Promise<never> {
  const configDirectory = environment[PROGRAM_VARIABLES.configDirectory];
  if (!configDirectory) throw new Error("CLI_CONFIG_DIR_REQUIRED");
  const status = openStatusFiles(configDirectory, logFile);
  const { log } = status;
  const { shutdown, checkOwner } = watchForShutdown(Number(environment[WORKER_VARIABLES.ownerPid]), log);
  log("started", { version: HOST_PROGRAM_VERSION, pid: process.pid });
  try {
    const runner = createRunner(await register(status, shutdown), (url, init) =>
      plainFetch(url, init).catch((failure: unknown) => {
        checkOwner();
        throw failure;
      }),
    );
    void serveLocalSkills(runner, shutdown);
    const agentRuntime = {
      node: environment[PROGRAM_VARIABLES.nodePath] ?? process.execPath,
      entry: environment[PROGRAM_VARIABLES.agentRuntimePath] ?? "",
    };
    const workspacesRoot = executionFoldersRoot(environment);
    const cleanUp = () => void removeFinishedFolders(workspacesRoot);
    setTimeout(cleanUp, CLEAN_UP_DELAY_MS).unref();
    setInterval(cleanUp, CLEAN_UP_INTERVAL_MS).unref();
    if (existsSync(agentRuntime.entry)) {
      const agents = new AgentProcesses(agentRuntime, workspacesRoot);
      const context = { runner, agents, workspacesRoot, log, shutdown };
      await claimExecutions(runner, status, (assignment) => execute(context, assignment), shutdown);
    } else {
      log("agent-runtime-missing");
      status.reportHealth("UNAVAILABLE");
      if (!shutdown.aborted) await once(shutdown, "abort");
    }
    log("stopped");
    process.exit();
  } catch (failure) {
    if (shutdown.aborted) process.exit();
    log("failed", { code: codeOf(failure) });
    process.exit(1);
  }
}
