/*
 * Drives the desktop orchestration service as a page would. A page's values are built into a
 * payload, matched by channel to a row of the request table, and handled by a service that talks
 * to the control plane behind the test team. Each test calls setUp for its own team and workspace,
 * then follows state forward: versions returned by one request go into the next, and refusals are
 * told apart by the code carried in their message. Further desktops for joined members show how
 * role changes the outcome.
 */
import { deserializeOrchestrationApiError } from "@corvane/client-sdk/orchestrations/apiErrors.ts";
import { newNodeConfiguration } from "@corvane/client-sdk/orchestrations/components/registry.ts";
import { DEFAULT_ORCHESTRATION_POLICY } from "@corvane/client-sdk/orchestrations/governance/policy.ts";
import { isRecord, type ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import { expect, test } from "vitest";
import { signedInTo } from "../../host/runtimeIdentity/testing/registeredDesktop.ts";
import { lazy } from "../../shared/async/lazy.ts";
import { createSerialQueue } from "../../shared/async/serialQueue.ts";
import { buildPayload, type Request } from "../../shared/ipc/contract.ts";
import { orchestrationsRequests } from "../../shared/orchestrations/requests.ts";
import type { ScopeIdentity } from "../identity/workspaceScope.ts";
import { startTeam } from "../workItems/testing/team.ts";
import { orchestrationsRows } from "./requests.ts";
import { createDesktopOrchestrationService } from "./service.ts";

type Requests = typeof orchestrationsRequests.requests;
type Method = keyof Requests;
/**
 * The request table may leave out its types, so NonNullable strips undefined before the result
 * type is read.
 */
type Result<Name extends Method> = NonNullable<Requests[Name]["types"]>["result"];

const newId = () => crypto.randomUUID();
/**
 * The one server id for which the stubbed discovery in setUp returns tools; another id gets an
 * empty list. It is a UUID because the service refuses other forms before it asks the discovery.
 */
const server = newId();

/**
 * Starts a team and returns it with the owner's call and send at the top level, plus the desktop
 * factory for tests that need more members. Nothing is shared between two calls except the server
 * id, so versions and totals start afresh in each test.
 */
async function setUp() {
  const team = await startTeam();
  const { workspaceId } = team;

  /** A page's requests, as they pass the bridge and the request table. */
  function desktop(member: typeof team.owner, role: string, email: string) {
    const state = signedInTo(member);
    const identity = {
      // The role argument replaces the one in every workspace of the signed-in state. It shapes
      // the desktop's view alone, so tests pass the same role here as they gave to join.
      status: async () => ({ ...state, workspaces: state.workspaces.map((each) => ({ ...each, role })) }),
      // Signs in by email again on each request, so email and member must belong to the same
      // person.
      requireSession: async () => ({ ...team.signIn(email), sessionId: "session" }),
    } as unknown as ScopeIdentity;
    const runs = { files: { client: member.client, baseUrl: "", fetchImpl: fetch } };
    // Discovery reports both tools and names write as disabled, which leaves the filtering to the
    // service: read is the tool a page should get.
    const tools = ["read", "write"].map((name) => ({ name, title: name, description: "", inputSchema: {} }));
    const service = createDesktopOrchestrationService(
      member.client,
      identity,
      runs,
      async (_workspace, id) => ({
        status: "ready",
        tools: id === server ? tools : [],
        disabledTools: ["write"],
      }),
    );
    // Holds just the parts of the request context that these tests supply, hence the cast to never
    // where it is passed on.
    const context = {
      dependencies: { orchestrations: lazy(async () => service) },
      serializeWorkspaceLifecycle: createSerialQueue(),
      invoke: async () => undefined,
    };
    // Sends a payload as it stands, which lets tests pass malformed ones. Being async, it turns an
    // error thrown synchronously by the handler into a rejection. A channel without a row resolves
    // to undefined instead of failing.
    const send = async (method: Method, payload: unknown) =>
      orchestrationsRows
        .find(({ channel }) => channel === orchestrationsRequests.channel(method))
        ?.handler(context as never)(payload);
    // Puts the team's workspace id before the given values and lets buildPayload assemble the
    // payload, so the values must come in the order the request declares. The result type follows
    // from the method name.
    const call = <Name extends Method>(method: Name, ...values: unknown[]) => {
      const request = orchestrationsRequests.requests[method] as Request;
      return send(method, buildPayload(request, [workspaceId, ...values])) as Promise<Result<Name>>;
    };
    return { call, send };
  }

  // The owner's call and send are spread last and would win over team members of the same name.
  return { ...team, desktop, ...desktop(team.owner, "OWNER", "owner@example.com") };
}

/**
 * A node with a fresh id on every call. The component's default configuration comes first, so
 * entries in config replace defaults key by key and the rest stay.
 */
const node = (component: string, config = {}) => ({
  id: newId(),
  componentKey: `native.${component}`,
  position: { x: 0, y: 0 },
  config: { ...newNodeConfiguration(`native.${component}`), ...config },
  frozen: false,
  minimized: false,
  groupId: undefined,
});

test("a graph is edited, published and duplicated with what pages get", async () => {
  const { call, plane } = await setUp();
  await expect(call("create", "  ", "")).rejects.toThrow("DESKTOP_ORCHESTRATION_NAME_INVALID");
  // The padded name is stored trimmed, as the list at the end of the test shows, while the name of
  // two spaces above was refused.
  const { id, version } = await call("create", " Orders ", "");
  const [start, http] = [
    node("start"),
    node("http-request", { url: "https://a.example", headers: { Authorization: "Bearer x" } }),
  ];
  const edge = {
    id: newId(),
    sourceNodeId: start.id,
    sourcePort: "out",
    targetNodeId: http.id,
    targetPort: "in",
  };
  // The second command adds the HTTP node together with the edge that ties it to the start node,
  // so it relies on the first having run.
  const commands = [
    { type: "ADD_NODE", node: start },
    { type: "ADD_CONNECTED_NODE", node: http, edge: { ...edge, mapping: undefined } },
  ];
  const commandId = newId();
  // The false is atomicHistory: the batch raises the version once, from 1 to 2, yet its two
  // commands count as two undo steps. The last two values name the assistant's proposal and its
  // revision.
  const first = await call("applyBatch", id, version, commandId, commands, "en-US", false, "plan-1", 3);
  expect(first).toMatchObject({ version: 2, undoCount: 2 });
  // Read straight from the event table, because the result of the batch is not where the proposal
  // is recorded.
  const events = plane.sql.all`SELECT envelope FROM events`.map(({ envelope }) => String(envelope));
  expect(events.at(-1)).toContain('"assistantProposalId":"plan-1","assistantProposalRevision":3');
  // Repeats the commands with a new command id but the version from before the first batch. The
  // conflict must reach the page with its details, here the current version 2, so it can reload
  // and try again.
  await expect(call("applyBatch", id, version, newId(), commands, "en-US")).rejects.toSatisfy(
    (failure) =>
      deserializeOrchestrationApiError(failure)?.code === "ORCHESTRATION_VERSION_CONFLICT" &&
      deserializeOrchestrationApiError(failure)?.details?.["version"] === 2,
  );

  // For lists and runs the secrets are masked; the editor gets them sealed, and copies keep them.
  const { definition, runs, validation } = await call("detail", id);
  expect(definition.nodes[1]?.config["headers"]).toEqual({ Authorization: "[已脱敏]" });
  expect([runs, validation]).toEqual([[], { valid: true, definitionVersion: 2, errors: [] }]);
  // The run id is left undefined because a run id and coreOnly, the final true, are refused
  // together.
  const source = (await call("loadProductDetail", id, "en-US", undefined, true)).definition;
  const copy = await call("create", "Copy", "");
  const { nodes, edges, viewport } = source;
  // REPLACE_GRAPH needs the viewport as well as nodes and edges; without it the payload is
  // refused.
  await call("apply", copy.id, { type: "REPLACE_GRAPH", nodes, edges, viewport });
  const duplicate = (await call("loadProductDetail", copy.id, "en-US")).definition;
  // Equal configurations show that the sealed header survived the round trip through the page, and
  // the next check that neither graph holds its plain text.
  expect(duplicate.nodes[1]?.config).toEqual(source.nodes[1]?.config);
  expect(JSON.stringify([source, duplicate])).not.toContain("Bearer x");

  expect(await call("publish", id)).toEqual({});
  expect(await call("loadActivePublishedVersion", id, "en-US")).toMatchObject({ definitionVersion: 2 });
  expect(await call("loadWorkbenchOrchestrationEntryInput", id)).toMatchObject({ collectInput: false });
  // Removing the start node makes the draft invalid, so a second publish is refused although the
  // first succeeded.
  await call("apply", id, { type: "DELETE_NODES", nodeIds: [start.id] });
  await expect(call("publish", id)).rejects.toThrow("DESKTOP_ORCHESTRATION_VALIDATION_FAILED");
  expect((await call("load")).definitions.map(({ name }) => name)).toEqual(["Copy", "Orders"]);
});

test("members without the right to edit change nothing, and only administrators change system templates", async () => {
  const { desktop, join, call } = await setUp();
  const { id } = await call("create", "Orders", "");
  // join makes the membership on the control plane and desktop sets the role the service sees;
  // both are needed for a consistent member.
  const member = desktop(join("MEMBER", "member@example.com"), "MEMBER", "member@example.com");
  const viewer = desktop(join("VIEWER", "viewer@example.com"), "VIEWER", "viewer@example.com");
  expect(await viewer.call("loadWorkspaceAccess")).toEqual({ canAccess: false });
  await expect(viewer.call("update", id, "Mine", "")).rejects.toThrow("DESKTOP_ORCHESTRATION_MANAGE_DENIED");
  // A MEMBER is no administrator, but the workspace's access setting lets them edit, so the update
  // goes through and raises the version to 2.
  expect(await member.call("update", id, "Ours", "")).toMatchObject({ name: "Ours", version: 2 });
  const [template] = (await member.call("loadTemplatePage", { page: 1, pageSize: 1 }, "en-US")).items;
  // The same member who could update an orchestration is refused here, since system templates need
  // an administrator.
  await expect(member.call("editSystemTemplate", template?.id, "Mine", "")).rejects.toThrow(
    "DESKTOP_ORCHESTRATION_MANAGE_DENIED",
  );
  // This refusal is recognised by its HTTP status, not by a desktop code.
  await expect(
    member.call("setComponentPolicy", "native.start", "HIDDEN", "no reason"),
  ).rejects.toMatchObject({ status: 403 });
  const list = await viewer.call("loadProductList", "ja-JP");
  expect(list).toMatchObject({ currentRole: "VIEWER", canEdit: false, definitions: { total: 1 } });
  // The owner and the two who joined.
  expect(list.members).toHaveLength(3);
});

test("rules, triggers and variables pass from a page to the control plane and back", async () => {
  const { call, desktop, join } = await setUp();
  // Both optional settings are present with the value undefined instead of being left out: a
  // policy lacking the assistantAllowedModels key is refused as malformed.
  const policy = {
    ...DEFAULT_ORCHESTRATION_POLICY,
    assistantAllowedModels: undefined,
    executionDetailDisplay: undefined,
  };
  expect(await call("updateWorkspacePolicy", policy, "en-US")).toMatchObject({ version: 1 });
  expect(await call("loadExecutionDetailDisplay", "en-US")).toBe("STEPS");
  // The first save made the stored version 1, but the policy object was not updated, so sending it
  // again conflicts.
  await expect(call("updateWorkspacePolicy", policy, "en-US")).rejects.toSatisfy(
    (failure) => deserializeOrchestrationApiError(failure)?.code === "ORCHESTRATION_POLICY_VERSION_CONFLICT",
  );

  const { id } = await call("create", "Orders", "");
  const draft = {
    definitionId: id,
    type: "CRON",
    enabled: true,
    configuration: { expression: "0 0 9 * * *" },
    timezone: "Asia/Shanghai",
    misfirePolicy: "SKIP",
    maxCatchUp: 1,
  };
  // A trigger needs a published version, so the draft is refused until the start node is added and
  // the graph published.
  await expect(call("createTrigger", draft, "en-US")).rejects.toThrow("ORCHESTRATION_NOT_PUBLISHED");
  await call("apply", id, { type: "ADD_NODE", node: node("start") });
  await call("publish", id);
  const { trigger } = await call("createTrigger", draft, "en-US");
  // An update takes neither the definition id nor the type, so both are split off and the
  // remaining fields form the change.
  const { definitionId: _definition, type: _type, ...change } = draft;
  const off = await call(
    "updateTrigger",
    trigger.id,
    trigger.version,
    { ...change, enabled: false },
    "en-US",
  );
  // An enabled trigger has a next due time; switching it off clears it.
  expect([trigger.nextDueAt === undefined, off.nextDueAt]).toEqual([false, undefined]);

  const variable = { name: "MAILBOX", kind: "VALUE", storedValue: "a@b.example", description: "" };
  // What is sent as storedValue comes back as value for a variable of kind VALUE.
  await call("saveVariable", id, variable, "en-US");
  const { items } = await call("loadVariablePage", { page: 1, pageSize: 10 }, "en-US");
  expect(items).toMatchObject([{ name: "MAILBOX", value: "a@b.example" }]);
  const member = desktop(join("MEMBER", "member@example.com"), "MEMBER", "member@example.com");
  await expect(member.call("testDatabaseConnection", "x", undefined, "en-US")).rejects.toThrow(
    "DESKTOP_ORCHESTRATION_MANAGE_DENIED",
  );
});

test("the tools of an MCP server are those that are switched on", async () => {
  const { call } = await setUp();
  // One method returns the bare tool list and the other the whole page record, and write is
  // missing from both.
  expect(await call("discoverMcpTools", server)).toMatchObject([{ name: "read" }]);
  expect(await call("loadMcpToolPage", server)).toMatchObject({ tools: [{ name: "read" }] });
  // The id is not a UUID, so the request fails before discovery is asked.
  await expect(call("discoverMcpTools", "1")).rejects.toThrow("DESKTOP_MCP_SERVER_ID_INVALID");
});

test("malformed payloads are refused before anything is sent", async () => {
  const { send, workspaceId } = await setUp();
  const orchestrationId = newId();
  const batch = { workspaceId, orchestrationId, expectedVersion: 1, commandId: newId(), locale: "en-US" };
  // These keys must be present even when undefined. The second case below leaves out the two
  // proposal keys and is refused for it.
  const options = {
    atomicHistory: undefined,
    assistantProposalId: undefined,
    assistantProposalRevision: undefined,
  };
  const undo = { type: "UNDO_GRAPH" };
  const replace = { type: "REPLACE_GRAPH", nodes: [], edges: [] };
  const invalid = "IPC_PAYLOAD_INVALID";
  const filter = { page: 1, pageSize: 10 };
  const inChinese = { workspaceId, locale: "zh-CN" };
  const policy = DEFAULT_ORCHESTRATION_POLICY;
  const { assistantAllowedModels: _models, ...withoutModels } = policy;
  // Each case is a method, a raw payload and the exact message expected. Most break one rule: an
  // empty batch, a range whose from equals its to, a page size of 30 where 10 is accepted. In the
  // mixed batch commandIndex 1 points at the second command, as indexes start at 0. The last
  // payload is well formed but names a foreign workspace, so scope refuses it instead.
  const cases: readonly (readonly [Method, ValueRecord, string])[] = [
    ["applyBatch", { ...batch, ...options, commands: [] }, invalid],
    ["applyBatch", { ...batch, atomicHistory: false, commands: [undo] }, invalid],
    [
      "applyBatch",
      { ...batch, ...options, commandId: "1", commands: [undo] },
      "DESKTOP_ORCHESTRATION_COMMAND_INVALID",
    ],
    [
      "applyBatch",
      { ...batch, ...options, commands: [undo, replace] },
      `${invalid}: {"commandType":"REPLACE_GRAPH","commandIndex":1,"missingFields":["viewport"],"forbiddenFields":[]}`,
    ],
    ["delete", { workspaceId, orchestrationId, version: -1 }, "DESKTOP_ORCHESTRATION_VERSION_INVALID"],
    [
      "applyLifecycleBatch",
      { workspaceId, action: "X", items: 1 },
      "DESKTOP_ORCHESTRATION_BATCH_ACTION_INVALID",
    ],
    [
      "applyLifecycleBatch",
      { workspaceId, action: "ENABLE", items: [] },
      "DESKTOP_ORCHESTRATION_BATCH_ITEMS_INVALID",
    ],
    [
      "loadDefinitionPage",
      { workspaceId, locale: "en-US", request: { ...filter, from: "2026-02-01", to: "2026-02-01" } },
      invalid,
    ],
    [
      "transfer",
      { workspaceId, locale: "en-US", request: { operation: "EXPORT", ids: [], bundle: {} } },
      invalid,
    ],
    [
      "loadProductDetail",
      { workspaceId, orchestrationId, locale: "en-US", runId: newId(), coreOnly: true },
      invalid,
    ],
    ["updateWorkspacePolicy", { ...inChinese, policy: withoutModels }, invalid],
    ["updateWorkspacePolicy", { ...inChinese, policy: { ...policy, accessScope: "CREATORS" } }, invalid],
    ["loadVariablePage", { ...inChinese, request: { ...filter, kind: undefined } }, invalid],
    ["loadVariablePage", { ...inChinese, request: { page: 1, pageSize: 30 } }, invalid],
    ["loadTriggerDeliveries", { ...inChinese, triggerId: newId(), request: filter }, invalid],
    [
      "deleteVariable",
      { ...inChinese, orchestrationId, id: null, version: null, bindingName: null },
      "DESKTOP_ORCHESTRATION_VARIABLE_INVALID",
    ],
    ["load", { workspaceId: newId() }, "DESKTOP_ORCHESTRATION_WORKSPACE_SCOPE_DENIED"],
  ];
  for (const [method, payload, message] of cases) {
    const failure: unknown = await send(method, payload).catch((error: unknown) => error);
    // The method stands on both sides so that a mismatch names the failing case. A request that
    // wrongly succeeds fails here too, since its result lacks the expected message.
    expect([method, isRecord(failure) && failure["message"]]).toEqual([method, message]);
  }
});

test("the assistant's requests are checked before they are sent, and refusals keep their code", async () => {
  const { desktop, join, ...owner } = await setUp();
  const member = desktop(join("MEMBER", "member@example.com"), "MEMBER", "member@example.com");
  const { id } = await owner.call("create", "Flow", "");
  // Each default is valid, so a call below breaks one rule at a time.
  const diff = (nodeIds: readonly string[], prompt = "x", expectedVersion = 1) =>
    owner.call("generateConfigurationDiff", id, { expectedVersion, nodeIds, prompt }, "en-US");
  // No nodes or 21 nodes fail the payload check. A blank prompt, one of 4001 characters and a
  // negative version get past it and are refused with the command code.
  await expect(diff([])).rejects.toThrow("IPC_PAYLOAD_INVALID");
  await expect(diff(Array.from({ length: 21 }, newId))).rejects.toThrow("IPC_PAYLOAD_INVALID");
  await expect(diff([newId()], " ")).rejects.toThrow("DESKTOP_ORCHESTRATION_COMMAND_INVALID");
  await expect(diff([newId()], "x".repeat(4001))).rejects.toThrow("DESKTOP_ORCHESTRATION_COMMAND_INVALID");
  await expect(diff([newId()], "x", -1)).rejects.toThrow("DESKTOP_ORCHESTRATION_COMMAND_INVALID");

  // Well formed, but no plan has this fresh id, so the refusal comes from the control plane. The
  // promise is kept unawaited so that its failure can be decoded below.
  const bound = owner.call(
    "bindAssistant",
    id,
    { planId: newId(), proposalRevision: 1, choices: [{ slotId: `${newId()}.x`, value: "" }] },
    "en-US",
  );
  const refusal = deserializeOrchestrationApiError(await bound.catch((failure: unknown) => failure));
  expect(refusal).toMatchObject({ code: "ORCHESTRATION_BUILD_NOT_FOUND", status: 404 });

  const scenario = { title: "Review", prompt: "Review contracts", locale: "en-US" };
  await expect(member.call("saveScenario", scenario)).rejects.toThrow("DESKTOP_ORCHESTRATION_MANAGE_DENIED");
  const saved = await owner.call("saveScenario", scenario);
  // A member may not save a scenario but can read the one the owner saved.
  expect(await member.call("loadScenarioPage", { page: 1, pageSize: 10 }, "en-US")).toMatchObject({
    items: [saved],
  });
  // File content travels as base64 text inside the payload.
  const encoded = btoa("Contracts are checked by legal.");
  const sources = [{ name: "process.txt", mediaType: "text/plain", content: encoded }];
  expect(await owner.call("uploadAssistantAttachments", undefined, sources, "en-US")).toMatchObject([
    { name: "process.txt" },
  ]);
});
