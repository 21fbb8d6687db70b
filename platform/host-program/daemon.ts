/**
 * The worker as a background process: with a registration that the desktop lends, or by itself as a device
 * that a member has set up. Commands find it by a socket in its configuration directory: unlike a stored
 * process id, that cannot come to mean another process.
 */
import { spawn } from "node:child_process";
import { hash } from "node:crypto";
import { once } from "node:events";
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { setGlobalProxyFromEnv } from "node:http";
import { connect, createServer, type Socket } from "node:net";
import { homedir } from "node:os";
import { isSea } from "node:sea";
import { setTimeout as delay } from "node:timers/promises";
import { parseArgs } from "node:util";
import {
  CLI_DAEMON_NOT_RUNNING,
  CLI_DEVICE_NOT_CONFIGURED,
  DEVICE_ACCESS_TOKEN,
  PROGRAM_VARIABLES,
  RUNNER_CREDENTIAL_INVALID,
  WORKER_VARIABLES,
} from "@corvane/client-sdk/hostProgram/commandProtocol.ts";
import {
  WORKER_HEALTH_FILE,
  workerHealth,
  type WorkerHealth,
} from "@corvane/client-sdk/hostProgram/healthFile.ts";
import type { RuntimeHandoffRegistration } from "@corvane/client-sdk/runtimeIdentity/handoff.ts";
import { tryParse } from "@corvane/client-sdk/validation/parse.ts";
import { isUuid, parseJson } from "@corvane/client-sdk/validation/values.ts";
import { readProfile, removeProfile, writeProfile } from "./device/profile.ts";
import { disconnectDevice, joinAsDevice, setUpDevice } from "./device/registration.ts";
import { installService, isServiceInstalled, removeService } from "./device/service.ts";
import { completeEnvironment } from "./installation.ts";
import { text } from "./texts.ts";
import { HOST_PROGRAM_VERSION } from "./version.ts";
import { receiveRegistration } from "./worker/handoff.ts";
import { runWorker } from "./worker/worker.ts";

export const DAEMON_COMMAND = "__corvane_daemon";

const isWindows = process.platform === "win32";

// Relative to the configuration directory, whose path may be too long for a socket's address.
const SOCKET = "daemon.sock";
/** On Windows all users' programs share one space of names, in which nothing outlives its process. */
function socketAddress(): string {
  if (!isWindows) return SOCKET;
  const owner = `${homedir()}\0${process.cwd()}`.toLowerCase();
  return `\\\\.\\pipe\\corvane-daemon-${hash("sha256", owner)}`;
}
const PID_FILE = "daemon.pid";
const MARKER_FILE = "daemon.runtime-v2.json";
const LOG_FILE = "daemon.log";
const LOG_LINES = 200;

const START_FAILED = "CLI_DAEMON_START_FAILED";
const START_TIMEOUT_MS = 20_000;
const START_CHECK_MS = 200;
/** Longer than two that start at once need to see each other. */
const SETTLE_MS = 200;
/** Less than the desktop waits for the command. */
const DISCONNECT_TIMEOUT_MS = 20_000;

/** On Windows the program is one with its Node, elsewhere a script. */
const DAEMON_PROGRAM = [process.execPath, ...(isSea() ? [] : [process.argv[1] ?? ""]), DAEMON_COMMAND];

const readIfPresent = (file: string) => (existsSync(file) ? readFileSync(file, "utf8") : "");

/** Whether that process may claim work; undefined until it has asked. */
function readHealth(pid: number | undefined): WorkerHealth["state"] | undefined {
  const health = tryParse(workerHealth, parseJson(readIfPresent(WORKER_HEALTH_FILE)));
  return health?.pid === pid ? health?.state : undefined;
}

/** As the desktop has found it, or as the user has set it. Programs on this computer are reached directly. */
function useProxy(): void {
  const read = (name: string) => process.env[name] || process.env[name.toUpperCase()];
  const proxyOf = (name: string) => (read(name) || read("all_proxy"))?.replace(/^(?!.*:\/\/)/, "http://");
  setGlobalProxyFromEnv({
    http_proxy: proxyOf("http_proxy"),
    https_proxy: proxyOf("https_proxy"),
    no_proxy: [read("no_proxy"), "localhost", "127.0.0.1", "[::1]"].filter(Boolean).join(),
  });
}

/** The connection stays open until the daemon ends. */
async function findDaemon(): Promise<{ pid: number; connection: Socket } | undefined> {
  const connection = connect(socketAddress()).on("error", () => undefined);
  const pid = await new Promise<number>((resolve) =>
    connection.once("data", (greeting) => resolve(Number(greeting))).once("close", () => resolve(0)),
  );
  return pid > 0 ? { pid, connection: connection.unref() } : undefined;
}

async function status(): Promise<string> {
  const pid = (await findDaemon())?.pid;
  const isService = isServiceInstalled();
  if (pid === undefined) {
    if (!readProfile() && !existsSync(MARKER_FILE)) throw new Error(CLI_DEVICE_NOT_CONFIGURED);
    return text(isService ? "stoppedService" : "stopped");
  }
  const claims = text(`claims.${readHealth(pid) ?? "UNKNOWN"}`);
  const values = { pid: String(pid), version: HOST_PROGRAM_VERSION, claims };
  return text(isService ? "onlineAsService" : "online", values);
}

/** Stops what runs with the former profile or service, or with a lent registration. A device goes on if the change fails. */
async function replaceDaemon(change: () => Promise<void>): Promise<void> {
  const wasRunning = (await findDaemon()) !== undefined;
  if (wasRunning) await stop();
  try {
    await change();
  } catch (failure) {
    if (wasRunning) await start().catch(() => undefined);
    throw failure;
  }
}

/** Run once, with an API token for it or the access token of the desktop's user, neither of which is kept. */
async function setUp(flags: Flags): Promise<string> {
  const { "server-url": serverUrl, "workspace-id": workspaceId, "desktop-managed": desktopManaged } = flags;
  const accessToken = process.env[DEVICE_ACCESS_TOKEN];
  const url = URL.parse(serverUrl ?? "");
  const isPlain = url?.href === `${url?.origin}${url?.pathname}`;
  if (!url || !isPlain || !/^https?:$/.test(url.protocol) || !isUuid(workspaceId))
    throw new Error("CLI_ARGUMENTS_INVALID");
  if (!accessToken) throw new Error("CLI_ACCESS_TOKEN_REQUIRED");
  const place = {
    serverUrl: url.href.replace(/\/$/, ""),
    workspaceId,
    desktopManaged: desktopManaged === "true",
  };
  await replaceDaemon(async () => {
    useProxy();
    writeProfile(await setUpDevice(place, accessToken, readProfile()));
  });
  rmSync(MARKER_FILE, { force: true });
  return text("setUp");
}

function spawnDaemon() {
  const [program = "", ...words] = DAEMON_PROGRAM;
  const { [DEVICE_ACCESS_TOKEN]: _, ...env } = process.env;
  return spawn(program, words, { detached: true, env, stdio: ["ignore", "ignore", "ignore", "ipc"] });
}

/** With a registration that the desktop lends for this run. */
async function startWithHandoff(): Promise<string> {
  if (await findDaemon()) throw new Error("CLI_DAEMON_ALREADY_RUNNING");
  const child = spawnDaemon();
  await new Promise((resolve, reject) =>
    child
      .once("message", resolve)
      .once("error", reject)
      .once("exit", () => reject(new Error(START_FAILED))),
  );
  child.disconnect();
  child.unref();
  return status();
}

/** Waits for the platform's answer to the device that has just started. One that is out of reach may come back. */
async function awaitDevice(): Promise<string> {
  for (const end = Date.now() + START_TIMEOUT_MS; Date.now() < end; await delay(START_CHECK_MS)) {
    const state = readHealth((await findDaemon())?.pid);
    if (state === "AUTH_REQUIRED") throw new Error(RUNNER_CREDENTIAL_INVALID);
    if (state) break;
  }
  if (!(await findDaemon())) throw new Error(START_FAILED);
  return status();
}

async function start(): Promise<string> {
  if (process.env[WORKER_VARIABLES.handoffEndpoint]) return startWithHandoff();
  if (!readProfile()) throw new Error(CLI_DEVICE_NOT_CONFIGURED);
  if (isServiceInstalled()) return install();
  const running = await findDaemon();
  if (readHealth(running?.pid) === "READY") return status();
  if (running) await stop();
  const child = spawnDaemon();
  child.disconnect();
  child.unref();
  return awaitDevice().catch(async (failure: unknown) => {
    if (await findDaemon()) await stop();
    throw failure;
  });
}

async function install(): Promise<string> {
  if (!readProfile()) throw new Error(CLI_DEVICE_NOT_CONFIGURED);
  await replaceDaemon(() => installService(DAEMON_PROGRAM));
  return awaitDevice();
}

async function uninstall(): Promise<string> {
  if (!isServiceInstalled()) return text("noService");
  await removeService();
  return text("serviceRemoved");
}

async function stop(): Promise<string> {
  const daemon = await findDaemon();
  if (!daemon) throw new Error(CLI_DAEMON_NOT_RUNNING);
  const ended = new Promise((resolve) => daemon.connection.ref().once("close", resolve));
  // Windows ends a process at any signal, unheard.
  if (isWindows) daemon.connection.write("stop");
  else process.kill(daemon.pid, "SIGTERM");
  await ended;
  for (const file of [SOCKET, PID_FILE]) rmSync(file, { force: true });
  return text("stopped");
}

/** A registration that the desktop has lent is the desktop's to drain. */
async function disconnect(): Promise<string> {
  const device = readProfile();
  if (!device && !existsSync(MARKER_FILE)) throw new Error(CLI_DEVICE_NOT_CONFIGURED);
  if (await findDaemon()) await stop();
  if (device) {
    useProxy();
    await disconnectDevice(device, AbortSignal.timeout(DISCONNECT_TIMEOUT_MS));
    await uninstall();
    removeProfile();
  }
  rmSync(MARKER_FILE, { force: true });
  return text("stopped");
}

function logs({ lines }: Flags): string {
  const count = Number(lines) || LOG_LINES;
  return readIfPresent(LOG_FILE).trimEnd().split("\n").slice(-count).join("\n");
}

type Flags = Readonly<Record<string, string | undefined>>;

/** Each command with the options that it takes. */
const COMMANDS = new Map<string, [run: (flags: Flags) => string | Promise<string>, ...options: string[]]>([
  ["status", [status]],
  // The application's address is for a person who would sign in there; the desktop has done that.
  ["setup", [setUp, "server-url", "app-url", "workspace-id", "desktop-managed"]],
  ["start", [start]],
  ["stop", [stop]],
  ["disconnect", [disconnect]],
  ["install", [install]],
  ["uninstall", [uninstall]],
  ["logs", [logs, "follow", "lines"]],
]);

function parseFlags(words: readonly string[], names: readonly string[]): Flags {
  try {
    const options = Object.fromEntries(names.map((name) => [name, { type: "string" } as const]));
    return parseArgs({ args: [...words], options }).values;
  } catch {
    throw new Error("CLI_ARGUMENTS_INVALID");
  }
}

function enterConfigDirectory(): void {
  completeEnvironment();
  const directory = process.env[PROGRAM_VARIABLES.configDirectory] ?? "";
  mkdirSync(directory, { recursive: true, mode: 0o700 });
  process.chdir(directory);
  process.env[PROGRAM_VARIABLES.configDirectory] = process.cwd();
}

export async function runDaemonCommand([name = "", ...words]: readonly string[]): Promise<string> {
  const [run, ...options] = COMMANDS.get(name) ?? [];
  if (!run) throw new Error("CLI_COMMAND_UNSUPPORTED");
  const flags = parseFlags(words, options);
  enterConfigDirectory();
  return run(flags);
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
  writePrivately(MARKER_FILE, JSON.stringify(marker));
}

/** Anew, since an older file keeps its mode, and a link leads elsewhere. */
function writePrivately(file: string, text: string): void {
  rmSync(file, { force: true });
  writeFileSync(file, text, { mode: 0o600, flag: "wx" });
}

/** A service starts in no particular directory, and anew after a failure. */
export async function runDaemon(): Promise<never> {
  enterConfigDirectory();
  const isLent = process.env[WORKER_VARIABLES.handoffEndpoint] !== undefined;
  const device = isLent ? undefined : readProfile();
  // Two may be started at the same time, as by a person and by the system. The later one takes the socket.
  if (!(isLent || device) || (await findDaemon())) process.exit();
  // What an earlier process has left, whose id this one may have.
  for (const file of [SOCKET, WORKER_HEALTH_FILE]) rmSync(file, { force: true });
  const server = createServer((connection) => {
    connection.on("error", () => undefined).write(String(process.pid));
    connection.on("data", () => process.emit("SIGTERM", "SIGTERM") || process.exit());
  });
  await once(server.listen(socketAddress()), "listening").catch((failure: NodeJS.ErrnoException) => {
    if (failure.code === "EADDRINUSE") process.exit();
    throw failure;
  });
  await delay(SETTLE_MS);
  if ((await findDaemon())?.pid !== process.pid) process.exit();
  return runWorker(process.env, {
    logFile: LOG_FILE,
    async register(health, shutdown) {
      useProxy();
      writePrivately(PID_FILE, String(process.pid));
      if (device) return joinAsDevice(device, health, shutdown);
      const registration = await receiveRegistration(process.env);
      writeMarker(registration);
      process.send?.("registered", () => undefined);
      return registration;
    },
  });
}
