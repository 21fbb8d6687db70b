/*
 * Tests questions to the knowledge centre in a turn that has one digital employee as its delegate.
 * The first test follows a good question down to the arguments of the tool. The others spoil one
 * param at a time and expect the same error for each, with the tool never called.
 */
import { KNOWLEDGE_TOOL_METHOD } from "@corvane/client-sdk/knowledge/tools.ts";
import { expect, test, vi } from "vitest";
import type { AgentDelegate } from "../../../main/agentRuntime/delegates.ts";
import type { AgentExecutionHost } from "../../../main/agentRuntime/executionHost.ts";
import { openFakeSession } from "../testing/fakeAgent.ts";

const delegate = { id: "Mia", participantType: "WORKER", workerKind: "DIGITAL_EMPLOYEE", name: "Mia" };
/**
 * Valid as it stands, so that a refused variant below can only fail for its one change.
 */
const request = { name: "retrieve_evidence", input: { query: "flights" }, locale: "en-US", workerId: "Mia" };

type Question = Parameters<NonNullable<AgentExecutionHost["knowledgeTool"]>["invoke"]>;

async function openTurn() {
  // Skips the workspace, the actor and the name and returns the fourth argument, so the answer
  // shows which input arrived.
  const invoke = vi.fn(async (...[, , , input]: Question) => ({ input }));
  const owner = { actorId: "ann" } as AgentExecutionHost["owner"];
  const { agent, session } = await openFakeSession({
    owner,
    knowledgeTool: { invoke, invokeOpenly: vi.fn() },
  });
  session.prompt("Go", { delegates: [delegate as unknown as AgentDelegate] }).catch(() => undefined);
  await agent.hear();
  return {
    invoke,
    ask: (params: object) => agent.ask(KNOWLEDGE_TOOL_METHOD, { sessionId: "session-1", ...params }),
  };
}

test("an agent asks in the name of its member and of the employee for whom it works", async () => {
  const { ask, invoke } = await openTurn();
  expect(await ask(request)).toMatchObject({ result: { input: request.input } });
  expect(invoke).toHaveBeenCalledExactlyOnceWith(
    "workspace",
    "ann",
    request.name,
    request.input,
    "en-US",
    "Mia",
    expect.any(AbortSignal),
  );
});

// The worker "mia" differs from the delegate "Mia" only in case, which shows that ids must match
// exactly.
test.each([
  ["an unknown key", { more: 1 }],
  ["an unlisted name", { name: "delete_document" }],
  ["another language", { locale: "fr-FR" }],
  ["somebody who isn't there", { workerId: "mia" }],
  ["no input", { input: undefined }],
])("%s is refused without a reason", async (_what, change) => {
  const { ask, invoke } = await openTurn();
  expect(await ask({ ...request, ...change })).toMatchObject({
    error: { code: -32000, message: "KNOWLEDGE_QUERY_FAILED" },
  });
  expect(invoke).not.toHaveBeenCalled();
});
