/*
 * Drives `ShellDesktopHostPort` in embedded-only mode against a program installed in a temporary
 * folder, with `WORKER_MODE` choosing how that program behaves. Each test gets a fresh, already
 * bound port from `setUp`, then starts, stops or inspects it. Results are judged from the
 * snapshots, from the process being alive or gone, and from files under `profile`, where the
 * program leaves what it received and the port leaves its log.
 */
import { randomUUID } from "node:crypto";
import { existsSync } from "node:fs";
import { chmod, readFile, rm, writeFile } from "node:fs/promises";
import path from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { temporaryFolder } from "../../testing/temporaryFolder.ts";
import { installProgram, isAlive } from "../testing/program.ts";
import { ShellDesktopHostPort } from "./shellHostPort.ts";

const binding = { actorId: randomUUID(), workspaceId: randomUUID() };
const registration = {
  ...binding,
  tenantId: randomUUID(),
  logicalRuntimeId: randomUUID(),
  registrationId: randomUUID(),
  processBootId: randomUUID(),
  credentialGeneration: 1,
  totalSlots: 4,
  serverUrl: "https://api.example.com",
  credential: "c".repeat(43),
};

/**
 * The environment holds a search key and a config directory that must not reach the worker, so
 * that a test can look for their values in what the program received.
 */
async function setUp(mode = "READY") {
  const root = await temporaryFolder();
  const port = new ShellDesktopHostPort({
    cli: await installProgram(root),
    root,
    platform: "darwin",
    embeddedOnly: true,
    environment: { WORKER_MODE: mode, BRAVE_SEARCH_API_KEY: "inherited", CORVANE_CONFIG_DIR: "/elsewhere" },
    requesterRuntimeBridge: { serverUrl: "http://127.0.0.1:1", token: "bridge-token" },
  });
  // Registered before any worker exists, so a test whose assertion fails midway still leaves no
  // process behind.
  onTestFinished(() => port.stop());
  await port.bindRequesterRuntime(binding);
  return { root, port, inConfig: (name: string) => path.join(root, "profile", name) };
}

test("the worker gets its credential through the hand-off alone, and ends with the disconnect", async () => {
  const { port, inConfig } = await setUp();
  await port.startRequesterRuntime(registration);
  const running = await port.inspect();
  expect(running).toMatchObject({
    state: "running",
    binding,
    version: "1.2.3",
    executionClaimRetrying: false,
  });
  const { env, reply } = JSON.parse(await readFile(inConfig("received.json"), "utf8"));
  // The address is the bridge's and not the one in `registration`: the port replaces it before the
  // hand-off.
  expect(reply).toMatchObject({ credential: registration.credential, serverUrl: "http://127.0.0.1:1" });
  expect(env).toMatchObject({
    CORVANE_DESKTOP_BRIDGE_TOKEN: "bridge-token",
    CORVANE_EMBEDDED_TASK_RUNTIME: "1",
  });
  // `c{43}` is the credential itself, so this also shows that it did not travel in the
  // environment.
  expect(JSON.stringify(env)).not.toMatch(/inherited|elsewhere|c{43}/);

  await expect(port.startRequesterRuntime(registration)).rejects.toThrow(
    "DESKTOP_TASK_RUNTIME_ALREADY_RUNNING",
  );
  // `start` needs a daemon, and `embeddedOnly` leaves the port without one. The check of the pid
  // that follows shows that neither refusal harmed the running worker.
  await expect(port.start()).rejects.toThrow("DESKTOP_EMBEDDED_RUNTIME_REQUIRED");
  expect(isAlive(running.pid)).toBe(true);
  await port.disconnect();
  expect(isAlive(running.pid)).toBe(false);
  // `toEqual` also proves that the binding is gone; after a mere `stop` the snapshot would still
  // have it.
  expect(await port.inspect()).toEqual({ state: "stopped", cliState: "ready", desiredVersion: "1.2.3" });
});

test("only a small, private health file of this very worker counts", async () => {
  const { root, port, inConfig } = await setUp();
  await port.startRequesterRuntime(registration);
  // Inspecting a running worker does not run the program.
  await rm(path.join(root, "bin"), { recursive: true });
  const { pid = 0 } = await port.inspect();
  const file = inConfig("desktop-runtime.execution-health.json");
  // Each row overrides fields of a valid `READY` record. The last three make the file unacceptable
  // by its mode, its pid or its size (the padding alone is 8192 bytes), and such a file counts as
  // no report yet, hence `starting` and not `failed`.
  for (const [fields, mode, expected] of [
    [{ consecutiveClaimFailures: 2 }, 0o600, { state: "running", executionClaimRetrying: true }],
    [{ state: "UNAVAILABLE" }, 0o600, { state: "failed", message: "DESKTOP_HOST_EXECUTION_UNAVAILABLE" }],
    [{}, 0o644, { state: "starting" }],
    [{ pid: pid + 1 }, 0o600, { state: "starting" }],
    [{ padding: "x".repeat(8192) }, 0o600, { state: "starting" }],
  ] as const) {
    await writeFile(file, JSON.stringify({ schemaVersion: 1, pid, state: "READY", ...fields }));
    // `writeFile` leaves the mode of an existing file as it is, so each row has to set its own.
    await chmod(file, mode);
    expect(await port.inspect()).toMatchObject(expected);
  }
});

test.each([
  ["crash", "DESKTOP_TASK_RUNTIME_EXITED", "exitCode=3 signal=none"],
  ["AUTH_REQUIRED", "DESKTOP_RUNTIME_REGISTRATION_AUTH_REQUIRED", "exitCode=null signal=SIGTERM"],
])("a start that ends in %s leaves no worker, and a stage line", async (mode, code, details) => {
  const { port, inConfig } = await setUp(mode);
  await expect(port.startRequesterRuntime(registration)).rejects.toThrow(code);
  expect(await port.inspect()).toMatchObject({ state: "stopped", binding });
  // Polled, because the line may reach the log only after the start has been rejected.
  await expect.poll(() => readFile(inConfig("daemon.log"), "utf8")).toContain(details);
});

test("a peer that is not the spawned process gets no credential", async () => {
  const { port, inConfig } = await setUp("impostor");
  await expect(port.startRequesterRuntime(registration)).rejects.toThrow(
    "DESKTOP_RUNTIME_HANDOFF_REQUEST_INVALID",
  );
  // The program writes this file from the reply it gets, as the first test shows, so its absence
  // means that no reply arrived.
  expect(existsSync(inConfig("received.json"))).toBe(false);
});

test("a worker that ignores SIGTERM is killed, and keeps its binding", async () => {
  const { port } = await setUp("stubborn");
  await port.startRequesterRuntime(registration);
  const { pid } = await port.inspect();
  await port.stop();
  await vi.waitUntil(() => !isAlive(pid));
  expect(await port.inspect()).toMatchObject({ state: "stopped", binding });
});

test("a missing program is reported in the snapshot; a damaged binding fails the inspection", async () => {
  const { root, port, inConfig } = await setUp();
  // Here no worker is running, so the port has to look for the program on disk and finds it gone.
  await rm(path.join(root, "bin"), { recursive: true });
  expect(await port.inspect()).toEqual({
    state: "failed",
    cliState: "missing",
    binding,
    message: "DESKTOP_HOST_CLI_UNAVAILABLE",
  });
  expect(await readFile(inConfig("daemon.log"), "utf8")).toMatch(
    /Z desktop-host stage=cli-detect code=DESKTOP_HOST_CLI_MISSING\n$/,
  );
  // The `daemon.log` just read does not help: without a daemon the port opens the worker's own
  // log, and no worker has started here.
  await expect(port.openLogFile()).rejects.toThrow("DESKTOP_HOST_LOG_FILE_UNAVAILABLE");

  // An identifier of 201 characters makes the file invalid. The binding is loaded outside the part
  // of `inspect` that turns errors into a `failed` snapshot, so the call itself rejects.
  await writeFile(
    path.join(root, "desktop-binding.json"),
    JSON.stringify({ ...binding, workspaceId: "w".repeat(201) }),
  );
  await expect(port.inspect()).rejects.toThrow("DESKTOP_HOST_BINDING_INVALID");
});
