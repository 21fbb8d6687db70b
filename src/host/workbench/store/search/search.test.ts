/*
 * Checks the store's search and its filtered listing against a plain model held in memory. Seeded
 * random conversations go both to the store and to a map; scan and filter work out from the map
 * what the store must return, order included. The model shares its text and matching helpers with
 * the store, so finding and ranking are tested here and not those helpers. The other tests fix
 * single cases: crowding, a damaged log, and text left behind after a deletion.
 */
import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import path from "node:path";
import { nameMatchesQuery, toNameSearchKey } from "@corvane/localization/index.ts";
import { holdsWord, withoutAccents, wordsOfQuery } from "@corvane/localization/nameSearch.ts";
import { expect, test } from "vitest";
import { normalizeWorkbenchSearchText } from "@corvane/client-sdk/workbench/search.ts";
import {
  searchWorkbenchSessionSnapshots,
  workbenchHistorySearchText,
  workbenchHistorySnippet,
} from "../../../../main/workbench/sessions/workbenchSearch.ts";
import { parseStoredWorkbenchSession } from "../../../../main/workbench/sessions/workbenchSession.ts";
import type { StructuredHistoryEntry } from "@corvane/client-sdk/workbench/history.ts";
import type { WorkbenchSearchResult } from "@corvane/client-sdk/workbench/search.ts";
import type { StoredWorkbenchSession } from "@corvane/client-sdk/workbench/sessions.ts";
import { conversation, message } from "../../../../shared/testing/conversations.ts";
import { openStore } from "../../../testing/conversationStore.ts";
import { createRandom, type Random } from "../../../testing/random.ts";
import { temporaryFolder } from "../../../testing/temporaryFolder.ts";

/**
 * The ligature and İ can grow longer when compatibility forms are folded or case is lowered, and
 * the emoji and 𠮷 take more than one UTF-16 unit, so lengths and positions are put to the test.
 */
const WORDS = [
  ..."整理季度 销售报告 会议 的 技术方案 the report weekly a re-run src/main.ts:12 ERROR ＡＢＣ １２".split(
    " ",
  ),
  ..."レポート 週次 です 보고서 주간 회의 отчёт неделя Straße ﬁle é İ 👩‍💻 🎉 𠮷野家".split(" "),
];

const textOf = ({ below }: Random, words: number) =>
  Array.from({ length: 1 + below(words) }, () => WORDS[below(WORDS.length)]).join(below(2) ? " " : "");

/**
 * It only goes up, so no two entries from createEntry share a time. An entry replaced in
 * mid-history becomes later than those after it, so order by time and order by sequence come
 * apart.
 */
let clock = 0;

function createEntry(random: Random, sequence: number): StructuredHistoryEntry {
  const { below } = random;
  const text = textOf(random, below(8) === 0 ? 900 : 12);
  const base = { sequence, at: (clock += 1 + below(3)) };
  switch (below(4)) {
    case 0:
      return { ...base, kind: "user-message", text };
    case 1:
      return { ...base, kind: "agent-message", text };
    case 2:
      return { ...base, kind: "activity", activity: { id: "a", phase: "thinking", status: "completed" } };
    default:
      return {
        ...base,
        kind: "tool",
        toolCall: {
          id: "c",
          title: textOf(random, 3),
          kind: "read",
          status: "completed",
          output: { text },
        },
      };
  }
}

/** Begins a conversation, or changes, shortens and goes on with it. */
function change(random: Random, id: string, known?: StoredWorkbenchSession): StoredWorkbenchSession {
  const { below } = random;
  const session = known ?? conversation({ id, prompt: textOf(random, 5) });
  // One time in six only the first one to five entries stay, and the additions count on from the
  // last one kept. Cut from 9 entries to 3, the history goes on with sequence 4, which the index
  // may still know with another text.
  const kept = below(6) === 0 ? session.history.slice(0, 1 + below(5)) : session.history;
  const history = kept.map((entry) => (below(9) === 0 ? createEntry(random, entry.sequence) : entry));
  for (let added = 1 + below(6); added > 0; added -= 1) {
    history.push(createEntry(random, (history.at(-1)?.sequence ?? 0) + 1));
  }
  const title = below(3) === 0 ? { title: textOf(random, 3) } : {};
  // The time is drawn from 40 values and not raised, so a changed conversation can become older
  // than it was, and two can share one time.
  return parseStoredWorkbenchSession({ ...session, ...title, updatedAt: below(40), history });
}

/** A piece of something, as it stands or as people type it, or words that are nowhere. */
function createQuery(random: Random, sessions: readonly StoredWorkbenchSession[]): string {
  const { below } = random;
  const entries = sessions[below(sessions.length)]?.history ?? [];
  const entry = entries[below(entries.length)];
  const text = entry && below(5) > 0 ? workbenchHistorySearchText(entry) : textOf(random, 4);
  const characters = Array.from(text);
  const start = below(characters.length + 1);
  const piece = characters.slice(start, start + 1 + below(below(4) === 0 ? 80 : 8)).join("");
  const end = below(characters.length);
  // One query in three gets up to three characters from another place in front, as "wee port" from
  // "weekly report", so its words need not stand side by side.
  const words = below(3) === 0 ? `${characters.slice(end, end + 3).join("")} ${piece}` : piece;
  return below(3) === 0 ? toNameSearchKey(words) : words;
}

const matches = (text: string, query: string) =>
  nameMatchesQuery(normalizeWorkbenchSearchText(text), normalizeWorkbenchSearchText(query));

/**
 * Equal times fall back on the smaller id, as in the store's own listing when it has no index.
 */
const newestFirst = (sessions: readonly StoredWorkbenchSession[]) =>
  sessions.toSorted((one, other) => other.updatedAt - one.updatedAt || (one.id < other.id ? -1 : 1));

const isMessage = ({ kind }: StructuredHistoryEntry) => kind === "user-message" || kind === "agent-message";

const resultOf = (
  { id, title, prompt }: StoredWorkbenchSession,
  entry: StructuredHistoryEntry,
  query: string,
): WorkbenchSearchResult => ({
  sessionId: id,
  sessionTitle: title ?? prompt.slice(0, 80),
  match: "content",
  snippet: workbenchHistorySnippet(entry, query),
  occurredAt: entry.at,
  sequence: entry.sequence,
});

/** Messages first, the latest first. */
const inOrder = ({ history }: StoredWorkbenchSession) =>
  history.toSorted((one, other) => Number(isMessage(other)) - Number(isMessage(one)) || other.at - one.at);

/**
 * Unlike matches, this looks for a single word, with accents removed and no letters taken for
 * pinyin. The store's counterpart is handed normalised text; here that is still to be done.
 */
const standsIn = (text: string, word: string) =>
  holdsWord(withoutAccents(normalizeWorkbenchSearchText(text)), word);

/** Where its title, prompt and messages have all the words, but apart. */
function scanApart(session: StoredWorkbenchSession, query: string): WorkbenchSearchResult[] {
  const words = wordsOfQuery(withoutAccents(normalizeWorkbenchSearchText(query)));
  const { id, title = "", prompt, updatedAt } = session;

  const messages = inOrder(session).filter(isMessage);
  // Messages come latest first, so find gives the latest one with the word. The words keep the
  // order of the query, which decides what is shown.
  const found = words.map((word) => ({
    word,
    entry: messages.find((entry) => standsIn(workbenchHistorySearchText(entry), word)),
  }));
  if (words.length === 0 || found.some(({ word, entry }) => !entry && !standsIn(`${title} ${prompt}`, word)))
    return [];
  // Words that stand in no message are passed over. For "toner invoice" with toner in the title
  // alone, the message with invoice is shown, and its snippet is made for that word, not for the
  // whole query.
  const [shown] = found.flatMap(({ word, entry }) => (entry ? [resultOf(session, entry, word)] : []));
  const name = title || prompt.slice(0, 80);
  return [
    shown ?? { sessionId: id, sessionTitle: name, match: "title", snippet: name, occurredAt: updatedAt },
  ];
}

/** What a search finds that looks through everything. */
function scan(sessions: readonly StoredWorkbenchSession[], query: string): WorkbenchSearchResult[] {
  if (query.trim() === "") return [];
  const summaries = newestFirst(sessions).map((session) => ({ ...session, history: [] }));
  const entries = newestFirst(sessions).flatMap((session) =>
    inOrder(session)
      .filter((entry) => matches(workbenchHistorySearchText(entry), query))
      .map((entry) => resultOf(session, entry, query)),
  );
  const together = [...searchWorkbenchSessionSnapshots(summaries, query), ...entries];
  const found = new Set(together.map(({ sessionId }) => sessionId));
  // Words that stand apart count only where a conversation has no closer match.
  const apart = newestFirst(sessions).filter(({ id }) => !found.has(id));
  const all = [...together, ...apart.flatMap((session) => scanApart(session, query))];
  const isFirst = ({ sessionId }: WorkbenchSearchResult, at: number) =>
    all.findIndex((each) => each.sessionId === sessionId) === at;
  // The first result of each conversation goes before all further ones, and only then is the list
  // cut. With 90 hits in one conversation and one in an older one, the older comes second instead
  // of falling out at 80.
  return [...all.filter(isFirst), ...all.filter((each, at) => !isFirst(each, at))].slice(0, 80);
}

/** The conversations with the query in their names and messages. */
const filter = (sessions: readonly StoredWorkbenchSession[], query: string) =>
  newestFirst(sessions)
    .filter(
      (session) =>
        [session.title ?? "", session.prompt].some((name) => matches(name, query)) ||
        session.history.some(
          (entry) => isMessage(entry) && matches(workbenchHistorySearchText(entry), query),
        ) ||
        scanApart(session, query).length > 0,
    )
    .map(({ id }) => id);

test("a search finds exactly what a look through everything finds", async () => {
  // The fixed seed makes a failure repeatable; one more draw in a helper shifts all that follow.
  const random = createRandom(7);
  const folder = await temporaryFolder();
  const index = path.join(folder, "search.sqlite3");
  let store = openStore(folder);
  const sessions = new Map<string, StoredWorkbenchSession>();
  for (let round = 1; round <= 24; round += 1) {
    const id = `s${random.below(12)}`;
    if (random.below(8) === 0) {
      await store.delete(id);
      sessions.delete(id);
    } else {
      const session = change(random, id, sessions.get(id));
      sessions.set(id, session);
      await store.save(session);
    }
    // The store is closed first, for an open one may have the file attached. Rubbish is no SQLite
    // database, so a new index has to replace it. A folder in its place cannot be opened as one,
    // so from round 16 on the same results have to come without an index.
    if (round === 8 || round === 16) {
      await store.close();
      rmSync(index, { force: true });
      // The index is damaged, and later there can be none.
      if (round === 8) writeFileSync(index, "rubbish".repeat(1000));
      else mkdirSync(index);
      store = openStore(folder);
    }
    const all = [...sessions.values()];
    for (let tries = random.below(5); tries > 0; tries -= 1) {
      const query = createQuery(random, all);
      expect(await store.search("w1", query), query).toEqual(scan(all, query));
      // There are at most 12 conversations, so one page of 100 holds all that match. Unlike
      // search, the listing leaves out matches in tool calls.
      const page = await store.listWorkbenchPage("w1", 1, 100, undefined, undefined, query);
      expect(
        page.items.map((item) => item.id),
        query,
      ).toEqual(filter(all, query));
    }
  }
});

test("a conversation that is full of a word hides no other, nor does it matter where in one the words stand", async () => {
  const store = openStore(await temporaryFolder());
  // Ninety hits exceed the 80 results of a search, and this conversation is the newer one, so in
  // plain order it would fill the list alone.
  const read = Array.from({ length: 90 }, (_, index) => message(index + 1, `Read invoice ${index}`));
  await store.save(conversation({ id: "daily", updatedAt: 2, history: read }));
  const toner = [message(1, "We need toner"), message(2, "It is ordered; the invoice will follow")];
  await store.save(conversation({ id: "toner", updatedAt: 1, history: toner }));
  const find = async (query: string) => (await store.search("w1", query)).map(({ sessionId }) => sessionId);
  const found = await find("invoice");
  expect([found.length, found[0], found[1]]).toEqual([80, "daily", "toner"]);
  expect(await find("invoice toner")).toEqual(["toner"]);
  const archived = await store.listWorkbenchPage("w1", 1, 10, undefined, undefined, "toner invoice");
  expect(archived.items.map(({ id }) => id)).toEqual(["toner"]);
});

test("a damaged conversation keeps no other from being found", async () => {
  const folder = await temporaryFolder();
  const store = openStore(folder);
  const session = (id: string) => conversation({ id, history: [message(1, "季度报告")] });
  for (const id of ["s1", "s2", "s3"]) await store.save(session(id));
  const find = async () => (await store.search("w1", "季度")).map(({ sessionId }) => sessionId);
  writeFileSync(path.join(folder, "logs-v1", "s2.jsonl"), "rubbish".repeat(1000));
  expect(await find()).toEqual(["s1", "s3"]);
  // Saved again under the same id, the conversation must lose the mark that left it out, which
  // holds for one generation of its history.
  await store.delete("s2");
  await store.save(session("s2"));
  expect(await find()).toEqual(["s1", "s2", "s3"]);
});

test("no file of an open store holds the text of a deleted conversation", async () => {
  const folder = await temporaryFolder();
  const store = openStore(folder);
  await store.save(conversation({ id: "kept" }));
  // Each pass changes title, prompt and history and then searches, so the index takes in a new
  // version while the one before has to go.
  for (const count of [1, 2, 3]) {
    const history = Array.from({ length: count }, (_, index) => message(index + 1, "xylophone answer"));
    const prompt = "xylophone prompt ".repeat(500 * count);
    await store.save(conversation({ id: "s1", title: `xylophone ${count}`, prompt, history }));
    await store.search("w1", "xylophone");
  }
  // Looks at the raw bytes of each file, so text that no query can reach any more counts too.
  const holders = () =>
    readdirSync(folder, { recursive: true, withFileTypes: true })
      .filter(
        (each) => each.isFile() && readFileSync(path.join(each.parentPath, each.name)).includes("xylophone"),
      )
      .map(({ name }) => name);
  // Shows that the text did reach a file in plain form; otherwise the empty list below would prove
  // nothing.
  expect(holders()).toContain("search.sqlite3-wal");
  // The store stays open and no search follows, so the deletion itself has to clear the
  // write-ahead log as well.
  await store.delete("s1");
  expect(holders()).toEqual([]);
});
