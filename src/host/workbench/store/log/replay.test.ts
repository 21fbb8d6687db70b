/*
 * Builds logs as bytes in a temporary folder, reads them back through readCommits and
 * applyChanges, and compares what is left of the history. The replay helper keeps only the
 * revision that last wrote each place, so a short list of numbers shows which commit won where.
 * One test follows a sound log and its torn tail; the table holds logs that must fail.
 */
import { appendFileSync, readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { expect, test } from "vitest";
import { conversation, message } from "../../../../shared/testing/conversations.ts";
import { temporaryFolder } from "../../../testing/temporaryFolder.ts";
import { repairTornTail } from "./file.ts";
import { encodeEnvelope, type SessionLogCommit, type SessionLogHeader } from "./format.ts";
import { applyChanges, readCommits } from "./replay.ts";

/**
 * readCommits compares id, workspaceId and createdAt of each commit with the header, so those of
 * conversation() must equal the header's below.
 */
const { history: _, ...metadata } = conversation();
const header: SessionLogHeader = { type: "session", version: 1, id: "s1", workspaceId: "w1", createdAt: 1 };

/** A commit that leaves so many entries and changes those at these places. */
const commit = (revision: number, historyLength: number, ...places: number[]): SessionLogCommit => ({
  type: "commit",
  version: 1,
  revision,
  metadata,
  historyLength,
  historyChanges: places.map((index) => ({ index, entry: message(index + 1, `\ud800 ${revision}`) })),
  outputsChanged: false,
});

/** The revision that each entry is from, after all lines. */
function replay(file: string): number[] {
  const history: number[] = [];
  for (const { commit: read } of readCommits(file, "s1")) applyChanges(history, read, () => read.revision);
  return history;
}

async function writeLog(...lines: (Buffer | SessionLogHeader | SessionLogCommit)[]): Promise<string> {
  const file = path.join(await temporaryFolder(), "s1.jsonl");
  writeFileSync(
    file,
    Buffer.concat(lines.map((line) => (Buffer.isBuffer(line) ? line : encodeEnvelope(line)))),
  );
  return file;
}

// Commit 2 grows the history to [1, 1, 1, 2, 2], with its changes out of order. Commit 3 cuts it
// to two places and rewrites the second, which gives [1, 3]; commit 4 changes nothing.
test("a log is what its commits made of the history", async () => {
  const file = await writeLog(
    header,
    commit(1, 3, 0, 1, 2),
    commit(2, 5, 4, 3),
    commit(3, 2, 1),
    commit(4, 2),
  );
  expect(replay(file)).toEqual([1, 3]);
  // Without its line feed the fifth commit doesn't count, or the result would be [1, 3, 5].
  appendFileSync(file, encodeEnvelope(commit(5, 3, 2)).subarray(0, -1));
  const whole = readFileSync(file);
  expect(replay(file)).toEqual([1, 3]);
  repairTornTail(file);
  expect(readFileSync(file)).toEqual(whole.subarray(0, whole.lastIndexOf("\n") + 1));
});

const first = commit(1, 1, 0);
const line = encodeEnvelope(first).toString();
/**
 * The checksum comes first in the line, so only it is put in capitals.
 */
const shouted = line.replace(/[0-9a-f]{64}/, (checksum) => checksum.toUpperCase());

test.each<[what: string, lines: Parameters<typeof writeLog>]>([
  ["nothing", []],
  ["no commit", [header]],
  ["another conversation's header", [{ ...header, id: "s2" }, first]],
  ["a gap", [header, first, commit(3, 1)]],
  ["a late beginning", [header, commit(2, 1, 0)]],
  ["an empty line", [header, first, Buffer.from("\n")]],
  ["another workspace", [header, { ...first, metadata: { ...metadata, workspaceId: "w2" } }]],
  ["a hole", [header, commit(1, 2, 1)]],
  ["an entry beyond the end", [header, commit(1, 1, 0, 1)]],
  ["a changed text", [header, Buffer.from(line.replace("整理", "修改"))]],
  ["a checksum in capitals", [header, Buffer.from(shouted)]],
])("a log with %s is damaged", async (_what, lines) => {
  // Reading starts only when replay iterates the generator, so the failure falls inside the
  // expectation.
  const file = await writeLog(...lines);
  expect(() => replay(file)).toThrow();
});
