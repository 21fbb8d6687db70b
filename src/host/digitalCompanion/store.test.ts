/*
 * Exercises the file-backed store of a companion's record in real temporary folders, along with
 * the parser that decides what such a record may hold. Each test that touches the disk takes its
 * own root from `setUp`, saves or plants a record there, and then compares what the store returns
 * with what lies in the folder. `recordOf` builds records through the parser itself, so a record
 * has passed it once before `save` unless a test alters it afterwards.
 */
import { mkdir, readdir, readFile, symlink, writeFile } from "node:fs/promises";
import path from "node:path";
import type { DigitalCompanionMemory } from "@corvane/client-sdk/digitalCompanion/memory/items.ts";
import { expect, test } from "vitest";
import { parseStoredDigitalCompanion } from "../../main/digitalCompanion/record.ts";
import { temporaryFolder } from "../testing/temporaryFolder.ts";
import { createDigitalCompanionStore } from "./store.ts";

const AT = "2026-05-04T08:00:00.000Z";
const scope = { tenantId: "t1", actorId: "ada", workspaceId: "w1" };

const fact = (id: string, content: string): DigitalCompanionMemory => ({
  id,
  kind: "preference",
  status: "active",
  scope: "workspace",
  workspaceId: "w1",
  summary: content,
  content,
  memoryKey: `preference:${id}`,
  confidence: 1,
  reasonCode: "EXPLICIT_REQUEST",
  source: "explicit",
  pinned: false,
  learnedAt: AT,
  updatedAt: AT,
  lastConfirmedAt: AT,
  recallCount: 0,
  sourceSessionId: "s",
  sourceSequence: 1,
});

/**
 * `rest` is spread last and so overrides any default, and the parser's refusal comes back as a
 * rejected promise.
 */
const recordOf = (memories: readonly unknown[], rest: object = {}) =>
  parseStoredDigitalCompanion({
    schemaVersion: 2,
    enabled: true,
    memoryLearningEnabled: true,
    name: "Aurora",
    mission: "Help",
    personality: "gentle",
    avatar: "aurora",
    memories,
    sessions: {},
    learnedTurns: [],
    updatedAt: AT,
    ...rest,
  });

async function setUp() {
  const root = await temporaryFolder();
  // A search program that can't be started: the document hit for "tea?" below has to be found
  // without it.
  const store = createDigitalCompanionStore(root, "no-such-program");
  const directory = path.join(root, "t1", "ada");
  const files = async () => {
    // The mirror picks the name of a workspace's folder, so it is read from the disk; these tests
    // use one workspace, hence the first entry.
    const [workspace = ""] = await readdir(path.join(directory, "memory"));
    const folder = path.join(directory, "memory", workspace);
    return { folder, names: (await readdir(folder)).toSorted() };
  };
  return { root, store, directory, files };
}

test("the mirror holds what is remembered now, whatever was done to its files", async () => {
  const { root, store, files } = await setUp();
  const [tea, tables] = [fact("a1", "Likes tea"), fact("b1", "Writes tables")];
  await store.save(scope, await recordOf([tea, tables]));
  const topic = {
    layer: "L3",
    id: "t",
    title: "Two\nlines",
    body: "Tea",
    version: 1,
    sourceFactIds: ["a1"],
  } as const;
  const read = await store.readMarkdown(scope, "tea?", [tea, tables], [topic]);
  expect(read).toMatchObject({ facts: [tea, tables], documents: [{ body: "Tea" }], documentHits: ["t"] });

  const { folder, names } = await files();
  // Sorting puts the two fact files before the document's file, which the destructuring relies on.
  const [first = "", second = "", document = ""] = names;
  expect(await readFile(path.join(folder, document), "utf8")).toBe("# Two lines\n\nTea\n");
  await writeFile(path.join(folder, first), "edited");
  await writeFile(path.join(folder, "notes.txt"), "mine");
  // A link named like a file of the mirror but leading to the root: it has to go, while the
  // foreign "notes.txt" stays.
  await symlink(root, path.join(folder, `L2-${"0".repeat(64)}.md`));
  await store.readMarkdown(scope, "", [tea, tables], []);
  // The document's file is gone too, since this call passed no documents.
  expect((await files()).names).toEqual([first, second, "notes.txt"]);
  expect(await readFile(path.join(folder, first), "utf8")).toContain("\n\n");

  // Somebody has forgotten the fact since this caller read it.
  await store.save(scope, await recordOf([{ ...tea, forgotten: true }, tables]));
  // The caller still passes the tea fact, but the stored record decides. The topic built on "a1"
  // goes with it, which leaves the tables fact and "notes.txt".
  expect((await store.readMarkdown(scope, "", [tea, tables], [topic])).facts).toEqual([tables]);
  expect((await files()).names).toHaveLength(2);
});

test("a record that a reader would refuse never replaces a good one", async () => {
  const { store, directory } = await setUp();
  const good = await recordOf([fact("a1", "Likes tea")]);
  await store.save(scope, good);
  // Put into the record after parsing, so that `save` is the first to see 2201 facts.
  const tooMany = Array.from({ length: 2201 }, (_value, index) => fact(`a${index}`, "Fact"));
  await expect(store.save(scope, { ...good, memories: tooMany })).rejects.toThrow(
    "DIGITAL_COMPANION_STORE_INVALID",
  );
  expect(await store.load(scope)).toEqual(good);
  // No half-written or temporary file is left beside the record.
  expect(await readdir(directory)).toEqual(["companion.json"]);
  // Joined as it is, "../ben" would lead out of the folder "t1".
  await expect(store.load({ ...scope, actorId: "../ben" })).rejects.toThrow(
    "DIGITAL_COMPANION_SCOPE_INVALID",
  );
});

test("the first format is read, and what isn't understood of a newer one is dropped", async () => {
  const { store, directory } = await setUp();
  await mkdir(directory, { recursive: true });
  // A fact of the first format has no status, scope, key or expiry, so the parser has to supply
  // them.
  const { id, kind, summary, content, learnedAt, sourceSessionId, sourceSequence } = fact(
    "a1",
    "我喜欢简洁的回答",
  );
  const first = { id, kind, summary, content, learnedAt, sourceSessionId, sourceSequence };
  await writeFile(
    path.join(directory, "companion.json"),
    JSON.stringify({
      ...(await recordOf([])),
      schemaVersion: 1,
      memoryLearningEnabled: false,
      memories: [first],
    }),
  );
  // The key loses the opening "我喜欢", and the expiry lies 730 days after `learnedAt`; 29 February
  // 2028 makes that 3 May and not 4 May.
  expect(await store.load(scope)).toMatchObject({
    schemaVersion: 2,
    memoryLearningEnabled: true,
    memories: [
      { scope: "account", memoryKey: "preference:简洁的回答", expiresAt: "2028-05-03T08:00:00.000Z" },
    ],
  });

  const references = { "s:1": { kind: "moment", id: "m" }, "s:01": { kind: "moment", id: "m" }, "s:2": 4 };
  const factCursor = { workspaceId: "w1", version: 1, records: { a: { revision: "0", fingerprint: "0" } } };
  const record = await recordOf([], {
    messageReferences: references,
    factCursor,
    archivedSessionIds: ["a", "b", "a"],
  });
  expect(record).toMatchObject({ archivedSessionIds: ["a", "b"], messageReferences: { "s:1": { id: "m" } } });
  // `toMatchObject` lets additional keys pass, so the exact keys are compared here: "s:01" and the
  // entry that is a bare number are gone.
  expect([Object.keys(record.messageReferences), record.factCursor]).toEqual([["s:1"], undefined]);
});

// Each row spoils one field of a valid record. Unlike the entries dropped above, these faults
// refuse the whole record.
test.each([
  [{ schemaVersion: 3 }, "DIGITAL_COMPANION_STORE_INVALID"],
  [{ name: "a".repeat(81) }, "DIGITAL_COMPANION_NAME_INVALID"],
  [{ mission: " " }, "DIGITAL_COMPANION_CONFIGURATION_INVALID"],
  [{ todoSessions: { "w:t:x": "s" } }, "DIGITAL_COMPANION_STORE_INVALID"],
  [{ learnedTurns: Array.from({ length: 2001 }, () => "v3:s:1") }, "DIGITAL_COMPANION_STORE_INVALID"],
])("a record with %o is refused", async (change, code) => {
  await expect(recordOf([], change)).rejects.toThrow(code);
});
