/*
 * Checks the port mostly against agents that the tests play, so that a handshake can be held back,
 * answered or answered wrongly. A test asks for the next agent, starts an open without awaiting
 * it, answers as the runtime and then awaits the session; awaiting the open first would hang,
 * since nobody would answer. Authorizations, the order of start-ups, retries, the environment of a
 * session and the release of its services are covered this way. One test runs a real program
 * instead, and others look at skill policy and stored conversations without opening a session.
 */
import { createHash } from "node:crypto";
import { writeFile } from "node:fs/promises";
import path from "node:path";
import { workbenchOwnerKey } from "@corvane/client-sdk/identity/sessionScope.ts";
import { nodeScript } from "@corvane/node/nodeScript.ts";
import { expect, test, vi } from "vitest";
import { runWithWorkbenchAccess } from "../../../main/identity/ownerAccess.ts";
import { conversation } from "../../../shared/testing/conversations.ts";
import { agentCapabilities, stopClock } from "../../acp/testing/fakeAgent.ts";
import { temporaryFolder } from "../../testing/temporaryFolder.ts";
import { resolveBuiltinSkillPolicyEnvironment } from "./sessionSettings.ts";
import { authorize, createPort, fakeRuntimeHost, owner, welcome } from "./testing/cliPort.ts";

const SHUTTING_DOWN = "WORKBENCH_SHUTTING_DOWN";
const access = { owner, loginSessionId: "login" };

/**
 * A function, so that each test counts the calls of its own close.
 */
const lease = () => ({
  baseUrl: "http://127.0.0.1:1",
  apiKey: "key",
  vision: false,
  streamIdleTimeoutMs: undefined,
  contextWindowTokens: 1000,
  autoCompact: true,
  autoCompactThresholdPercent: 80,
  reasoningEffort: "high",
  compatibilityProfile: "CONSERVATIVE",
  close: vi.fn(() => Promise.resolve()),
});

const model = { provider: "OPENAI", model: "m-1" } as const;

test("a verification serves everybody for a moment; each may start the runtime once", async () => {
  const runtimeHost = fakeRuntimeHost();
  // An object, so that the port's clock function sees the values set later.
  const clock = { now: 0 };
  const verifyRuntime = vi.fn();
  // With a runtime host, a detection starts the host and doesn't call verifyRuntime.
  const port = await createPort({ runtimeHost }, { now: () => clock.now, verifyRuntime });
  const detections = await Promise.all([port.detect(), port.detect()]);
  // At 2000 the verification made at 0 still serves; at 2001, further down, it has expired.
  clock.now = 2000;
  const late = await port.detect();
  expect(runtimeHost.start).toHaveBeenCalledTimes(1);
  // One verification, but three distinct objects: each caller gets its own, to be spent once.
  expect(new Set([...detections, late]).size).toBe(3);
  expect(detections[0]).toEqual({
    kind: "ready",
    executable: process.execPath,
    version: "1.2.3",
    trust: "bundled",
  });
  expect(detections.every(Object.isFrozen)).toBe(true);

  runtimeHost.start.mockRejectedValueOnce(new Error("WORKBENCH_RUNTIME_HOST_START_TIMEOUT"));
  clock.now = 2001;
  expect(await port.detect()).toEqual({
    kind: "unverified",
    message: "WORKBENCH_RUNTIME_HOST_START_TIMEOUT",
  });
  const verifiedCli = await authorize(port);
  // One start at 0, the failed one at 2001, and a third at the same moment, because a failed
  // verification isn't reused.
  expect(runtimeHost.start).toHaveBeenCalledTimes(3);

  const request = { verifiedCli, readers: "user", cwd: "/work", signal: AbortSignal.abort() } as const;
  // Equal content isn't enough: an authorization is recognized by the object itself, so this copy
  // is refused.
  const copy = { ...request, verifiedCli: { ...verifiedCli } };
  await expect(port.open(copy)).rejects.toThrow("WORKBENCH_CLI_UNVERIFIED");
  // The authorization is consumed before the signal is looked at. This attempt therefore spends
  // it, and the same request is then refused as unverified.
  await expect(port.open(request)).rejects.toThrow(SHUTTING_DOWN);
  await expect(port.open(request)).rejects.toThrow("WORKBENCH_CLI_UNVERIFIED");
  expect(runtimeHost.openChannel).not.toHaveBeenCalled();
});

test("a session receives its directory, model and workspace policy", async () => {
  const runtimeHost = fakeRuntimeHost();
  const gateway = lease();
  const sandbox = {
    server: { name: "corvane-cloud-sandbox" },
    workingDirectory: "/cloud",
    ensureReady: () => Promise.resolve(),
    close: vi.fn(() => Promise.resolve()),
  };
  const stepPolicy = vi.fn(() => Promise.resolve({ steps: 3 }));
  const port = await createPort({
    runtimeHost,
    workspaceModelGateway: { open: () => Promise.resolve(gateway) },
    cloudSandbox: { mcpServer: () => Promise.resolve(sandbox) },
    mcpResolver: { resolveMcpServers: (_, ids) => Promise.resolve(ids.map((name) => ({ name }) as never)) },
    agentRuntimeStepPolicy: { resolve: stepPolicy },
  });
  const verifiedCli = await authorize(port);
  const next = runtimeHost.nextAgent();
  const request = { verifiedCli, readers: "user", cwd: "/work", workspaceId: "w1", model } as const;
  // The owner in force during the open determines the session home expected below.
  const opening = runWithWorkbenchAccess(access, () =>
    port.open({ ...request, executionLocation: "cloud", mcpServerIds: ["one"], loadSessionId: "old" }),
  );
  const agent = await next;
  // The client asks to load because loadSessionId is given; otherwise it would ask for a new
  // session.
  const { sessionId, cwd, mcpServers, _meta } = await welcome(agent, "session/load");
  const session = await opening;
  // The directory stays /work although the sandbox works in /cloud, which travels in the
  // environment instead. The sandbox's server comes after the requested ones.
  expect({ sessionId, cwd, mcpServers }).toEqual({
    sessionId: "old",
    cwd: "/work",
    mcpServers: [{ name: "one" }, { name: "corvane-cloud-sandbox" }],
  });
  // The last segment of the session home is the SHA-256 of the owner's key in hex, which keeps the
  // owners' sessions apart. The dots in the pattern below match any character, so either
  // platform's path separator fits.
  const digest = createHash("sha256").update(workbenchOwnerKey(owner)).digest("hex");
  // toEqual fails on any further variable, so this is the complete environment. Numbers and
  // booleans arrive as text, and streamIdleTimeoutMs, which is undefined in the lease, has no
  // variable.
  expect(_meta).toEqual({
    corvane: {
      runtimeEnvironment: {
        CORVANE_SESSION_HOME: expect.stringMatching(`workbench.agent-state.owners-v1.${digest}$`),
        CORVANE_WORKBENCH_EXECUTION_LOCATION: "cloud",
        CORVANE_WORKBENCH_CLOUD_DIRECTORY: "/cloud",
        CORVANE_AGENT_PROVIDER: "corvane-workspace",
        CORVANE_AGENT_MODEL: "m-1",
        CORVANE_WORKSPACE_MODEL_BASE_URL: "http://127.0.0.1:1",
        CORVANE_WORKSPACE_MODEL_API_KEY: "key",
        CORVANE_WORKSPACE_MODEL_ID: "m-1",
        CORVANE_WORKSPACE_MODEL_PROVIDER: "OPENAI",
        CORVANE_WORKSPACE_MODEL_PROFILE: "CONSERVATIVE",
        CORVANE_WORKSPACE_MODEL_VISION: "false",
        CORVANE_WORKSPACE_MODEL_VISION_PROXY: "1",
        CORVANE_WORKSPACE_MODEL_CONTEXT_WINDOW_TOKENS: "1000",
        CORVANE_WORKSPACE_MODEL_AUTO_COMPACT: "true",
        CORVANE_WORKSPACE_MODEL_AUTO_COMPACT_THRESHOLD_PERCENT: "80",
        CORVANE_WORKSPACE_MODEL_REASONING_EFFORT: "high",
        CORVANE_DOCUMENT_PAGE_WORKSPACE_ID: "w1",
        CORVANE_AGENT_RUNTIME_STEP_POLICY: `{"steps":3}`,
        CORVANE_AGENT_RUNTIME_STEP_SCENARIO: "workbenchPrimary",
        CORVANE_CALLABLE_BUILTIN_SKILLS: expect.stringContaining('"meeting-minutes"'),
        BOCHA_API_KEY: "",
        DEEPSEEK_SEARCH_API_KEY: "",
        BRAVE_SEARCH_API_KEY: "",
        CORVANE_CUSTOM_WEB_SEARCH: "[]",
      },
    },
  });

  expect(await session.isAsSet()).toBe(true);
  // The session asks for the policy again: 4 steps instead of 3 means that it no longer runs with
  // the current settings.
  stepPolicy.mockResolvedValueOnce({ steps: 4 });
  expect(await session.isAsSet()).toBe(false);
  // A policy that can't be reached counts as unchanged, so an outage doesn't make the session look
  // outdated.
  stepPolicy.mockRejectedValueOnce(new Error("offline"));
  expect(await session.isAsSet()).toBe(true);

  expect(gateway.close).not.toHaveBeenCalled();
  // The end of the agent releases the gateway by itself; the close that follows must not release
  // it a second time.
  agent.end(0);
  await vi.waitFor(() => expect(gateway.close).toHaveBeenCalledTimes(1));
  await session.close();
  expect(gateway.close).toHaveBeenCalledTimes(1);
  expect(sandbox.close).toHaveBeenCalledTimes(1);
});

test("an unresponsive runtime is retried once with the same model; then everything is released", async () => {
  const runtimeHost = fakeRuntimeHost();
  const gateway = lease();
  const open = vi.fn(() => Promise.resolve(gateway));
  const port = await createPort({ runtimeHost, workspaceModelGateway: { open } });
  const request = { readers: "user", cwd: "/work", workspaceId: "w1", model } as const;

  // One waiter for each attempt: the first agent stays silent and the second answers.
  const [first, second] = [runtimeHost.nextAgent(), runtimeHost.nextAgent()];
  const verifiedCli = await authorize(port);
  stopClock();
  const opening = port.open({ ...request, verifiedCli });
  const silent = await first;
  // The client's first message has to arrive before the clock moves, so that its wait for the
  // answer has begun.
  await silent.hear();
  vi.advanceTimersByTime(30_000);
  await welcome(await second);
  const session = await opening;
  expect(silent.corvaneTerminateRuntime).toHaveBeenCalled();
  // Both attempts share one lease, which stays open between them.
  expect([open.mock.calls.length, gateway.close.mock.calls.length]).toEqual([1, 0]);

  const next = runtimeHost.nextAgent();
  const refused = port.open({ ...request, verifiedCli: await authorize(port) });
  // A wrong protocol version isn't a timeout, so withAcpStartupRetry passes the failure on at
  // once.
  await (await next).answer("initialize", { protocolVersion: 2 });
  await expect(refused).rejects.toThrow("WORKBENCH_ACP_PROTOCOL_MISMATCH");
  // Both opens got the same gateway object. The first session is still open, so this one close
  // belongs to the refused open.
  expect(gateway.close).toHaveBeenCalledTimes(1);
  // Two channels for the first open and one for the refused one, which had no second attempt.
  expect(runtimeHost.openChannel).toHaveBeenCalledTimes(3);
  await session.abort();
});

test("sessions start one after the other; whoever gives up lets nobody past", async () => {
  const runtimeHost = fakeRuntimeHost();
  const port = await createPort({ runtimeHost });
  // All three are taken in advance, because a new verification runs in the same slot and would
  // wait behind the first open.
  const authorizations = [await authorize(port), await authorize(port), await authorize(port)] as const;
  // Two waiters suffice for three requests: the one that is stopped opens no channel, so the
  // second agent goes to the query for capabilities.
  const [first, second] = [runtimeHost.nextAgent(), runtimeHost.nextAgent()];
  const stop = new AbortController();
  const opening = port.open({ verifiedCli: authorizations[0], readers: "user", cwd: "/one" });
  const agent = await first;
  const stopped = port.open({
    verifiedCli: authorizations[1],
    readers: "user",
    cwd: "/two",
    signal: stop.signal,
  });
  // Its preparation, before which it doesn't queue, waits for nobody.
  await new Promise(setImmediate);
  const capabilities = port.capabilities({ verifiedCli: authorizations[2], cwd: "/three" });
  stop.abort();
  await expect(stopped).rejects.toThrow(SHUTTING_DOWN);
  // The second open has given up, but its place in the queue still waits for the first, so the
  // query behind it hasn't started either.
  expect(runtimeHost.openChannel).toHaveBeenCalledTimes(1);
  expect(await welcome(agent)).toMatchObject({ cwd: "/one" });
  await opening;
  const probed = await second;
  await probed.answer("initialize", agentCapabilities());
  expect(await capabilities).toEqual({ supportedRunModes: ["DEFAULT", "PLAN", "GOAL"] });
  // A query has no session to keep, so its channel is closed once the answer is there.
  expect(probed.corvaneCloseChannel).toHaveBeenCalled();
});

// Each wish needs a service that the port wasn't given.
test.each([
  [{ mcpServerIds: ["one"] }, "WORKBENCH_MCP_UNAVAILABLE"],
  [{ executionLocation: "cloud" }, "WORKBENCH_CLOUD_SANDBOX_UNAVAILABLE"],
  [{ model }, "WORKBENCH_MODEL_GATEWAY_UNAVAILABLE"],
] as const)("what isn't there is refused: %o", async (wish, code) => {
  // No agent answers on this host, so the refusal can't depend on a handshake.
  const port = await createPort({ runtimeHost: fakeRuntimeHost() });
  const request = { verifiedCli: await authorize(port), cwd: "/work", workspaceId: "w1", ...wish };
  await expect(port.open({ ...request, readers: "user" })).rejects.toThrow(code);
});

// The program is a script that its file mode makes executable, which Windows doesn't support.
test.skipIf(process.platform === "win32")(
  "where no runtime is shared, the platform's program starts one for each session",
  async () => {
    const executable = path.join(await temporaryFolder(), "corvane");
    const runtime = path.join(import.meta.dirname, "../../../../platform/agent-runtime/main.ts");
    const answer = { schema: "corvane.cli.v1", ok: true, data: { integrity: "verified", version: "4.5.6" } };
    // Asked to verify, the program prints the answer; otherwise it drops its first argument and
    // becomes the real runtime. The answer is stringified twice: first into the JSON to print,
    // then into a string literal of the script.
    const program = nodeScript(`
      if (process.argv.includes("verify")) console.log(${JSON.stringify(JSON.stringify(answer))});
      else process.argv.splice(2, 1), import(${JSON.stringify(runtime)});`);
    await writeFile(executable, program, { mode: 0o755 });
    const ready = { kind: "ready", executable, version: "1.0.0", trust: "approved" } as const;
    const port = await createPort({ desktopCli: { detect: () => Promise.resolve(ready) } });
    const verifiedCli = await authorize(port);
    // The verified version, 4.5.6, replaces the 1.0.0 that the detection reported; everything else
    // stays.
    expect(verifiedCli).toEqual({ ...ready, version: "4.5.6" });
    const session = await port.open({ verifiedCli, readers: "user", cwd: path.dirname(executable) });
    expect(session.sessionId).toMatch(/^[\w-]+$/);
    await session.close();

    const warn = vi.spyOn(console, "warn").mockImplementation(() => undefined);
    const verifyRuntime = () => Promise.resolve({ kind: "timeout", durationMs: 60_000 } as const);
    const doubted = await createPort(
      { desktopCli: { detect: () => Promise.resolve(ready) } },
      { now: Date.now, verifyRuntime },
    );
    // A check that timed out has no version to offer, so the detection passes through unchanged
    // with 1.0.0, and one warning is logged.
    expect(await doubted.detect()).toEqual(ready);
    expect(warn).toHaveBeenCalledOnce();
  },
);

test("a workspace switches built-in skills off; one that can't be queried has none", async () => {
  const skill = { lifecycle: "active", callable: true } as const;
  const catalog = [
    { ...skill, runtimeName: "web-search" },
    { ...skill, runtimeName: "charts" },
    { ...skill, runtimeName: "old", lifecycle: "retired" },
  ] as const;
  // Calling this with undefined plays a policy whose query fails.
  const resolve = (disabledRuntimeNames: string[] | undefined) =>
    resolveBuiltinSkillPolicyEnvironment(
      {
        resolve: () =>
          disabledRuntimeNames ? Promise.resolve({ disabledRuntimeNames }) : Promise.reject(new Error("no")),
      },
      "w1",
      catalog,
    );
  // Sorted by name and without the retired skill.
  const callable = `["charts","web-search"]`;
  // Both spellings are trimmed, lower-cased and merged into one web-search. A disabled skill stays
  // in the callable list and is named in the second list as well.
  expect(await resolve([" Web-Search ", "web-search"])).toEqual({
    CORVANE_CALLABLE_BUILTIN_SKILLS: callable,
    CORVANE_DISABLED_BUILTIN_SKILLS: `["web-search"]`,
  });
  // When the query fails, every callable skill is disabled.
  expect(await resolve(undefined)).toMatchObject({ CORVANE_DISABLED_BUILTIN_SKILLS: callable });
  // A name with a space and a list of 101 names are invalid answers. They throw, unlike a failed
  // query, which falls back to disabling everything.
  for (const names of [["no name"], Array.from({ length: 101 }, (_, index) => `skill-${index}`)]) {
    await expect(resolve(names)).rejects.toThrow("WORKBENCH_BUILTIN_SKILL_POLICY_INVALID");
  }
});

test("a stored conversation is brought back for its owner only", async () => {
  const port = await createPort({});
  const history = [{ sequence: 1, at: 1, kind: "user-message", text: "做周报" }] as const;
  const stored = conversation({ ownerScope: owner, history });
  // Outside an access there is no owner to compare with, which is refused like a foreign one.
  await expect(port.restoreSessionContext(stored)).rejects.toThrow("WORKBENCH_OWNER_SCOPE_DENIED");
  expect(await runWithWorkbenchAccess(access, () => port.restoreSessionContext(stored))).toMatch(
    /^recovered-/,
  );
  // Tenant and workspace are the same; the other actor alone is enough for a refusal.
  const stranger = { ...access, owner: { ...owner, actorId: "a2" } };
  await expect(runWithWorkbenchAccess(stranger, () => port.restoreSessionContext(stored))).rejects.toThrow(
    "WORKBENCH_OWNER_SCOPE_DENIED",
  );
});
