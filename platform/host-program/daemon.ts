/**
 * The worker as a background process, started with a credential hand-off. Commands find it by a socket in
 * its configuration directory: unlike a stored process id, that cannot come to mean another process.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { connect, createServer, type Socket } from "node:net";
import {
  CLI_DAEMON_NOT_RUNNING,
  CLI_DEVICE_NOT_CONFIGURED,
  PROGRAM_VARIABLES,
  WORKER_VARIABLES,
} from "@corvane/client-sdk/hostProgram/commandProtocol.ts";
import { WORKER_HEALTH_FILE, workerHealth } from "@corvane/client-sdk/hostProgram/healthFile.ts";
import type { RuntimeHandoffRegistration } from "@corvane/client-sdk/runtimeIdentity/handoff.ts";
import { tryParse } from "@corvane/client-sdk/validation/parse.ts";
import { parseJson } from "@corvane/client-sdk/validation/values.ts";
import { HOST_PROGRAM_VERSION } from "./version.ts";
import { runWorker } from "./worker/worker.ts";

export const DAEMON_COMMAND = "__corvane_daemon";

// Relative to the configuration directory, whose path may be too long for a socket's address.
const SOCKET = "daemon.sock";
const PID_FILE = "daemon.pid";
const MARKER_FILE = "daemon.runtime-v2.json";
const LOG_FILE = "daemon.log";
const LOG_LINES = 200;

const CLAIM_STATES = {
  READY: "就绪",
  UNAVAILABLE: "异常",
  AUTH_REQUIRED: "需要重新登录",
  INCOMPATIBLE: "协议不兼容",
};

const readIfPresent = (file: string) => (existsSync(file) ? readFileSync(file, "utf8") : "");

/** The connection stays open until the daemon ends. */
async function findDaemon(): Promise<{ pid: number; connection: Socket } | undefined> {
  const connection = connect(SOCKET).on("error", () => undefined);
  const pid = await new Promise<number>((resolve) =>
    connection.once("data", (greeting) => resolve(Number(greeting))).once("close", () => resolve(0)),
  );
  return pid > 0 ? { pid, connection: connection.unref() } : undefined;
}

async function status(): Promise<string> {
  const pid = (await findDaemon())?.pid;
  if (pid === undefined) return "守护进程未运行";
  const health = tryParse(workerHealth, parseJson(readIfPresent(WORKER_HEALTH_FILE)));
  const claims = health?.pid === pid ? CLAIM_STATES[health.state] : "待验证";
  return `守护进程在线（PID ${pid}，版本 ${HOST_PROGRAM_VERSION}），执行认领${claims}`;
}

async function start(): Promise<string> {
  // Without a hand-off it would need a device credential, and there is no device profile.
  if (!process.env[WORKER_VARIABLES.handoffEndpoint]) throw new Error(CLI_DEVICE_NOT_CONFIGURED);
  if (await findDaemon()) throw new Error("CLI_DAEMON_ALREADY_RUNNING");
  const child = spawn(process.execPath, [process.argv[1] ?? "", DAEMON_COMMAND], {
    detached: true,
    stdio: ["ignore", "ignore", "ignore", "ipc"],
  });
  await new Promise((resolve, reject) =>
    child
      .once("message", resolve)
      .once("error", reject)
      .once("exit", () => reject(new Error("CLI_DAEMON_START_FAILED"))),
  );
  child.disconnect();
  child.unref();
  return status();
}

async function stop(): Promise<string> {
  const daemon = await findDaemon();
  if (!daemon) throw new Error(CLI_DAEMON_NOT_RUNNING);
  const ended = new Promise((resolve) => daemon.connection.ref().once("close", resolve));
  process.kill(daemon.pid, "SIGTERM");
  await ended;
  for (const file of [SOCKET, PID_FILE]) rmSync(file, { force: true });
  return status();
}

/** The registration itself is the desktop's to drain. */
async function disconnect(): Promise<string> {
  if (await findDaemon()) await stop();
  if (!existsSync(MARKER_FILE)) throw new Error(CLI_DEVICE_NOT_CONFIGURED);
  rmSync(MARKER_FILE);
  return status();
}

const COMMANDS = new Map<string, () => string | Promise<string>>([
  ["status", status],
  ["start", start],
  ["stop", stop],
  ["disconnect", disconnect],
  ["uninstall", () => "No background service is installed."],
  [
    `logs --follow false --lines ${LOG_LINES}`,
    () => readIfPresent(LOG_FILE).trimEnd().split("\n").slice(-LOG_LINES).join("\n"),
  ],
]);

/** There is no `setup` of a device profile, and no `install` as a system service. */
export async function runDaemonCommand(command: string): Promise<string> {
  const run = COMMANDS.get(command);
  if (!run) throw new Error("CLI_COMMAND_UNSUPPORTED");
  const directory = process.env[PROGRAM_VARIABLES.configDirectory];
  if (!directory) throw new Error("CLI_CONFIG_DIR_REQUIRED");
  mkdirSync(directory, { recursive: true, mode: 0o700 });
  process.chdir(directory);
  return run();
}

/** Identifies the daemon's owner to the desktop; never includes the credential. */
function writeMarker(registration: RuntimeHandoffRegistration): void {
  const {
    tenantId,
    workspaceId,
    actorId,
    logicalRuntimeId,
    registrationId,
    processBootId,
    credentialGeneration,
    totalSlots,
  } = registration;
  const marker = {
    schemaVersion: 2,
    pid: process.pid,
    tenantId,
    workspaceId,
    actorId,
    logicalRuntimeId,
    registrationId,
    processBootId,
    credentialGeneration,
    totalSlots,
  };
  writeFileSync(MARKER_FILE, JSON.stringify(marker), { mode: 0o600 });
  writeFileSync(PID_FILE, String(process.pid), { mode: 0o600 });
}

export async function runDaemon(): Promise<never> {
  rmSync(SOCKET, { force: true });
  const server = createServer((connection) =>
    connection.on("error", () => undefined).write(String(process.pid)),
  );
  await once(server.listen(SOCKET), "listening");
  return runWorker(process.env, {
    logFile: LOG_FILE,
    onRegistered(registration) {
      writeMarker(registration);
      process.send?.("registered", () => undefined);
    },
  });
}
