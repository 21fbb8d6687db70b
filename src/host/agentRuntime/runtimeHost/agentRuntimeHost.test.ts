/*
 * Runs the host against a real child process, a small runtime script that does on request what a
 * test needs: report its environment, start a tool, write raw text or exit. Requests go in through
 * a channel's stdin, and the answers come back through its stdout. Most tests then end the runtime
 * or a channel in some way and compare the failure, code and signal that each channel reports.
 * Listeners are attached before the action that triggers them, because an event that has already
 * fired can't be awaited any more.
 */
import { AsyncLocalStorage } from "node:async_hooks";
import { once } from "node:events";
import path from "node:path";
import type { ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import { expect, onTestFinished, test, vi } from "vitest";
import { ShellAgentRuntimeHost, type AgentRuntimeHostOptions } from "./agentRuntimeHost.ts";
import type { VirtualAcpProcess } from "./virtualAcpProcess.ts";

const RUNTIME = path.join(import.meta.dirname, "testing/runtime.ts");

function createHost(options: Partial<AgentRuntimeHostOptions> = {}): ShellAgentRuntimeHost {
  const host = new ShellAgentRuntimeHost({
    nodePath: process.execPath,
    runtimePath: RUNTIME,
    cwd: import.meta.dirname,
    environment: { ONLY: "this" },
    ...options,
  });
  // Runs after a failed test too, so no runtime outlives it. Stopping a host without a runtime is
  // harmless.
  onTestFinished(() => host.stop());
  return host;
}

/**
 * The same id can serve every channel, since the routing gives each request an id of its own on
 * the way to the runtime.
 */
const send = (channel: VirtualAcpProcess, method: string, params: object = {}, id = 1) =>
  channel.stdin.write(`${JSON.stringify({ jsonrpc: "2.0", id, method, params })}\n`);

async function sendRequest(
  channel: VirtualAcpProcess,
  method: string,
  params?: object,
): Promise<ValueRecord> {
  // Takes the first chunk as the whole answer, so nothing else may be due on this channel at that
  // time.
  const received = once(channel.stdout, "data");
  send(channel, method, params);
  return (JSON.parse(String(await received)) as { result: ValueRecord }).result;
}

/** How the channel ends: with which failure, code and signal. */
async function endOf(channel: VirtualAcpProcess): Promise<unknown[]> {
  let failure: string | undefined;
  channel.on("error", ({ message }) => (failure = message));
  // Resolves to [failure, code, signal]. The failure stays undefined when the channel closes
  // without an "error" event.
  return new Promise((resolve) => channel.on("close", (...end) => resolve([failure, ...end])));
}

function isAlive(pid: unknown): boolean {
  try {
    // Signal 0 delivers nothing and only checks that the process exists; kill throws if it
    // doesn't.
    return process.kill(Number(pid), 0);
  } catch {
    return false;
  }
}

/** A killed process stays visible until its new parent has reaped it. */
const vanished = (...pids: unknown[]) => expect.poll(() => pids.filter(isAlive)).toEqual([]);

/** Windows has no signals. */
const KILLED = process.platform === "win32" ? [undefined, 1, null] : [undefined, null, "SIGKILL"];
/** On Windows it may end by itself before it is killed. */
const ENDED = process.platform === "win32" ? [expect.any(Number), null] : [null, "SIGTERM"];

test("the runtime follows the system's proxy into another network, unless the user has named one", async () => {
  // The host measures the age of its proxy reading with this clock, so the test can let a minute
  // pass at once.
  const now = vi.spyOn(performance, "now").mockReturnValue(0);
  const host = createHost({
    environment: { no_proxy: "own.example" },
    readProxy: vi
      .fn(async () => ({ https_proxy: "http://home:80", no_proxy: "localhost" }))
      .mockResolvedValueOnce({ https_proxy: "http://office:80", no_proxy: "localhost" }),
  });
  const first = await host.openChannel();
  // At 0 ms the first reading was fresh, so opening a channel didn't repeat it. 60,000 ms is
  // beyond the 10,000 ms limit, so the next opening reads again and gets the home proxy.
  now.mockReturnValue(60_000);
  const next = await host.openChannel();
  now.mockRestore();
  // The user's no_proxy wins over the system's "localhost", while https_proxy, which the user left
  // open, follows the system.
  const variables = { https_proxy: "http://home:80", no_proxy: "own.example" };
  // openChannel doesn't wait for the new proxy reading, so the runtime may hear of it only after
  // the channel is open.
  await expect.poll(() => sendRequest(next, "told")).toEqual(variables);
  expect(await sendRequest(first, "told")).toEqual(variables);
});

test("channels share one runtime, which knows its owner and nothing else of the host's environment", async () => {
  const host = createHost();
  // The second call comes while the first is still starting the runtime and shares that start, so
  // there is one process with channels 1 and 2.
  const [one, other] = await Promise.all([host.openChannel(), host.openChannel()]);
  expect([one.channelId, other.channelId]).toEqual([1, 2]);
  const environment = await sendRequest(one, "environment");
  expect(environment).toMatchObject({
    ONLY: "this",
    CORVANE_DESKTOP_OWNER_PID: String(process.pid),
    CORVANE_EMBEDDED_AGENT_RUNTIME: "1",
    arguments: ["acp", "--cwd", import.meta.dirname],
    cwd: import.meta.dirname,
  });
  // Windows adds one to every process.
  if (process.platform !== "win32") expect(environment).not.toHaveProperty("PATH");
});

test("the runtime belongs to none of the calls that may start it", async () => {
  const call = new AsyncLocalStorage<string>();
  const host = createHost();
  // The host was created outside this call and starts the process in the context of its creation.
  // Otherwise the runtime's later output would carry the store of whoever came first.
  const channel = await call.run("somebody's call", () => host.openChannel());
  const seen = new Promise((resolve) => channel.stdout.once("data", () => resolve(call.getStore())));
  send(channel, "environment");
  expect(await seen).toBeUndefined();
});

test("stopping also kills tools that ignore termination, and the next use restarts the runtime", async () => {
  const host = createHost();
  const channel = await host.openChannel();
  const { runtime, tool } = await sendRequest(channel, "tool");
  const ended = endOf(channel);
  const stopped = host.stop();
  // While the host is stopping, a start is refused rather than queued behind the stop.
  await expect(host.start()).rejects.toThrow("WORKBENCH_RUNTIME_HOST_STOPPING");
  await expect(host.openChannel()).rejects.toThrow("WORKBENCH_RUNTIME_HOST_STOPPING");
  await stopped;
  // An intended stop closes the channel without an "error" event.
  expect((await ended)[0]).toBeUndefined();
  await vanished(runtime, tool);
  const next = await host.openChannel();
  expect((await sendRequest(next, "tool")).runtime).not.toBe(runtime);
});

test("a killed runtime ends every channel as it ended, and leaves no tool behind", async () => {
  const host = createHost();
  const channels = [await host.openChannel(), await host.openChannel()] as const;
  const { runtime, tool } = await sendRequest(channels[0], "tool");
  const ends = Promise.all(channels.map(endOf));
  process.kill(Number(runtime), "SIGKILL");
  // This write can no longer arrive. The exit still reports what happened.
  send(channels[1], "environment");
  expect(await ends).toEqual([KILLED, KILLED]);
  await vanished(tool);
  expect(await sendRequest(await host.openChannel(), "environment")).toMatchObject({ ONLY: "this" });
});

test("one channel that is killed ends all; whoever opens meanwhile gets a new runtime", async () => {
  const host = createHost();
  const channels = [await host.openChannel(), await host.openChannel()] as const;
  const pid = await sendRequest(channels[0], "hang");
  const ends = Promise.all(channels.map(endOf));
  expect(channels[1].kill()).toBe(true);
  // Killing a channel ends the runtime but doesn't put the host itself into its stopping state. So
  // this opening isn't refused: it waits until the old process has ended and then starts another.
  const next = await host.openChannel();
  expect(await ends).toEqual([KILLED, KILLED]);
  expect(channels[1].kill()).toBe(false);
  expect((await sendRequest(next, "tool")).runtime).not.toBe(pid);
});

test.each([
  ["write", { text: "no message\n" }, ["WORKBENCH_RUNTIME_HOST_JSON_INVALID", ...ENDED]],
  ["exit", { code: 7 }, [undefined, 7, null]],
])("a runtime's %s ends its channels", async (method, params, end) => {
  // Invalid output is reported as a failure before the runtime is ended, whereas an exit of its
  // own accord is no failure and passes its code 7 on.
  const host = createHost();
  const channel = await host.openChannel();
  const ended = endOf(channel);
  send(channel, method, params);
  expect(await ended).toEqual(end);
});

test("all of a runtime's output is delivered before its exit", async () => {
  const host = createHost();
  const channel = await host.openChannel();
  let received = 0;
  channel.stdout.on("data", () => (received += 1));
  const ended = endOf(channel);
  // These messages name no session, and they arrive only because this channel is the sole one. The
  // count holds if each of them comes as a data event of its own.
  send(channel, "write", { text: `{"jsonrpc":"2.0","method":"note"}\n`.repeat(20_000) });
  send(channel, "exit", { code: 0 });
  expect(await ended).toEqual([undefined, 0, null]);
  expect(received).toBe(20_000);
});

test("half a message is no regular end", async () => {
  const host = createHost();
  const channel = await host.openChannel();
  const ended = endOf(channel);
  send(channel, "write", { text: `{"jsonrpc"` });
  send(channel, "exit", { code: 0 });
  // The runtime exited with 0, but the unfinished line turns the code into 1, so that lost output
  // can't pass for success.
  expect(await ended).toEqual([undefined, 1, null]);
});

test("diagnostics reach every channel", async () => {
  const host = createHost();
  const channels = [await host.openChannel(), await host.openChannel()] as const;
  const received = Promise.all(channels.map(({ stderr }) => once(stderr, "data")));
  send(channels[0], "complain", { text: "no!" });
  // Each once gives a list with one chunk, and turning the list of both into a string joins them
  // with a comma.
  expect(String(await received)).toBe("no!,no!");
});

test("a closed channel takes nothing more, and the others go on", async () => {
  const host = createHost();
  const [channel, other] = [await host.openChannel(), await host.openChannel()];
  const ended = endOf(channel);
  channel.corvaneCloseChannel();
  // Closing again must not finish the channel a second time.
  channel.corvaneCloseChannel();
  expect(await ended).toEqual([undefined, 0, null]);
  const refused = once(channel.stdin, "error");
  send(channel, "environment");
  expect(String(await refused)).toContain("WORKBENCH_RUNTIME_CHANNEL_CLOSED");
  expect(await sendRequest(other, "environment")).toMatchObject({ ONLY: "this" });
});

test.each([{ nodePath: "/nonexistent/node" }, { cwd: RUNTIME }])(
  "a runtime that can't be started says why, each time: %o",
  async (options) => {
    // Two attempts on one host show that a failed start isn't kept: the second tries again and
    // fails for the same reason. Only the beginning of the message is compared, as the rest
    // depends on the system.
    const host = createHost(options);
    await expect(host.openChannel()).rejects.toThrow("WORKBENCH_RUNTIME_HOST_PROCESS_ERROR: spawn");
    await expect(host.start()).rejects.toThrow("WORKBENCH_RUNTIME_HOST_PROCESS_ERROR: spawn");
  },
);

test("a line for a runtime that is being stopped fails instead of vanishing", async () => {
  const host = createHost();
  const channel = await host.openChannel();
  const failed = once(channel.stdin, "error");
  // Not awaited, so the channel is still registered when the line is written. That is why the
  // error names the missing runtime and not a closed channel.
  void host.stop();
  send(channel, "tool");
  expect(await failed).toEqual([new Error("WORKBENCH_RUNTIME_HOST_UNAVAILABLE")]);
});
