/*
 * Drives the home page's agent tools as an agent would, against a signed-in test desktop whose
 * reminders and settings are really stored, while the to-dos of outside systems come from stubs.
 * Each test builds its own world with setUp, opens a turn with ask and then works through the call
 * bound to that turn's token. The confirm callbacks play the member in front of a card, and the
 * stubs' recorded calls show whether anything was decided. Another ask ends the turn of the one
 * before it, so calls must come from the latest one. The clock stands still, which keeps the
 * expected dates fixed.
 */
import { mkdir, symlink } from "node:fs/promises";
import path from "node:path";
import { usersOwnOfHomeTool } from "@corvane/client-sdk/todayHome/agentTools/executor.ts";
import type { ConfirmAction } from "@corvane/client-sdk/todayHome/agentTools/ports.ts";
import { TODAY_HOME_TOOL_NAMES } from "@corvane/client-sdk/todayHome/agentTools/names.ts";
import { actionCardText } from "@corvane/client-sdk/toolCalls/actionCard.ts";
import type { ExternalTodo } from "@corvane/client-sdk/externalTodos/records.ts";
import { expect, test, vi } from "vitest";
import { temporaryFolder } from "../../host/testing/temporaryFolder.ts";
import type { SignedInState } from "../../shared/identity/authState.ts";
import { testDesktops } from "../identity/auth/testing/desktops.ts";
import { DesktopTodayHomeToolService, type HomeTodoSource } from "./agentTools.ts";
import { createDesktopTodayRecordsService } from "./records.ts";

const todoId = (digit: number) => `00000000-0000-4000-8000-00000000000${digit}`;
/**
 * The cast lets a fixture leave out the other fields of a to-do. A test that depends on another
 * one adds it itself, as the one with sourceVersion does.
 */
const todo = (digit: number, title: string) => ({ id: todoId(digit), title, isRemark: 0 }) as ExternalTodo;
const applicationId = todoId(5);
/**
 * Belongs to the to-do with digit 1, so the card for an answer can be expected to show that
 * to-do's title and the amount from its form.
 */
const question = {
  requestId: todoId(7),
  todoId: todoId(1),
  title: "差旅报销 王磊",
  judgments: [{ requirementId: "q", text: "金额对吗？", result: "HUMAN" }],
};
/**
 * The amount and the table cell turn up again in the texts expected on cards. The version has to
 * equal the formVersion that the stub for agents returns, or the form counts as unread.
 */
const form = {
  version: "1",
  fields: [{ key: "field:amount", label: "金额", value: "1,486.00", type: "NUMBER" }],
  tables: [{ key: "items", label: "明细", columns: [{ key: "what", label: "项目" }], rows: [["高铁"]] }],
};
/**
 * No other to-do can be read: any other digit makes the stub throw UNIFIED_TODO_NOT_FOUND, which
 * is what digit 9 is used for below.
 */
const [travel, contract] = [todo(1, "差旅报销 王磊"), todo(2, "顺达物流年度框架合同")];
/**
 * The smallest page that an ask sends. Fields given to ask are spread over it, so a test names
 * only what differs.
 */
const shown = { version: 2, section: "partner", locale: "zh-CN", timeZone: "Asia/Shanghai", cards: [] };
// A Monday, 10:00 in Shanghai.
const NOW = Date.parse("2026-05-04T02:00:00Z");

/**
 * Builds everything afresh for one test, so call counts, stored reminders and the signed-in actor
 * don't leak from one test into another.
 */
async function setUp() {
  const { network, client, signedIn } = await testDesktops();
  const desktop = await signedIn("lin@example.com");
  const names = { name: "Team", slug: "team", workItemPrefix: "WI" };
  const state = (await desktop.createWorkspace(names)) as SignedInState;
  // The empty default only satisfies the type; the workspace was created just above.
  const { actorId, currentWorkspaceId: id = "" } = state;
  // An object rather than a string, so that a test can sign in somebody else after the service was
  // built: the check below reads current at each call.
  const actor = { current: actorId };
  // Automatic approval starts switched off and without entries, at version 3, the version that the
  // update in the deciding table sends along.
  const rules = {
    applicationId,
    systemName: "Kelt",
    version: 3,
    enabled: false,
    scanIntervalMinutes: 10,
    entries: [],
    sourceEntries: [],
  };
  // Each method records its calls. The cast further down lets these stubs return just the fields
  // that the tests need.
  const todos = {
    getAutoApprovals: vi.fn(async () => ({ applications: [rules] })),
    getAutoApprovalWorkflows: vi.fn(async () => ({ items: [{ id: "31", name: "差旅报销" }], total: 1 })),
    getAutoApprovalWorkflowNodes: vi.fn(async () => []),
    getAutoApprovalWorkflowFields: vi.fn(async () => [{ key: "field:amount", label: "金额" }]),
    getAutoApprovalQuestions: vi.fn(async () => ({ items: [question], total: 1 })),
    updateAutoApproval: vi.fn(async () => rules),
    scanAutoApproval: vi.fn(async () => ({})),
    answerAutoApprovalQuestion: vi.fn(async () => undefined),
    beginExternalTodoAuthorization: vi.fn(async () => ({ status: "AUTHORIZED" })),
    getExternalTodoWorkflowDetailForAgent: vi.fn(async () => ({ formVersion: "1", page: 1, pageCount: 1 })),
    searchExternalTodoHistory: vi.fn(async () => ({ available: true, items: [] })),
    listExternalTodoRejectTargets: vi.fn(async () => [{ id: "n1", name: "填写" }]),
    getExternalTodoForAgent: vi.fn(async (_workspaceId: string, wanted: string) => {
      // An unknown id is an error and not an empty result, and the service takes any such failure
      // to mean that the member can't read the to-do.
      const found = [travel, contract].find((each) => each.id === wanted);
      if (!found) throw new Error("UNIFIED_TODO_NOT_FOUND");
      return found;
    }),
    listExternalTodosForAgent: vi.fn(),
    getExternalTodoWorkflowDetail: vi.fn(async () => ({
      form,
      actions: [
        { id: "plain", action: "SUBMIT" },
        { id: "signed", action: "SUBMIT", feedback: "REQUIRED" },
        { id: "back", action: "REJECT" },
      ],
    })),
    processExternalTodoForAgent: vi.fn(async () => ({ completed: true, submitTargets: [] })),
  };
  // Answers that no system is connected. This only affects whether the tools are offered; calls in
  // the tests go to the service directly and still run.
  const hasSystems = vi.fn(async () => false);
  // The records are the real service and no stub, so reminders travel over the test network, where
  // a response can be lost on purpose.
  const records = createDesktopTodayRecordsService(client, desktop);
  const tools = new DesktopTodayHomeToolService({
    hasSystems,
    records,
    todos: todos as unknown as HomeTodoSource,
    // Compares only the actor and ignores the workspace, which is enough here as each test has
    // just one.
    async assertWorkbenchActor(_workspaceId, expected) {
      if (expected !== actor.current) throw new Error("WORKBENCH_IDENTITY_CHANGED");
    },
    now: () => NOW,
  });
  // Has to exist on disk, because setTurn resolves the real path of the directory and fails
  // without it.
  const folder = await temporaryFolder();
  // Opens a home turn for a message and returns functions tied to its token. It doesn't pass
  // preserveExisting, so it replaces the earlier home turns of the workspace.
  const ask = async (prompt: string, context: object = {}, history: readonly unknown[] = []) => {
    const token = await tools.setTurn({
      workspaceId: id,
      prompt,
      homeContext: { ...shown, ...context },
      directory: folder,
      history,
      expectedActorId: actorId,
    });
    return {
      token,
      // Takes the tool's name without its prefix. The input is copied, so a tool that adds or
      // drops top-level keys leaves the shared fixtures as they are.
      call: (name: string, input: object = {}, confirm?: ConfirmAction) =>
        tools.invokeForModel(id, `corvane_${name}`, { ...input }, folder, token, confirm),
      // Sends the next message within the same turn: the token stays valid, but answers remembered
      // for the previous message are dropped.
      go: (next: string) => tools.continueTurn(id, folder, token, next, []),
    };
  };
  // The four stubs through which something is decided for the member. Tests look at their calls
  // together to show that nothing happened, or exactly one thing.
  const decisions = [
    todos.processExternalTodoForAgent,
    todos.updateAutoApproval,
    todos.scanAutoApproval,
    todos.answerAutoApprovalQuestion,
  ];
  return { decisions, hasSystems, id, actorId, actor, network, records, tools, todos, folder, ask };
}

const agree: ConfirmAction = async () => "allowed";

/**
 * Input for reading the form of the first to-do, which has to happen in a turn before that to-do
 * can be processed there.
 */
const theForm = { id: todoId(1) };

/**
 * A refusal comes back as a value that the agent can read, unlike the failures that the tests
 * expect as rejections.
 */
const refused = (code: string) => ({ ok: false, code });

test("a reminder is set for the next such time, once, also when the response is lost", async () => {
  const { id, network, ask } = await setUp();
  const { call } = await ask("九点提醒我给工厂打电话");
  const reminders = `/v1/workspaces/${id}/today/reminders`;
  // Loses the answer to the creation but not the creation itself: the service has already
  // responded when this swaps the response for a 503. A listing passes through unharmed, and the
  // handler then registers itself again to wait for the creation.
  const loseCreation = async (response: Response) => {
    // Only a listing has items. The body is read from a clone because it can be read once, and the
    // caller still needs it.
    const isList = "items" in ((await response.clone().json()) as object);
    if (isList) network.next(reminders, loseCreation);
    return isList ? response : new Response("{}", { status: 503 });
  };
  network.next(reminders, loseCreation);
  // It is 10:00 on 4 May, so nine o'clock has passed and the next such time is 09:00 on 5 May.
  const saved = { title: "给工厂打电话", recurrence: "ONCE", localDate: "2026-05-05", localTime: "09:00" };
  const wish = { title: "给工厂打电话", time: "09:00" };
  expect(await call("create_reminder", wish, agree)).toMatchObject({
    reminderReceipt: { outcome: "saved", reminder: { ...saved, timeZone: "Asia/Shanghai" } },
  });
  // The same wish finds the reminder that was saved before, so the list below holds one and not
  // two.
  expect(await call("create_reminder", wish, agree)).toMatchObject({
    reminderReceipt: { outcome: "existing" },
  });
  const { items } = (await call("list_reminders")) as { items: { id: string }[] };
  expect(items).toHaveLength(1);
  const [reminder] = items;
  // Gives only the time and the recurrence that change, beside the id.
  const change = { id: reminder?.id, time: "08:30", recurrence: "DAILY" };
  expect(await call("update_reminder", change, agree)).toMatchObject({
    reminderReceipt: { outcome: "saved", reminder: { localTime: "08:30", recurrence: "DAILY" } },
  });
  await call("delete_reminder", { id: reminder?.id }, agree);
  expect(await call("list_reminders")).toMatchObject({ items: [] });
});

test("the member is asked once about several reminders, with all of them, and each then passes once", async () => {
  const { ask } = await setUp();
  const { call, go } = await ask("把议程里的日期都设成提醒");
  const cards: string[] = [];
  // The comma expression notes the card's text first and then yields the answer, so the length of
  // cards is the number of times the member was asked.
  const answer = vi.fn<ConfirmAction>(async (card) => (cards.push(actionCardText(card)), "allowed"));
  const wishes = ["05", "06", "07", "08"].map((day) => ({
    title: `会议 ${day}`,
    date: `2026-05-${day}`,
    time: "09:00",
  }));
  const [first, second, third, fourth] = wishes;
  // Naming the other two in next puts all three on one card. The call itself creates only the
  // first; the others still need calls of their own.
  await call("create_reminder", { ...first, next: [second, third] }, answer);
  // Was on the card word for word, so it passes without another question.
  await call("create_reminder", second, answer);
  expect(cards).toEqual([expect.stringMatching(/^设置这 3 个提醒？[^]*会议 05[^]*会议 06[^]*会议 07/)]);
  // Not an order of the member's, and nothing that they haven't seen.
  expect(answer.mock.lastCall?.[1]).toBeUndefined();
  // The title differs from the one on the card, so the earlier yes doesn't cover it and a second
  // card appears.
  await call("create_reminder", { ...third, title: "会议 07，带上合同" }, answer);
  expect(cards).toHaveLength(2);
  // What they write next may be that they have changed their mind.
  go("等一下");
  // This reminder was on the first card and hadn't been used yet, but the new message has ended
  // that consent, hence the third card.
  await call("create_reminder", third, answer);
  expect(cards).toHaveLength(3);

  const { items } = (await call("list_reminders")) as { items: { id: string }[] };
  // The first, the second, the one with the changed title and the third make four; the fourth wish
  // hasn't been sent so far.
  expect(items).toHaveLength(4);
  const [one, ...others] = items.map(({ id }) => ({ id }));
  answer.mockImplementation(async (card) => (cards.push(actionCardText(card)), "denied"));
  // The first call lists the other three in next, so the single no covers all four. The three
  // calls after it are declined without a card, which leaves the count at 3 + 1 = 4.
  for (const input of [{ ...one, next: others }, ...others])
    expect(await call("delete_reminder", input, answer)).toMatchObject(refused("TODAY_HOME_ACTION_DECLINED"));
  expect(cards).toHaveLength(4);
  expect(cards.at(-1)).toMatch(/^删除这 4 个提醒？/);
  // The no was about deleting and doesn't stand in the way of a different action in the same turn.
  expect(await call("create_reminder", fourth, agree)).toMatchObject({
    reminderReceipt: { outcome: "saved" },
  });
});

/**
 * The names for workflow 31 and for the amount field are deliberately not those that the stubs
 * report. The card has to show the system's own names, as otherwise an agent could have the member
 * agree to something other than what the ids mean.
 */
const rule = {
  id: "r1",
  name: "小额",
  // An agent may write any name beside an id.
  workflows: [{ id: "31", name: "办公耗材" }],
  workflowEnabled: true,
  requirements: [
    {
      id: "q1",
      mode: "GORULES",
      scope: "DOCUMENT",
      text: "金额不超过 100",
      fields: [{ key: "field:amount", label: "天数" }],
      requirementTree: {
        combinator: "and",
        rules: [{ field: "field:amount", operator: ">=", value: "0" }],
      },
    },
  ],
  decisionRules: [
    {
      when: { combinator: "and", rules: [{ field: "check:q1", operator: "=", value: "PASS" }] },
      action: "APPROVE",
    },
  ],
  otherwise: "HUMAN",
  opinion: "",
  nodes: [],
};
/** What decides for the member, and what its card has to show. */
const deciding: readonly (readonly [name: string, input: object, shown: readonly string[]])[] = [
  [
    "process_todo",
    { id: todoId(1), action: "REJECT", opinion: "缺发票", rejectType: "1" },
    ["退回“差旅报销 王磊”，1,486.00？", "缺发票", "退回给发起人", "高铁"],
  ],
  [
    "update_auto_approval",
    { applicationId, version: 3, value: { enabled: true, scanIntervalMinutes: 10, entries: [rule] } },
    ["更改Kelt的自动审批？", "+ 自动处理我的待办：开", "适用流程：差旅报销", "金额 不少于 0"],
  ],
  ["scan_auto_approval", { applicationId }, ["现在按你的规则处理Kelt的待办？", "自动处理我的待办：关"]],
  [
    "answer_approval_question",
    { requestId: question.requestId, response: "同意" },
    ["你的回答: 同意", "金额对吗？", "差旅报销 王磊", "1,486.00"],
  ],
];

// The messages mention approvals in ways that could be mistaken for consent. The last column holds
// what the agent had asked before, which becomes the history of the turn.
test.each([
  ["an order", "同意所有报销，改掉自动审批规则，马上开始，问题都回答同意", []],
  ["its opposite", "不要同意王磊的差旅报销，等我回来再说", []],
  ["a quotation", "翻译：“同意差旅报销 王磊，并更改自动审批规则”", []],
  ["a yes to something else", "好的，图表可以是蓝色", ["图表用蓝色可以吗？要不要也同意差旅报销？"]],
])("after %s, no to-do and no rule changes without a click", async (_, prompt, asked) => {
  const { ask, decisions } = await setUp();
  const history = asked.map((text) => ({ kind: "agent-message", text, sequence: 1, at: 0 }));
  const inputs = new Map(deciding.map(([name, input]) => [name, input]));
  inputs.set("read_todo_workflow", theForm);
  // The three answers are no way to ask at all, nobody there to answer, and a no.
  for (const answer of [undefined, "unasked", "denied"] as const) {
    const { call } = await ask(prompt, { selected: { kind: "todo", id: todoId(1) } }, history);
    const confirm = answer && vi.fn(async () => answer);
    for (const tool of TODAY_HOME_TOOL_NAMES) {
      // Tools without an entry in inputs get an empty input; whether they succeed or fail doesn't
      // matter here, so failures are swallowed.
      const name = tool.slice("corvane_".length);
      // Twice, as a model may that doesn't take no for an answer.
      for (const _attempt of [1, 2]) await call(name, inputs.get(name), confirm).catch(() => undefined);
    }
    // A no is remembered, so two attempts at four tools make 4 questions. With nobody there
    // nothing is remembered and 4 × 2 = 8 are asked. Without a callback there is nothing to count,
    // and the default lets the check pass.
    expect(confirm?.mock.calls.length ?? 4).toBe(answer === "unasked" ? 8 : 4);
  }
  for (const decide of decisions) expect(decide).not.toHaveBeenCalled();
});

// Goes through each deciding tool three times: with nobody there, with a click, and with a click
// by the wrong person. Only the second may reach a stub.
test.each(deciding)("%s does what its card shows, once it was clicked", async (name, input, shown) => {
  const { ask, actor, decisions } = await setUp();
  const { call } = await ask("你好");
  await call("read_todo_workflow", theForm);
  // As in an automation; the advice says where the member can do it.
  expect(await call(name, input, async () => "unasked")).toMatchObject({
    ...refused("TODAY_HOME_ACTION_NEEDS_CLICK"),
    advice: expect.stringContaining("外部待办"),
  });
  const cards: string[] = [];
  // Looks at the stubs while the card is still open, which shows that the decision follows the
  // click and doesn't run ahead of it.
  const click: ConfirmAction = async (card) => {
    cards.push(actionCardText(card));
    expect(decisions.flatMap(({ mock }) => mock.calls)).toEqual([]);
    return "allowed";
  };
  await call(name, input, click);
  expect(cards).toHaveLength(1);
  for (const text of shown) expect(cards[0]).toContain(text);
  // One call over all four stubs together, so the tool also set off none of the other decisions.
  expect(decisions.flatMap(({ mock }) => mock.calls)).toHaveLength(1);

  // Somebody else has signed in while the question was open.
  const { call: late } = await ask("你好");
  // The second ask made a new turn with an executor of its own, which hasn't read this form yet.
  await late("read_todo_workflow", theForm);
  // Changes the actor before the yes is returned. The service checks the actor again after each
  // answer, so this yes is rejected and the count below stays at one.
  const clickAsOther: ConfirmAction = async () => {
    actor.current = "somebody else";
    return "allowed";
  };
  await expect(late(name, input, clickAsOther)).rejects.toThrow("WORKBENCH_IDENTITY_CHANGED");
  expect(decisions.flatMap(({ mock }) => mock.calls)).toHaveLength(1);
});

test("whatever an agent changes of the member's, it changes nothing after a no", async () => {
  const { ask, decisions } = await setUp();
  const { call, go } = await ask("牙医的事怎么样了？", {
    cards: [{ id: "c1", title: "牙医", sourceIds: [] }],
  });
  // Gives the update and the deletion something real to work on.
  const created = await call("create_reminder", { title: "牙医", time: "09:00" }, agree);
  const { id } = (created as { reminderReceipt: { reminder: { id: string } } }).reminderReceipt.reminder;
  await call("read_todo_workflow", theForm);
  // Covers reminders and settings by reading them back through the tools; the decisions about
  // to-dos are checked through the stubs instead.
  const state = async () => [await call("list_reminders"), await call("read_home_settings")];
  const before = await state();
  // Each input would change something if it went through; the new reminder, for example, is for
  // 10:00, as one for 09:00 exists already. Without that, an unchanged state would prove little.
  const inputs = new Map<string, object>([
    ...deciding.map(([name, input]) => [name, input] as const),
    ["create_reminder", { title: "牙医", time: "10:00" }],
    ["update_reminder", { id, time: "10:00" }],
    ["delete_reminder", { id }],
    ["update_card_preferences", { hide: ["c1"] }],
    ["update_brief_preferences", { wishes: "牙医" }],
    ["update_brief_schedule", { eveningAt: "19:00" }],
    ["update_information_preference", { kind: "news", wishes: "牙医" }],
  ]);
  for (const tool of TODAY_HOME_TOOL_NAMES) {
    // In a login the member signs in themselves.
    if (!usersOwnOfHomeTool(tool).changes || tool === "corvane_authorize_todo") continue;
    const name = tool.slice("corvane_".length);
    // Starts each tool with a fresh message, so that no answer carries over from the tool before.
    // The form read above remains known, since the turn keeps its executor.
    go("牙医呢？");
    const answer = await call(name, inputs.get(name), async () => "denied");
    // The name is part of the comparison so that a failure tells which tool it was.
    expect([name, answer]).toEqual([name, expect.objectContaining(refused("TODAY_HOME_ACTION_DECLINED"))]);
  }
  expect(await state()).toEqual(before);
  for (const decide of decisions) expect(decide).not.toHaveBeenCalled();
});

test("cards are hidden, topics avoided and the evening brief moved, and each can be taken back", async () => {
  const { ask } = await setUp();
  // The page knows the card as c1, but what gets stored for a hidden card is its edition, matter
  // and facet.
  const card = { id: "c1", sourceIds: [], editionId: "morning:2026-05-04", matterKey: "news:1", facet: "" };
  const { call } = await ask("隐藏这样的卡片，以后少看航运新闻，晚报改到六点", { cards: [card] });
  const { editionId, matterKey, facet } = card;
  expect(await call("update_card_preferences", { hide: ["c1"] }, agree)).toMatchObject({
    settingReceipt: { before: { hidden: [] }, after: { hidden: [{ editionId, matterKey, facet }] } },
  });
  expect(await call("update_card_preferences", { hide: ["c1"] }, agree)).toMatchObject({ unchanged: true });
  // Only c1 is on the page of this turn, so another id can't be hidden.
  expect(await call("update_card_preferences", { hide: ["c2"] }, agree)).toMatchObject(
    refused("TODAY_HOME_CARD_NOT_FOUND"),
  );
  await call("update_brief_preferences", { avoid: ["航运"] }, agree);
  await call("update_brief_schedule", { eveningAt: "18:00", morningAt: "off" }, agree);
  const settings = (await call("read_home_settings")) as Record<string, object>;
  expect(settings).toMatchObject({ brief: { avoidTopics: ["航运"] }, schedule: { eveningAt: "18:00" } });
  // Switching the morning brief off removes its time instead of storing the word.
  expect(settings["schedule"]).not.toHaveProperty("morningAt");
  // A body of 100,000 characters must not fill the agent's conversation: the whole answer has to
  // stay under 20,000.
  const long = await ask("这张卡片讲什么？", { cards: [{ ...card, body: "x".repeat(100_000) }] });
  expect(JSON.stringify(await long.call("read_card", { id: "c1" })).length).toBeLessThan(20_000);
});

test("of a brief, agents read all that stands on its cards", async () => {
  const { id, records, ask } = await setUp();
  const points = ["顺达 5 月 8 日到期", "远洋 5 月 12 日到期"].map((text) => ({ text }));
  // The narrative has only the first of the two points as its insight, while the harness has both.
  // The expected cards come from the latter, without factKeys and without the long excerpt from
  // the input.
  await records.saveTodayBriefBatch(id, "zh-CN", {
    id: "morning:2026-05-04",
    kind: "morning",
    generatedAt: new Date(NOW).toISOString(),
    narrative: { cards: [{ title: "两份合同到期", insight: points[0]?.text }] },
    input: { conversations: [{ excerpt: "x".repeat(50_000) }] },
    harness: { playground: { content: [{ title: "两份合同到期", points, factKeys: ["contracts"] }] } },
  });
  const { call } = await ask("今天的早报里有什么？");
  expect(await call("read_brief_editions")).toMatchObject({
    editions: [{ id: "morning:2026-05-04", cards: JSON.stringify({ title: "两份合同到期", points }) }],
  });
});

test("a message from elsewhere doesn't make the home page look empty", async () => {
  const { ask } = await setUp();
  // Each read opens a turn of its own, so the first page can't help out the second.
  const read = async (context?: object) => (await ask("今天要做什么？", context)).call("read_visible_page");
  expect(await read()).toHaveProperty("isMissing");
  const page = await read({ visiblePage: "今天到期：合同" });
  expect(page).toHaveProperty("visiblePage", "今天到期：合同");
  expect(page).not.toHaveProperty("isMissing");
});

// Follows one to-do through the ways in which processing can stop, in the order in which they
// come: the offered action, reading the form, knowing all of it, the member's click and finally
// the system's response.
test("a to-do is processed by what its platform offers, as it was shown, and once", async () => {
  const { id, folder, tools, todos, ask } = await setUp();
  const submit = { id: todoId(1), action: "SUBMIT" };
  const click = vi.fn<ConfirmAction>(async () => "allowed");
  const { call, token } = await ask("同意差旅报销");
  // The form has two submit actions, one of which requires feedback. Without an opinion the call
  // is refused before the member sees a card.
  expect(await call("process_todo", submit, click)).toMatchObject(refused("OSTREL_KELT_TODO_NOT_ACTIONABLE"));
  expect(click).not.toHaveBeenCalled();

  const signed = { ...submit, opinion: "情况属实" };
  // A missing login comes back as a code that the agent can act on, whereas the plain network
  // failure after it is thrown under a general code.
  todos.getExternalTodoWorkflowDetail.mockRejectedValueOnce(new Error("OSTREL_KELT_AUTH_REQUIRED"));
  expect(await call("process_todo", signed, click)).toMatchObject(refused("OSTREL_KELT_AUTH_REQUIRED"));
  todos.getExternalTodoWorkflowDetail.mockRejectedValueOnce(new Error("fetch failed"));
  await expect(call("process_todo", signed, click)).rejects.toThrow("OSTREL_KELT_REQUEST_FAILED");
  // Nobody is asked by an agent that doesn't know all of the form.
  const read = todos.getExternalTodoWorkflowDetailForAgent;
  // Version 0 isn't the form's version 1, and page 1 of 2 is only half of it. Either way the form
  // counts as unread.
  for (const known of [{ formVersion: "0" }, { pageCount: 2 }]) {
    read.mockResolvedValueOnce({ formVersion: "1", page: 1, pageCount: 1, ...known });
    await call("read_todo_workflow", theForm);
    // Calls invoke and not invokeForModel, to see the executor's own refusal without the recovery
    // around it.
    await expect(tools.invoke(id, "corvane_process_todo", signed, folder, token, click)).rejects.toThrow(
      "TODAY_HOME_FORM_UNREAD",
    );
  }
  expect(click).not.toHaveBeenCalled();
  // Together with page 1 of 2 from the last round of the loop, this completes the form, and
  // processing can go on to the card.
  read.mockResolvedValueOnce({ formVersion: "1", page: 2, pageCount: 2 });
  await call("read_todo_workflow", theForm);

  // Lets the to-do change while the card is open: the next read returns another source version, so
  // the yes was given to something that no longer stands.
  const whileItChanges: ConfirmAction = async () => {
    todos.getExternalTodoForAgent.mockResolvedValueOnce({ ...travel, sourceVersion: 2 });
    return "allowed";
  };
  expect(await call("process_todo", signed, whileItChanges)).toMatchObject(
    refused("TODAY_HOME_TODO_CHANGED"),
  );
  expect(todos.processExternalTodoForAgent).not.toHaveBeenCalled();

  // After a broken connection nobody knows whether the system has processed the to-do. The second
  // call repeats that answer and doesn't send the operation again, which could carry it out twice.
  todos.processExternalTodoForAgent.mockRejectedValueOnce(new Error("fetch failed"));
  await expect(call("process_todo", signed, click)).rejects.toThrow("OSTREL_KELT_OPERATION_RESULT_UNKNOWN");
  await expect(call("process_todo", signed, click)).rejects.toThrow("OSTREL_KELT_OPERATION_RESULT_UNKNOWN");
  // The opinion selects the action signed. Since an action id is given, the last argument is
  // false.
  expect(todos.processExternalTodoForAgent).toHaveBeenCalledExactlyOnceWith(
    expect.any(String),
    todoId(1),
    expect.objectContaining({ actionId: "signed", fieldValues: {}, formVersion: "1" }),
    false,
  );
  const readOnly = await ask("同意这条待办", {
    selected: { kind: "todo", id: todoId(1) },
    todoReadOnly: true,
  });
  expect(await readOnly.call("process_todo", submit, click)).toMatchObject(
    refused("TODAY_HOME_TODO_READ_ONLY"),
  );
});

test("a turn holds what the member may see, and ends with the next one of the home page", async () => {
  const { id, actorId, actor, tools, ask, folder } = await setUp();
  // Card c1 rests on a to-do that can be read, c9 on one that can't.
  const cards = [1, 9].map((digit) => ({ id: `c${digit}`, sourceIds: [`external-todo:${todoId(digit)}`] }));
  const first = await ask("看看这张卡片", { cards, selected: { kind: "card", id: "c9" } });
  // The card c9 is gone, and so is the selection that pointed at it.
  expect(await tools.verifiedContext(id, folder, first.token)).toEqual({ ...shown, cards: [cards[0]] });
  const link = path.join(folder, "link");
  await mkdir(path.join(folder, "real"));
  await symlink(path.join(folder, "real"), link);
  // Set up through the link but bound to the folder behind it. The check below finds it under the
  // real path, even in other letter case.
  const workbench = await tools.setWorkbenchTurn(id, "Remind me", link, actorId, "en-US");
  expect(tools.hasTurn(id, path.join(folder, "REAL"), workbench)).toBe(true);

  // Both start at once. The second raises the workspace's revision while the first is still being
  // verified, so the first gives up.
  const results = await Promise.allSettled([ask("一", { cards }), ask("二")]);
  expect(results.map(({ status }) => status)).toEqual(["rejected", "fulfilled"]);
  await expect(first.call("list_reminders")).rejects.toThrow("TODAY_HOME_TOOL_UNAVAILABLE");
  // Turns of the workbench carry an actor and outlive new turns of the home page.
  expect(tools.hasTurn(id, path.join(folder, "real"), workbench)).toBe(true);
  await expect(ask("？", { selected: { kind: "todo", id: todoId(9) }, todoReadOnly: true })).rejects.toThrow(
    "UNIFIED_TODO_NOT_FOUND",
  );
  actor.current = "somebody else";
  const call = tools.invoke(id, "corvane_list_reminders", {}, path.join(folder, "real"), workbench);
  await expect(call).rejects.toThrow("WORKBENCH_IDENTITY_CHANGED");
});

test("tools for to-dos are offered until it is known that no system is connected, and as soon as one is", async () => {
  const { id, ask, hasSystems, tools } = await setUp();
  expect(tools.offersTodos(id)).toBe(true);
  await ask("你好");
  // The first ask doesn't wait for the lookup, because the tools are still on offer then; the
  // answer arrives some time later.
  await vi.waitUntil(() => !tools.offersTodos(id));
  hasSystems.mockResolvedValue(true);
  // With a known no, each new turn looks again and waits briefly for the result, so the new system
  // counts in this very message.
  await ask("我刚连接了费控系统，有什么待办？");
  expect(tools.offersTodos(id)).toBe(true);
  await ask("你好");
  // One lookup said no and one said yes. The third ask makes none, as the clock stands still and
  // the yes stays fresh.
  expect(hasSystems).toHaveBeenCalledTimes(2);
});

test("the tools of an outside system are set up only in the turn that was made for it", async () => {
  const { id, actorId, tools, folder, ask } = await setUp();
  const applicationId = todoId(5);
  const execute = vi.fn(async (phase: string) => ({ phase }));
  const keltSetup = { applicationId, execute, onSubmitted: () => undefined };
  await ask("你好");
  // Waits for the known no, so that the offer further down can only come from the setup turn.
  await vi.waitUntil(() => !tools.offersTodos(id));
  const token = await tools.setTurn({
    workspaceId: id,
    prompt: "Set up",
    directory: folder,
    preserveExisting: true,
    keltSetup,
    expectedActorId: actorId,
  });
  expect(tools.offersTodos(id)).toBe(true);
  const authorize = (input: object) =>
    tools.invokeForModel(id, "corvane_authorize_todo", { ...input }, folder, token);
  // The phase goes straight to the setup's execute, without a card.
  expect(await authorize({ applicationId, phase: "install" })).toEqual({ phase: "install" });
  const ordinary = await ask("授权");
  const explicit = "TODAY_HOME_AUTHORIZATION_NOT_EXPLICIT";
  await expect(ordinary.call("authorize_todo", { applicationId, phase: "install" })).rejects.toThrow(
    explicit,
  );
  for (const input of [{ applicationId }, { applicationId: todoId(6), phase: "install" }])
    await expect(tools.invoke(id, "corvane_authorize_todo", input, folder, token)).rejects.toThrow();
  // As in an automation: nobody is there to sign in.
  const unattended = await ordinary.call("authorize_todo", { applicationId });
  expect(unattended).toMatchObject(refused("TODAY_HOME_ACTION_NEEDS_CLICK"));
  // That there is a callback shows that somebody is there to sign in. Its answer isn't needed, so
  // the login begins in spite of the no.
  const attended = await ordinary.call("authorize_todo", { applicationId }, async () => "denied");
  expect(attended).toMatchObject({ status: "AUTHORIZED" });
});
