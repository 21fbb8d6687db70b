/*
 * Tests the background daemon through a real `ShellDesktopHostPort` whose program is replaced by a
 * fake `execute`. The fake records each `daemon` subcommand and answers from a table of replies,
 * so the tests can compare both the resulting snapshots and the exact order of commands.
 * Configuration files are real ones in temporary folders. The last test is different: it runs real
 * shell scripts through the lifecycle runner and needs `/bin/sh`.
 */
import { readdir } from "node:fs/promises";
import path from "node:path";
import { beforeEach, expect, test, vi } from "vitest";
import { temporaryFolder } from "../../testing/temporaryFolder.ts";
import { executeWindowsDesktopHostLifecycleCommand } from "../port/lifecycleRunner.ts";
import type { HostPortOptions } from "../port/options.ts";
import { ShellDesktopHostPort } from "../port/shellHostPort.ts";
import { writeTree } from "../testing/files.ts";
import { desktopHostUsesSystemService, parseDesktopHostStatus } from "./status.ts";

/**
 * The brackets and commas are full-width characters, which the patterns in the status parser
 * depend on.
 */
const ONLINE = "守护进程在线（PID 4194304，版本 1.2.3-rc.1）";

beforeEach(() => {
  // Vitest runs the function returned from `beforeEach` as the clean-up after the test, which puts
  // `console.error` back.
  const quiet = vi.spyOn(console, "error").mockReturnValue();
  return () => quiet.mockRestore();
});

/** `replies` holds each `daemon` subcommand's message, or the code that it fails with. */
function portWith(root: string, replies: Record<string, string>, options: Partial<HostPortOptions> = {}) {
  const commands: string[] = [];
  const port = new ShellDesktopHostPort({
    cli: {
      detect: async () => ({ kind: "ready", executable: "/corvane", version: "1.2.3", trust: "bundled" }),
    },
    root,
    platform: "darwin",
    async execute(_executable, commandLine) {
      // Keeps only what follows `daemon`, so global flags before it do not appear in the recorded
      // commands.
      const command = commandLine.slice(commandLine.indexOf("daemon") + 1);
      commands.push(command.join(" "));
      // Looked up at the time of the call, so a test can change `replies` between two steps. A
      // subcommand without an entry succeeds with an empty message.
      const message = replies[command[0]!] ?? "";
      // A reply made only of capitals and underscores counts as a failure code. It is delivered in
      // the JSON on stdout while stderr holds plain text, so the port has to take the code from
      // stdout.
      if (/^[A-Z_]+$/.test(message))
        throw { stderr: "plain text", stdout: JSON.stringify({ error: { code: message } }) };
      // A line of plain text precedes the JSON, so the port must find the JSON within the output.
      return { stdout: `正在处理\n${JSON.stringify({ ok: true, data: { message } })}\n` };
    },
    ...options,
  });
  return { port, commands };
}

// The columns are the files present, how many of `stop` and `uninstall` are expected, and what
// remains. A marker without `desktopManaged` removes the daemon but keeps `device.json`; with
// neither, nothing is run or deleted.
test.each([
  ["a desktop-managed device", { "device.json": '{"desktopManaged":true}', "daemon.pid": "1" }, 2, []],
  ["a requester marker", { "device.json": "{}", "daemon.runtime-v2.json": "{}" }, 2, ["device.json"]],
  ["the terminal's own daemon", { "device.json": "{}", "daemon.pid": "1" }, 0, ["daemon.pid", "device.json"]],
])("the legacy clean-up of %s", async (_name, files, commandCount, remaining) => {
  const legacyConfigRoot = await writeTree(await temporaryFolder(), files);
  const options = { embeddedOnly: true, legacyConfigRoot };
  const { port, commands } = portWith(await temporaryFolder(), { stop: "CLI_DAEMON_NOT_RUNNING" }, options);
  // Two inspections at once must share one clean-up, otherwise the commands would be recorded
  // twice.
  await Promise.all([port.inspect(), port.inspect()]);
  expect(commands).toEqual(["stop", "uninstall"].slice(0, commandCount));
  expect(await readdir(legacyConfigRoot)).toEqual(remaining);
});

test("a failed clean-up blocks its port, and is repeated at each launch until it has succeeded once", async () => {
  const root = await temporaryFolder();
  const legacy = { "device.json": '{"desktopManaged":true}' };
  const options = {
    embeddedOnly: true,
    legacyConfigRoot: await writeTree(path.join(root, "legacy"), legacy),
  };
  // Builds a new port each time, as a new launch would, over the same root.
  const failing = () => portWith(root, { uninstall: "SERVICE_BUSY" }, options).port;
  await expect(failing().inspect()).rejects.toThrow("SERVICE_BUSY");
  await portWith(root, {}, options).port.inspect();
  // The legacy profile is back, but the successful run left its marker in `root`. The clean-up is
  // skipped, so the failing `uninstall` is never reached.
  await writeTree(options.legacyConfigRoot, legacy);
  expect(await failing().inspect()).toMatchObject({ state: "stopped" });
});

// A claim that awaits verification still counts as running. In the last case the claim failure is
// ignored, because the daemon is not online.
test.each([
  [`${ONLINE}执行认领待验证`, { state: "running", pid: 4194304, version: "1.2.3-rc.1" }, false],
  [
    "守护进程在线（PID 7，系统自启，x）执行认领异常",
    { state: "failed", pid: 7, message: "DESKTOP_HOST_EXECUTION_UNAVAILABLE" },
    true,
  ],
  ["守护进程未运行（已安装系统自启）执行认领异常", { state: "stopped" }, true],
])("the status %s", (status, snapshot, isService) => {
  expect(parseDesktopHostStatus(status)).toEqual(snapshot);
  expect(desktopHostUsesSystemService(status)).toBe(isService);
});

test("a daemon is set up, started, stopped and disconnected through its commands", async () => {
  const replies = { status: "CLI_DEVICE_NOT_CONFIGURED", disconnect: "RUNNER_CREDENTIAL_INVALID" };
  const { port, commands } = portWith(await temporaryFolder(), replies);
  expect(await port.inspect()).toEqual({
    state: "failed",
    cliState: "command-failed",
    message: replies.status,
  });
  const binding = { actorId: "ann", workspaceId: "w1" };
  await port.register({ ...binding, accessToken: "secret", serverUrl: "https://api", appUrl: "https://app" });
  replies.status = ONLINE;
  await port.start();
  expect(await port.inspect()).toMatchObject({ state: "running", binding, desiredVersion: "1.2.3" });
  // The status still says online after the command, so `stop` depends on probing the pid to see
  // that the process has gone.
  await port.stop();
  // An invalid credential is forgiven only if the daemon has stopped. Here it is still online, so
  // the failure is passed on and the binding stays for the second attempt.
  await expect(port.disconnect()).rejects.toThrow("RUNNER_CREDENTIAL_INVALID");
  replies.status = "守护进程未运行";
  await port.disconnect();
  expect(await port.inspect()).not.toHaveProperty("binding");
  expect(commands.filter((command) => command !== "status")).toEqual([
    "setup --server-url https://api --app-url https://app --workspace-id w1 --desktop-managed true",
    "start",
    "stop",
    "disconnect",
    "disconnect",
  ]);
});

test("the lifecycle runner does not wait for a daemon that keeps the output open", async () => {
  const run = (script: string, timeout = 30_000) =>
    executeWindowsDesktopHostLifecycleCommand("/bin/sh", ["-c", script], {
      timeout,
      maxBuffer: 16,
      windowsHide: true,
      env: {},
    });
  // The background `sleep` inherits stdout and holds it open. The kill below succeeds only if the
  // sleep is still alive, which proves that the runner returned before it ended, and it also
  // clears the process away.
  const { stdout } = await run("/bin/sleep 120 & echo $!");
  expect(process.kill(Number.parseInt(stdout, 10))).toBe(true);
  // Seventeen characters and a newline exceed the `maxBuffer` of 16.
  await expect(run("echo 0123456789abcdefg")).rejects.toThrow("DESKTOP_HOST_CLI_OUTPUT_LIMIT");
  await expect(run("echo no >&2; exit 4")).rejects.toMatchObject({ code: 4, stderr: "no\n" });
  // `exec` replaces the shell, so the process that times out is the sleep itself and no child is
  // left behind.
  await expect(run("exec /bin/sleep 120", 10)).rejects.toThrow("DESKTOP_HOST_CLI_TIMEOUT");
});
