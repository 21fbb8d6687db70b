/*
 * Reads conversations out of the SQLite databases of Cursor and Codex without writing to them.
 * Both readers open theirs through openForeignDatabase, query a limited number of recent entries
 * and close it on leaving, even after an error. Cursor's messages are stored in the database
 * itself, one row each, and are put together here. For Codex the database gives only the title,
 * the first message and the path of a transcript, which the caller's readTail reads before the
 * shared parser makes a conversation of it.
 */
import { existsSync } from "node:fs";
import { open } from "node:fs/promises";
import path from "node:path";
import { DatabaseSync } from "node:sqlite";
import { pathToFileURL } from "node:url";
import type { TodayAgentConversation } from "@corvane/client-sdk/todayHome/brief/agentSources.ts";
import { redactTodayAgentText } from "@corvane/client-sdk/todayHome/brief/agentText.ts";
import { isRecord, isString, parseJson } from "@corvane/client-sdk/validation/values.ts";
import { requirePlainPath } from "./files.ts";
import {
  excerptsOf,
  MAX_TITLE,
  messageText,
  occurredAt,
  parseTodayAgentTranscript,
  sourceIdentifier,
} from "./transcript.ts";

/**
 * How long a query waits for a lock that the other program holds before it fails.
 */
const BUSY_LIMIT_MS = 200;

/** The header's mark of a database with a write-ahead log. */
async function hasWriteAheadLog(file: string): Promise<boolean> {
  // Byte 18 of a SQLite header is the write version, and 2 stands for a write-ahead log. In a file
  // too short to have it, the buffer stays 0 and the answer is no.
  await using handle = await open(file);
  const { buffer } = await handle.read(Buffer.alloc(1), 0, 1, 18);
  return buffer[0] === 2;
}

/**
 * Another program's database. Reading one with a write-ahead log creates files beside it unless that program has it
 * open; then it is read as it lies there.
 */
export async function openForeignDatabase(home: string, relativePath: string): Promise<DatabaseSync> {
  const file = await requirePlainPath(home, path.join(home, relativePath));
  const isOpen = existsSync(`${file}-wal`) && existsSync(`${file}-shm`);
  const address = pathToFileURL(file);
  // An immutable database is read without locks and without a log, so SQLite creates nothing
  // beside it. This would be wrong while its program writes, hence the check for both log files
  // first.
  if (!isOpen && (await hasWriteAheadLog(file))) address.searchParams.set("immutable", "1");
  return new DatabaseSync(address, { readOnly: true, timeout: BUSY_LIMIT_MS });
}

/**
 * The cut can fall inside a surrogate pair, such as an emoji's; toWellFormed replaces the half
 * that is left.
 */
const cut = (text: string) => text.slice(0, MAX_TITLE).toWellFormed();

const CURSOR_FOLDERS: Readonly<Partial<Record<NodeJS.Platform, string>>> = {
  win32: "AppData/Roaming",
  darwin: "Library/Application Support",
};
const MAX_VALUE = 2_000_000;
const USER_BUBBLE = 1;
const AGENT_BUBBLE = 2;

export async function readCursor(
  home: string,
  onExamined: (count: number) => void,
): Promise<TodayAgentConversation[]> {
  const folder = CURSOR_FOLDERS[process.platform] ?? ".config";
  using database = await openForeignDatabase(home, `${folder}/Cursor/User/globalStorage/state.vscdb`);
  const headers = database
    .prepare(
      `SELECT composerId, value, lastUpdatedAt FROM composerHeaders
       WHERE isSubagent = 0 ORDER BY lastUpdatedAt DESC LIMIT 8`,
    )
    .all();
  onExamined(headers.length);
  // The limit is part of the query so that an oversized value never gets loaded. Its row is then
  // simply missing, and read answers with an empty record.
  const select = database.prepare("SELECT value FROM cursorDiskKV WHERE key = ? AND length(value) <= ?");
  // The same column may hold text or bytes; anything else, also a missing row, counts as empty
  // text.
  const textOf = (value: unknown) =>
    value instanceof Uint8Array ? Buffer.from(value).toString() : isString(value) ? value : "";
  const read = (key: string) => {
    const value = parseJson(textOf(select.get(key, MAX_VALUE)?.["value"]));
    return isRecord(value) ? value : {};
  };

  return headers.flatMap(({ composerId, value, lastUpdatedAt }): TodayAgentConversation[] => {
    if (!isString(composerId)) return [];
    const bubbles = read(`composerData:${composerId}`)["fullConversationHeadersOnly"];
    if (!Array.isArray(bubbles)) return [];
    const last = (type: number, count: number) =>
      bubbles.filter((bubble) => isRecord(bubble) && bubble["type"] === type).slice(-count);
    // The member's last six bubbles come before the agent's last four, so the messages are grouped
    // by speaker and not ordered by time. Only these ten at most are looked up in the database.
    const messages = [...last(USER_BUBBLE, 6), ...last(AGENT_BUBBLE, 4)].flatMap(({ bubbleId }) => {
      if (!isString(bubbleId)) return [];
      const { type, text, createdAt } = read(`bubbleId:${composerId}:${bubbleId}`);
      // The role follows the bubble's own record, not the list that led to it, so the type is
      // checked again.
      if ((type !== USER_BUBBLE && type !== AGENT_BUBBLE) || !isString(text)) return [];
      const words = messageText(text);
      const role = type === USER_BUBBLE ? ("user" as const) : ("assistant" as const);
      return words ? [{ id: bubbleId, role, text: words, ...occurredAt(createdAt) }] : [];
    });
    const asked = messages.find(({ role }) => role === "user");
    // A conversation in which no words of the member were found is left out.
    if (!asked) return [];
    const header = parseJson(textOf(value));
    const name = isRecord(header) && isString(header["name"]) ? header["name"] : undefined;
    const updated = new Date(Number(lastUpdatedAt));
    return [
      {
        id: `cursor:${sourceIdentifier(composerId)}`,
        origin: "Cursor",
        title: cut(name === undefined ? asked.text : redactTodayAgentText(name)),
        ...(!Number.isNaN(updated.getTime()) && { updatedAt: updated.toISOString() }),
        messages,
        ...excerptsOf(messages),
      },
    ];
  });
}

const WEEK_MS = 7 * 24 * 60 * 60_000;
const NOTHING = Buffer.alloc(0);
/**
 * Windows puts this before long paths. With it, path.relative would not recognise a file as lying
 * below the sessions folder.
 */
const EXTENDED_PATH = "\\\\?\\";

/** The conversations that Codex lists; their transcripts are read only where they lie among its sessions. */
export async function readCodexThreads(
  home: string,
  now: number,
  maximum: number,
  readTail: (file: string) => Promise<Buffer>,
): Promise<TodayAgentConversation[]> {
  using database = await openForeignDatabase(home, ".codex/state_5.sqlite");
  // Asks for up to 24 threads although the caller wants 12, because some are skipped below.
  const threads = database
    .prepare(
      `SELECT id, substr(title, 1, 200) AS title, substr(first_user_message, 1, 6000) AS first,
         rollout_path AS rollout, updated_at AS updated
       FROM threads WHERE archived = 0 AND source IN ('cli', 'vscode', 'desktop')
       ORDER BY updated_at DESC, id DESC LIMIT 24`,
    )
    .all();
  const sessions = path.join(home, ".codex/sessions");
  const conversations: TodayAgentConversation[] = [];
  for (const { id, title, first, rollout, updated } of threads) {
    if (conversations.length >= maximum) break;
    const updatedAt = Number(updated) * 1000;
    // The comparison is negated so that a time that is no number is skipped as well; toISOString
    // below would throw on it. A thread 8 days old fails it, one from a minute ago passes.
    if (!isString(id) || !isString(first) || !(now - updatedAt <= WEEK_MS)) continue;
    let tail: Buffer = NOTHING;
    if (isString(rollout)) {
      const file = path.resolve(
        rollout.startsWith(EXTENDED_PATH) ? rollout.slice(EXTENDED_PATH.length) : rollout,
      );
      const relative = path.relative(sessions, file);
      // A path outside starts with "..", a drive or a slash: elsewhere.jsonl in the home becomes
      // "../../elsewhere.jsonl" and is not read. The thread itself stays, with its first message.
      const isBelow = relative !== "" && !/^(?:\.\.|[A-Za-z]:|[\\/])/.test(relative);
      if (isBelow) tail = await readTail(file).catch(() => NOTHING);
    }
    // The first message is written as a transcript line and put before the tail, so the parser
    // finds the request even if the tail begins long after it or is empty.
    const request = { role: "user", content: redactTodayAgentText(first) };
    const opening = JSON.stringify({ type: "response_item", payload: request });
    const raw = Buffer.concat([Buffer.from(`${opening}\n`), tail]);
    const date = new Date(updatedAt).toISOString();
    const conversation = parseTodayAgentTranscript(raw, "codex", sourceIdentifier(id), date);
    // An empty title does not replace the one that the parser has chosen.
    const name = isString(title) ? cut(redactTodayAgentText(title)) : "";
    if (conversation) conversations.push(name ? { ...conversation, title: name } : conversation);
  }
  return conversations;
}
