/**
 * The search of 10,000 conversations for what no fact answers, against a bare read of their messages and one run of
 * ripgrep, which has to be installed.
 */
import { spawnSync } from "node:child_process";
import { closeSync, openSync, readSync } from "node:fs";
import path from "node:path";
import { DatabaseSync } from "node:sqlite";
import { digitalPartnerTerms } from "@corvane/client-sdk/digitalCompanion/memory/matching.ts";
import { createDigitalCompanionStore } from "../src/host/digitalCompanion/store.ts";
import { placesOf } from "../src/host/workbench/store/folder.ts";
import { logPath } from "../src/host/workbench/store/log/file.ts";
import { SqliteJsonlWorkbenchSessionStore } from "../src/host/workbench/store/workbenchSessionStore.ts";
import { median, report } from "./report.ts";
import { owner, prepareConversations, RARE_WORD } from "./support/conversations.ts";
import { longestTurn, timed } from "./support/longestTurn.ts";

const ROUNDS = 5;
const MAX_BLOCKED_MS = 50;
/**
 * Mixes common words, the rare one and a Chinese one, so the search has to deal with terms that
 * are spaced and terms that aren't.
 */
const QUERY = `What did we say about the ${RARE_WORD} 影铁厂?`;

if (spawnSync("rg", ["--version"]).error) {
  console.log("skipped: needs ripgrep");
  process.exit(0);
}

const folder = prepareConversations(10_000);
const sessions = new SqliteJsonlWorkbenchSessionStore(folder);
const companion = createDigitalCompanionStore(path.join(folder, "none"));

async function recall(): Promise<void> {
  // The search has two steps, and both are timed: the session store supplies transcript rows for
  // the question, and the companion then searches these.
  const rows = await sessions.memoryTranscript(owner.workspaceId, owner, undefined, undefined, QUERY);
  await companion.searchTranscript(owner, QUERY, rows);
}

async function bare(): Promise<void> {
  const { logs, indexFile } = placesOf(folder);
  // Opened read-only beside the store's own connection, so that the yardstick can't change the
  // index.
  const index = new DatabaseSync(indexFile, { readOnly: true });
  // The index holds where each message lies in its log. Sorting by session keeps a log's messages
  // together, so each log is opened once and not once per message.
  const places = index.prepare(`SELECT session_id, log_offset, log_length FROM workbench_history
    WHERE kind IN ('user-message', 'agent-message') ORDER BY session_id, sequence`);
  const texts: string[] = [];
  // No log is open yet: -1 is no valid descriptor and keeps the first round from closing anything.
  let [open, descriptor] = ["", -1];
  for (const { session_id: id, log_offset: offset, log_length: length } of places.iterate()) {
    if (id !== open) {
      if (descriptor >= 0) closeSync(descriptor);
      open = String(id);
      descriptor = openSync(logPath(logs, open), "r");
    }
    // Reads just the bytes of this one entry, which form a complete JSON value, and skips the rest
    // of the log.
    const bytes = Buffer.allocUnsafe(Number(length));
    readSync(descriptor, bytes, 0, bytes.length, Number(offset));
    const { text } = JSON.parse(bytes.toString()) as { readonly text: string };
    // Puts each message on one line, because ripgrep works by lines: "a", two line breaks and "b"
    // become "a b".
    texts.push(text.replace(/[\r\n]+/g, " "));
  }
  // The loop closes a log when the next one begins, so the last one is still open here.
  closeSync(descriptor);
  index.close();
  // Each term becomes a pattern of its own, and a line matches if any of them occurs.
  const patterns = digitalPartnerTerms(QUERY).flatMap((term) => ["-e", term]);
  // Terms are taken literally, so a "." or "?" in one isn't a pattern. Leaving out the user's
  // configuration keeps runs on different machines comparable.
  const options = ["--no-config", "--fixed-strings", "--ignore-case", "--line-number", "--only-matching"];
  // The final "-" makes ripgrep read the texts from its input. The buffer is raised to 1 GiB,
  // because output beyond the default limit would end the process with an error.
  const { error } = spawnSync("rg", [...options, ...patterns, "--", "-"], {
    input: texts.join("\n"),
    maxBuffer: 2 ** 30,
  });
  // Set if ripgrep couldn't run or wrote too much. Finding nothing merely gives exit code 1 and
  // doesn't throw.
  if (error) throw error;
}

// Unmeasured runs, so that opening the store and its first search don't count in the rounds below.
await recall();
await recall();
// Before the yardstick runs: the host would clean up after it.
const turns: number[] = [];
for (let round = 0; round < ROUNDS; round += 1) turns.push(await longestTurn(recall));
await bare();
const [product, yardstick]: [number[], number[]] = [[], []];
for (let round = 0; round < ROUNDS; round += 1) {
  product.push(await timed(recall));
  yardstick.push(await timed(bare));
}
report("a search of 10,000 conversations", median(product), "ms", 2 * median(yardstick));
report("the host held up by it", Math.max(...turns), "ms", MAX_BLOCKED_MS);
await sessions.close();
