/*
 * Tests the way of a permission request from the agent to people and back. The fake agent sends a
 * request, the session queues an event for it, and the answer goes to the agent under the same id
 * and into the queue as a second event. Further tests cover closing, switched-off approvals,
 * overlapping answers, faulty requests and cancellation. Events must be taken in order, because
 * the helper expects its request to come next.
 */
import { expect, test, vi } from "vitest";
import type { SessionUpdate } from "../../../main/agentRuntime/sessionUpdate.ts";
import { openFakeSession, take } from "../testing/fakeAgent.ts";

const kinds = ["allow_always", "allow_once", "reject_always", "reject_once"];
/**
 * Option ids follow from the kinds, so a test can name them: allow_once has the id
 * "allow_once-id".
 */
const params = (offered: readonly string[] = kinds) => ({
  sessionId: "session-1",
  toolCall: { toolCallId: "call", title: "Delete notes.md", kind: "delete" },
  options: offered.map((kind) => ({ optionId: `${kind}-id`, name: kind, kind })),
});

type FakeSession = Awaited<ReturnType<typeof openFakeSession>>;

/**
 * The id is 7 each time, which becomes "rpc:number:7" in the session. Asking again while the first
 * request is open would be a duplicate.
 */
async function ask({ agent, session }: FakeSession, offered?: readonly string[]) {
  agent.say({ id: 7, method: "session/request_permission", params: params(offered) });
  const [event] = await take(session, 1);
  return (event as Extract<SessionUpdate, { kind: "permission-request" }>).request;
}

test("people are asked, but never for good, and their answer reaches the agent once", async () => {
  const fake = await openFakeSession();
  const request = await ask(fake);
  expect(request).toMatchObject({
    requestId: "rpc:number:7",
    toolCall: { id: "call", title: "Delete notes.md", kind: "delete", status: "pending" },
    options: kinds.slice(1).map((kind) => ({ id: `${kind}-id`, name: kind, kind })),
  });
  const { agent, session } = fake;
  const { requestId } = request;
  // The agent did offer this option, but it was filtered out and so is unknown. The failed attempt
  // leaves the request open for the next answer.
  await expect(session.resolvePermission(requestId, "allow_always-id")).rejects.toThrow(
    "WORKBENCH_PERMISSION_OPTION_INVALID",
  );
  await session.resolvePermission(requestId, "allow_once-id");
  // The first answer has removed the request, so a second click can't send another response.
  await expect(session.resolvePermission(requestId, "allow_once-id")).rejects.toThrow(
    "WORKBENCH_PERMISSION_NOT_FOUND",
  );
  expect(await agent.hear()).toEqual({
    jsonrpc: "2.0",
    id: 7,
    result: { outcome: { outcome: "selected", optionId: "allow_once-id" } },
  });
  const [event] = await take(session, 1);
  expect(event).toEqual({
    kind: "permission-resolved",
    requestId,
    optionId: "allow_once-id",
    allowed: true,
    requestedTool: request.toolCall,
  });
});

// A single rejection is preferred even when a permanent one is listed before it. With neither on
// offer the outcome is "cancelled", since silence must not allow anything.
test.each([
  [["allow_once", "reject_always", "reject_once"], { outcome: "selected", optionId: "reject_once-id" }],
  [["reject_always"], { outcome: "selected", optionId: "reject_always-id" }],
  [["allow_once"], { outcome: "cancelled" }],
])("closing turns down what nobody answered: %j", async (offered, outcome) => {
  const fake = await openFakeSession();
  const { agent, session } = fake;
  const { toolCall } = await ask(fake, offered);
  // Not awaited yet: closing needs the agent's answer to session/close, which is given only
  // further down.
  const closing = session.close();
  expect(await agent.hear()).toMatchObject({ id: 7, result: { outcome } });
  const [event] = await take(session, 1);
  expect(event).toMatchObject({ kind: "permission-resolved", cancelled: true });
  expect(event).toHaveProperty("requestedTool", toolCall);
  await agent.answer("session/close", {});
  await closing;
});

test("with approvals switched off nobody is asked, and open requests are denied", async () => {
  const fake = await openFakeSession();
  const { agent, session } = fake;
  await ask(fake);
  const changed = session.setApprovalPolicy("never");
  const option = { id: "_corvane_approval", type: "select", currentValue: "never" };
  // Another option comes first, so the approval setting has to be found by its id and not by its
  // place.
  const sent = await agent.answer("session/set_config_option", { configOptions: [{ id: "other" }, option] });
  expect(sent).toEqual({ sessionId: "session-1", configId: "_corvane_approval", value: "never" });
  await changed;
  expect(await agent.hear()).toMatchObject({ result: { outcome: { optionId: "reject_once-id" } } });
  // Unlike the open request above, a new one is cancelled outright, although it offers rejections.
  expect(await agent.ask("session/request_permission", params())).toMatchObject({
    result: { outcome: { outcome: "cancelled" } },
  });
  // The agent will report "never" although "always" was wanted, and such a change must not pass as
  // done.
  const unconfirmed = expect(session.setApprovalPolicy("always")).rejects.toThrow(
    "WORKBENCH_ACP_APPROVAL_UPDATE_INVALID",
  );
  await agent.answer("session/set_config_option", { configOptions: [option] });
  await unconfirmed;
});

test("a permission that was turned down while its answer was prepared isn't given", async () => {
  // Holds up the preparation of the sandbox, and with it the answer that allows, which has to
  // prepare the turn first.
  const ready = Promise.withResolvers<void>();
  const cloudSandbox = { workingDirectory: "/cloud", ensureReady: vi.fn(() => ready.promise) };
  const fake = await openFakeSession({ cloudSandbox });
  const { agent, session } = fake;
  const { requestId } = await ask(fake);
  const allowed = expect(session.resolvePermission(requestId, "allow_once-id")).rejects.toThrow(
    "WORKBENCH_PERMISSION_NOT_FOUND",
  );
  // A rejection needs no preparation and overtakes the waiting answer. Once that goes on, its
  // request is gone, and the agent hears only the rejection.
  await session.resolvePermission(requestId, "reject_once-id");
  ready.resolve();
  await allowed;
  expect(await agent.hear()).toMatchObject({ result: { outcome: { optionId: "reject_once-id" } } });
});

// Each faulty request reuses the id of an open one, but only the last gets as far as the duplicate
// check, because session and options are judged before it.
test.each([
  ["WORKBENCH_ACP_PERMISSION_INVALID", { ...params(), options: [] }],
  ["WORKBENCH_ACP_SESSION_MISMATCH", { ...params(), sessionId: "other" }],
  ["WORKBENCH_ACP_PERMISSION_DUPLICATE", params()],
])("%s ends the connection", async (code, faulty) => {
  const fake = await openFakeSession();
  const { agent, session } = fake;
  // The running prompt is where the broken connection shows. The expectation is attached before
  // the fault is sent, so the rejection is never unhandled.
  const turn = expect(session.prompt("Hello")).rejects.toThrow(code);
  await agent.hear();
  await ask(fake);
  agent.say({ id: 7, method: "session/request_permission", params: faulty });
  await turn;
});

test("a request that the agent cancels is withdrawn", async () => {
  const fake = await openFakeSession();
  const { requestId } = await ask(fake);
  // The agent names its own id, 7, from which the session derives the key of the open request.
  fake.agent.say({ method: "$/cancel_request", params: { requestId: 7 } });
  expect(await take(fake.session, 1)).toMatchObject([
    { kind: "permission-resolved", requestId, cancelled: true },
  ]);
  await expect(fake.session.resolvePermission(requestId, "allow_once-id")).rejects.toThrow(
    "WORKBENCH_PERMISSION_NOT_FOUND",
  );
});
