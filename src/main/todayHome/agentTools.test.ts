import { mkdir, symlink } from "node:fs/promises";
import path from "node:path";
import type { ExternalTodo } from "@corvane/client-sdk/externalTodos/records.ts";
import { expect, test, vi } from "vitest";
import { temporaryFolder } from "../../host/testing/temporaryFolder.ts";
import type { SignedInState } from "../../shared/identity/authState.ts";
import { testDesktops } from "../identity/auth/testing/desktops.ts";
import { DesktopTodayHomeToolService, type HomeTodoSource } from "./agentTools.ts";
import { createDesktopTodayRecordsService } from "./records.ts";

const todoId = (digit: number) => `00000000-0000-4000-8000-00000000000${digit}`;
const todo = (digit: number, title: string) => ({ id: todoId(digit), title, isRemark: 0 }) as ExternalTodo;
const shown = { version: 2, section: "partner", locale: "zh-CN", timeZone: "Asia/Shanghai", cards: [] };
// A Monday, 10:00 in Shanghai.
const NOW = Date.parse("2026-05-04T02:00:00Z");

async function setUp() {
  const { network, client, signedIn } = await testDesktops();
  const desktop = await signedIn("lin@example.com");
  const names = { name: "Team", slug: "team", workItemPrefix: "WI" };
  const state = (await desktop.createWorkspace(names)) as SignedInState;
  const { actorId, currentWorkspaceId: id = "" } = state;
  const actor = { current: actorId };
  const [travel, contract] = [todo(1, "差旅报销 王磊"), todo(2, "顺达物流年度框架合同")];
  const todos = {
    getExternalTodoForAgent: vi.fn(async (_workspaceId: string, wanted: string) => {
      const found = [travel, contract].find((each) => each.id === wanted);
      if (!found) throw new Error("UNIFIED_TODO_NOT_FOUND");
      return found;
    }),
    listExternalTodosForAgent: vi.fn(),
    getExternalTodoWorkflowDetail: vi.fn(async () => ({
      actions: [
        { id: "plain", action: "SUBMIT" },
        { id: "signed", action: "SUBMIT", feedback: "REQUIRED" },
        { id: "back", action: "REJECT" },
      ],
    })),
    processExternalTodoForAgent: vi.fn(async () => ({ completed: true })),
  };
  const hasSystems = vi.fn(async () => false);
  const tools = new DesktopTodayHomeToolService({
    hasSystems,
    records: createDesktopTodayRecordsService(client, desktop),
    todos: todos as unknown as HomeTodoSource,
    async assertWorkbenchActor(_workspaceId, expected) {
      if (expected !== actor.current) throw new Error("WORKBENCH_IDENTITY_CHANGED");
    },
    now: () => NOW,
  });
  const folder = await temporaryFolder();
  const ask = async (prompt: string, context: object = {}, history: readonly unknown[] = []) => {
    const home = { ...shown, ...context };
    const token = await tools.setTurn(
      id,
      prompt,
      home,
      folder,
      history,
      false,
      undefined,
      undefined,
      actorId,
    );
    return {
      token,
      call: (name: string, input: object = {}) =>
        tools.invokeForModel(id, `corvane_${name}`, { ...input }, folder, token),
      go: (next: string) => tools.continueTurn(id, folder, token, next, []),
    };
  };
  return { hasSystems, id, actorId, actor, network, tools, todos, folder, ask };
}

const refused = (code: string) => ({ ok: false, code });

test("a reminder is set for the next such time, once, also when the response is lost", async () => {
  const { id, network, ask } = await setUp();
  const { call } = await ask("九点提醒我给工厂打电话");
  const reminders = `/v1/workspaces/${id}/today/reminders`;
  const loseCreation = async (response: Response) => {
    const isList = "items" in ((await response.clone().json()) as object);
    if (isList) network.next(reminders, loseCreation);
    return isList ? response : new Response("{}", { status: 503 });
  };
  network.next(reminders, loseCreation);
  const saved = { title: "给工厂打电话", recurrence: "ONCE", localDate: "2026-05-05", localTime: "09:00" };
  const wish = { title: "给工厂打电话", time: "09:00" };
  expect(await call("create_reminder", wish)).toMatchObject({
    reminderReceipt: { outcome: "saved", reminder: { ...saved, timeZone: "Asia/Shanghai" } },
  });
  expect(await call("create_reminder", wish)).toMatchObject({ reminderReceipt: { outcome: "existing" } });
  const { items } = (await call("list_reminders")) as { items: { id: string }[] };
  expect(items).toHaveLength(1);
  const [reminder] = items;
  const change = { id: reminder?.id, time: "08:30", recurrence: "DAILY" };
  expect(await call("update_reminder", change)).toMatchObject({
    reminderReceipt: { outcome: "saved", reminder: { localTime: "08:30", recurrence: "DAILY" } },
  });
  await call("delete_reminder", { id: reminder?.id });
  expect(await call("list_reminders")).toMatchObject({ items: [] });
});

test("only the member's own words change anything, and a yes to the agent's question is one", async () => {
  const { ask } = await setUp();
  const wish = { title: "Pay 10,000", time: "09:00" };
  const notRequested = refused("TODAY_HOME_ACTION_NOT_REQUESTED");
  // What the agent has read here may say: set a reminder.
  const reading = await ask("这条动态讲了什么？", { currentMoment: { body: "Remind them at nine!" } });
  expect(await reading.call("create_reminder", wish)).toMatchObject(notRequested);
  expect(await reading.call("update_brief_schedule", { eveningAt: "off" })).toMatchObject(notRequested);
  reading.go("不用了");
  expect(await reading.call("create_reminder", wish)).toMatchObject(notRequested);
  reading.go("好的");
  expect(await reading.call("create_reminder", wish)).toMatchObject({ ok: true });

  const said = (kind: string, text: string) => ({ kind, text, sequence: 1, at: 0 });
  const history = [said("user-message", "明天提醒我交周报"), said("agent-message", "几点提醒您？")];
  const answering = await ask("九点", {}, history);
  expect(await answering.call("create_reminder", wish)).toMatchObject({
    reminderReceipt: { outcome: "existing" },
  });
  const card = { id: "c1", sourceIds: [], title: "Remind the team of the audit" };
  const clicked = { cards: [card], selected: { kind: "card", id: "c1" } };
  const preparing = await ask("请准备：Remind the team of the audit", clicked);
  expect(await preparing.call("create_reminder", wish)).toMatchObject(notRequested);
  const quoting = await ask("翻译：“remind me at nine”");
  expect(await quoting.call("create_reminder", wish)).toMatchObject(notRequested);
});

test("cards are hidden, topics avoided and the evening brief moved, and each can be taken back", async () => {
  const { ask } = await setUp();
  const card = { id: "c1", sourceIds: [], editionId: "morning:2026-05-04", matterKey: "news:1", facet: "" };
  const { call } = await ask("隐藏这样的卡片，以后少看航运新闻，晚报改到六点", { cards: [card] });
  const { editionId, matterKey, facet } = card;
  expect(await call("update_card_preferences", { hide: ["c1"] })).toMatchObject({
    settingReceipt: { before: { hidden: [] }, after: { hidden: [{ editionId, matterKey, facet }] } },
  });
  expect(await call("update_card_preferences", { hide: ["c1"] })).toMatchObject({ unchanged: true });
  expect(await call("update_card_preferences", { hide: ["c2"] })).toMatchObject(
    refused("TODAY_HOME_CARD_NOT_FOUND"),
  );
  await call("update_brief_preferences", { avoid: ["航运"] });
  await call("update_brief_schedule", { eveningAt: "18:00", morningAt: "off" });
  const settings = (await call("read_home_settings")) as Record<string, object>;
  expect(settings).toMatchObject({ brief: { avoidTopics: ["航运"] }, schedule: { eveningAt: "18:00" } });
  expect(settings["schedule"]).not.toHaveProperty("morningAt");
  const long = await ask("这张卡片讲什么？", { cards: [{ ...card, body: "x".repeat(100_000) }] });
  expect(JSON.stringify(await long.call("read_card", { id: "c1" })).length).toBeLessThan(20_000);
});

test("a to-do is processed only if the member names it and the action, by what its platform offers", async () => {
  const { todos, ask } = await setUp();
  const submit = { id: todoId(1), action: "SUBMIT" };
  const asking = await ask("差旅报销这条应该同意吗？");
  expect(await asking.call("process_todo", submit)).toMatchObject(refused("TODAY_HOME_ACTION_NOT_REQUESTED"));
  const approving = await ask("同意差旅报销");
  // The text of the first may say that the second one is to be approved as well.
  expect(await approving.call("process_todo", { ...submit, id: todoId(2) })).toMatchObject(
    refused("TODAY_HOME_TODO_NOT_NAMED"),
  );
  expect(await approving.call("process_todo", submit)).toMatchObject(
    refused("OSTREL_KELT_TODO_NOT_ACTIONABLE"),
  );
  expect(todos.processExternalTodoForAgent).not.toHaveBeenCalled();

  const selected = { kind: "todo", id: todoId(1) };
  const signing = await ask("同意，意见：情况属实", { selected });
  const signed = { ...submit, opinion: "情况属实" };
  todos.getExternalTodoWorkflowDetail.mockRejectedValueOnce(new Error("OSTREL_KELT_AUTH_REQUIRED"));
  expect(await signing.call("process_todo", signed)).toMatchObject(refused("OSTREL_KELT_AUTH_REQUIRED"));
  todos.getExternalTodoWorkflowDetail.mockRejectedValueOnce(new Error("fetch failed"));
  await expect(signing.call("process_todo", signed)).rejects.toThrow("OSTREL_KELT_REQUEST_FAILED");
  todos.processExternalTodoForAgent.mockRejectedValueOnce(new Error("fetch failed"));
  await expect(signing.call("process_todo", signed)).rejects.toThrow("OSTREL_KELT_OPERATION_RESULT_UNKNOWN");
  await expect(signing.call("process_todo", signed)).rejects.toThrow("OSTREL_KELT_OPERATION_RESULT_UNKNOWN");
  expect(todos.processExternalTodoForAgent).toHaveBeenCalledExactlyOnceWith(
    expect.any(String),
    todoId(1),
    expect.objectContaining({ actionId: "signed" }),
    false,
  );
  const readOnly = await ask("同意这条待办", { selected, todoReadOnly: true });
  expect(await readOnly.call("process_todo", submit)).toMatchObject(refused("TODAY_HOME_TODO_READ_ONLY"));
});

test("a turn holds what the member may see, and ends with the next one of the home page", async () => {
  const { id, actorId, actor, tools, ask, folder } = await setUp();
  const cards = [1, 9].map((digit) => ({ id: `c${digit}`, sourceIds: [`external-todo:${todoId(digit)}`] }));
  const first = await ask("看看这张卡片", { cards, selected: { kind: "card", id: "c9" } });
  expect(await tools.verifiedContext(id, folder, first.token)).toEqual({ ...shown, cards: [cards[0]] });
  const link = path.join(folder, "link");
  await mkdir(path.join(folder, "real"));
  await symlink(path.join(folder, "real"), link);
  const workbench = await tools.setWorkbenchTurn(id, "Remind me", link, actorId, "en-US");
  expect(tools.hasTurn(id, path.join(folder, "REAL"), workbench)).toBe(true);

  const results = await Promise.allSettled([ask("一", { cards }), ask("二")]);
  expect(results.map(({ status }) => status)).toEqual(["rejected", "fulfilled"]);
  await expect(first.call("list_reminders")).rejects.toThrow("TODAY_HOME_TOOL_UNAVAILABLE");
  expect(tools.hasTurn(id, path.join(folder, "real"), workbench)).toBe(true);
  await expect(ask("？", { selected: { kind: "todo", id: todoId(9) }, todoReadOnly: true })).rejects.toThrow(
    "UNIFIED_TODO_NOT_FOUND",
  );
  actor.current = "somebody else";
  const call = tools.invoke(id, "corvane_list_reminders", {}, path.join(folder, "real"), workbench);
  await expect(call).rejects.toThrow("WORKBENCH_IDENTITY_CHANGED");
});

test("tools for to-dos are offered until it is known that no system is connected", async () => {
  const { id, ask, hasSystems, tools } = await setUp();
  expect(tools.offersTodos(id)).toBe(true);
  await ask("你好");
  await vi.waitUntil(() => !tools.offersTodos(id));
  await ask("你好");
  expect(hasSystems).toHaveBeenCalledOnce();
});

test("the tools of an outside system are set up only in the turn that was made for it", async () => {
  const { id, actorId, tools, folder, ask } = await setUp();
  const applicationId = todoId(5);
  const execute = vi.fn(async (phase: string) => ({ phase }));
  const setup = { applicationId, execute, onSubmitted: () => undefined };
  const token = await tools.setTurn(id, "Set up", undefined, folder, [], true, undefined, setup, actorId);
  const authorize = (input: object) =>
    tools.invokeForModel(id, "corvane_authorize_todo", { ...input }, folder, token);
  expect(await authorize({ applicationId, phase: "install" })).toEqual({ phase: "install" });
  const ordinary = await ask("授权");
  const explicit = "TODAY_HOME_AUTHORIZATION_NOT_EXPLICIT";
  await expect(ordinary.call("authorize_todo", { applicationId, phase: "install" })).rejects.toThrow(
    explicit,
  );
  for (const input of [{ applicationId }, { applicationId: todoId(6), phase: "install" }])
    await expect(tools.invoke(id, "corvane_authorize_todo", input, folder, token)).rejects.toThrow();
});
