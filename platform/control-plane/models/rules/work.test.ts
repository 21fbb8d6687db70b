/*
 * Tests the rule-based model from end to end: an agent runtime uses a test control plane as its
 * model provider, and the checks look at what was said, which tools were called and what the files
 * hold. The tests that hold a conversation start their own control plane and runtime, then send
 * their messages in turn within one session, because later messages lean on earlier ones. The last
 * test needs no runtime and calls understand directly.
 */
import { readFile } from "node:fs/promises";
import path from "node:path";
import type { Locale } from "@corvane/localization/locales.ts";
import { desktopWorkbenchComposerMessages as workbenchTexts } from "@corvane/localization/messages/desktopWorkbenchComposer.ts";
import { todayHomeCompanionMessages as companionTexts } from "@corvane/localization/messages/todayHomeCompanion.ts";
import { expect, test } from "vitest";
import { permit } from "../../../agent-runtime/testing/conversation.ts";
import { startRuntime, temporaryFolder } from "../../../agent-runtime/testing/runtime.ts";
import { startChatPlace } from "../testing/chatPlace.ts";
import { examples } from "./texts.ts";
import { understand } from "./understand.ts";

/** An agent in an empty folder, with the rules for its model. */
async function startAgent(locale: Locale, permission = "allow_once", capabilities = {}) {
  const { url, accessToken } = await startChatPlace();
  const [cwd, home] = await Promise.all([temporaryFolder(), temporaryFolder()]);
  // The permission given here is the client's standing answer for the whole session, so one agent
  // can't be allowed one thing and refused the next.
  const runtime = await startRuntime({ answer: permit(permission) });
  await runtime.call("initialize", { clientCapabilities: { _meta: { corvane: capabilities } } });
  const session = await runtime.open(cwd, {
    CORVANE_SESSION_HOME: home,
    CORVANE_WORKSPACE_MODEL_BASE_URL: url("CUSTOM"),
    CORVANE_WORKSPACE_MODEL_API_KEY: accessToken,
    CORVANE_WORKSPACE_MODEL_ID: "corvane-rules",
  });
  return {
    runtime,
    say: async (text: string, more = {}) => {
      // What was said piles up over the session, so the length before the prompt marks where this
      // answer begins: after 40 characters, slice(40) leaves the new words alone.
      const before = runtime.said().length;
      // The extra fields are spread last, so a test can add a mode or replace the requester.
      const end = await runtime.prompt(session, text, { requester: { locale }, ...more });
      return { said: runtime.said().slice(before), end };
    },
    notes: () => readFile(path.join(cwd, "notes.md"), "utf8"),
  };
}

// Each row holds a locale, three messages, the file that they must leave and a part of the last
// answer. In English the file says "buy milk", gains the line "call Ann", and ends as "buy tea"
// and "call Ann" once milk has become tea.
test.each<[Locale, string[], string, string]>([
  [
    "zh-CN",
    ["新建 notes.md，内容是：买牛奶", "在它末尾添加一行：给小林打电话", "把 notes.md 里的“牛奶”改成“豆浆”"],
    "买豆浆\n给小林打电话\n",
    "1 处",
  ],
  [
    "en-US",
    ["Create notes.md with buy milk", "Add call Ann to it", "Change milk to tea in notes.md"],
    "buy tea\ncall Ann\n",
    "1 place",
  ],
  [
    "ja-JP",
    [
      "notes.md に「牛乳を買う」と書いて",
      "それに「林さんに電話」を追加して",
      "notes.mdの「牛乳」を「お茶」に変えて",
    ],
    "お茶を買う\n林さんに電話\n",
    "1 か所",
  ],
  [
    "ko-KR",
    [
      "notes.md에 '우유 사기'라고 써줘",
      "이 파일에 '전화하기'를 추가해줘",
      "notes.md에서 '우유'를 '두유'로 바꿔줘",
    ],
    "두유 사기\n전화하기\n",
    "1곳",
  ],
])("in %s, files are made and changed as they are asked for", async (locale, messages, content, answer) => {
  const { say, notes } = await startAgent(locale);
  let last = "";
  // Sent one after another, since the second message says "it" for the file that the first one
  // made. The variable ends up with the third answer, which tells how many places changed.
  for (const message of messages) last = (await say(message)).said;
  expect(await notes()).toBe(content);
  expect(last).toContain(answer);
});

test("a tool that a request doesn't list is looked for first", async () => {
  const { runtime, say } = await startAgent("en-US", "allow_once", { todayHomeTools: { version: 1 } });
  await say("Remind me in 20 minutes to call Ann");
  // Comparing the whole list of names fixes both the order and the number of calls: one search,
  // then one reminder.
  expect(runtime.toolCalls.map(({ name }) => name)).toEqual(["find_tools", "corvane_create_reminder"]);
  expect(JSON.stringify(runtime.requests)).toContain("call Ann");
});

test("nothing is claimed that isn't done", async () => {
  // Permission is refused throughout, yet the first message still makes its file. From then on
  // notes.md must keep the single line "one", whatever is asked.
  const { say, notes } = await startAgent("en-US", "reject_once");
  expect((await say("Create notes.md with one")).said).toContain("I've made notes.md");
  expect((await say("Create notes.md with two")).said).toContain("exists already");
  expect((await say("Change three to four in notes.md")).said).toContain("nothing has changed");
  expect(await notes()).toBe("one\n");
  expect((await say("run `id`")).said).toContain("You didn't allow this");
  expect((await say("read plans.md")).said).toContain("There is no plans.md");
  expect((await say('Overwrite notes.md with "two"', { mode: "PLAN" })).said).toContain("can't change files");
  // With a goal, the same failed read must do more than say so: the turn also has to end as
  // blocked, which the client sees in the metadata of the result.
  const { said, end } = await say("read plans.md", { mode: "GOAL" });
  expect(said).toContain("There is no plans.md");
  expect(end).toMatchObject({ _meta: { corvane: { goalDisposition: "blocked" } } });
  expect(await notes()).toBe("one\n");
});

test("a file only changes as it was asked to", async () => {
  const { say, notes } = await startAgent("en-US");
  // Milk also begins the word milkshakes, so the later request to change milk to tea has two
  // possible readings, and the answer has to bring up the longer word.
  await say("Create notes.md with milk and milkshakes");
  // None of these can be done to the letter, so each must get an explanation in the language of
  // its message. They share one session and one file, so a single wrong write would show in the
  // check after the loop.
  for (const [message, answer] of [
    ["Overwrite notes.md with a shorter version", "word for word"],
    ["overwrite notes.md with plans.md", "word for word"],
    ["把 notes.md 的内容改成英文", "原样"],
    ["notes.mdの内容を英語に変えて", "そのまま"],
    ["notes.md 내용을 영어로 바꿔줘", "그대로"],
    ["Add a title to notes.md", "word for word"],
    ["Change milk to tea in notes.md", "milkshakes"],
    ["Add buy bread to note.md", "Do you mean notes.md?"],
    ["Create plans.docx with hello", "plain text"],
  ] as const) {
    expect((await say(message)).said).toContain(answer);
  }
  expect(await notes()).toBe("milk and milkshakes\n");
  // The words after the colon are kept together as content, and "Then summarise it" isn't split
  // off as a second order.
  expect((await say("Overwrite notes.md: milk. Then summarise it")).said).toContain(
    "milk. Then summarise it",
  );
});

test("reminders and the times of the brief are set without a model", async () => {
  const called: unknown[] = [];
  const { url, accessToken } = await startChatPlace();
  const runtime = await startRuntime({
    answer(_method, { name, input }) {
      called.push([name, input]);
      // The receipt's day and time are fixed, so the sentence checked below reads the same on
      // whatever day the test runs.
      const reminder = { recurrence: "ONCE", localDate: "2026-05-05", localTime: "09:30" };
      return name === "corvane_create_reminder" ? { ok: true, reminderReceipt: { reminder } } : { ok: true };
    },
  });
  const todayHomeTools = { version: 1 };
  await runtime.call("initialize", { clientCapabilities: { _meta: { corvane: { todayHomeTools } } } });
  const session = await runtime.open(await temporaryFolder(), {
    CORVANE_SESSION_HOME: await temporaryFolder(),
    CORVANE_WORKSPACE_MODEL_BASE_URL: url("CUSTOM"),
    CORVANE_WORKSPACE_MODEL_API_KEY: accessToken,
    CORVANE_WORKSPACE_MODEL_ID: "corvane-rules",
  });
  // The fourth message names no time, so it brings a question and no tool call. The fifth supplies
  // the time and completes it, which is why five messages lead to four calls.
  for (const message of [
    "明天九点半提醒我给工厂打电话",
    "今晚九点提醒我关灯",
    "晚报改到六点",
    "提醒我交周报",
    "明天九点",
  ])
    await runtime.prompt(session, message, { requester: { locale: "zh-CN" } });
  expect(called).toEqual([
    ["corvane_create_reminder", { title: "给工厂打电话", time: "09:30", inDays: 1 }],
    ["corvane_create_reminder", { title: "关灯", time: "21:00", inDays: 0 }],
    ["corvane_update_brief_schedule", { eveningAt: "18:00" }],
    ["corvane_create_reminder", { title: "交周报", time: "09:00", inDays: 1 }],
  ]);
  expect(runtime.said()).toMatch(
    /5月5日周二 09:30 提醒你：给工厂打电话[^]*晚报改为每天 18:00[^]*什么时候提醒你/,
  );
  // This has to stand before the last prompt, whose answer does mention the phone and would stay
  // in all that was said.
  expect(runtime.said()).not.toContain("手机");
  const requester = { locale: "zh-CN" };
  await runtime.prompt(session, "明天九点提醒我开会", { requester, assistantConversation: true });
  expect(runtime.said()).toContain("不会发到手机");
});

test("what it has forgotten on request, it doesn't deny having known", async () => {
  const { url, accessToken } = await startChatPlace();
  const fact = { id: "cat", kind: "context", summary: "Momo", content: "我的猫叫 Momo", createdAt: "" };
  const deleted: unknown[] = [];
  const runtime = await startRuntime({
    answer(method, { query, ids }) {
      // Only a search for the cat finds a memory. The dog finds none, so the second request must
      // end without a deletion.
      if (method.endsWith("search_companion_memory"))
        return query === "猫" ? { memories: [fact], totalCount: 1 } : { memories: [], totalCount: 0 };
      deleted.push(ids);
      return { deleted: true, memory: fact, memories: [fact] };
    },
  });
  const companionMemory = { version: 1 };
  await runtime.call("initialize", { clientCapabilities: { _meta: { corvane: { companionMemory } } } });
  const session = await runtime.open(await temporaryFolder(), {
    CORVANE_SESSION_HOME: await temporaryFolder(),
    CORVANE_WORKSPACE_MODEL_BASE_URL: url("CUSTOM"),
    CORVANE_WORKSPACE_MODEL_API_KEY: accessToken,
    CORVANE_WORKSPACE_MODEL_ID: "corvane-rules",
  });
  for (const message of ["忘掉你知道的关于猫的事", "忘掉你知道的关于狗的事"])
    await runtime.prompt(session, message, { requester: { locale: "zh-CN" } });
  expect(deleted).toEqual([["cat"]]);
  // The anchors make these two answers the whole of what was said, with no further remark around
  // them.
  expect(runtime.said()).toMatch(/^好，已经忘掉了。我记住的事里没有“狗”。$/);
});

test("whatever it or the workbench proposes to say, it understands", () => {
  // The order must match that of the messages within each proposal, because a message's position
  // picks its locale.
  const locales: readonly Locale[] = ["zh-CN", "en-US", "ja-JP", "ko-KR"];
  const proposals = [
    ...examples,
    workbenchTexts["desktop.workbench.offline.file"],
    workbenchTexts["desktop.workbench.offline.overview"],
    companionTexts["todayHome.companion.try.memory"],
  ];
  const understood = proposals.map((example) =>
    example.map((message, position) => understand(message, locales[position] ?? "zh-CN")[0]?.intent),
  );
  // The translations of one proposal must share an intent, so each set has one member. Four
  // messages that nobody understood would pass this too, with undefined as that member, hence the
  // next check.
  expect(understood.map((intents) => new Set(intents).size)).toEqual(proposals.map(() => 1));
  expect(understood.flat()).not.toContain(undefined);
});
