import { todayBriefTodoSource } from "@corvane/client-sdk/todayHome/brief/collection/todos.ts";
import {
  projectTodayBriefConversationHistory,
  todayBriefConversationTranscript,
} from "@corvane/client-sdk/todayHome/brief/collection/conversations.ts";
import { expect, test, vi } from "vitest";
import { collectDesktopTodayBrief, type BriefBridge } from "./collect.ts";
import { createDesktopTodayBriefSource } from "./source.ts";

const NEVER = new Promise<never>(() => {});
const now = () => new Date().toISOString();

const news = (title: string) => ({
  id: title,
  url: `https://news.example/${title}`,
  title,
  summary: "",
  publisher: "Sample",
  publishedAt: now(),
  topics: ["policy"],
});

const history = async (id: string) => ({ entries: [{ kind: "user-message", text: `Said in ${id}` }] });

function bridgeWith(changes: Record<string, unknown> = {}) {
  const session = (id: string, title = "") => ({
    id,
    title,
    prompt: `Prompt of ${id}`,
    updatedAt: Date.now(),
  });
  const calls = {
    loadVisibleTodos: async () => ({
      items: [{ id: "1", title: "Approve", briefFormSummary: "Sum: 9" }],
      total: 3,
    }),
    listPage: async () => ({ items: [session("own"), session("a", "The till"), session("b")] }),
    historyPage: history,
    load: async () => ({ name: "Mo", sessionId: "own", updatedAt: now(), memories: [] }),
    inventory: async () => ({ scannedAt: now(), roots: [], otherSkipped: false }),
    loadWeather: vi.fn(async () => ({ condition: "clear", temperature: 20, observedAt: now() })),
    companionMemoryRequest: async () => Promise.reject(new Error("offline")),
    loadAgentSources: async () => ({
      providers: [
        { id: "codex", enabled: true, status: "not-found", conversations: 0, memories: 0 },
        { id: "cursor", enabled: true, status: "unsupported", conversations: 0, memories: 0 },
      ],
      conversations: [
        { id: "claude-code:1", title: "Stars", excerpt: "user: Count them", userExcerpt: "Count them" },
      ],
      memories: [],
    }),
    getTodayBriefPreferences: async () => ({ version: 0, focusTopics: [], avoidTopics: ["golf"] }),
    loadNews: vi.fn(async () => ({ items: [news("Rules"), news("Golf cup")], unavailable: false })),
    ...changes,
  };
  const groups = ["todayBriefs", "workbench", "digitalCompanion", "homeFolders", "productSettings"];
  return { calls, bridge: Object.fromEntries(groups.map((name) => [name, calls])) as unknown as BriefBridge };
}

const member = { workspaceId: "w", actorId: "ann", locale: "en-US" } as const;
const options = { ...member, kind: "morning", deferNews: false, limitMs: 20 } as const;

test("all sources come together, and none is mistaken for another state", async () => {
  const { bridge } = bridgeWith({
    historyPage: (id: string) => (id === "b" ? NEVER : history(id)),
  });
  const { sourceCoverage = [], ...materials } = await collectDesktopTodayBrief(bridge, options);
  expect(materials).toMatchObject({
    partnerName: "Mo",
    externalTodos: 3,
    externalTodoItems: [{ id: "1", summary: "Sum: 9" }],
    conversations: [
      { id: "own", title: "Mo", userExcerpt: "Said in own" },
      { id: "a", title: "The till" },
      { id: "b", title: "Prompt of b" },
      { id: "claude-code:1" },
    ],
    news: [{ title: "Rules" }],
    // One of the histories took too long, and Cursor's can't be read.
    unavailableSources: ["agents", "conversations"],
  });
  expect(materials).not.toHaveProperty("fileInventoryScannedAt");
  expect(sourceCoverage.map(({ id, status, returnedCount }) => `${id} ${status} ${returnedCount}`)).toEqual([
    "external-todos-query available 1",
    "platform-conversations failed 3",
    "local-memories empty 0",
    "authorized-files unconfigured 0",
    "desktop-agents failed 1",
    "agent-provider:codex unconfigured 0",
    "agent-provider:cursor failed 0",
    "profile-news-query available 1",
  ]);
});

test("a brief comes together even when nothing can be read", async () => {
  const fails = () => Promise.reject(new Error("IPC_CAPABILITY_UNAVAILABLE"));
  const names = [
    "loadVisibleTodos",
    "listPage",
    "load",
    "inventory",
    "loadAgentSources",
    "loadNews",
    "loadWeather",
  ];
  const { bridge } = bridgeWith(Object.fromEntries(names.map((name) => [name, fails])));
  const { unavailableSources, conversations } = await collectDesktopTodayBrief(bridge, options);
  expect(conversations).toEqual([]);
  expect(unavailableSources).toEqual([
    "agents",
    "externalTodos",
    "conversations",
    "memories",
    "files",
    "news",
  ]);
});

test("under an execution the engine asks for the news itself, and failures keep their details", async () => {
  const execution = { id: "1", leaseToken: "2" };
  const briefFailure = { code: "NO_NEW_TOPIC", stage: "single-card", details: { reason: "CARD_DEFERRED" } };
  const failure = { ok: false, code: "NO_NEW_TOPIC", status: 500, retryable: false, briefFailure };
  const { bridge, calls } = bridgeWith({
    composeHarness: async () => failure,
    extractFacts: async () => "facts",
  });
  const source = createDesktopTodayBriefSource(bridge, "t", "w", "ann", "en-US");
  const { sourceCoverage } = await source.collect("morning", execution);
  expect(calls.loadNews).not.toHaveBeenCalled();
  expect(calls.loadWeather).not.toHaveBeenCalled();
  expect(sourceCoverage?.map(({ id }) => id)).not.toContain("profile-news-query");
  await expect(source.composeHarness({ execution })).rejects.toMatchObject({
    code: "NO_NEW_TOPIC",
    details: { reason: "CARD_DEFERRED" },
  });
  expect(await source.extractFacts({}, "")).toBe("facts");
});

test("a conversation is told in its order, as far back as twelve messages, without what was done between", () => {
  const said = Array.from({ length: 10 }, (_, index) => [
    { kind: "user-message", text: `Question ${index} ` },
    { kind: "agent-message", text: "Looking…", messagePhase: "commentary" },
    { kind: "agent-message", text: `Answer ${index}${"!".repeat(index === 9 ? 1000 : 1)}` },
  ]).flat();
  const lines = todayBriefConversationTranscript(said as never).split("\n");
  expect(lines.slice(0, 2)).toEqual(["user: Question 4", "assistant: Answer 4!"]);
  expect(lines).toHaveLength(12);
  expect(lines.at(-1)).toHaveLength("assistant: ".length + 550);
});

test("of a long conversation, a brief knows what was said last", () => {
  const texts = [
    ...Array.from({ length: 9 }, (_, index) => `${index} ${"offer ".repeat(200)}`),
    "Meyer has cancelled.",
  ];
  const said = texts.map((text) => ({ kind: "user-message", text, userText: text }));
  const { excerpt, userExcerpt } = projectTodayBriefConversationHistory(said as never);
  expect([excerpt, userExcerpt].map((text) => text?.endsWith("Meyer has cancelled."))).toEqual([true, true]);
  expect(excerpt).toMatch(/^user: /);
});

test("of a conversation that went on later, a brief knows which day “tomorrow” was said on", () => {
  const say = (text: string, day: number) => ({
    kind: "user-message",
    text,
    at: +new Date(2027, 0, day, 15),
  });
  const said = [say("Mr. Okoro comes tomorrow.", 4), say("Which jacket do I need?", 6)];
  const { excerpt, userExcerpt } = projectTodayBriefConversationHistory(said as never);
  expect(excerpt).toMatch(
    /^user: \[Mon, 2027-01-04, 15:00\] Mr. Okoro comes tomorrow.\nuser: Which jacket do I need\?$/,
  );
  // The same lines needn't be told twice.
  expect(excerpt?.replaceAll("user: ", "")).toBe(userExcerpt);
});

test("a brief knows by its member's clock when a to-do is due", () => {
  const dueAt = (time: string) =>
    todayBriefTodoSource({ id: "1", title: "Pay", dueAt: time } as never).dueAt ?? "";
  const time = "2026-05-04T16:30:00.000Z";
  vi.spyOn(Date.prototype, "getTimezoneOffset").mockReturnValueOnce(-480);
  expect([dueAt(time), dueAt("2026-05-05")]).toEqual(["2026-05-05T00:30+08:00", "2026-05-05"]);
});
