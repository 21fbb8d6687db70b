/*
 * Runs the built program as a daemon against a control plane in the test, in the ways that it can
 * be started: with a registration lent by the desktop, with one of its own, from a bare terminal
 * and as a system service. `startDaemonPort` sets up the first, second and last of these in a
 * temporary home folder. The tests then break something, such as the process, its credentials or
 * its set-up, and check what remains afterwards on the computer and in the control plane. Most
 * changes happen in another process, so the tests poll for them with `until`.
 */
import { execFile } from "node:child_process";
import { existsSync, readdirSync, statSync, writeFileSync } from "node:fs";
import path from "node:path";
import { promisify } from "node:util";
import type { PersonalTokenScope } from "@corvane/client-sdk/identity/personalTokens.ts";
import { expect, onTestFinished, test } from "vitest";
import { startScriptedProvider, type Reply } from "../platform/agent-runtime/testing/scriptedProvider.ts";
import { executionQueue } from "../platform/control-plane/executions/services.ts";
import { testTask } from "../platform/control-plane/executions/testing/tasks.ts";
import { openLoginSession, revokeCredentials } from "../platform/control-plane/login/sessions.ts";
import { connectTestModel } from "../platform/control-plane/models/testing/connectTestModel.ts";
import * as modules from "../platform/control-plane/modules.ts";
import { runtimeRegistry } from "../platform/control-plane/runtimeIdentity/services.ts";
import { startTestWorkspace } from "../platform/control-plane/testing/controlPlane.ts";
import { ShellDesktopHostPort } from "../src/host/hostProgram/port/shellHostPort.ts";
import { installProgram } from "../src/host/hostProgram/testing/program.ts";
import { registerTestDesktop } from "../src/host/runtimeIdentity/testing/registeredDesktop.ts";
import { temporaryFolder } from "../src/host/testing/temporaryFolder.ts";
import { withDaemonCredentials } from "../src/main/hostProgram/manager/credentials.ts";
import { killProcesses, processesWith } from "./support/application.ts";
import { until } from "./support/workbench.ts";

const built = (file: string) => path.resolve(import.meta.dirname, "../dist", file);

/** The desktop's port in daemon mode, with the built program. */
async function startDaemonPort() {
  const started = await startTestWorkspace(Object.values(modules));
  const root = await temporaryFolder();
  const environment = {
    ...process.env,
    HOME: root,
    XDG_CONFIG_HOME: root,
    CORVANE_RUNNER_WORKSPACES: root,
    PATH: `${root}:${process.env["PATH"]}`,
  };
  const port = new ShellDesktopHostPort({
    cli: await installProgram(root, `exec "${built("bin/corvane")}" "$@"`),
    root,
    platform: "darwin",
    environment,
    agenticRuntimePath: built("agentic-cli/dist/index.js"),
    spawnForeground: undefined,
  });
  // Registered before a test starts anything, so a failed test doesn't leave a daemon behind
  // either.
  onTestFinished(() => port.stop());
  const profile = path.join(root, "profile/device.json");
  // The token comes after the spread scope and so wins over the scope's own. This lets a test
  // register with a new or a wrong one.
  const register = (accessToken: string) =>
    port.register({
      ...started.scope,
      accessToken,
      serverUrl: started.plane.baseUrl(),
      appUrl: "https://app.example",
    });
  return { ...started, root, environment, port, profile, register };
}

test("the program runs as a daemon with a lent registration, until it is disconnected", async () => {
  const { plane, scope, port } = await startDaemonPort();
  const { identity } = await registerTestDesktop(plane, scope);

  await port.bindRequesterRuntime({ actorId: scope.actorId, workspaceId: scope.workspaceId });
  // The start is nested in both callbacks: the identity lends its registration, this is turned
  // into the daemon's credentials, and the port starts with those while the loan is open.
  const start = () =>
    identity.withDaemonRegistration(scope.workspaceId, (lent) =>
      withDaemonCredentials(lent, plane.baseUrl(), (registration) =>
        port.startRequesterRuntime(registration),
      ),
    );
  // On a very busy machine it comes too late for its credential. The supervisor starts it again, too.
  await start().catch((failure: Error) => {
    // Just this timeout is tried again, and just once. Another failure, or a second timeout, fails
    // the test.
    if (failure.message !== "DESKTOP_RUNTIME_HANDOFF_TIMEOUT") throw failure;
    return start();
  });
  const { state, pid, requesterRuntime } = await port.inspect();
  expect([state, requesterRuntime?.registrationId]).toEqual(["running", identity.snapshot().registrationId]);

  await port.disconnect();
  await until("the daemon is gone", () => !processesWith(built("bin/corvane")).includes(pid!));
  // With the `s` flag `.` also matches line breaks, so the two entries may be lines apart. The
  // reason shows that the daemon was asked to stop and could finish its log.
  expect(await port.logs()).toMatch(/started .*stopping reason=SIGTERM/s);
});

test("a computer that its member has set up works without the desktop, also after a kill", async () => {
  const { plane, scope, port, profile, register } = await startDaemonPort();
  using provider = await startScriptedProvider(() => replies.shift() ?? "Done.");
  // The first reply is a promise that never settles, so the execution is sure to be under way when
  // the daemon is killed. The provider's callback reads this list when a request comes, by which
  // time it is declared.
  const replies: (Reply | Promise<Reply>)[] = [new Promise<Reply>(() => {})];
  connectTestModel(plane, scope, { baseUrl: provider.baseUrl, models: ["scripted"] });
  const runtimes = () => plane.service(runtimeRegistry).list(scope.workspaceId);

  await register(scope.accessToken);
  // The mask drops the bits for the kind of file: 0o100600 & 0o777 is 0o600. Other users must not
  // read the file, since it holds the device's registration.
  expect(statSync(profile).mode & 0o777).toBe(0o600);
  await port.start();
  const { state, pid, runtimeId } = await port.inspect();
  expect([state, runtimeId]).toEqual(["running", runtimes()[0]?.logicalRuntimeId]);
  const queue = plane.service(executionQueue);
  const { id } = queue.enqueue({ ...scope, locale: "en-US" }, testTask("Think hard"));
  // Killing it earlier could hit an execution that nobody had taken yet, and the token below would
  // then not be 2.
  await until("the model is asked", () => provider.requests.length > 0);

  killProcesses([pid!]);
  await until("the daemon is gone", () => !processesWith(built("bin/corvane")).includes(pid!));
  // There is no new registration here: what the killed daemon left on disk must be enough.
  await port.start();
  await until("the execution has ended", () => queue.find(id)?.finishedAt !== undefined);
  // The token goes up each time that the execution is handed out. 1 went to the killed daemon, and
  // 2 to the one that finished the work.
  expect(queue.find(id)).toMatchObject({ state: "SUCCEEDED", fencingToken: 2 });

  revokeCredentials(plane, scope.actorId);
  const refused = "DESKTOP_RUNTIME_REGISTRATION_AUTH_REQUIRED";
  // The running daemon learns of this by itself, so its message is polled. A new start must then
  // be refused as well.
  await until("the daemon is refused", async () => (await port.inspect()).message === refused);
  await expect(port.start()).rejects.toThrow("RUNNER_CREDENTIAL_INVALID");

  await register(openLoginSession(plane, scope.actorId).accessToken);
  await port.start();
  // Signing in again must give the computer its old runtime back, not add a second one.
  expect(await port.inspect()).toMatchObject({ state: "running", runtimeId });
  await port.disconnect();
  expect([runtimes(), existsSync(profile)]).toEqual([[], false]);
});

test("in a terminal with an empty home folder, an API token for it is all that a computer needs", async () => {
  const { plane, client, scope } = await startTestWorkspace(Object.values(modules));
  using provider = await startScriptedProvider(() => "Done.");
  connectTestModel(plane, scope, { baseUrl: provider.baseUrl, models: ["scripted"] });
  const home = await temporaryFolder();
  const corvane = async (command: string, token = "") => {
    // This is the whole environment, as nothing is inherited from the test. The program has to
    // manage with an empty home folder and the system's own paths.
    const env = { HOME: home, PATH: "/usr/bin:/bin", CORVANE_DESKTOP_ACCESS_TOKEN: token };
    // The command is split at spaces, so no argument may contain one.
    return promisify(execFile)(built("bin/corvane"), ["daemon", ...command.split(" ")], { env });
  };
  // The daemon outlives the command that started it and has to be stopped separately. A failing
  // `stop` is ignored, as the test may end before anything has started.
  onTestFinished(() => corvane("stop").then(undefined, () => undefined));
  const tokenFor = async (scopes: readonly PersonalTokenScope[]) => {
    const expiresAt = new Date(Date.now() + 60_000).toISOString();
    const request = { name: "Computer", scopes, expiresAt };
    return (await client.createPersonalTokenV1(request, scope.accessToken)).token;
  };
  const setup = `setup --server-url ${plane.baseUrl()} --workspace-id ${scope.workspaceId}`;

  // A failed command's error message includes what it wrote to stderr, which is where the code is
  // found. A token with the wrong scope must be refused before anything is set up.
  await expect(corvane(setup, await tokenFor(["REPOSITORY_READ"]))).rejects.toThrow("TOKEN_SCOPE_DENIED");
  const { stdout } = await corvane(setup, await tokenFor(["LOCAL_EXECUTION"]));
  expect(stdout).toContain("corvane daemon start");
  // No token is passed from here on, so the daemon works with what the set-up has stored.
  await corvane("start");
  const queue = plane.service(executionQueue);
  const { id } = queue.enqueue({ ...scope, locale: "en-US" }, testTask("Say done"));
  await until("the execution has ended", () => queue.find(id)?.finishedAt !== undefined);
  expect(queue.find(id)).toMatchObject({ state: "SUCCEEDED" });
});

/** Starts the program as the unit's file says, with nothing else in its environment. */
const SERVICE_MANAGER = `#!/bin/sh
cd "$XDG_CONFIG_HOME/systemd/user" || exit
case "$2" in
  enable) mkdir -p default.target.wants && touch "default.target.wants/$3" ;;
  restart)
    read_unit() { sed -n "s/^$1=:*//p" "$2" | tr '\\n' ' '; }
    eval "env -i HOME='$HOME' $(read_unit Environment "$3") $(read_unit ExecStart "$3") >/dev/null 2>&1 &" ;;
esac
`;

test.runIf(process.platform === "linux")(
  "as a service it goes on after a failed set-up, and ends with its device",
  async () => {
    const { scope, root, environment, port, profile, register } = await startDaemonPort();
    // Takes the place of `systemctl`, since its folder comes first in `PATH`. `enable` leaves an
    // empty file in `default.target.wants`; `restart` reads the `Environment` and `ExecStart`
    // lines of the unit and runs them in the background under `env -i`. A variable that the unit
    // doesn't name is therefore missing in the service, apart from `HOME`.
    writeFileSync(path.join(root, "systemctl"), SERVICE_MANAGER, { mode: 0o755 });
    await register(scope.accessToken);
    const env = { ...environment, LC_ALL: "en_GB.UTF-8", CORVANE_CONFIG_DIR: path.dirname(profile) };
    const { stdout } = await promisify(execFile)(built("bin/corvane"), ["daemon", "install"], { env });
    expect(stdout).toMatch(/starts with the system/);
    // A registration that is refused must leave the existing one and its running service alone.
    await expect(register("wrong")).rejects.toThrow("IDENTITY_TOKEN_INVALID");
    expect(await port.inspect()).toMatchObject({ state: "running" });
    await port.disconnect();
    // The script above removes nothing, so the program itself must have taken the entry away.
    expect(readdirSync(path.join(root, "systemd/user/default.target.wants"))).toEqual([]);
  },
);
