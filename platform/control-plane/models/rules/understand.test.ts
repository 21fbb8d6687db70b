/*
 * Sends sentences in Chinese, English, Japanese and Korean through `understand` and compares the
 * orders that come back, each with an intent and the values taken from the sentence. Most cases
 * are rows of tables, so a new phrasing usually needs a row and no new code. Single orders come
 * first, then messages that hold several, then reminders, whose parsed order goes on through
 * `reminderIn` to get a title, time and day. Reminder rows without an expected result matter as
 * much as the others: there the time has to stay open and must not be guessed. The last test
 * checks the step before all this, where `readConversation` picks the user's own words out of a
 * longer message.
 */
import { createTranslator } from "@corvane/localization";
import { supportedLocales } from "@corvane/localization/locales.ts";
import { loadMessages } from "@corvane/localization/messageTables.ts";
import { workMessageWorkbenchPrompt } from "@corvane/client-sdk/groupChats/workbenchPrompts.ts";
import { takeEarlierMessages } from "@corvane/client-sdk/workbench/earlierMessages.ts";
import { expect, test } from "vitest";
import { reminderIn } from "@corvane/client-sdk/spokenRequests/homeRequests.ts";
import { readConversation } from "./conversation.ts";
import { understand } from "./understand.ts";

/**
 * An `undefined` intent says that the message must not be understood at all. Left out `values`
 * stand for none, not for "don't care": the test then expects an empty object.
 */
type Said = [message: string, intent: string | undefined, values?: Record<string, string>];

const said: readonly Said[] = [
  ["你好！", "greet"],
  ["Hello there", "greet"],
  ["こんにちは", "greet"],
  ["안녕하세요!", "greet"],
  ["你是谁？", "introduce"],
  ["你好，你是什么模型", "introduce"],
  ["Who are you?", "introduce"],
  ["あなたは誰ですか？", "introduce"],
  ["너는 누구야?", "introduce"],
  ["你能做什么？", "help"],
  ["你可以帮我做些什么呢", "help"],
  ["what can you do for me?", "help"],
  ["何ができますか", "help"],
  ["뭘 할 수 있어요?", "help"],
  ["怎么连接真正的模型？", "connect"],
  ["How do I connect a real model?", "connect"],
  ["本物のモデルを使うにはどうすればいいですか？", "connect"],
  ["실제 모델은 어떻게 연결해요?", "connect"],
  ["谢谢你！", "thank"],
  ["Thanks a lot!", "thank"],
  ["ありがとうございます。", "thank"],
  ["고마워요", "thank"],

  ["这里有什么？", "list"],
  ["请列出当前文件夹里的所有文件", "list"],
  ["看看docs文件夹里有什么", "list", { folder: "docs" }],
  ["list what is here", "list"],
  ["What's in this folder?", "list"],
  ["please list the files in docs/plans", "list", { folder: "docs/plans" }],
  ["ここに何がありますか？", "list"],
  ["ファイルの一覧を見せてください", "list"],
  ["여기 뭐가 있어?", "list"],
  ["파일 목록 보여줘", "list"],

  ["读取会议纪要.md", "read", { file: "会议纪要.md" }],
  ["帮我看一下 notes.md 的内容", "read", { file: "notes.md" }],
  ["Can you show me notes.md?", "read", { file: "notes.md" }],
  ['read "My plans.txt"', "read", { file: "My plans.txt" }],
  ["打开会议纪要 3月.md", "read", { file: "会议纪要 3月.md" }],
  ["Hi! Please oepn My plans.txt. Thanks!", "read", { file: "My plans.txt" }],
  ["notes.mdを読んでください", "read", { file: "notes.md" }],
  ["notes.md를 읽어 줘", "read", { file: "notes.md" }],
  ["总结一下 README.md", "summarise", { file: "README.md" }],
  ["summarize it please", "summarise"],
  ["readme.md", "name", { file: "readme.md" }],
  ["議事録.md を要約して", "summarise", { file: "議事録.md" }],
  ["notes.md 요약해 주세요", "summarise", { file: "notes.md" }],
  ["总结这个文件夹", "overview"],
  ["Give me an overview of this folder", "overview"],
  ["このフォルダーの概要を教えて", "overview"],
  ["이 폴더 요약해줘", "overview"],

  ["哪些文件提到了“预算”？", "find", { sought: "预算" }],
  ["find hello in a.txt", "find", { file: "a.txt", sought: "hello" }],
  ["搜索 TODO", "find", { sought: "TODO" }],
  ['Which files mention "budget"?', "find", { sought: "budget" }],
  ["予算を探して", "find", { sought: "予算" }],
  ["예산을 찾아줘", "find", { sought: "예산" }],
  ["找一下名为 report 的文件", "find", { sought: "report" }],
  ["find files named report", "find", { sought: "report" }],
  ["查找所有pdf文件", "findKind", { kind: "pdf" }],

  ["新建 notes.md，内容是：买牛奶吧", "create", { file: "notes.md", text: "买牛奶吧" }],
  ["写一个readme.md", undefined],
  ["notes.md里写了什么", "read", { file: "notes.md" }],
  ["write 'hi' to a.txt", "create", { file: "a.txt", text: "hi" }],
  ["帮我创建一个名为 todo.txt 的文件", "create", { file: "todo.txt" }],
  [
    "make a file notes.md with Buy milk.\nCall Ann, please",
    "create",
    { file: "notes.md", text: "Buy milk.\nCall Ann, please" },
  ],
  ['Create a new file called plan.txt that says "step 1".', "create", { file: "plan.txt", text: "step 1" }],
  ["memo.txtに「牛乳を買う」と書いて", "create", { file: "memo.txt", text: "牛乳を買う" }],
  ["memo.txt 파일에 '우유 사기'라고 써줘", "create", { file: "memo.txt", text: "우유 사기" }],
  ["用“重新开始”覆盖 notes.md", "overwrite", { file: "notes.md", text: "重新开始" }],
  ["overwrite notes.md with fresh start", "overwrite", { file: "notes.md", text: "fresh start" }],
  ["在 notes.md 末尾添加一行：给小林打电话", "append", { file: "notes.md", text: "给小林打电话" }],
  ["把“买面包”加到 todo.txt", "append", { file: "todo.txt", text: "买面包" }],
  ["Add buy bread to todo.txt", "append", { file: "todo.txt", text: "buy bread" }],
  ["todo.txtに「パンを買う」を追加して", "append", { file: "todo.txt", text: "パンを買う" }],
  ["todo.txt에 '빵 사기'를 추가해줘", "append", { file: "todo.txt", text: "빵 사기" }],
  ["把 notes.md 里的“周一”改成“周二”", "replace", { file: "notes.md", old: "周一", new: "周二" }],
  ["把“牛奶”都改成“豆浆”", "replace", { old: "牛奶", new: "豆浆" }],
  ["change Monday to Tuesday in notes.md", "replace", { file: "notes.md", old: "Monday", new: "Tuesday" }],
  ["notes.mdの「月曜」を「火曜」に変えて", "replace", { file: "notes.md", old: "月曜", new: "火曜" }],
  [
    "notes.md에서 '월요일'을 '화요일'로 바꿔줘",
    "replace",
    { file: "notes.md", old: "월요일", new: "화요일" },
  ],
  ["notes.md 有多少字？", "count", { file: "notes.md" }],
  ["How many words are in notes.md?", "count", { file: "notes.md" }],
  ["notes.mdの文字数を数えて", "count", { file: "notes.md" }],
  ["notes.md 글자 수 알려줘", "count", { file: "notes.md" }],
  ["运行 npm test", "run", { command: "npm test" }],
  ["run `git status`", "run", { command: "git status" }],
  ["`git status` を実行して", "run", { command: "git status" }],
  ["ls -la 실행해줘", "run", { command: "ls -la" }],

  [
    "把下面的内容保存到 a.md：\n“12:30”，然后运行 ls",
    "create",
    { file: "a.md", text: "“12:30”，然后运行 ls" },
  ],

  [
    "明天下午三点半提醒我给工厂打电话，问样品的事",
    "remind",
    { when: "明天下午三点半", text: "给工厂打电话，问样品的事" },
  ],
  ["十分钟后叫我喝水", "remind", { when: "十分钟后", text: "喝水" }],
  [
    "Remind me at nine to call Ann and then Bob",
    "remind",
    { when: "at nine", text: "call Ann and then Bob" },
  ],
  [
    "remind me to call Ann tomorrow at 9:30 am",
    "remind",
    { sought: "call Ann", when: "tomorrow at 9:30 am" },
  ],
  ["明日9時に電話をリマインドして", "remind", { when: "明日9時に", sought: "電話" }],
  ["내일 9시에 전화하기를 알려줘", "remind", { when: "내일 9시에", sought: "전화하기" }],
  ["我有哪些提醒？", "reminders"],
  ["Please remember that I like tables", "remember", { text: "I like tables" }],
  ["私は表が好きだと覚えておいてください", "remember", { sought: "私は表が好きだ" }],
  ["忘掉市场部的预算", "forget", { text: "市场部的预算" }],
  ["What do you remember about me?", "recall"],
  ["你记得什么？", "recall"],
  ["晚报改到六点", "briefTime", { edition: "晚报", when: "六点" }],
  ["Move the evening brief to six", "briefTime", { edition: "evening brief", when: "six" }],

  ["把张三改成李四，其他不变", undefined],
  ["run the tests", undefined],
  ["帮我写一份季度报告", undefined],
  ["What is the capital of France?", undefined],
  ["delete notes.md", undefined],
];

test.each<Said>(said)("%s", (message, intent, values = {}) => {
  // Only the first order is compared here. How a message splits into several is the matter of the
  // next table.
  const [parsed] = understand(message, "en-US");
  // With no order at all `parsed` is undefined, and so is its intent, which is just what the rows
  // without an intent expect.
  expect(parsed?.intent).toBe(intent);
  // `toEqual` fails on a value that the row doesn't name, unless that value is undefined. A stray
  // `file` or `when` is therefore noticed.
  if (intent) expect(parsed?.values).toEqual(values);
});

// Where one order ends and the next begins. "create a.txt with hello and then open it" gives two,
// but in "create a.txt with wash the car and find keys" the part after "and" belongs to the text,
// though "find" could begin an order of its own. Thanks at the end of a longer message add no
// `thank`.
test.each([
  ["先看看有什么文件，再总结一下notes.md，谢谢！", ["list", "summarise"]],
  ["read a.txt and b.txt", ["read", "read"]],
  ["create a.txt with hello and then open it", ["create", "read"]],
  ["create a.txt with wash the car and find keys", ["create"]],
  ["notes.mdを開いて、それから要約して", ["read", "summarise"]],
  ["notes.md 열어줘 그리고 요약해줘", ["read", "summarise"]],
])("%s", (message, intents) => {
  // Comparing the whole list checks number and order of the intents as well, so a surplus order
  // fails the row.
  expect(understand(message, "en-US").map(({ intent }) => intent)).toEqual(intents);
});

test("a text may be as long as it likes, as long as it is plain what to do with it", () => {
  // About 50,000 characters, with an indented first line, a colon and line breaks, any of which
  // could be mistaken for the end of the order or trimmed away.
  const text = `  if:\n${"long\n".repeat(9999)}end`;
  const [parsed] = understand(`Save this to a.md:\n${text}`, "en-US");
  // The text has to come back unchanged, including the two spaces that it starts with.
  expect(parsed).toMatchObject({ intent: "create", values: { file: "a.md", text } });
});

// Here the locale goes along with the message, while the tables pass "en-US" for every language. A
// translation reworded beyond what `understand` knows fails for its locale.
test.each(supportedLocales)("what the companion suggests in %s is understood", async (locale) => {
  await loadMessages(locale);
  const t = createTranslator(locale);
  // An array in `toMatchObject` must have the same length, so the suggestion has to be exactly one
  // order. Its time may be written as a digit or as a word.
  expect(understand(t("todayHome.companion.try.reminder"), locale)).toMatchObject([
    { intent: "remind", values: { when: expect.stringMatching(/9|九|nine/) } },
  ]);
  expect(understand(t("todayHome.companion.try.memory"), locale)).toMatchObject([{ intent: "remember" }]);
});

/**
 * Serves both as the expected result of rows that name none and as the base under the actual one.
 * `toMatchObject` wants even an undefined property to be present, so without the base a missing
 * reminder would not match.
 */
const NOT_UNDERSTOOD = { time: undefined, inMinutes: undefined };

// A row without a reminder still has to be recognised as one, but with no time set: "at 9 and 5"
// must not become 09:00. Where a row names a result, only the named properties are compared.
// "提醒我周三五点和Ann开会" shows how close the cases are: 周三 is the day (3) and 五点 the hour (17:00), not
// two days.
test.each<[string, object?]>([
  ["remind me to pay the rent on the 1st at 9", { title: "pay the rent", time: "09:00", date: "01" }],
  ["remind me to pay the rent on the 1st and 2nd at 9"],
  ["remind me to call Bob on January 5 at 9", { title: "call Bob", time: "09:00", date: "01-05" }],
  ["remind me on January 5 at 9 to call Bob", { title: "call Bob", time: "09:00", date: "01-05" }],
  ["remind me on January 5 and 6 at 9 to call Bob"],
  ["remind me at 9 to call Bob on January 5"],
  ["remind me to call Bob in 3 days at 9", { title: "call Bob", time: "09:00", inDays: 3 }],
  ["remind me to clock in every monday and wednesday at 9"],
  ["remind me to clock in every weekday at 9"],
  ["remind me to take my pills at 9 and 5"],
  ["remind me to call Ann at half past nine"],
  ["remind me at 9 to call Ann tomorrow"],
  ["每周一三五九点提醒我打卡"],
  ["提醒我每周一三五上午九点打卡"],
  ["每天九点、下午三点提醒我吃药"],
  ["提醒我明天九点和下午三点吃药"],
  ["1月5日上午九点提醒我开会", { title: "开会", time: "09:00", date: "01-05" }],
  ["1月5日和6日九点提醒我开会"],
  ["15号下午三点提醒我交房租", { title: "交房租", time: "15:00", date: "15" }],
  ["每月5号九点提醒我交房租"],
  ["1月5日9時に会議をリマインドして", { title: "会議", time: "09:00", date: "01-05" }],
  ["1월 5일 9시에 회의를 알려줘", { title: "회의", time: "09:00", date: "01-05" }],
  ["明日9時と15時に薬をリマインドして"],
  ["내일 9시와 15시에 약 먹기를 알려줘"],
  // What only looks like more than one time is set.
  ["remind me to call Simone in room 12 at 9", { title: "call Simone in room 12", time: "09:00" }],
  [
    "remind me tomorrow at 9 to prepare for friday",
    { title: "prepare for friday", time: "09:00", inDays: 1 },
  ],
  ["remind me to “pay on the 1st” at 9", { title: "pay on the 1st", time: "09:00" }],
  ["提醒我明天下午三点半开会", { title: "开会", time: "15:30", inDays: 1 }],
  ["提醒我周三五点和Ann开会", { title: "和Ann开会", time: "17:00", weekDay: 3 }],
])("%s: set as ordered, or asked about", (message, reminder = NOT_UNDERSTOOD) => {
  const [order, ...others] = understand(message, "en-US");
  // `others` has to be empty, as the "and" in "on the 1st and 2nd" joins two days and doesn't
  // begin a second order.
  expect([order?.intent, others]).toEqual(["remind", []]);
  // What `reminderIn` returns is spread last, so a time that it did set replaces the undefined one
  // and fails a row that expects none.
  expect({ ...NOT_UNDERSTOOD, ...(order && reminderIn(order)) }).toMatchObject(reminder);
});

// The title comes from the order and the time from the answer. A day in the answer wins over an
// earlier one: "tomorrow" answered with "in 3 days at 9" gives `inDays: 3`. Without one the
// earlier day stays, as with January 5 and "at 9".
test.each<[string, string, object?]>([
  ["remind me to call Bob", "Tomorrow at nine.", { title: "call Bob", time: "09:00", inDays: 1 }],
  ["remind me to call Bob tomorrow", "at 9", { title: "call Bob", time: "09:00", inDays: 1 }],
  ["remind me to call Bob tomorrow", "in 3 days at 9", { title: "call Bob", time: "09:00", inDays: 3 }],
  ["提醒我交周报", "每周五三点", { title: "交周报", time: "15:00", weekDay: 5, recurrence: "WEEKLY" }],
  ["remind me on January 5 to call Bob", "at 9", { title: "call Bob", time: "09:00", date: "01-05" }],
  ["remind me to call Bob", "on January 5 at 9", { title: "call Bob", time: "09:00", date: "01-05" }],
  // The day that was named before isn't understood, so the hour alone would be another day's.
  ["remind me next month on the 5th to call Bob", "at 9"],
  ["remind me to call Bob next month on the 5th at 9", "at 10"],
])("“%s”, asked about and answered with “%s”", (order, answer, reminder = NOT_UNDERSTOOD) => {
  // The answer is the message to be understood and the order it completes comes third, the reverse
  // of their order in the row.
  const [completed] = understand(answer, "en-US", order);
  // "at 9" alone asks for nothing, so the intent has to be carried over from the order.
  expect(completed?.intent).toBe("remind");
  expect({ ...NOT_UNDERSTOOD, ...(completed && reminderIn(completed)) }).toMatchObject(reminder);
});

test("what a room adds about a message's files is no part of the order", () => {
  // Has a text and a file of its own, neither of which may show up in the message that is read at
  // the end.
  const earlier = {
    id: "1",
    senderId: "ann",
    senderType: "MEMBER",
    senderName: "Ann",
    createdAt: "2026-01-05T09:00:00Z",
    content: "The old one",
    attachments: [{ id: "2", fileName: "old.md", mediaType: "text/markdown", length: 1, version: 1 }],
  } as const;
  const parts = { id: "3", count: 1, attached: new Set<string>(), ownFiles: 1 };
  // The prompt is built and taken apart by the client's own functions, so a change to its wording
  // is tested along with the reading of it.
  const { text } = takeEarlierMessages(workMessageWorkbenchPrompt("Summarize notes.md", [earlier], parts));
  const content = `${text}\n\nAttached files:\n- notes.md: /notes.md`;
  // `toBe` demands the bare sentence. If the list of attached files stayed on, its "notes.md:
  // /notes.md" would be read as part of the order.
  expect(readConversation([{ role: "user", content }]).message).toBe("Summarize notes.md");
});
