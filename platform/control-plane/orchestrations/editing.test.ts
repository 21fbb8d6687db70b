/*
 * Runs the editing and the life of orchestrations through the client's API against a started test
 * workspace, with several members where rights or conflicts matter. Most graph edits go through
 * the batch helper, which sends the version the editor knows and an id for the command. Where the
 * API hides something, such as keys or leftover rows, the tests read the control plane's storage
 * directly. Each test sets up its own workspace, so counts of steps, versions and rows start
 * afresh.
 */
import { newNodeConfiguration } from "@corvane/client-sdk/orchestrations/components/registry.ts";
import type { OrchestrationDefinition } from "@corvane/client-sdk/orchestrations/graph.ts";
import { withGraphChanges } from "@corvane/client-sdk/orchestrations/graphChanges.ts";
import type { OrchestrationGraphCommand } from "@corvane/client-sdk/orchestrations/graphCommands.ts";
import type { OrchestrationValidation } from "@corvane/client-sdk/orchestrations/records.ts";
import { refreshHttpParameterProjections } from "@corvane/client-sdk/orchestrations/http/parameters.ts";
import { MASKED_VALUE } from "@corvane/client-sdk/validation/boundedJson.ts";
import { workspaceApi } from "@corvane/client-sdk/controlPlane/workspaceApi.ts";
import { expect, test } from "vitest";
import { WAIT_LIMIT_MS } from "../../../scripts/testLimits.ts";
import { startTestWorkspace } from "../testing/controlPlane.ts";
import { loadGraph } from "./store.ts";

const newId = () => crypto.randomUUID();

/**
 * Starts from the component's default settings and lays the given ones over them, so a test names
 * just what it is about.
 */
const node = (component: string, config = {}, id = newId()) => ({
  id,
  componentKey: `native.${component}`,
  position: { x: 0, y: 0 },
  config: { ...newNodeConfiguration(`native.${component}`), ...config },
  frozen: false,
  minimized: false,
});

/**
 * The ends are node ids; the ports are "out" and "in" unless a test names another source port.
 */
const edge = (source: string, target: string, sourcePort = "out") => ({
  id: newId(),
  sourceNodeId: source,
  sourcePort,
  targetNodeId: target,
  targetPort: "in",
});

/**
 * The owner's API is the default everywhere; another member's comes from the desktop helper, which
 * signs in with that member's own token.
 */
async function setUp() {
  const { client, scope, addMember, ...rest } = await startTestWorkspace();
  const desktop = (member: typeof scope) => workspaceApi(client, { ...member, bearer: member.accessToken });
  const owner = desktop(scope);
  const create = async (name = "Orders") =>
    (await owner.createOrchestrationV1({ name, description: "" })) as OrchestrationDefinition;
  const load = async (id: string, api = owner) => (await api.loadOrchestrationDetail(id)).definition;
  // Each call gets a fresh command id unless the test passes one, which is how it sends the same
  // command again. With atomicHistory all commands of the batch make one undo step, otherwise each
  // makes its own.
  const batch = (
    id: string,
    expectedVersion: number,
    commands: readonly OrchestrationGraphCommand[],
    { commandId = newId(), atomicHistory = false, api = owner } = {},
  ) =>
    api.applyOrchestrationGraphMutationBatch(
      id,
      { expectedVersion, commandId, commands, atomicHistory },
      // A large history takes long on a busy machine.
      { timeoutMs: WAIT_LIMIT_MS },
    );
  return { ...rest, owner, desktop, addMember, create, load, batch };
}

test("edits from two desktops are in the graph once, though their answers get lost", async () => {
  const { owner, desktop, addMember, create, load, batch } = await setUp();
  const desktops = [owner, desktop(addMember("MEMBER"))];
  const { id } = await create();
  // The version each desktop believes in, which falls behind whenever the other one edits.
  const versions = [1, 1];
  const added: string[] = [];
  // The desktops take turns, so from the second round on the first attempt is always one version
  // behind. In round 1 the second desktop sends version 1 while the graph is at 2, which is the
  // round plus 1 that the conflict reports.
  for (let round = 0; round < 40; round += 1) {
    const at = round % 2;
    const api = desktops[at];
    const command = { type: "ADD_NODE", node: node("note") } as const;
    const commandId = newId();
    added.push(command.node.id);
    // Reads the version when called, so the attempt after a conflict carries the freshly loaded
    // version but the same command id and node.
    const send = () => batch(id, versions[at] ?? 0, [command], { commandId, ...(api && { api }) });
    const first = await send().catch(async (failure: unknown) => {
      expect(failure).toMatchObject({
        code: "ORCHESTRATION_VERSION_CONFLICT",
        details: { version: round + 1 },
      });
      versions[at] = (await load(id, api)).version;
      return send();
    });
    // Stands for a client whose answer got lost. The version is outdated by now, yet the known
    // command id brings back the first answer, without the changes, instead of a conflict or a
    // second node. The version must therefore be updated after this line.
    const repeated = await send();
    expect(repeated).toEqual({ ...first, changes: undefined });
    versions[at] = first.version;
  }
  const [one, other] = await Promise.all(desktops.map((api) => load(id, api)));
  expect(one).toEqual(other);
  // Equal lists show both that no node is missing or doubled and that they stand in the order they
  // were sent.
  expect(one?.nodes.map((each) => each.id)).toEqual(added);
});

test("undo and redo bring back each step, and a client's graph follows by the changes", async () => {
  const { create, load, batch } = await setUp();
  const { id } = await create();
  const [start, end] = [node("start"), node("end")];
  let mine = await load(id);
  // Plays the client: it applies the returned changes to its own copy and compares that with a
  // fresh load after every edit. A change the server leaves out of its answer fails here, whatever
  // the test looks at next.
  const edit = async (commands: readonly OrchestrationGraphCommand[], atomicHistory = false) => {
    const { changes, ...counts } = await batch(id, mine.version, commands, { atomicHistory });
    if (!changes) throw new Error("no changes");
    mine = { ...withGraphChanges(mine, changes), ...counts };
    expect(await load(id)).toEqual(mine);
  };
  await edit([
    { type: "ADD_NODE", node: start },
    { type: "ADD_NODE", node: end },
    { type: "ADD_EDGE", edge: edge(start.id, end.id) },
  ]);
  // Three commands without atomic history are three steps.
  expect(mine.undoCount).toBe(3);
  const before = mine;
  const moved = { [start.id]: { x: 10, y: 20 }, [end.id]: { x: 10, y: 200 } };
  const config = { ...end.config, label: "Done" };
  await edit(
    [
      { type: "MOVE_NODES", positions: moved, layoutDirection: "DOWN" },
      { type: "UPDATE_NODE", nodeId: end.id, config },
    ],
    true,
  );
  // Moving and relabelling were sent as one atomic batch, so they add one step to the three, and
  // the single undo below takes back both.
  expect(mine.undoCount).toBe(4);
  await edit([{ type: "UNDO_GRAPH" }]);
  expect([mine.nodes, mine.edges, mine.viewport]).toEqual([before.nodes, before.edges, before.viewport]);
  await edit([{ type: "REDO_GRAPH" }]);
  expect(mine.nodes[1]?.config["label"]).toBe("Done");
  // The edge goes along with the node it started from.
  await edit([{ type: "DELETE_NODES", nodeIds: [start.id] }]);
  expect(mine).toMatchObject({ edges: [], redoCount: 0 });
  // The deletion was the fifth step, so two undos leave 3 and make 2 available for redo. The nodes
  // are compared as sets because one that comes back may stand at another place in the list.
  await edit([{ type: "UNDO_GRAPH" }, { type: "UNDO_GRAPH" }]);
  expect(new Set(mine.nodes)).toEqual(new Set(before.nodes));
  expect(mine).toMatchObject({ edges: before.edges, undoCount: 3, redoCount: 2 });
});

test("each member undoes their own steps, unless a colleague has changed the same things since", async () => {
  const { desktop, addMember, create, load, batch } = await setUp();
  const colleague = desktop(addMember("MEMBER"));
  const { id } = await create();
  // Loads the latest version before each command, so no edit here fails for being outdated and the
  // results depend on the undo rules alone.
  const apply = async (command: OrchestrationGraphCommand, api?: typeof colleague) =>
    batch(id, (await load(id)).version, [command], api && { api });
  const graph = async () => {
    const { nodes, edges } = await load(id);
    return [nodes.map((each) => each.config["label"]), edges.map((each) => each.id)];
  };
  const label = (target: ReturnType<typeof node>, text: string) =>
    ({ type: "UPDATE_NODE", nodeId: target.id, config: { ...target.config, label: text } }) as const;
  const [start, middle, end] = [
    node("start", { label: "start" }),
    node("output", { label: "middle" }),
    node("end", { label: "end" }),
  ];
  const connection = edge(start.id, middle.id);
  await apply({ type: "ADD_NODE", node: start }, colleague);
  await apply({ type: "ADD_CONNECTED_NODE", node: middle, edge: connection });
  await apply({ type: "ADD_NODE", node: end }, colleague);
  // Apart from each other, both go back and forth.
  await apply(label(middle, "mine"));
  await apply({ type: "MOVE_NODES", positions: { [middle.id]: { x: 9, y: 9 } } }, colleague);
  // The label can be undone although the colleague has moved the node, since these are different
  // parts of it. The count drops from 2 to 0 and not to 1, because the other step added this very
  // node, which the colleague has touched since.
  expect(await apply({ type: "UNDO_GRAPH" })).toMatchObject({ undoCount: 0, redoCount: 1 });
  await apply({ type: "UNDO_GRAPH" }, colleague);
  // The colleague's move is undone by now, so nothing stands in the way of the step that added the
  // node: both own steps count again.
  expect(await apply({ type: "REDO_GRAPH" })).toMatchObject({ undoCount: 2, redoCount: 0 });
  expect(await graph()).toEqual([["start", "mine", "end"], [connection.id]]);

  // Now the colleague has overwritten the same label, which blocks both of the owner's steps. The
  // undo that follows is accepted but changes nothing.
  await apply(label(middle, "theirs"), colleague);
  expect(await load(id)).toMatchObject({ undoCount: 0 });
  await apply({ type: "UNDO_GRAPH" });
  expect(await graph()).toEqual([["start", "theirs", "end"], [connection.id]]);

  // What a colleague has connected keeps its node, and an edge comes back only with both of its ends.
  const added = node("note", { label: "added" });
  await apply({ type: "ADD_NODE", node: added });
  // Undoing the added node would tear away the colleague's edge, so the node stays.
  const foreign = edge(end.id, added.id);
  await apply({ type: "ADD_EDGE", edge: foreign }, colleague);
  await apply({ type: "UNDO_GRAPH" });
  expect(await graph()).toEqual([
    ["start", "theirs", "end", "added"],
    [connection.id, foreign.id],
  ]);
  // Deleting the middle node also takes its connection to the start node, which the colleague then
  // deletes. The undo brings back the node with its latest label, at the end of the list, but not
  // the edge, as one end is gone.
  await apply({ type: "DELETE_NODES", nodeIds: [middle.id] });
  await apply({ type: "DELETE_NODES", nodeIds: [start.id] }, colleague);
  await apply({ type: "UNDO_GRAPH" });
  expect(await graph()).toEqual([["end", "added", "theirs"], [foreign.id]]);
});

test("text typed in one go is one step", async () => {
  const { create, load, batch, wait } = await setUp();
  const prompt = node("llm", { user_prompt: "first" });
  const { id, version } = await create();
  await batch(id, version, [{ type: "ADD_NODE", node: prompt }]);
  // Starts from the stored settings each time, so one call changes exactly one field.
  const type = async (field: string, text: string) => {
    const { version: now, nodes } = await load(id);
    const config = { ...nodes[0]?.config, [field]: text };
    await batch(id, now, [{ type: "UPDATE_NODE", nodeId: prompt.id, config }]);
  };
  // From the first to the last of these edits 19,000 pass, more than the pause of 11,000 that ends
  // the step below. It is the gap between two edits that counts, not the length of the whole.
  for (let length = 1; length <= 20; length += 1) {
    await type("user_prompt", "x".repeat(length));
    wait(1000);
  }
  wait(10_000);
  await type("user_prompt", "after a pause");
  await type("label", "another setting");
  // Four steps are there: the added node, the typed text, the text after the pause and the label.
  // The first undo takes back the label, so the prompt still reads "after a pause" with 3 steps
  // left.
  const undo = async () => {
    const { version: now } = await load(id);
    const { undoCount } = await batch(id, now, [{ type: "UNDO_GRAPH" }]);
    return [undoCount, (await load(id)).nodes[0]?.config["user_prompt"]];
  };
  expect([await undo(), await undo(), await undo()]).toEqual([
    [3, "after a pause"],
    [2, "x".repeat(20)],
    [1, "first"],
  ]);
});

// Once the second step is too large to keep, the first one has to go as well, since steps can't be
// undone past a gap. That leaves the third and the fourth.
test("the undo history keeps the latest steps, as far as they find room", async () => {
  const { create, load, batch, plane } = await setUp();
  const { id, version } = await create();
  const added = Array.from({ length: 4 }, () => node("note"));
  for (const [step, each] of added.entries()) {
    await batch(id, version + step, [{ type: "ADD_NODE", node: each }]);
    // As if the second one had changed a whole large graph.
    if (step === 1)
      plane.sql.run`UPDATE orchestration_history SET content = content || ${" ".repeat(33 * 1024 * 1024)}
        WHERE position = (SELECT max(position) FROM orchestration_history)`;
  }
  expect((await load(id)).undoCount).toBe(2);
  // Asks for four undos where two are left: the surplus ones do nothing and raise no error, and
  // the first two nodes stay.
  const undo = added.map(() => ({ type: "UNDO_GRAPH" }) as const);
  expect(await batch(id, version + 4, undo)).toMatchObject({ undoCount: 0, redoCount: 2 });
  expect((await load(id)).nodes.map((each) => each.id)).toEqual(added.slice(0, 2).map((each) => each.id));
});

test("nobody gets to read the keys in a graph, and no copy, edit or colleague's mask loses one", async () => {
  const { desktop, addMember, create, load, batch, plane } = await setUp();
  const colleague = desktop(addMember("MEMBER"));
  const { id, version } = await create();
  // The same key stands in a field of its own and inside a connection address, so both have to be
  // hidden.
  const query = node("sql-database", { password: "hunter2", connection_uri: "postgres://u:hunter2@db" });
  const row = { id: "a", location: "header", name: "X-Token", value: "hunter2", type: "string" };
  // Here the key is in three places: the reference, the headers and the parameter row.
  const call = node("http-request", {
    url: "https://api.example/v1",
    authType: "bearer",
    authReference: "hunter2",
    headers: { "X-Token": "hunter2" },
    requestParameters: [row],
  });
  // Refers to the query by its id, which the pasted pair must replace by the id of the copied
  // query.
  const reader = node("output", { template: `{{upstream.${query.id}.outputs.result}}` });
  // The update comes after the paste, so the copy still has the first settings. Its password is
  // the mask, which has to leave the stored key as it is while maxRows changes.
  const typed = await batch(id, version, [
    { type: "ADD_NODE", node: query },
    { type: "ADD_NODE", node: call },
    { type: "ADD_NODE", node: reader },
    { type: "ADD_EDGE", edge: edge(query.id, reader.id) },
    { type: "COPY_NODES", nodeIds: [query.id, reader.id] },
    { type: "PASTE_NODES", offset: { x: 40, y: 40 } },
    {
      type: "UPDATE_NODE",
      nodeId: query.id,
      config: { ...query.config, password: MASKED_VALUE, maxRows: 7 },
    },
  ]);
  // It doesn't change under the hands of whoever types it.
  expect(typed.changes?.nodes[1]).toEqual(call);
  // Reads the settings from storage, where the keys are in the clear, and not through the API.
  const stored = (orchestrationId = id) =>
    loadGraph(plane, orchestrationId).nodes.map(({ config }) => config);
  const before = stored();
  // The list holds the query, the call, the reader and then the two copies; the gaps skip the call
  // and the reader.
  const [changed, , , copy, copiedReader] = loadGraph(plane, id).nodes;
  expect(changed?.config).toMatchObject({ password: "hunter2", maxRows: 7 });
  expect(copy).toMatchObject({ position: { x: 40, y: 40 }, config: query.config });
  expect(copiedReader?.config["template"]).toBe(`{{upstream.${copy?.id}.outputs.result}}`);

  for (const api of [colleague, desktop(addMember("VIEWER"))])
    expect(JSON.stringify(await load(id, api))).not.toContain("hunter2");
  // The colleague's view, with the keys hidden, is what gets sent back below. The stored graphs
  // must still end up with the real ones.
  const seen = await load(id, colleague);
  const edit = (...commands: OrchestrationGraphCommand[]) =>
    load(id).then((latest) => batch(id, latest.version, commands, { api: colleague }));
  const { nodes, edges, viewport } = seen;
  const moved = await edit({ type: "MOVE_NODES", positions: { [call.id]: { x: 5, y: 5 } } });
  expect(JSON.stringify(moved)).not.toContain("hunter2");
  // Carries the hidden view into another orchestration, where no earlier node could supply the
  // keys.
  const duplicate = await create();
  await batch(duplicate.id, 1, [{ type: "REPLACE_GRAPH", nodes, edges, viewport }], { api: colleague });
  // The fallback is there for the type; the second node is the call as the colleague saw it.
  const [, shown = call] = nodes;
  await edit({ type: "DELETE_NODES", nodeIds: [call.id] }, { type: "ADD_NODE", node: shown });
  // Sorts the settings by their text. The call was deleted and added again, so it now stands at
  // the end, while the replaced graph keeps its order and is compared as it is.
  const byId = (configs: typeof before) => configs.map((config) => JSON.stringify(config)).sort();
  expect([byId(stored()), stored(duplicate.id)]).toEqual([byId(before), before]);
});

// The first three addresses all begin like the right one but lead elsewhere: a longer host name, a
// host after the "@" with the familiar name as mere user information, and a reference whose text
// could extend the host. The last case moves the hidden value into a setting that isn't hidden.
test.each([
  ["another server", { url: "https://api.example.evil/v1" }],
  ["another server behind the host", { url: "https://api.example@evil/v1" }],
  ["a reference behind the host", { url: "https://api.example{{input}}" }],
  ["a setting that anybody can read", { successBodyValue: "KEY" }],
])("a hidden key isn't used for %s", async (_where, change) => {
  const { owner, create, load, batch, plane } = await setUp();
  const { id, version } = await create();
  const auth = { authType: "bearer", authReference: "hunter2", headers: { "X-Token": "hunter2" } };
  const [start, call] = [node("start"), node("http-request", { url: "https://api.example/v1", ...auth })];
  await batch(id, version, [
    { type: "ADD_NODE", node: start },
    { type: "ADD_CONNECTED_NODE", node: call, edge: edge(start.id, call.id) },
  ]);
  const errors = async () =>
    ((await owner.validateOrchestrationGraphV1(id)) as OrchestrationValidation).errors;
  const update = async (config: object) =>
    batch(id, (await load(id)).version, [{ type: "UPDATE_NODE", nodeId: call.id, config: { ...config } }]);
  const config = (await load(id)).nodes[1]?.config ?? {};
  // Puts what the API shows in place of the key wherever a case says "KEY", as someone would who
  // copies it from one field to another.
  const taken = Object.fromEntries(
    Object.entries(change).map(([field, value]) => [
      field,
      value === "KEY" ? config["authReference"] : value,
    ]),
  );
  // Both ways of sending a hidden key are tried: the value as loaded and the plain mask.
  for (const authReference of [config["authReference"], MASKED_VALUE]) {
    await update({ ...config, ...taken, authReference });
    const stored = loadGraph(plane, id).nodes[1]?.config ?? {};
    // With another address the key may not be anywhere in the stored settings. In the last case it
    // rightly stays in its own field, so just the changed setting is looked at.
    const open = "url" in change ? stored : Object.keys(change).map((field) => stored[field]);
    expect(JSON.stringify(open)).not.toContain("hunter2");
    expect(await errors()).not.toEqual([]);
    // Another path on the same server brings the keys back, even after the edit above. It also
    // resets the node for the second round.
    await update({ ...config, url: "https://api.example/v2" });
    expect(loadGraph(plane, id).nodes[1]?.config).toMatchObject(auth);
  }
  expect(await errors()).toEqual([]);
});

/**
 * A row with a parent is a text field within it; one without is the object that holds such fields.
 */
const bodyRow = (id: string, name: string, value: string, parentId?: string) => ({
  id,
  location: "body",
  name,
  value,
  type: parentId ? "string" : "object",
  ...(parentId && { parentId }),
});

test.each([
  [
    "typed before its server",
    "http-request",
    { authType: "bearer", authReference: "hunter2" },
    { url: "https://api.example" },
  ],
  ["typed before its database", "sql-database", { password: "hunter2" }, { host: "db.example" }],
  [
    "in the middle of what a form sends",
    "http-request",
    {
      url: "https://api.example",
      bodyMode: "form-data",
      requestParameters: [bodyRow("a", "login", ""), bodyRow("b", "password", "hunter2", "a")],
    },
    { timeoutSeconds: 7 },
  ],
])("a key that was %s stays in use", async (_where, component, typed, later) => {
  const { owner, create, load, batch, plane } = await setUp();
  const { id, version } = await create();
  // Works out anew the settings that derive from the parameter rows. It is applied before the
  // first save and before the update, so the stored result can be compared as a whole.
  const made = (config: object) => refreshHttpParameterProjections({ ...config }, ["requestParameters"]);
  const step = node(component, made(typed));
  await batch(id, version, [{ type: "ADD_NODE", node: step }]);
  const seen = await load(id);
  expect(JSON.stringify(seen)).not.toContain("hunter2");
  // Sends back the settings as loaded, without the key, together with the later change.
  const config = made({ ...seen.nodes[0]?.config, ...later });
  await batch(id, seen.version, [{ type: "UPDATE_NODE", nodeId: step.id, config }]);
  expect(loadGraph(plane, id).nodes[0]?.config).toEqual({ ...step.config, ...later });
  const { errors } = (await owner.validateOrchestrationGraphV1(id)) as OrchestrationValidation;
  // The single node may well have other errors, so just this one is ruled out.
  expect(JSON.stringify(errors)).not.toContain("SECRET_ELSEWHERE");
});

test("what a member looks at conflicts with nobody's edits; those without the right change nothing", async () => {
  const { desktop, addMember, create, load, batch } = await setUp();
  const { id, version } = await create();
  const start = node("start");
  await batch(id, version, [{ type: "ADD_NODE", node: start }]);
  const look = { type: "SET_VIEWPORT", viewport: { x: 5, y: 5, zoom: 0.5 } } as const;
  // Sent with a version that is one behind, yet there is no conflict. The answer repeats the
  // version that was sent, so the sender doesn't pass for up to date, and the load below shows
  // that looking around raised nothing.
  expect(await batch(id, version, [look])).toMatchObject({ version });
  expect(await load(id)).toMatchObject({ version: version + 1, viewport: look.viewport });
  const viewer = desktop(addMember("VIEWER"));
  await expect(batch(id, version + 1, [look], { api: viewer })).rejects.toMatchObject({ status: 403 });
});

test("a version is published, replaced, made active again and kept through the trash", async () => {
  const { owner, create, load, batch, plane } = await setUp();
  const { id, version } = await create();
  // An empty graph can't be published.
  await expect(owner.publishOrchestrationV1(id, `"${version}"`)).rejects.toMatchObject({
    code: "ORCHESTRATION_VALIDATION_FAILED",
  });
  const [start, output] = [node("user-input"), node("output")];
  await batch(id, version, [
    { type: "ADD_NODE", node: start },
    { type: "ADD_NODE", node: output },
    { type: "ADD_EDGE", edge: edge(start.id, output.id) },
  ]);
  // Publishing takes the current version as its tag, so it is loaded anew each time.
  const publish = async () => owner.publishOrchestrationV1(id, `"${(await load(id)).version}"`);
  await publish();
  const first = await owner.loadActivePublishedOrchestrationVersion(id);
  expect((await owner.loadOrchestrationDetail(id)).summary).toMatchObject({
    status: "PUBLISHED",
    hasUnpublishedChanges: false,
  });
  await batch(id, (await load(id)).version, [{ type: "DELETE_NODES", nodeIds: [output.id] }]);
  await publish();
  expect(await owner.loadActivePublishedOrchestrationVersion(id)).toMatchObject({ number: 2, nodeCount: 1 });
  await owner.activatePublishedOrchestrationVersion(id, first?.snapshotId ?? "");
  // The draft still equals number 2, the latest version. That an older one is active doesn't count
  // as an unpublished change.
  expect((await owner.loadOrchestrationDetail(id)).summary).toMatchObject({
    activeVersion: { number: 1 },
    latestVersionNumber: 2,
    hasUnpublishedChanges: false,
  });
  // The contract follows the active version, so it still has the output node that the draft has
  // lost.
  expect(await owner.loadOrchestrationCallContract(id)).toMatchObject({
    snapshotId: first?.snapshotId,
    inputs: [{ name: "input" }],
    graph: { nodes: [{ id: start.id }, { id: output.id }] },
  });
  // Every move raises the version by one: deleted at current + 1, restored at current + 2, deleted
  // again at current + 3, which is the tag the purge needs.
  const current = (await load(id)).version;
  await owner.deleteOrchestration(id, `"${current}"`);
  await expect(load(id)).rejects.toMatchObject({ status: 404 });
  const trash = await owner.loadOrchestrationDefinitionPage({ page: 1, pageSize: 10, deleted: true });
  expect(trash.items).toMatchObject([{ id, version: current + 1 }]);
  await owner.restoreOrchestration(id, `"${current + 1}"`);
  expect((await load(id)).nodes).toHaveLength(1);
  await owner.deleteOrchestration(id, `"${current + 2}"`);
  await owner.purgeOrchestration(id, `"${current + 3}"`);
  // This is the sole orchestration of the workspace, and counts can't be negative, so a sum of
  // zero means that all three tables are empty.
  const left = plane.sql.get`SELECT (SELECT count(*) FROM orchestration_graphs)
    + (SELECT count(*) FROM orchestration_history) + (SELECT count(*) FROM orchestration_versions) AS rows`;
  expect(left?.["rows"]).toBe(0);
});

test("enabling names what is wrong with the published graph, but not what a called one asks for by now", async () => {
  const { owner, create, load, batch } = await setUp();
  const [called, caller] = [await create(), await create()];
  const call = node("orchestration", { orchestration_id: called.id });
  await batch(caller.id, caller.version, [
    { type: "ADD_NODE", node: node("start") },
    { type: "ADD_NODE", node: call },
  ]);
  // A batch raises the version by one however many commands it holds, hence + 1 after two added
  // nodes.
  await owner.publishOrchestrationV1(caller.id, `"${caller.version + 1}"`);
  // From here on the called orchestration requires an input that the published caller doesn't
  // give.
  const form = node("user-input", { fields: [{ name: "to", type: "string", required: true }] });
  await batch(called.id, called.version, [{ type: "ADD_NODE", node: form }]);
  await owner.publishOrchestrationV1(called.id, `"${called.version + 1}"`);
  // It was never disabled; enabling checks the published graph and moves the record all the same.
  const paused = { id: caller.id, expectedVersion: (await load(caller.id)).version };
  await owner.applyOrchestrationLifecycleBatch({ action: "ENABLE", items: [paused] });

  const { id, version } = await create();
  await batch(id, version, [{ type: "ADD_NODE", node: node("start") }]);
  await owner.publishOrchestrationV1(id, `"${version + 1}"`);
  // The graph was fine when it was published. Taking its component away afterwards is what makes
  // the check fail.
  await owner.setOrchestrationComponentPolicy("native.start", { availability: "DISABLED", reason: "" });
  const item = { id, expectedVersion: (await load(id)).version };
  await expect(
    owner.applyOrchestrationLifecycleBatch({ action: "ENABLE", items: [item] }),
  ).rejects.toMatchObject({
    code: "ORCHESTRATION_BATCH_ENABLE_BLOCKED",
    details: { failures: [{ id, name: "Orders", issueCode: "COMPONENT_UNAVAILABLE" }] },
  });
  await owner.clearOrchestrationComponentPolicy("native.start");
  // The same expected version still fits, because the refused batch left the record untouched.
  await owner.applyOrchestrationLifecycleBatch({ action: "DISABLE", items: [item] });
  const disabled = await owner.loadOrchestrationDetail(id);
  expect(disabled.summary.status).toBe("DISABLED");
});

test("a single command that connects ports which don't fit is refused with their names", async () => {
  const { owner, create, load } = await setUp();
  const { id } = await create();
  // The second node is a language model, whose "in" port doesn't take what the "tools" port gives.
  const [tools, output] = [node("mcp-tools"), node("llm")];
  const apply = async (command: OrchestrationGraphCommand) =>
    owner.applyOrchestrationGraphV1(id, `"${(await load(id)).version}"`, { command });
  await apply({ type: "ADD_NODE", node: tools });
  await expect(
    apply({ type: "ADD_CONNECTED_NODE", node: output, edge: edge(tools.id, output.id, "tools") }),
  ).rejects.toMatchObject({
    code: "ORCHESTRATION_PORT_INCOMPATIBLE",
    details: { sourcePort: "tools", sourceType: "Tool", targetName: "LLM", targetPort: "in" },
  });
  await apply({ type: "GROUP_NODES", nodeIds: [tools.id], label: "Tools" });
  // The group is a node of its own, listed after its member. Had the refused command left its node
  // behind, that one would stand second and the ids wouldn't match.
  const [member, group] = (await load(id)).nodes;
  expect(member?.groupId).toBe(group?.id);
});
