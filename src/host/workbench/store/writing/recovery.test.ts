/*
 * Builds folders on the real disk, harms them as a crash, a loss or another release would, and
 * checks through a store what can still be listed, loaded, searched and saved. Several tests start
 * from makeFolder, whose closed folder holds s1 and s2 in an index and in logs. The logs are the
 * authority: where they are readable, a lost or wrong index has to be made good from them. Where a
 * log is damaged, the store has to refuse that conversation, keep the log's bytes and go on
 * serving the others.
 */
import {
  appendFileSync,
  closeSync,
  cpSync,
  existsSync,
  mkdirSync,
  openSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  utimesSync,
  writeFileSync,
  writeSync,
} from "node:fs";
import path from "node:path";
import { DatabaseSync } from "node:sqlite";
import { expect, test } from "vitest";
import { conversation, messages } from "../../../../shared/testing/conversations.ts";
import { openStore } from "../../../testing/conversationStore.ts";
import { temporaryFolder } from "../../../testing/temporaryFolder.ts";
import { rebuildUnavailableIndex } from "./recovery.ts";

/**
 * Thirty-six hex digits and hyphens, as the pattern of clearLeftovers asks; a leftover with
 * another shape of name would be passed over and stay in logs-v1.
 */
const uuid = "0198a1b2-0000-7000-8000-000000000001";
const session = conversation({ history: messages(1, 40) });

/** A folder with two conversations, closed, and the state that it was in before the last save. */
async function makeFolder() {
  const [root, before] = [await temporaryFolder(), await temporaryFolder()];
  const store = openStore(root);
  await store.save(conversation({ id: "s2", history: messages(1, 3) }));
  // Two saves of s1 give its log two commits: the first makes the file with messages 1 to 39, the
  // second appends a line for the rest. Damage near the start thus leaves a readable last line.
  await store.save({ ...session, history: messages(1, 39) });
  await store.close();
  // Copied while the store is closed, so that no database is caught halfway. The index in the copy
  // ends one commit before the log in the root.
  cpSync(root, before, { recursive: true });
  await store.save(session);
  await store.close();
  return {
    root,
    before,
    index: path.join(root, "index.sqlite3"),
    log: path.join(root, "logs-v1", "s1.jsonl"),
  };
}

type Folder = Awaited<ReturnType<typeof makeFolder>>;

/**
 * Writes in place and keeps the file's size as long as the range lies within it. That matters for
 * logs: the index counts as in step when its log_end equals the size, so such damage does not show
 * there.
 */
function overwrite(file: string, at: number, length: number): void {
  const descriptor = openSync(file, "r+");
  writeSync(descriptor, Buffer.alloc(length, "rubbish"), 0, length, at);
  closeSync(descriptor);
}

test.each<[what: string, damage: (folder: Folder) => void]>([
  ["a last line without its end", ({ log }) => appendFileSync(log, '{"checksum":"')],
  ["a last line that never reached the disk", ({ log }) => appendFileSync(log, `${"\0".repeat(99)}\n`)],
  ["no index", ({ index }) => rmSync(index)],
  ["an index of rubbish", ({ index }) => writeFileSync(index, "rubbish".repeat(999))],
  ["an index that begins well", ({ index }) => overwrite(index, 4096, statSync(index).size - 4096)],
  [
    "an index without its last save",
    ({ before, index }) => cpSync(path.join(before, "index.sqlite3"), index),
  ],
  [
    "an index that says nothing of a conversation",
    ({ index }) => {
      // The database closes at the end of this function, before the store opens it. As '{}' is
      // valid JSON, settleSession takes the row for in step; recoverIndexFromLogs therefore asks
      // isInStep, which also reads the summary, and projects the log again.
      using database = new DatabaseSync(index);
      database.exec("UPDATE workbench_sessions SET summary_json = '{}' WHERE id = 's1'");
    },
  ],
  ["an unfinished delete", ({ log }) => renameSync(log, `${log}.${uuid}.deleted`)],
  ["an unfinished log", ({ log }) => writeFileSync(`${log}.${uuid}.tmp`, "{}")],
])("a start with %s finds everything", async (_, damage) => {
  const folder = await makeFolder();
  damage(folder);
  const store = openStore(folder.root);
  expect((await store.list("w1")).map(({ id }) => id)).toEqual(["s1", "s2"]);
  expect((await store.loadWorkingSession("s1"))?.history).toEqual(messages(11, 40));
  expect(await store.load("s1")).toEqual(session);
  // Saving must work too: if a torn tail stayed in the log, the new line would stand behind
  // rubbish.
  await store.save({ ...session, history: messages(1, 41) });
  // A second store has to read this from the disk, so nothing that the first one remembers can
  // answer for it.
  expect((await openStore(folder.root).load("s1"))?.history).toEqual(messages(1, 41));
  expect(readdirSync(path.join(folder.root, "logs-v1")).toSorted()).toEqual(["s1.jsonl", "s2.jsonl"]);
});

// Windows deletes no database that is open.
test.skipIf(process.platform === "win32")("an index that is lost while it is open is rebuilt", async () => {
  const { root, index } = await makeFolder();
  const store = openStore(root);
  // Opens the index, so that the file is removed under a live connection. Elsewhere than on
  // Windows that connection goes on working with a file that no longer has a name.
  await store.list("w1");
  rmSync(index);
  expect(await store.list("w1")).toHaveLength(2);
  await store.save({ ...session, history: messages(1, 41) });
  // The limit of 1 asks for the last entry alone, which was saved after the loss.
  expect((await store.loadWorkingSession("s1", 1))?.history).toEqual(messages(41, 41));
});

test.each<[index: string, damage: (folder: Folder) => void]>([
  ["a sound index", () => undefined],
  ["a damaged index", ({ index }) => writeFileSync(index, "rubbish")],
])("with %s, a damaged log costs only its own conversation", async (_, damage) => {
  const folder = await makeFolder();
  damage(folder);
  // Bytes 500 to 519 lie before the last line. With the index in ruins too, listDamaged can still
  // list s1 by that line.
  overwrite(folder.log, 500, 20);
  writeFileSync(path.join(folder.root, "logs-v1", "100%.jsonl"), "no log");
  const [store, before] = [openStore(folder.root), readFileSync(folder.log)];
  expect((await store.list("w1")).map(({ id }) => id)).toEqual(["s1", "s2"]);
  expect((await store.load("s2"))?.history).toEqual(messages(1, 3));
  await expect(store.load("s1")).rejects.toThrow("WORKBENCH_SESSION_LOG_CORRUPT");
  // A refused load must not repair or cut the log, which may be all that is left of the
  // conversation.
  expect(readFileSync(folder.log)).toEqual(before);
  // Deleting needs no readable log: deleteSession renames and removes the file without parsing it.
  await store.delete("s1");
  expect(await store.list("w1")).toHaveLength(1);
});

// Without an index, listDamaged makes a row for s1 from the last line, with no history beside it.
// Loading has to fail there instead of showing a conversation without messages.
test("a conversation of which only the last line can be read does not pass for an empty one", async () => {
  const { root, index, log } = await makeFolder();
  rmSync(index);
  overwrite(log, 500, 20);
  await expect(openStore(root).loadWorkingSession("s1")).rejects.toThrow("WORKBENCH_SESSION_LOG_CORRUPT");
});

// The rebuild reports the missing logs but goes on: 0 projected logs agree with 0 rows, so the
// empty index passes its check and is installed.
test("a damaged index without any log gives way to an empty one", async () => {
  const root = await temporaryFolder();
  writeFileSync(path.join(root, "index.sqlite3"), "rubbish");
  const store = openStore(root);
  expect(await store.list("w1")).toEqual([]);
  await store.save(session);
  expect(await store.list("w1")).toHaveLength(1);
});

test("an index is not replaced while somebody writes to the logs", async () => {
  const root = await temporaryFolder();
  const index = path.join(root, "index.sqlite3");
  mkdirSync(path.join(root, "logs-v1"));
  writeFileSync(index, "rubbish");
  // Passed as the report function, which is called for the missing logs between the two looks at
  // the folder. The first look finds 0 logs and the second finds 1, so the rebuild gives up.
  const writeMeanwhile = () => writeFileSync(path.join(root, "logs-v1", "s1.jsonl"), "");
  expect(() => rebuildUnavailableIndex(root, writeMeanwhile)).toThrow(
    "WORKBENCH_SESSION_INDEX_RECOVERY_LOG_CHANGED",
  );
  expect(readFileSync(index, "utf8")).toBe("rubbish");
  // Neither a backup nor a staging folder remains: the backup is made after the comparison, and
  // the staging folder is removed in any case but a failed rollback.
  expect(readdirSync(root).toSorted()).toEqual(["index.sqlite3", "logs-v1"]);
});

test("a conversation of a newer release hides no other from the list", async () => {
  const { root, index } = await makeFolder();
  const store = openStore(root);
  // The start's recovery has to be over before the row is changed, or it could mend the row from
  // the log.
  await store.list("w1");
  const database = new DatabaseSync(index);
  database.exec(`UPDATE workbench_sessions SET summary_json = replace(summary_json, 'running', 'dreaming')
    WHERE id = 's1'`);
  database.close();
  expect((await store.list("w1")).map(({ id }) => id)).toEqual(["s2"]);
  expect((await store.listWorkbenchPage("w1", 1, 10)).items.map(({ id }) => id)).toEqual(["s2"]);
  // s1 has a second message as well, so the search would name it too if its row were not skipped.
  expect((await store.search("w1", "第2")).map(({ sessionId }) => sessionId)).toEqual(["s2"]);
});

test("an index of a newer release is left alone", async () => {
  const { root, index } = await makeFolder();
  const database = new DatabaseSync(index);
  database.exec("PRAGMA user_version = 4");
  database.close();
  const store = openStore(root);
  // The error sets this apart from rubbish, which would be rebuilt: this index is still of use to
  // the release that wrote it.
  await expect(store.list("w1")).rejects.toThrow("WORKBENCH_SESSION_INDEX_UNSUPPORTED");
  expect(existsSync(index)).toBe(true);
});

test("an index that holds the texts itself gives way to the logs, where these say the same", async () => {
  const { root, index } = await makeFolder();
  const database = new DatabaseSync(index);
  // Takes the schema back to version 2. SQLite refuses to drop a column that an index still uses,
  // so the index goes before the columns.
  database.exec(`
    DROP INDEX workbench_legacy_history;
    ${["log_offset", "log_length", "entry_digest"].map((column) => `ALTER TABLE workbench_history DROP COLUMN ${column};`).join("")}
    ALTER TABLE workbench_history_state DROP COLUMN log_end;
    PRAGMA user_version = 2;
  `);
  const write = database.prepare(
    "UPDATE workbench_history SET entry_json = ? WHERE session_id = ? AND sequence = ?",
  );
  for (const entry of session.history) write.run(JSON.stringify(entry), "s1", entry.sequence);
  // Here the index contradicts the log of s2 while revision and length agree. The log must win, so
  // "other" may not turn up in what is loaded below.
  for (const entry of messages(1, 3))
    write.run(JSON.stringify({ ...entry, text: "other" }), "s2", entry.sequence);
  const store = openStore(root);
  expect((await store.loadWorkingSession("s1"))?.history).toEqual(messages(11, 40));
  await store.save(conversation({ id: "s2", history: messages(1, 4) }));
  expect((await store.loadWorkingSession("s2"))?.history).toEqual(messages(1, 4));
  // Prepared only now, because log_offset does not exist again until the store has upgraded the
  // schema.
  const legacy = database.prepare(
    "SELECT DISTINCT session_id FROM workbench_history WHERE log_offset IS NULL",
  );
  expect(legacy.all()).toEqual([]);
  database.close();
});

test.each(["closed", "open"])(
  "nothing is saved behind a line that was damaged while the store was %s",
  async (state) => {
    const { root, log } = await makeFolder();
    const store = openStore(root);
    // Makes the open store note the log in verifiedLogs, so the damage comes after a check that it
    // might otherwise rely on.
    if (state === "open") await store.save(session);
    overwrite(log, 500, 20);
    // The file system's clock may not have moved since the save.
    utimesSync(log, 1, 1);
    const before = readFileSync(log);
    // One save brings the history from its beginning, the other just its end; neither may get as
    // far as the append.
    for (const history of [messages(1, 41), messages(39, 41)]) {
      await expect(store.save({ ...session, history })).rejects.toThrow("WORKBENCH_SESSION_LOG_CORRUPT");
    }
    expect(readFileSync(log)).toEqual(before);
  },
);

test("what was saved or loaded cannot be changed in place", async () => {
  const store = openStore(await temporaryFolder());
  const saved = conversation({ history: messages(1, 2) });
  await store.save(saved);
  for (const record of [saved, await store.load("s1")]) {
    expect(() => Object.assign(record!.history[0]!, { text: "changed" })).toThrow("read only");
  }
});

test("a time beyond the safe integers does not lock the store", async () => {
  const { root } = await makeFolder();
  const store = openStore(root);
  // 2 ** 60 lies above the largest safe integer, 2 ** 53 - 1. node:sqlite throws when it has to
  // return such an integer as a number, so one row could make a whole list fail.
  const history = messages(1, 1).map((entry) => ({ ...entry, at: 2 ** 60 }));
  await store.save(conversation({ id: "s3", updatedAt: 2 ** 60, history }));
  await store.close();
  expect((await store.list("w1")).map(({ id }) => id)).toEqual(["s3", "s1", "s2"]);
  expect((await store.loadWorkingSession("s3"))?.history).toHaveLength(1);
  expect((await store.search("w1", "第1")).map(({ sessionId }) => sessionId)).toContain("s3");
});

test("a start removes what a killed rebuild left, but not a running one", async () => {
  const root = await temporaryFolder();
  for (const name of ["killed", "running"]) mkdirSync(path.join(root, `.index-rebuild-${name}`));
  writeFileSync(path.join(root, ".index-rebuild-killed", "index.sqlite3"), "half");
  // Set after the write, which renews the folder's time. One second past the start of 1970 is far
  // older than the hour that removeAbandonedRebuilds allows; the other folder is new and stays.
  utimesSync(path.join(root, ".index-rebuild-killed"), 1, 1);
  await openStore(root).list("w1");
  expect(readdirSync(root).filter((name) => name.startsWith("."))).toEqual([".index-rebuild-running"]);
});
