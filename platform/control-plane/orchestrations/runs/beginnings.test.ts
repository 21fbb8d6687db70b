/*
 * Starts flows in nine ways for each of three kinds of first step, and reads the task that a
 * colleague gets from the step behind it. Each pass starts a run, takes the newest one of that
 * flow, waits until its "check" step is waiting, and follows the task id in that step's outputs to
 * the description. All 27 descriptions are collected before they are compared.
 */
import { workspaceApi } from "@corvane/client-sdk/controlPlane/workspaceApi.ts";
import { mentionToken } from "@corvane/client-sdk/messages/mentionTokens.ts";
import { expect, test } from "vitest";
import { startTeam } from "../../../../src/main/workItems/testing/team.ts";
import { fragment } from "../../storage/fragments.ts";
import { workItemRecords } from "../../workItems/services.ts";
import { createWorkAgent } from "../../workItems/testing/agents.ts";
import { selectRuns } from "./store.ts";
import { createFlows, graphOf, outputsOf, reached } from "./testing/flows.ts";

/** Each in the language in which the request came. */
const ABOUT = new Map([
  ["in a comment", "以上内容针对或依据的原文：\n\n任务: Fair"],
  ["with words about a task", "What that is about, or was made from:\n\nTask: Fair"],
]);

test("however a flow is started, and whatever it begins with, whoever it asks reads the request", async () => {
  const { plane, owner, workspaceId } = await startTeam();
  await owner.runtime();
  const { accessToken, actorId, client, caller } = owner;
  const employee = await createWorkAgent(client, owner, accessToken, "Ada");
  const flows = createFlows(client, owner);
  const api = workspaceApi(client, { ...owner, bearer: accessToken });
  const input = "Two tents";
  const newId = () => crypto.randomUUID();

  // Sets up the room, the calling flow and the automation once per flow, and returns functions, so
  // that no run begins before the loop below calls one of them.
  async function waysTo(flow: string, name: string): Promise<Readonly<Record<string, () => unknown>>> {
    const { snapshotId } = await api.getOrchestrationEntryInputV1(flow);
    const text = `${mentionToken({ id: flow, name, type: "ORCHESTRATION" })} ${input}`;
    const room = await api.createGroupChatV1({
      title: name,
      description: "",
      visibility: "PRIVATE",
      invocationPolicy: "EXPLICIT_MENTION",
      kind: "GROUP",
      participants: [{ id: flow, type: "ORCHESTRATION" }],
    });
    const call = ["orchestration", { orchestration_id: flow }] as const;
    // Hides the owner's `caller` within this function, which is why the ways below use
    // `owner.caller()`.
    const caller = await flows.draw(graphOf({ begin: ["start"], call }, [["begin", "call"]]));
    const automation = await api.createAutomationV1({
      title: name,
      description: input,
      mode: "CREATE_WORK_ITEM",
      concurrencyPolicy: "SKIP",
      executorKind: "ORCHESTRATION",
      executorId: flow,
      subscriberIds: [],
      triggers: [{ kind: "WEBHOOK", enabled: true }],
    });
    await api.authorizeAutomationRunsV1(automation.id);
    // Lacks the message id and the targets, which are added for each launch.
    const message = { origin: "DESKTOP", dedicated: true, attachmentIds: [], prompt: input } as const;
    return {
      "by hand": () => flows.start(flow, { input, fields: {}, files: [] }),
      "in a room": () =>
        api.sendGroupChatMessageV1(room.id, {
          clientMessageId: newId(),
          content: text,
          fileIds: [],
          orchestrationInputs: {},
        }),
      "in a conversation": () =>
        api.launchWorkbenchOrchestrationsV1(newId(), {
          ...message,
          messageId: newId(),
          targets: [{ id: flow, snapshotId, input, fields: {} }],
        }),
      "by an employee": () =>
        api.startEmployeeOrchestrationV1(employee.id, {
          orchestrationId: flow,
          snapshotId,
          sessionId: newId(),
          messageId: "1",
          input,
        }),
      "as a task": () => {
        // Here the request is the task's own title. The next way gives it as an instruction on a
        // task called "Fair" instead, so its description has to name that task too.
        const item = owner.create(input, { assignees: [{ type: "ORCHESTRATION", id: flow }] });
        plane.service(workItemRecords).start(owner.caller(), item, {});
      },
      "with words about a task": () =>
        plane
          .service(workItemRecords)
          .start(owner.caller(), owner.create("Fair", { assignees: [{ type: "ORCHESTRATION", id: flow }] }), {
            instruction: input,
          }),
      "in a comment": () =>
        owner.items.collaborate(workspaceId, owner.create("Fair").id, {
          command: "create",
          blocks: [{ kind: "PARAGRAPH", text }],
        }),
      "by an automation": () =>
        api.triggerAutomationV1(automation.id, {
          input: { kind: "MANUAL", payload: "" },
          idempotencyKey: newId(),
        }),
      "by another flow": async () => {
        // This starts the calling flow; the run to be examined is the one that it begins.
        const { id } = await flows.start(caller, { input, fields: {}, files: [] });
        // Once the calling step waits, the called run exists, and the query after `start()` can
        // find it.
        await reached(plane, id, "call", "WAITING");
      },
    };
  }

  const read: Record<string, unknown> = {};
  const expected: Record<string, unknown> = {};
  for (const begin of ["start", "user-input", "webhook"]) {
    const check = ["member", { member_id: actorId, instructions: "Price it" }] as const;
    const flow = await flows.draw(graphOf({ begin: [begin], check }, [["begin", "check"]]));
    // Comes before `waysTo`, which reads the snapshot id that some of the ways pass on.
    await api.publishOrchestrationV1(flow, '"2"');
    for (const [way, start] of Object.entries(await waysTo(flow, begin))) {
      await start();
      // Earlier ways have left runs of the same flow, so the highest position picks the one just
      // started. The calling flow has another id and isn't matched.
      const [run] = selectRuns(plane, fragment`orchestration_id = ${flow} ORDER BY position DESC`);
      // The task id is read from the outputs of the waiting step, so this has to come first.
      await reached(plane, run?.id ?? "", "check", "WAITING");
      const taskId = String(outputsOf(await flows.view(run?.id ?? ""), "check")?.["task_id"]);
      read[`${begin} ${way}`] = plane.service(workItemRecords).get(caller(), taskId).description;
      // Flattening drops the empty list of a way without an entry in `ABOUT`: by hand, this gives
      // "Price it", a blank line and "Two tents".
      expected[`${begin} ${way}`] = ["Price it", input, ABOUT.get(way) ?? []].flat().join("\n\n");
    }
  }
  // One comparison of everything shows each way that differs, not just the first.
  expect(read).toEqual(expected);
});
