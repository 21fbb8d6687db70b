/*
 * Drives the companion service through messages sent with a home context and checks what becomes
 * of the home tools' turn and of the conversation. Each test starts from homeDesktop, which puts a
 * real tool service, backed by the desktop's own client and identity, into a test companion. The
 * turn's token ties the parts together: setTurn issues it, the agent's prompt carries it, and a
 * tool call has to present it. The cases switch workspaces during or after a message, or steer a
 * second message into a running turn.
 */
import { expect, test, vi } from "vitest";
import { DesktopTodayHomeToolService } from "../../main/todayHome/agentTools.ts";
import { createDesktopTodayRecordsService } from "../../main/todayHome/records.ts";
import { companionDesktop } from "./testing/companionDesktop.ts";

const homeContext = { version: 2, section: "partner", locale: "zh-CN", cards: [] };

async function homeDesktop() {
  const desktop = await companionDesktop();
  const { companion, client, identity } = desktop;
  const tools = new DesktopTodayHomeToolService({
    records: createDesktopTodayRecordsService(client, identity),
    todos: {},
    assertWorkbenchActor: async () => undefined,
  });
  companion.setTodayHomeTool(tools);
  return { ...desktop, tools };
}

test("switching the workspace during a message fails it, and leaves the new home as it was", async () => {
  const { id, companion, identity, workbench, tools } = await homeDesktop();
  await identity.createWorkspace({ name: "Other", slug: "other", workItemPrefix: "OT" });
  const other = (await identity.status()) as { currentWorkspaceId?: string };
  await identity.selectWorkspace(id);
  // Bound before the spy replaces the method; otherwise the mock would call itself without end.
  const setTurn = tools.setTurn.bind(tools);
  const tokens: string[] = [];
  vi.spyOn(tools, "setTurn").mockImplementation(async (turn) => {
    tokens.push(await setTurn(turn));
    // The switch falls after the turn has its token and before send gets it back, so the message
    // is caught halfway.
    await identity.selectWorkspace(other.currentWorkspaceId ?? "");
    return tokens[0] ?? "";
  });
  await expect(
    companion.send(id, "九点提醒我", undefined, {
      approvalPolicy: "on-request",
      userText: "九点提醒我",
      homeContext,
    }),
  ).rejects.toThrow();
  const { runtimeDirectory } = await companion.load(other.currentWorkspaceId ?? "");
  expect(tools.hasTurn(id, runtimeDirectory, tokens[0] ?? "")).toBe(false);
  for (const workspaceId of [other.currentWorkspaceId ?? "", id]) {
    // A page is read only for the selected workspace, so each one is selected before its history
    // is checked.
    await identity.selectWorkspace(workspaceId);
    expect(await companion.conversationPage(workspaceId)).toMatchObject({ history: [] });
    expect(await workbench.listDigitalCompanionSessions(workspaceId)).toEqual([]);
  }
});

test("a conversation that is read while another workspace opens is still there afterwards", async () => {
  const { id, companion, identity } = await homeDesktop();
  await companion.send(id, "九点提醒我", undefined, {
    approvalPolicy: "on-request",
    userText: "九点提醒我",
    homeContext,
  });
  await identity.createWorkspace({ name: "Other", slug: "other", workItemPrefix: "OT" });
  // Creating a workspace also makes it the current one. Reading the earlier one has to fail here,
  // not pass for an empty history.
  await expect(companion.conversationPage(id)).rejects.toThrow();
  await identity.selectWorkspace(id);
  expect((await companion.conversationPage(id)).history).not.toEqual([]);
});

test("a steered message joins the home turn, and its tools end with the conversation's last turn", async () => {
  const { id, companion, prompts, tools, workbench } = await homeDesktop();
  const { runtimeDirectory } = await companion.load(id);
  const sending = companion.send(id, "帮我看看今天", undefined, {
    approvalPolicy: "on-request",
    userText: "帮我看看今天",
    homeContext,
  });
  // The send settles while its prompt is still open, so the session id and the running prompt can
  // both be had before anything ends.
  const [{ sessionId = "" }, prompt] = await Promise.all([sending, prompts.next()]);
  const token = prompt.agent.request.todayHomeTurnToken ?? "";
  const remind = () =>
    tools.invokeForModel(
      id,
      "corvane_create_reminder",
      { title: "给工厂打电话", inMinutes: 10 },
      runtimeDirectory,
      token,
      async () => "allowed",
    );
  expect(await remind()).toMatchObject({ ok: true });
  const steering = companion.send(id, "十分钟后提醒我给工厂打电话", undefined, {
    approvalPolicy: "on-request",
    userText: "十分钟后提醒我给工厂打电话",
    homeContext,
    delivery: "steer",
  });
  (await prompts.next()).end();
  await steering;
  // The steered prompt has ended, but the first one hasn't, so the first token must still work.
  expect(await remind()).toMatchObject({ ok: true });
  prompt.end();
  // Ending the prompt completes the session in the background, hence the polling, first for the
  // state and then for the turn's removal.
  await vi.waitUntil(async () => (await workbench.getSession(sessionId)).state === "completed");
  await vi.waitUntil(() => !tools.hasTurn(id, runtimeDirectory, token));
});
