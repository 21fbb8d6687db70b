/*
 * Checks the collection of other agents' conversations against small homes built in temporary
 * folders. Most tests write transcripts with write and said, call collectAgentSources directly
 * with the fixed time NOW, and compare the conversations, the status of each provider or the
 * coverage counts. The first two look at the redaction of text alone, and the last one goes
 * through DesktopTodayAgentSources and its real thread to check the cache.
 */
import { mkdir, readdir, symlink, utimes, writeFile } from "node:fs/promises";
import path from "node:path";
import { DatabaseSync } from "node:sqlite";
import { redactTodayAgentText } from "@corvane/client-sdk/todayHome/brief/agentText.ts";
import { expect, test } from "vitest";
import { temporaryFolder } from "../../testing/temporaryFolder.ts";
import { DesktopTodayAgentSources } from "./agentSources.ts";
import { collectAgentSources } from "./collect.ts";

const NOW = Date.parse("2026-12-27T09:00:00Z");

/**
 * Writes one JSON value per line and sets the file's modification time relative to NOW, because
 * the collector hands that time to the parser as the conversation's date. A plain string is
 * encoded too, so it becomes valid JSON that is no record.
 */
async function write(home: string, file: string, lines: readonly unknown[], minutesAgo = 1): Promise<void> {
  const target = path.join(home, file);
  await mkdir(path.dirname(target), { recursive: true });
  await writeFile(target, lines.map((line) => JSON.stringify(line)).join("\n"));
  const time = new Date(NOW - minutesAgo * 60_000);
  await utimes(target, time, time);
}

/**
 * The extra fields are spread last and land beside the message, not in it, as isSidechain must.
 */
const said = (role: string, content: unknown, more: object = {}) => ({
  timestamp: "2026-12-27T08:00:00Z",
  message: { role, content },
  ...more,
});

/**
 * Joins both facts in one text by provider, such as "ready 1" for a provider that was read and
 * gave one conversation.
 */
const statuses = ({ providers }: Awaited<ReturnType<typeof collectAgentSources>>) =>
  Object.fromEntries(providers.map(({ id, status, conversations }) => [id, `${status} ${conversations}`]));

// The pairs fix where redaction ends as well as where it starts: an api_key of 11 characters goes
// while one of 4 stays, a quoted password goes with its spaces and comma, and a system tag that is
// never closed stays as text.
test.each([
  ["Authorization: Bearer abc123+/def==", "Authorization: [REDACTED] [REDACTED]"],
  ["Authorization: Basic YW5uOnNlY3JldA==", "Authorization: [REDACTED] [REDACTED]"],
  ['{"password":"correct horse, battery"}', '{"password":"[REDACTED]"}'],
  ["DB_PASSWORD=hunter22+x", "DB_PASSWORD=[REDACTED]"],
  ["api_key = abcdefghij1", "api_key = [REDACTED]"],
  ["api_key = abcd", "api_key = abcd"],
  ["-----BEGIN CERTIFICATE-----\nMIIB\n-----END CERTIFICATE----- done", "[REDACTED] done"],
  ["<environment_context>\n/home\n</environment_context>## My request: Mend it", "Mend it"],
  ["# Files mentioned by the user:\na.ts\n## My request:\nMend it", "Mend it"],
  ["# AGENTS.md instructions\nBe kind\n</environment_context>\nMend it", "Mend it"],
  ["<user_query>Mend it</user_query><system>no end", "Mend it<system>no end"],
])("of %j an agent's message keeps %j", (text, kept) => {
  expect(redactTodayAgentText(text)).toBe(kept);
});

// The text has 990,000 characters in which openings repeat without an end. A pattern that searched
// the rest of the text again from each opening would take quadratic time. No duration is asserted,
// so slowness shows only as the runner's timeout.
test("a text of nothing but openings takes no longer than another", () => {
  const text = "<system># AGENTS.md instructions ".repeat(30_000);
  expect(redactTodayAgentText(text)).toBe("<system>");
});

test("conversations come without tools, side tasks and secrets, the newest first", async () => {
  const home = await temporaryFolder();
  await write(home, ".claude/projects/shop/a.jsonl", [
    said("user", "Mend the till\nIt rounds wrongly. password=hunter2222"),
    said("assistant", [{ type: "tool_use", input: {} }]),
    said("user", [{ type: "tool_result", content: "secret file" }]),
    said("assistant", "A side task", { isSidechain: true }),
    "not a message",
    said("assistant", [{ type: "text", text: "Done." }]),
  ]);
  await write(home, ".claude/projects/shop/subagents/b.jsonl", [said("user", "Hidden")]);
  // The list has one record, so the file is a single JSON object, the form in which linesOfChat
  // expects a chat. Its info message has no speaker there and drops out.
  await write(
    home,
    ".gemini/tmp/x/chats/session-1.json",
    [
      {
        messages: [
          { type: "user", content: "Plan the trip" },
          { type: "info", content: "no" },
        ],
      },
    ],
    5,
  );
  const snapshot = await collectAgentSources(home, NOW);
  expect(snapshot.conversations.map(({ origin, title, excerpt }) => [origin, title, excerpt])).toEqual([
    [
      "Claude Code",
      "Mend the till",
      "user: Mend the till\nIt rounds wrongly. password=[REDACTED]\nassistant: Done.",
    ],
    ["Gemini CLI", "Plan the trip", "user: Plan the trip"],
  ]);
  // This home has no .codex folder, yet codex is ready with nothing, since a failure to read its
  // database is swallowed and its folder is tried instead. Cursor has only its database, so a
  // missing one shows as not-found.
  expect(statuses(snapshot)).toMatchObject({
    "claude-code": "ready 1",
    codex: "ready 0",
    cursor: "not-found 0",
  });
});

test("a long transcript is read from its end, and its request from its beginning", async () => {
  const home = await temporaryFolder();
  // These records come to about 3 MB, so the last 1,000,000 bytes hold only tool output and the
  // request must come from the head of the file.
  const tools = Array.from({ length: 300 }, () => ({ type: "tool", output: "x".repeat(10_000) }));
  await write(home, ".qoder/projects/a.jsonl", [said("user", "Count the stars"), ...tools]);
  const { conversations, coverage } = await collectAgentSources(home, NOW);
  expect(conversations).toMatchObject([{ title: "Count the stars" }]);
  // The second read, of the head, is not counted, so the bytes stay at the limit for the tail.
  expect(coverage).toMatchObject({ transcriptBytesRead: 1_000_000, truncatedTranscripts: 1 });
});

test("nothing is read through a symbolic link", async () => {
  const home = await temporaryFolder();
  const outside = await temporaryFolder();
  await write(outside, "projects/shop/a.jsonl", [said("user", "Elsewhere")]);
  // Here the provider's whole folder is the link, which fails the provider. Below, a single
  // transcript is the link, which is passed over and leaves its provider ready.
  await symlink(outside, path.join(home, ".claude"));
  await mkdir(path.join(home, ".qoder/projects"), { recursive: true });
  await symlink(path.join(outside, "projects/shop/a.jsonl"), path.join(home, ".qoder/projects/a.jsonl"));
  const snapshot = await collectAgentSources(home, NOW);
  expect(statuses(snapshot)).toMatchObject({ "claude-code": "failed 0", qoder: "ready 0" });
  expect(snapshot.conversations).toEqual([]);
});

test("other programs' databases are read and left as they were", async () => {
  const home = await temporaryFolder();
  await write(home, ".codex/sessions/2026/a.jsonl", [
    {
      type: "response_item",
      payload: { role: "assistant", content: "It is mended.", phase: "final_answer" },
    },
  ]);
  await write(home, "elsewhere.jsonl", [
    { type: "response_item", payload: { role: "user", content: "Private" } },
  ]);
  const file = path.join(home, ".codex/state_5.sqlite");
  const database = new DatabaseSync(file);
  // The log mode matters: it makes SQLite keep two files beside the database while it is open, and
  // openForeignDatabase chooses its way of reading by them.
  database.exec(`PRAGMA journal_mode = WAL;
    CREATE TABLE threads (id TEXT, title TEXT, first_user_message TEXT, rollout_path TEXT, updated_at INTEGER,
      archived INTEGER, source TEXT)`);
  const insert = database.prepare("INSERT INTO threads VALUES (?, ?, ?, ?, ?, 0, 'cli')");
  const seconds = NOW / 1000;
  // The column holds seconds, not milliseconds. The first transcript lies among the sessions and
  // adds the answer. The second lies outside them, so its "Private" must not appear, and its empty
  // title gives way to the request. The third is 8 days old, past the limit of a week.
  insert.run("1", "The till", "Mend the till", path.join(home, ".codex/sessions/2026/a.jsonl"), seconds - 60);
  insert.run("2", "", "Count the stars", path.join(home, "elsewhere.jsonl"), seconds - 120);
  insert.run("3", "Old", "Old", null, seconds - 8 * 86_400);

  const read = async () =>
    (await collectAgentSources(home, NOW)).conversations.map(({ title, excerpt }) => [title, excerpt]);
  const expected = [
    ["The till", "user: Mend the till\nassistant: It is mended."],
    ["Count the stars", "user: Count the stars"],
  ];
  // Its program has it open, with what it has written in the log.
  expect(await read()).toEqual(expected);
  // Closing the last connection removes the log files, but the header still names the log mode. An
  // ordinary read would now create the files again, which the comparison of the folder's listing
  // would show.
  database.close();
  const before = await readdir(path.dirname(file));
  expect(await read()).toEqual(expected);
  expect(await readdir(path.dirname(file))).toEqual(before);
});

test("a member's conversations are read once in five minutes, in a thread", async () => {
  const home = await temporaryFolder();
  await write(home, ".claude/projects/a.jsonl", [said("user", "One")]);
  let now = NOW;
  const sources = new DesktopTodayAgentSources(home, () => now);
  const owner = { tenantId: "t", workspaceId: "w", actorId: "ann" };
  const first = await sources.load(owner, "brief");
  expect(first.conversations).toMatchObject([{ title: "One" }]);
  await write(home, ".claude/projects/a.jsonl", [said("user", "Two")]);
  // Identity is compared, not content: the same object proves that nothing was read again although
  // the file has changed.
  expect(await sources.load(owner, "brief")).toBe(first);
  expect(await sources.load({ ...owner, actorId: "bo" }, "brief")).not.toBe(first);
  // Exactly five minutes later the entry has already expired, because load needs its end to lie
  // after the present time.
  now += 5 * 60_000;
  expect((await sources.load(owner, "brief")).conversations).toMatchObject([{ title: "Two" }]);
});
