/**
 * Looks into a folder of stored conversations, also while the application writes to it:
 *
 *   npm run node -- tests/tools/conversations.ts FOLDER list WORKSPACE
 *   npm run node -- tests/tools/conversations.ts FOLDER search WORKSPACE WORDS
 *   npm run node -- tests/tools/conversations.ts FOLDER show CONVERSATION
 *   npm run node -- tests/tools/conversations.ts FOLDER page CONVERSATION [ENTRY]    around an entry, or the newest
 *   npm run node -- tests/tools/conversations.ts FOLDER follow CONVERSATION
 *   npm run node -- tests/tools/conversations.ts FOLDER grow CONVERSATION     writes one, word by word, to be followed
 */
import { setTimeout as wait } from "node:timers/promises";
import { SqliteJsonlWorkbenchSessionStore } from "../../src/host/workbench/store/workbenchSessionStore.ts";
import type { StructuredHistoryEntry } from "@corvane/client-sdk/workbench/history.ts";
import type { StoredWorkbenchSession } from "@corvane/client-sdk/workbench/sessions.ts";
import { conversationAt, nextConversation } from "../torture/conversations.ts";

const [folder = ".", command = "", argument = "", detail] = process.argv.slice(2);
const store = new SqliteJsonlWorkbenchSessionStore(folder);

const time = (at: number) => new Date(at).toISOString().slice(0, 19).replace("T", " ");

function textOf(entry: StructuredHistoryEntry): string {
  if ("text" in entry) return entry.text;
  if ("message" in entry) return entry.message;
  return entry.kind === "tool" ? entry.toolCall.title : "";
}

const show = (entry: StructuredHistoryEntry) =>
  console.log(`${String(entry.sequence).padStart(6)}  ${entry.kind.padEnd(13)}  ${textOf(entry)}`);

async function follow(id: string): Promise<never> {
  for (let shown: StructuredHistoryEntry[] = []; ; await wait(100)) {
    const history = (await store.loadWorkingSession(id, 10))?.history ?? [];
    for (const entry of history) {
      const before = shown.find(({ sequence }) => sequence === entry.sequence);
      if (!before || textOf(before) !== textOf(entry)) show(entry);
    }
    shown = [...history];
  }
}

async function grow(id: string): Promise<never> {
  let session: StoredWorkbenchSession = (await store.load(id)) ?? conversationAt(id, -1);
  for (;;) {
    session = nextConversation(session);
    await store.save(session);
    await wait(300);
  }
}

const commands: Record<string, () => Promise<void>> = {
  list: async () => {
    for (const { id, title, prompt, state, updatedAt } of await store.list(argument)) {
      console.log(`${time(updatedAt)}  ${state.padEnd(10)}  ${id}  ${title ?? prompt.slice(0, 60)}`);
    }
  },
  search: async () => {
    for (const { sessionTitle, sequence, snippet } of await store.search(argument, detail ?? "")) {
      console.log(`${String(sequence ?? "").padStart(6)}  ${sessionTitle}: ${snippet}`);
    }
  },
  page: async () => {
    const place = detail === undefined ? {} : { aroundSequence: Number(detail) };
    const page = await store.historyPage(argument, {
      ...place,
      completeTurns: true,
      includeNavigation: true,
    });
    for (const { sequence, summary } of page.navigation?.turns ?? []) {
      console.log(`${String(sequence).padStart(6)}  ${summary.slice(0, 60)}`);
    }
    console.log(`${page.entries.length} of ${page.total} entries:`);
    page.entries.forEach(show);
  },
  show: async () => (await store.load(argument))?.history.forEach(show),
  follow: () => follow(argument),
  grow: () => grow(argument),
};

const run = commands[command];
if (run && argument !== "") await run();
else {
  console.error(`Name a folder, one of ${Object.keys(commands).join(", ")}, and a workspace or conversation`);
  process.exitCode = 2;
}
