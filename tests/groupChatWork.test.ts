/*
 * Follows agents through a group chat in both directions: messages in the room start their runs,
 * and a workbench session writes back into the room. One scripted provider plays the model for all
 * of them and chooses its reply by the last message. The stages share one room, so the number of
 * answers grows from each to the next, while runs that are stopped add nothing to it.
 */
import type { ListedRoom } from "@corvane/client-sdk/groupChats/records.ts";
import type { WorkbenchPermissionRequest } from "@corvane/client-sdk/workbench/agent.ts";
import { expect } from "vitest";
import { startScriptedProvider } from "../platform/agent-runtime/testing/scriptedProvider.ts";
import type { MessageExecutionView } from "../src/shared/groupChats/executions.ts";
import { seedTeam, teamScript } from "./support/delegation.ts";
import { journey } from "./support/journey.ts";
import { openWorkbenchFolder, until } from "./support/workbench.ts";

journey("agents work for a room and ask there, and write to it from the workbench", async ({ app }) => {
  using provider = await startScriptedProvider((request) => {
    const last = request.messages.at(-1);
    // The role matters as well as the text: the message is sent in reply to the user's own words,
    // and not again when something else comes last in the conversation.
    const isAsked = last?.role === "user" && last.content.includes("Tell the room");
    return isAsked
      ? { tool: "send_work_message", input: { recipient: "发布", content: "The release is out." } }
      : teamScript(request);
  });
  const { ids, mentions } = await seedTeam(app, provider);
  const { page } = app;
  const { id: workspaceId, tenantId } = app.workspace;
  const { id: roomId } = await app.invoke<ListedRoom>("groupChats.createRoom", workspaceId, {
    title: "发布",
    description: "",
    visibility: "PRIVATE",
    participants: [
      { id: ids.writer, type: "AGENT" },
      { id: ids.squad, type: "SQUAD" },
    ],
  });
  const say = (text: string) => app.invoke("groupChats.sendMessage", workspaceId, roomId, text);
  const runs = async () =>
    (
      await app.invoke<{ executions: MessageExecutionView[] }>("groupChats.execution", workspaceId, roomId, {
        action: "list",
      })
    ).executions;
  // Turns each message of an agent into its sender followed by its file names: ["Notes writer",
  // "notes.md"], or just ["Launch squad"] when nothing is attached.
  const answers = async () =>
    (
      await app.client.getGroupChatV1(tenantId, workspaceId, roomId, "", "", "", "", app.accessToken())
    ).messages
      .filter(({ senderType }) => senderType === "AGENT")
      .map(({ senderName, attachments }) => [senderName, ...attachments.map(({ fileName }) => fileName)]);
  await app.open(`/group-chat?room=${roomId}`);

  await say(`${mentions.writer} Write the notes`);
  await page.getByRole("log").getByText("notes.md").first().waitFor();
  expect(await answers()).toEqual([["Notes writer", "notes.md"]]);

  // The questions of a run are answered below its message.
  await say(`${mentions.squad} Prepare the launch`);
  await page.getByText("Who is the announcement for?").waitFor();
  await page.getByRole("radio", { name: "Customers" }).click();
  await page.getByRole("button", { name: "提交回答" }).click();
  // The writer's notes are the first answer, so the squad's is the second and stands at index 1.
  await until("the squad has answered", async () => (await answers()).length === 2);
  expect((await answers())[1]).toEqual(["Launch squad"]);

  await say(`${mentions.writer} Take your time`);
  await page.getByRole("button", { name: "停止", exact: true }).click();
  // Stopping takes effect some time after the click. No run was stopped before this one, so a
  // single cancelled run is proof enough.
  await until("the run has ended", async () => (await runs()).some(({ state }) => state === "cancelled"));

  // So are several agents with a common goal, which the control plane runs.
  await app.invoke("groupChats.startCollaboration", workspaceId, roomId, {
    prompt: "Take your time",
    userText: "Take your time",
    coordinatorId: ids.writer,
    coordinatorType: "AGENT",
    maxTurns: 5,
    timeoutSeconds: 600,
    tokenBudget: 100_000,
    allowWriteTools: false,
    allowedSkillIds: [],
  });
  const stopped = page.getByRole("log").getByText("已停止");
  // The run stopped above may already show the same text, so only the increase by one tells that
  // the collaboration has stopped.
  const before = await stopped.count();
  await page.getByRole("log").getByRole("button", { name: "停止", exact: true }).click();
  await expect.poll(() => stopped.count()).toBe(before + 1);

  const { run, untilState } = await openWorkbenchFolder(app);
  const { id: sessionId } = await run(`${mentions.writer} Tell the room that the release is out`);
  const asked = () => app.invoke<WorkbenchPermissionRequest[]>("workbench.permissions", sessionId);
  // The session must come to a halt at the question; nothing is sent to the room until the option
  // is chosen below.
  await until("the writer asks before it writes", async () => (await asked()).length > 0);
  const [request] = await asked();
  const optionId = request?.options.find(({ kind }) => kind === "allow_once")?.id;
  await app.invoke("workbench.resolvePermission", { sessionId, requestId: request?.requestId, optionId });
  await untilState(sessionId, "completed");
  // The notes, the squad's answer and the message from the workbench make three.
  expect(await answers()).toHaveLength(3);
});
