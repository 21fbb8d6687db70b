/*
 * Tests that repeating a request after a lost response doesn't make a second thing. One test goes
 * through the names of the declared operations and demands an idempotency key, a creation mark or
 * an entry in the list of exceptions. The others run against a test workspace through a client
 * whose connection can be cut, so that the server finishes its work while the client sees a
 * failure. They then look at what is in the database or in a listing.
 */
import { controlPlaneOperations, createControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import { idempotencyKey, type Operation } from "@corvane/client-sdk/controlPlane/operation.ts";
import { expect, onTestFinished, test, vi } from "vitest";
import { startTestWorkspace } from "../testing/controlPlane.ts";

/** What makes, adds or starts something when it is repeated, by its name. */
const ADDS =
  /^(?:add|create|forward|import|launch|publish|reexecute|register|replay|retry|rework|save|send|share|start|submit|transfer|trigger)[A-Z]/;

/** Those that aren't marked. Responses to marked operations are stored, and sealed only if they are confidential. */
const UNMARKED = {
  "takes an id or a key in its body": [
    "createAutomationExecutorV1",
    "createTodayMomentCommentV1",
    "createTodayMomentWorkActionV1",
    "createWorkItem",
    "forwardGroupChatMessagesV1",
    "launchWorkbenchOrchestrationsV1",
    "registerMessageExecutionV1",
    "retryAutomationRunV1",
    "retryOrchestrationRunNode",
    "reworkDelegationV1",
    "saveTodayBriefBatchV1",
    "sendConversationMessageV1",
    "sendEmployeeMessageV1",
    "sendGroupChatMessageV1",
    "shareWorkItemTaskV1",
    "startEmployeeOrchestrationV1",
    "startGroupChatCollaborationV1",
    "startOrchestrationDebugRunV1",
    "startOrchestrationNodeRunV1",
    "startOrchestrationRunV1",
    "submitTodayMomentWorkItemActionV1",
    "submitTodayMomentWorkResultV1",
    "triggerAutomationV1",
  ],
  "names what it changes, with its version or state": [
    "publishAgentReleaseV1",
    "publishOrchestrationV1",
    "publishSkillPartlyV1",
    "publishSkillV1",
    "publishValueFlowV1",
    "reexecuteExecutionV1",
    "replayOrchestrationTriggerDelivery",
    "retryDigitalEmployeeKnowledgeSourceV1",
    "retryExecutionV1",
    "retrySpeechFileJobV1",
    "retryTaskCollaborationDecisionV1",
  ],
  "finds by its file, name or member what it has made": [
    "addCommentReactionV1",
    "addGroupChatParticipantV1",
    "addWorkspaceRepositoryV1",
    "createMemberAccountV1",
    "registerCloudSandboxAttachmentV1",
    "registerCompanionMemoryDocumentV1",
    "registerDigitalEmployeeKnowledgeSourceV1",
    "saveOrchestrationVariable",
    "shareKeltSessionV1",
  ],
  "answers with a secret that is stored nowhere": [
    "createInvitationV1",
    "createOrchestrationTrigger",
    "createPersonalTokenV1",
    "createUnifiedTodoApplicationV1",
  ],
};

// The verb must be followed by a capital letter, so "addCommentReactionV1" is covered and a name
// like "addressesV1" isn't.
test("what adds something takes an idempotency key, or there is a reason", () => {
  const without = Object.entries<Operation>(controlPlaneOperations)
    .filter(
      ([name, { method, isCreation, arguments: list }]) =>
        method === "POST" && ADDS.test(name) && !isCreation && !list.includes(idempotencyKey),
    )
    .map(([name]) => name);
  // The comparison works both ways. A new operation without a key fails until it is listed with a
  // reason, and an entry fails once its operation has gone or has been marked.
  expect(without.toSorted()).toEqual(Object.values(UNMARKED).flat().toSorted());
});

/** `line.isCutOff` loses the responses. */
async function startWithLine() {
  const { plane, scope, wait, signIn } = await startTestWorkspace();
  // The line starts cut, so a test has to set this to false before it can get a response.
  const line = { isCutOff: true };
  const client = createControlPlaneClient({
    baseUrl: plane.baseUrl(),
    surface: "test",
    fetch: async (...request) => {
      // The request is really sent and answered before the failure is made up. Throwing earlier
      // would test a request that never arrived, which is the easy case.
      const response = await fetch(...request);
      if (!line.isCutOff) return response;
      await response.body?.cancel();
      // A TypeError is what fetch itself throws when the connection breaks.
      throw new TypeError("terminated");
    },
  });
  return { plane, scope, line, client, wait, signIn };
}

test("a creation whose response is cut off makes one thing, and so do two at once", async () => {
  const { plane, scope, line, client, wait, signIn } = await startWithLine();
  const { tenantId, workspaceId } = scope;
  let { accessToken } = scope;
  // The content is the same on each call, so nothing in it tells a repetition from a wish for
  // another flow.
  const create = async () => {
    const basics = { name: "Flow", description: "" };
    const created = await client.createOrchestrationV1(tenantId, workspaceId, basics, accessToken);
    return (created as { readonly id: string }).id;
  };
  const flows = () => plane.sql.all`SELECT id FROM orchestrations`.map(({ id }) => id);

  // The lid is closed for the weekend before the response has come.
  await expect(create()).rejects.toThrow("CONTROL_PLANE_UNREACHABLE");
  // This is 62 hours. Signing in again gives the repetition another access token, so it has to be
  // recognised without the old one.
  wait(62 * 60 * 60_000);
  ({ accessToken } = signIn("owner@example.com"));
  line.isCutOff = false;
  const first = await create();
  // One flow, although two requests were sent: the second got the id of what the first had made.
  expect(flows()).toEqual([first]);
  // The last create did get its response, so this is a new wish and makes a second flow. The two
  // calls run at the same time and have to share it.
  const [second, same] = await Promise.all([create(), create()]);
  expect(same).toBe(second);
  expect(flows()).toEqual([first, second]);

  // Whoever asks again much later wants another one.
  line.isCutOff = true;
  await expect(create()).rejects.toThrow("CONTROL_PLANE_UNREACHABLE");
  line.isCutOff = false;
  // Eleven minutes pass for Date alone. The real timers go on running, since the requests still
  // depend on them.
  vi.useFakeTimers({ toFake: ["Date"], now: Date.now() + 11 * 60_000 });
  onTestFinished(() => void vi.useRealTimers());
  await create();
  // Two flows from before, one whose response was lost just now, and one from the last call, which
  // came too late to count as its repetition.
  expect(flows()).toHaveLength(4);
});

test("a connector that is added again after a lost response is there once, and its key isn't kept", async () => {
  const { plane, scope, line, client } = await startWithLine();
  const path = [scope.tenantId, scope.workspaceId] as const;
  // The address in the command carries a key. That word is what the test looks for in the stored
  // data.
  const connector = {
    name: "Maps",
    transport: "STREAMABLE_HTTP",
    command: "https://maps.example/mcp?key=tangerine",
    arguments: [],
    environmentReferences: {},
    timeoutMs: 5000,
  } as const;
  const add = () => client.createMcpConnectorV1(...path, "", connector, scope.accessToken);

  await expect(add()).rejects.toThrow("CONTROL_PLANE_UNREACHABLE");
  // The lost response belongs to a connector with a key, so this is the moment when a readable
  // copy could be lying in the table.
  expect(JSON.stringify(plane.sql.all`SELECT * FROM idempotency_keys`)).not.toContain("tangerine");
  line.isCutOff = false;
  const added = await add();
  // The repeated call still gets the full command, so the stored response can be used even though
  // the key can't be read in it.
  expect(added.command).toBe(connector.command);
  expect(await client.listMcpConnectorsV1(...path, "", scope.accessToken)).toEqual([added]);
});
