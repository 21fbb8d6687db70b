/*
 * Runs the connectors service against the control plane that `startWorkforce` sets up, mostly as
 * two people: the workspace's owner and a member. `startTeam` gives each of them a service with an
 * identity and a discovery mock of their own, so a test can check what one person's action lets
 * the other see or start. The tests cover secrets, approval of foreign servers, agent releases,
 * personal keys, local connections and consent. Where a test needs a desktop or a failing
 * platform, it builds another service through `serviceWith`.
 */
import { isSafeMcpAuthorizationUrl } from "@corvane/client-sdk/connectors/authorizationUrls.ts";
import type { ManagedMcpOperation } from "@corvane/client-sdk/connectors/managed.ts";
import type { McpConnectorInput, McpConnectorRecord } from "@corvane/client-sdk/connectors/records.ts";
import { withStandInPage } from "@corvane/client-sdk/connectors/standInPages.ts";
import { ControlPlaneFailure } from "@corvane/client-sdk/controlPlane/failure.ts";
import type { WorkspaceRole } from "@corvane/client-sdk/controlPlane/operation.ts";
import { expect, onTestFinished, test, vi } from "vitest";
import { agentEdit, employeeEdit, startWorkforce } from "../agents/testing/workforce.ts";
import { ZSXQ_CONNECTOR } from "./localCliToolSettings.ts";
import type { LocalConnections } from "./ports.ts";
import { createDesktopConnectorsService, type ConnectorsServiceOptions } from "./service.ts";

/**
 * An unusual text, so that finding it anywhere in serialized output means the secret has leaked.
 */
const SECRET = "tangerine-4711";
const tools = [{ name: "echo", title: "Echo", description: "", inputSchema: {} }];
const program: McpConnectorInput = {
  name: "Tools",
  transport: "STDIO",
  command: "/opt/tools",
  arguments: ["serve"],
  environmentReferences: {},
  configurationValues: { API_KEY: SECRET },
  timeoutMs: 5000,
};
/**
 * Differs from `program` in being reached by address, so nothing has to be started on the user's
 * computer. It still carries the secret `API_KEY`.
 */
const remote = {
  ...program,
  transport: "STREAMABLE_HTTP",
  command: "https://example.com/mcp",
  arguments: [],
} as const;

/**
 * The workspace's owner exists already, so `join` adds a new account only for the other roles.
 * Each call makes a fresh `discover` mock.
 */
async function startTeam() {
  const team = await startWorkforce();
  async function join(role: WorkspaceRole, email = `${role.toLowerCase()}@example.com`) {
    const { agents, scope } = role === "OWNER" ? team.owner : await team.join(role, email);
    const identity = await team.signedIn(email);
    const discover = vi.fn(async () => ({ status: "ready", tools }) as const);
    // Options are spread last, so a test replaces just the ports it is about.
    const serviceWith = (options?: Partial<ConnectorsServiceOptions>) =>
      createDesktopConnectorsService({
        client: team.client,
        identity,
        environment: { MINE: "host" },
        // By default there is no desktop side, so ids are resolved through the control plane.
        localConnections: async () => undefined,
        localDiscovery: async () => undefined,
        discoverConnectorTools: discover,
        ...options,
      });
    return { agents, scope, discover, serviceWith, connectors: serviceWith() };
  }
  return { ...team, ws: team.workspaceId, join, owner: await join("OWNER"), member: await join("MEMBER") };
}

/**
 * Edits start from the record as the service returned it, as they would in a form, so fields that
 * the test does not name are sent back unchanged.
 */
const changed = (record: McpConnectorRecord, change: Partial<McpConnectorInput>) => ({
  ...record,
  ...change,
});

test("a secret is kept across edits, and shows only in its owner's runtime configuration", async () => {
  const { ws, owner, member, plane } = await startTeam();
  const { connectors } = member;
  const first = await connectors.saveMcpConnector(ws, program);
  // Saved before the edits, to see which of them the snapshot outlives.
  await connectors.discoverMcpTools(ws, first.id, undefined, { saveSnapshot: true });
  // The returned record does not hold the secret, so this edit goes without it. The next
  // resolution must still have it.
  const second = await connectors.saveMcpConnector(ws, changed(first, { autoApprove: ["echo"] }), first);
  expect(await connectors.loadMcpToolSnapshot(ws, first.id)).toMatchObject({ status: "ready", tools });
  // The same id twice gives one server.
  expect(await connectors.resolveMcpServers(ws, [first.id, first.id])).toEqual([
    {
      name: "Tools",
      command: "/opt/tools",
      args: ["serve"],
      env: [{ name: "API_KEY", value: SECRET }],
      _meta: {
        "corvane/connectorId": first.id,
        "corvane/allowedTools": [],
        "corvane/autoApprove": ["echo"],
        "corvane/timeoutMs": 5000,
      },
    },
  ]);
  // Read straight from the database, past the service, to show that the secret is not stored as
  // plain text either.
  const stored = plane.database.prepare("SELECT data FROM mcp_servers").all();
  expect(JSON.stringify([second, await connectors.listMcpConnectors(ws), stored])).not.toContain(SECRET);
  // `first` is out of date after the second save, so its version is refused.
  await expect(connectors.saveMcpConnector(ws, program, first)).rejects.toThrow(
    "RUDUZOROR_MCP_VERSION_CONFLICT",
  );

  // Not even the workspace's owner reaches it, directly or through an agent.
  expect(await owner.connectors.resolveMcpServers(ws, [first.id])).toEqual([]);
  // `second` is the current version, so it is access that is refused here, not the version.
  await expect(owner.connectors.saveMcpConnector(ws, program, second)).rejects.toThrow(
    "RUDUZOROR_MCP_ACCESS_DENIED",
  );
  await expect(
    owner.agents.create(ws, agentEdit("Thief", { toolServerReferences: [first.id] })),
  ).rejects.toThrow();
  // This agent does not hold the server. Naming it must not open a way around the refusal above.
  const agentId = await owner.agents.create(ws, agentEdit("Plain"));
  expect(await owner.connectors.resolveMcpServers(ws, [first.id], agentId)).toEqual([]);

  // Another command is another program, so the tools listed for the old one no longer hold. The
  // change of `autoApprove` above left them alone.
  await connectors.saveMcpConnector(ws, changed(second, { command: "/opt/other" }), second);
  expect(await connectors.loadMcpToolSnapshot(ws, first.id)).toEqual({ status: "empty" });
});

test("a colleague's program is marked for approval, and is never started to list its tools", async () => {
  const { ws, owner, member } = await startTeam();
  const agentId = await owner.agents.create(ws, agentEdit("Helper"));
  const save = (input: McpConnectorInput) => owner.connectors.saveMcpConnector(ws, input, undefined, agentId);
  // It comes with an automatic approval, to show that a colleague does not inherit it.
  const local = await save({ ...program, autoApprove: ["echo"] });
  // Reached by address, but it would send a variable of the host: `MINE` is set in each service's
  // environment.
  const greedy = await save({ ...remote, environmentReferences: { X_KEY: "env-ref://MINE" } });
  const harmless = await save(remote);

  const servers = await member.connectors.resolveMcpServers(ws, [local.id, greedy.id], agentId);
  // The mark lists the host's variables that a server asks for: none for the program, `MINE` for
  // the greedy one. Neither keeps an automatic approval.
  expect(servers.map(({ _meta }) => [_meta?.["corvane/foreign"], _meta?.["corvane/autoApprove"]])).toEqual([
    [{ hostVariables: [] }, undefined],
    [{ hostVariables: ["MINE"] }, undefined],
  ]);
  const discover = (id: string) =>
    member.connectors.discoverMcpTools(ws, id, agentId, { saveSnapshot: true });
  for (const { id } of [local, greedy])
    await expect(discover(id)).rejects.toThrow("RUDUZOROR_MCP_APPROVAL_REQUIRED");
  // Must come before the harmless server is listed, since that does call the mock.
  expect(member.discover).not.toHaveBeenCalled();
  expect(await discover(harmless.id)).toMatchObject({ tools });

  // With an agent, the server is only taken out of that agent: it stays listed, bound to none.
  // Without one, it is removed, so `greedy` is missing from the list below.
  await owner.connectors.unbindMcpConnector(ws, local, agentId);
  await owner.connectors.unbindMcpConnector(ws, greedy);
  expect(await owner.connectors.listMcpConnectors(ws)).toMatchObject([
    { id: local.id, boundAgentCount: 0 },
    { id: harmless.id, boundAgentCount: 1 },
  ]);
  expect((await owner.agents.load(ws, agentId, true)).selectedAgent).toMatchObject({
    toolServerReferences: [harmless.id],
  });
});

test("an agent works on without what was taken out of it, which no release brings back", async () => {
  const { ws, owner, member } = await startTeam();
  const agentId = await member.agents.create(ws, agentEdit("Helper"));
  const save = () => member.connectors.saveMcpConnector(ws, remote, undefined, agentId);
  // Saved one after another, as each save also adds the server to the same agent. Their names tell
  // what happens to each of them later.
  const [kept, taken, deleted, off] = [await save(), await save(), await save(), await save()];
  // The list's length tells how many servers resolve, and its values which of them are marked as
  // using the caller's own key.
  const resolve = async () => {
    const ids = [kept, taken, deleted, off].map(({ id }) => id);
    const servers = await owner.connectors.resolveMcpServers(ws, ids, agentId);
    return servers.map(({ _meta }) => _meta?.["corvane/ownKey"]);
  };
  // Loaded afresh at each call, because changes to the agent move its version and add to its
  // history.
  const worker = async () => {
    const { selectedAgent, selectedHistory } = await owner.agents.load(ws, agentId, true);
    return {
      version: selectedAgent?.version ?? 0,
      ids: selectedAgent?.toolServerReferences,
      selectedHistory,
    };
  };
  // The agent's servers belong to the member, but it is the owner who resolves them here, so none
  // is marked as an own key.
  expect(await resolve()).toEqual(Array(4).fill(undefined));
  // This release still holds all four servers. Restoring it later is the real trial for those that
  // are taken away next.
  await member.agents.publishRelease(ws, agentId, (await worker()).version, "All");
  await member.connectors.unbindMcpConnector(ws, taken, agentId);
  await member.connectors.unbindMcpConnector(ws, deleted);
  await member.connectors.saveMcpConnector(ws, changed(off, { disabled: true }), off);
  // Of the four, `kept` is left: one was unbound, one deleted and one switched off.
  expect(await resolve()).toHaveLength(1);
  // A conversation in which its owner has chosen them goes on, too.
  const chosen = [kept, deleted, off].map(({ id }) => id);
  // `taken` is not among the chosen, since it was removed from the agent alone and its owner can
  // still use it.
  expect(await member.connectors.resolveMcpServers(ws, chosen)).toHaveLength(1);

  const { version, selectedHistory } = await worker();
  await owner.agents.restoreRelease(ws, agentId, selectedHistory[0]?.id ?? "", version, "Back");
  // The release had four references, but the unbound and the deleted server do not return. `off`
  // does, as it still exists and is merely switched off.
  expect((await worker()).ids).toEqual([kept.id, off.id]);
  // Its reference is back, yet a server that is switched off does not resolve.
  expect(await resolve()).toHaveLength(1);
  // Where others read the answer, its owner is asked before it is used.
  expect(await member.connectors.resolveMcpServers(ws, [kept.id], agentId)).toMatchObject([
    { _meta: { "corvane/ownKey": true } },
  ]);
});

test("what an administrator writes into a member's server needs that member's approval", async () => {
  const { ws, owner, member } = await startTeam();
  // Registered by the member, so the member is its owner when the administrator changes it.
  await member.agents.registerMcpServer(ws, program);
  const [{ id, version }] = (await member.connectors.listMcpConnectors(ws)) as [McpConnectorRecord];
  await owner.agents.updateMcpServer(ws, id, version, { ...program, command: "/opt/other" });
  // Read again, because the administrator's edit has moved the version.
  const [edited] = (await member.connectors.listMcpConnectors(ws)) as [McpConnectorRecord];
  // The member's own later edit concerns other fields, and must not pass for consent to the new
  // command.
  await member.connectors.saveMcpConnector(ws, changed(edited, { disabledTools: ["a"] }), edited);
  // This way of resolving has nobody to ask, so the open approval shows as a failure.
  await expect(member.connectors.resolveLocalOrchestrationMcpServer(ws, id)).rejects.toThrow(
    "APPROVAL_REQUIRED",
  );
});

test("a member's own key for an employee goes only where the member sent it", async () => {
  const { ws, owner, member } = await startTeam();
  const employeeId = await owner.agents.create(ws, employeeEdit("Ada"));
  // Saved with the owner's `API_KEY`, so the header checked below tells whose key is used.
  const { id: serverId } = await owner.connectors.saveMcpConnector(ws, remote, undefined, employeeId);
  const personal = { action: "setCredentialMode", serverId, mode: "PERSONAL" };
  // Only the mode's refusal to the member is tested here; the same request from the owner succeeds
  // on the next line.
  await expect(member.connectors.employeeMcp(ws, employeeId, personal)).rejects.toThrow("ACCESS_DENIED");
  await owner.connectors.employeeMcp(ws, employeeId, personal);

  const resolve = () => member.connectors.resolveMcpServers(ws, [serverId], employeeId);
  // A missing personal key fails the request. The server is not quietly left out, so the member
  // learns that a key is needed.
  await expect(resolve()).rejects.toThrow("RUDUZOROR_MCP_USER_KEY_REQUIRED");
  await member.connectors.employeeMcp(ws, employeeId, {
    action: "saveKeys",
    serverId,
    values: { API_KEY: "own" },
  });
  // The member's value is sent, not the one that the owner saved with the server.
  expect(await resolve()).toMatchObject([{ headers: [{ name: "API_KEY", value: "own" }] }]);

  const [record] = (await owner.connectors.listMcpConnectors(ws)) as [McpConnectorRecord];
  // The owner points the server at another address. A key given for the old one must not follow it
  // there.
  await owner.connectors.saveMcpConnector(
    ws,
    changed(record, { command: "https://other.example/mcp" }),
    record,
  );
  await expect(resolve()).rejects.toThrow("RUDUZOROR_MCP_USER_KEY_REQUIRED");
});

test("local connections come first, and serve only their own user", async () => {
  const { ws, member, client, join } = await startTeam();
  // No server of the control plane has this id: only the Zsxq stub below knows it.
  const id = crypto.randomUUID();
  const train = { name: "12306", command: "/opt/node", args: ["train.mjs"], env: [] };
  // Holds just the members that these calls reach. The cast further down makes it pass for the
  // whole port.
  const local: Partial<LocalConnections> = {
    list: async () => [{ providerId: "zsxq-cli", state: "connected" }],
    start: async (_owner, providerId) => ({ providerId, state: "installing" }),
    // Answers for one id and nothing else, so the railway-ticket server's id falls through to the
    // control plane's record.
    resolveZsxq: async (_owner, asked) => (asked === id ? { ...train, name: "zsxq" } : undefined),
    resolveWecom: async () => undefined,
    workbenchConnectors: async () => [],
    resolveTrain: async () => train,
    // Returns what it is given, so the test sees the settings after the service has checked them.
    saveToolSettings: async (_owner, value) => value as McpConnectorRecord,
  };
  const localConnections = async () => local as LocalConnections;
  const connectors = member.serviceWith({ localConnections });

  const trainId = await connectors.registerLocalTrain(member.scope);
  // Registering again finds the first server instead of adding a second.
  expect(await connectors.registerLocalTrain(member.scope)).toBe(trainId);
  // The signed-in user is not the owner named here, as when somebody else has signed in during an
  // install.
  await expect(connectors.registerLocalTrain({ ...member.scope, actorId: id })).rejects.toThrow(
    "ACCESS_DENIED",
  );
  // The program comes from the desktop's stub, the timeout from the registered record.
  expect(await connectors.resolveMcpServers(ws, [trainId])).toMatchObject([
    { ...train, _meta: { "corvane/timeoutMs": 60_000 } },
  ]);
  expect(await connectors.resolveMcpServers(ws, [id])).toMatchObject([{ name: "zsxq" }]);
  expect(await connectors.listMcpConnectors(ws)).toMatchObject([
    { allowedActions: ["READ", "USE", "UPDATE"] },
  ]);
  const otherComputer = {
    ...local,
    // Stands for a computer where the server is not installed: the record exists, but can't be
    // started there.
    resolveTrain: () => Promise.reject(new Error("RUDUZOROR_MCP_HOST_REQUIRED")),
  };
  const elsewhere = member.serviceWith({ localConnections: async () => otherComputer as LocalConnections });
  // `USE` is missing on this computer, while reading and editing remain.
  expect(await elsewhere.listMcpConnectors(ws)).toMatchObject([{ allowedActions: ["READ", "UPDATE"] }]);
  // The server that can't start is left out, and the other one still resolves.
  expect(await elsewhere.resolveMcpServers(ws, [trainId, id])).toMatchObject([{ name: "zsxq" }]);
  const agentId = await member.agents.create(ws, agentEdit("Helper", { toolServerReferences: [trainId] }));
  // Even its own user does not get it through an agent, although the desktop could start it.
  expect(await connectors.resolveMcpServers(ws, [trainId], agentId)).toEqual([]);
  await connectors.archiveLocalTrain(member.scope, trainId);
  expect(await member.connectors.listMcpConnectors(ws)).toEqual([]);

  const saveTools = (change: object) =>
    connectors.saveMcpConnector(ws, { ...ZSXQ_CONNECTOR, ...change }, { id, version: 0 });
  // The repeated group is merged before the settings reach the local connection.
  expect(await saveTools({ disabledTools: ["topic", "topic"] })).toMatchObject({ disabledTools: ["topic"] });
  // A fixed field was changed, so the settings are refused, not corrected.
  await expect(saveTools({ disabledTools: [], arguments: ["x"] })).rejects.toThrow("IPC_PAYLOAD_INVALID");

  // A local provider is started by the stub. `wps-mcp` is not local, so the next start reaches the
  // control plane, where it is not configured.
  expect(await connectors.managedMcp(ws, "start", "wecom-mcp")).toEqual([
    { providerId: "wecom-mcp", state: "installing" },
  ]);
  await expect(connectors.managedMcp(ws, "start", "wps-mcp")).rejects.toThrow(
    "RUDUZOROR_MCP_PROVIDER_NOT_CONFIGURED",
  );
  await expect(connectors.managedMcp(ws, "poll", "../x")).rejects.toThrow("RUDUZOROR_MCP_INVALID");
  // A viewer is stopped by the role check, before the missing configuration can show.
  await expect((await join("VIEWER")).connectors.managedMcp(ws, "start", "wps-mcp")).rejects.toThrow(
    "ACCESS_DENIED",
  );

  // Two calls of the control plane fail with the given code, while the local connections go on
  // working.
  const failing = (code: string, status: number) => {
    const fail = () => Promise.reject(new ControlPlaneFailure(code, { status }));
    return member.serviceWith({
      localConnections,
      client: { ...client, listMcpConnectionsV1: fail, resolveMcpRuntimeConfigV1: fail },
    });
  };
  // 503 counts as an unavailable status: three placeholders come first, then the local connection,
  // which has no error code and so shows its state.
  expect(
    (await failing("DOWN", 503).managedMcp(ws, "list")).map(({ errorCode, state }) => errorCode ?? state),
  ).toEqual([...Array<string>(3).fill("RUDUZOROR_MCP_STATUS_UNAVAILABLE"), "connected"]);
  // 403 is a real refusal, so no placeholders hide it.
  await expect(failing("FORBIDDEN", 403).managedMcp(ws, "list")).rejects.toThrow(
    "RUDUZOROR_MCP_OPERATION_FAILED",
  );
  const unauthorized = failing("RUDUZOROR_MCP_AUTH_REQUIRED", 409);
  // With an agent the local connections are skipped, so the id meets the failing call. The last
  // argument allows leaving the server out.
  expect(await unauthorized.resolveMcpServers(ws, [id], agentId, undefined, true)).toEqual([]);
  // The same failure without that permission is passed on.
  await expect(unauthorized.resolveMcpServers(ws, [id], agentId)).rejects.toThrow(
    "RUDUZOROR_MCP_AUTH_REQUIRED",
  );
});

test("an account of the platform is connected only by its own member's consent", async () => {
  vi.stubEnv("CORVANE_CONNECTOR_STAND_INS", "1");
  // Undone even when the test fails, so that other tests do not run with this setting.
  onTestFinished(() => void vi.unstubAllEnvs());
  const { ws, owner, member } = await startTeam();
  const closeLoginBrowser = vi.fn<() => void>();
  const own = member.serviceWith({ closeLoginBrowser });
  // The service returns a list of views. A start or a poll concerns one connection, so the first
  // is enough.
  const operate = async (operation: ManagedMcpOperation, id?: string) =>
    (await own.managedMcp(ws, operation, id))[0];
  async function consent(answer: "allow" | "deny", provider = "tianyancha-mcp") {
    const started = await operate("start", provider);
    // A second start while the first still waits gives the same connection, not another one.
    expect(await operate("start", provider)).toEqual(started);
    const url = started?.authorizationUrl ?? "";
    expect(isSafeMcpAuthorizationUrl(url)).toBe(true);
    // Answers the consent page directly, in place of a user in a browser.
    await fetch(`${withStandInPage(url)}/${answer}`, { method: "POST" });
    const stateNow = async () => (await operate("poll", started?.connectionId))?.state;
    // The answer reaches the connection some time after the request, so its state is polled until
    // it settles.
    await expect.poll(stateNow).toBe(answer === "allow" ? "connected" : "failed");
    return member.connectors.listMcpConnectors(ws);
  }

  expect(await consent("deny")).toEqual([]);
  // The service remembers a login only for `wps-mcp`, so this provider's end closes nothing.
  expect(closeLoginBrowser).not.toHaveBeenCalled();
  // Its page has a browser of its own.
  expect(await consent("deny", "wps-mcp")).toEqual([]);
  // Polls that still showed it waiting closed nothing, and the one that saw it fail closed the
  // browser once.
  expect(closeLoginBrowser).toHaveBeenCalledOnce();
  const [record] = (await consent("allow")) as [McpConnectorRecord];
  await member.connectors.saveMcpConnector(
    ws,
    changed(record, { autoApprove: ["search_companies"] }),
    record,
  );
  // A connected account stays at its provider's address. Sending it elsewhere is refused, while
  // the edit of `autoApprove` above was accepted.
  const elsewhere = changed(record, { command: remote.command });
  await expect(member.connectors.saveMcpConnector(ws, elsewhere)).rejects.toThrow("RUDUZOROR_MCP_INVALID");
  // Owning the workspace gives no right over a member's connection.
  await expect(owner.connectors.managedMcp(ws, "disconnect", record.id)).rejects.toThrow("ACCESS_DENIED");
  await operate("disconnect", record.id);
  // Disconnecting also takes the connector out of the member's list.
  expect(await member.connectors.listMcpConnectors(ws)).toEqual([]);
});
