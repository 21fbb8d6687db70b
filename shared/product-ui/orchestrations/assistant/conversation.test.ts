/*
 * Tests how a conversation with the assistant copes with reloads, graph edits, a lost connection,
 * a late answer and a second window. Each test gets a fake server from setUp, which keeps the
 * latest build and the stored conversation in local variables, and a real GraphSession on top of
 * it. Conversations opened from one setUp share both, so a second one stands for a reload or
 * another window. As work goes on after ask has returned, the tests wait for a status before they
 * continue.
 */
import { OrchestrationApiError } from "@corvane/client-sdk/orchestrations/apiErrors.ts";
import {
  ORCHESTRATION_CONTRACT_DIGEST,
  type AssistantSession,
  type OrchestrationBuildRequest,
  type OrchestrationBuildResponse,
} from "@corvane/client-sdk/orchestrations/assistant/build.ts";
import type { OrchestrationDefinition, OrchestrationNode } from "@corvane/client-sdk/orchestrations/graph.ts";
import { createTranslator } from "@corvane/localization";
import { expect, test, vi } from "vitest";
import { GraphSession } from "../editor/session/session.ts";
import { AssistantConversation, type AssistantPorts } from "./conversation.ts";

const node = (id: string): OrchestrationNode => ({
  id,
  componentKey: "native.output",
  position: { x: 0, y: 0 },
  config: {},
  frozen: false,
  minimized: false,
});

const definition: OrchestrationDefinition = {
  id: "o",
  name: "Flow",
  description: "",
  version: 1,
  nodes: [node("old")],
  edges: [],
  selectedNodeIds: [],
  viewport: { x: 0, y: 0, zoom: 1 },
  undoCount: 0,
  redoCount: 0,
  createdAt: "",
  updatedAt: "",
};

/** A server that keeps one build and one conversation. */
function setUp() {
  // The revision is the guard against overwriting: a write must name the current one, and each
  // accepted write raises it by one.
  let stored: AssistantSession = { revision: 0, state: null };
  let last: OrchestrationBuildResponse | undefined;
  // The graph's version on the server, apart from the conversation's revision. The first edit sent
  // makes it 2.
  let version = 1;
  // Echoes the request's id and version, as a build for exactly that request and graph would. The
  // proposal it carries adds the node "new".
  const answer = (
    {
      clientRequestId,
      expectedVersion,
    }: Pick<OrchestrationBuildRequest, "clientRequestId" | "expectedVersion">,
    status: OrchestrationBuildResponse["status"] = "READY",
  ): OrchestrationBuildResponse => ({
    status,
    clientRequestId,
    planId: "plan",
    baseVersion: expectedVersion,
    contractDigest: ORCHESTRATION_CONTRACT_DIGEST,
    proposalRevision: 1,
    summary: "Adds a step.",
    questions: [],
    plan: { nodes: [], steps: [] },
    commands: [{ type: "ADD_NODE", node: node("new") }],
    requiredBindings: [],
  });
  // build and repair are mocks so that a test can replace one call or read its request. Both also
  // set last, which is what resume returns.
  const ports = {
    build: vi.fn<AssistantPorts["build"]>(async (request) => (last = answer(request))),
    resume: async () => last,
    repair: vi.fn<AssistantPorts["repair"]>(async (request) => (last = answer(request))),
    bind: () => Promise.reject(new Error("unused")),
    stop: async () => undefined,
    store: async (request) => {
      if (request.type === "LOAD") return stored;
      if (request.revision !== stored.revision) {
        const code = "ORCHESTRATION_ASSISTANT_SESSION_CONFLICT";
        throw new OrchestrationApiError({ code, message: code, status: 409 });
      }
      return (stored = { revision: stored.revision + 1, state: request.state });
    },
    feed: {
      revision: () => 0,
      next: () => new Promise<void>((resolve) => setTimeout(resolve)),
      listen: () => () => undefined,
    },
    t: createTranslator("en-US"),
    locale: "en-US",
  } satisfies AssistantPorts;
  const session = new GraphSession(definition, {
    send: async () => ({ version: (version += 1), undoCount: 1, redoCount: 0, updatedAt: "" }),
    loadLatest: () => Promise.reject(new Error("offline")),
  });
  const open = () => new AssistantConversation(session, () => ports);
  return { ports, session, open, answer, setLast: (next: OrchestrationBuildResponse) => (last = next) };
}

const settled = (conversation: AssistantConversation, status: string) =>
  vi.waitFor(() => expect(conversation.store.get().turns.at(-1)?.status).toBe(status));

test("a proposal is still there after a reload, and is applied as one step", async () => {
  const { session, open } = setUp();
  const first = open();
  await first.ask({ prompt: "Add a step" });
  await settled(first, "ready");
  // Retried with a new conversation each time, because the proposal may reach the store later than
  // the status turns ready.
  await vi.waitFor(async () => {
    const reloaded = open();
    await reloaded.load();
    expect(reloaded.store.get().proposal?.response.summary).toBe("Adds a step.");
  });
  const reloaded = open();
  await reloaded.load();
  await reloaded.accept();
  expect(session.definition.nodes.map(({ id }) => id)).toEqual(["old", "new"]);
  expect(reloaded.store.get()).toMatchObject({ proposal: undefined, turns: [{ status: "applied" }] });
});

test("a proposal for a graph that has changed is adapted instead of applied", async () => {
  const { session, open, ports } = setUp();
  const conversation = open();
  await conversation.ask({ prompt: "Add a step" });
  await settled(conversation, "ready");
  session.edit({ type: "ADD_NODE", node: node("mine") });
  // The flush gets the edit to the server, which answers with version 2. The proposal was built
  // for version 1, so accept must leave the graph alone, and the repair has to name 2.
  await session.queue.flush();
  await conversation.accept();
  expect(session.definition.nodes.map(({ id }) => id)).toEqual(["old", "mine"]);
  expect(conversation.store.get().error).toContain("changed");
  conversation.adapt();
  await settled(conversation, "ready");
  expect(ports.repair.mock.lastCall?.[0].expectedVersion).toBe(2);
  await conversation.accept();
  expect(session.definition.nodes.map(({ id }) => id)).toEqual(["old", "mine", "new"]);
});

test("a lost connection costs no answer; a late answer to a stopped request changes nothing", async () => {
  const { open, ports, answer, setLast } = setUp();
  const conversation = open();
  // The answer is kept on the server before the connection fails, so the conversation can only get
  // it through resume.
  ports.build.mockImplementationOnce(async (request) => {
    setLast(answer(request));
    throw new Error("CONTROL_PLANE_UNREACHABLE");
  });
  await conversation.ask({ prompt: "Add a step" });
  await settled(conversation, "ready");

  const late = Promise.withResolvers<OrchestrationBuildResponse>();
  ports.build.mockImplementationOnce(() => late.promise);
  // Returns although the build is still pending; otherwise stop could not be reached.
  await conversation.ask({ prompt: "Add another" });
  const [request] = ports.build.mock.lastCall ?? [];
  conversation.stop();
  // Answers with the id of the stopped request, so it cannot be ignored merely for belonging to
  // another. The awaits after it let the conversation react before the check.
  if (request) late.resolve(answer(request));
  await late.promise;
  await Promise.resolve();
  expect(conversation.store.get()).toMatchObject({
    proposal: undefined,
    turns: [{}, { status: "discarded" }],
  });
});

test("a conversation that went on elsewhere is neither overwritten nor cleared", async () => {
  const { open } = setUp();
  const [here, there] = [open(), open()];
  // Both start from the same stored revision. What "there" writes then puts the revision held by
  // "here" out of date, and the write from "here" is refused with a conflict.
  await Promise.all([here.load(), there.load()]);
  await there.ask({ prompt: "There" });
  await settled(there, "ready");
  await here.ask({ prompt: "Here" });
  await vi.waitFor(() => expect(here.store.get().storageError).toContain("another window"));
  await here.clear();
  expect(here.store.get().turns).toHaveLength(1);
});

test("a check leads to each node and setting, also to what only the server knows", async () => {
  const { open, ports, answer, session } = setUp();
  const id = "0c0e5a00-0001-4000-8000-000000000001";
  session.edit({ type: "ADD_NODE", node: { ...node(id), componentKey: "native.http-request" } });
  await session.queue.flush();
  // Covers three forms of issue: a path that holds node and setting, a node id alone, and neither.
  // Each must become one PENDING block, in that order, and the last still needs a text though it
  // leads to no node.
  ports.build.mockImplementationOnce(async (request) => ({
    ...answer(request, "ANSWERED"),
    summary: "",
    consultation: { intent: "CONFIGURATION_CHECK", text: "" },
    issues: [
      { code: "REQUIRED", path: `nodeConfigurations.${id}.url` },
      { code: "COMPONENT_UNAVAILABLE", nodeId: id },
      { code: "ENTRY_MISSING", path: "graph" },
    ],
  }));
  const conversation = open();
  await conversation.ask({ prompt: "What is missing?" });
  await settled(conversation, "answered");
  const blocks = conversation.store.get().turns.at(-1)?.reply?.blocks ?? [];
  expect(blocks.filter(({ kind }) => kind === "PENDING")).toMatchObject([
    { nodeId: id, fields: ["url"] },
    { nodeId: id, text: expect.stringContaining("administrator") },
    { nodeId: undefined, text: expect.stringMatching(/\w/) },
  ]);
});
