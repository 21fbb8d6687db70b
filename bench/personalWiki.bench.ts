/**
 * The wiki's index over 20,000 notes, each with ten links: the first pass against a bare one that reads the
 * same files and writes the same rows; one changed note against a wiki of 200; a search against one pass of
 * the name matcher. In the flat wiki all notes lie in one folder; in the other, every tenth is called README.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { readFile } from "node:fs/promises";
import path from "node:path";
import { setImmediate as nextTurn } from "node:timers/promises";
import { openIndexDatabase } from "../src/host/personalWiki/index/database.ts";
import { PersonalWikiIndex } from "../src/host/personalWiki/index/personalWikiIndex.ts";
import { queryIndex } from "../src/host/personalWiki/index/query.ts";
import {
  createRepositoryPort,
  type RepositoryPortOptions,
} from "../src/host/personalWiki/repository/port.ts";
import type { ScopedWikiRepository } from "../src/main/personalWiki/ports.ts";
import type { PersonalWikiIndexQuery } from "../src/shared/personalWiki/wikiIndex.ts";
import { median, report } from "./report.ts";

const COUNT = 20_000;
const ROUNDS = 1;
const CHANGES = 40;
/**
 * 55 characters, 140 times: 7,700 in each note, and more in bytes because of the Chinese ones.
 */
const TEXT = "项目计划 and what was decided in the meeting of last week. ".repeat(140);

// Next to the sources, because the system's temporary folder may be in memory.
const dist = path.join(import.meta.dirname, "../dist");
mkdirSync(dist, { recursive: true });
const folder = mkdtempSync(path.join(dist, "bench-"));

/**
 * Takes synchronous work as well, since awaiting a plain value only costs a turn of the microtask
 * queue.
 */
async function timed(work: () => unknown): Promise<number> {
  const start = performance.now();
  await work();
  return performance.now() - start;
}

/** Every tenth, where they can't lie in one folder. */
const isReadme = (note: number, isFlat: boolean) => !isFlat && note % 10 === 9;

/**
 * There are 200 notes to a topic. In the wiki with folders, note 1234 is "topic 6/note 1234.md"
 * and note 1239 is "topic 6/project 1239/README.md".
 */
function noteName(note: number, isFlat: boolean): string {
  if (isFlat) return `note ${note}.md`;
  const topic = `topic ${Math.floor(note / 200)}`;
  return isReadme(note, isFlat) ? `${topic}/project ${note}/README.md` : `${topic}/note ${note}.md`;
}

/**
 * A link to a README can't say which one it means: 2,000 files have that name in the large wiki,
 * and 20 in the small one.
 */
const linkTo = (note: number, isFlat: boolean) =>
  isReadme(note, isFlat) ? "[[README]]" : `[[note ${note}]]`;

function writeNotes(name: string, count: number, isFlat: boolean): string {
  const root = path.join(folder, name);
  for (let note = 0; note < count; note += 1) {
    // Spreads the targets over the whole wiki: of 20,000 notes, note 1 links to 31, 1008, 1985 and
    // so on. Steps of 977 go through all ten last digits, so outside the flat wiki exactly one
    // link of each note leads to a README. This holds as long as the count is a multiple of ten.
    const links = Array.from({ length: 10 }, (_, link) => linkTo((note * 31 + link * 977) % count, isFlat));
    const file = path.join(root, noteName(note, isFlat));
    mkdirSync(path.dirname(file), { recursive: true });
    writeFileSync(file, `# Note ${note}\n\n${TEXT}\n${links.join("\n")}\n`);
  }
  return root;
}

const isReady = (index: PersonalWikiIndex) => index.status().state === "READY";
async function ready(index: PersonalWikiIndex): Promise<void> {
  // Gives the event loop a turn between two looks, because the index works in this same process
  // and a plain loop would keep it from ever getting ready.
  while (!isReady(index)) await nextTurn();
}

const ask = (index: PersonalWikiIndex, query: PersonalWikiIndexQuery) =>
  queryIndex(index, query, new AbortController().signal);

/** Reads each note and writes its rows, as the index would know them without any work. */
function barePass(root: string, index: PersonalWikiIndex, file: string): void {
  // Needs what remember() has stored for this index. Without it there are no rows, and the pass
  // would measure little more than opening a database.
  const database = openIndexDatabase(file);
  const insert = (table: string, columns: number) =>
    database.prepare(`INSERT INTO ${table} VALUES (${Array(columns).fill("?").join(", ")})`);
  // The statements name no columns, so 11 and 4 must be the widths of the two tables. The values
  // come from SELECT * and are in the tables' order already. A column added to either table has to
  // be counted here too.
  const [entries, links] = [insert("entries", 11), insert("links", 4)];
  for (const entry of known.get(index)?.entries ?? []) {
    // The text is thrown away, as only the reading counts. The first column of an entry is its
    // path within the wiki.
    readFileSync(path.join(root, entry[0] as string));
    // One transaction for each note with its links, not one for the whole pass.
    database.exec("BEGIN");
    entries.run(...entry);
    for (const link of known.get(index)?.links.get(entry[0] as string) ?? []) links.run(...link);
    database.exec("COMMIT");
  }
  database.close();
}

type Row = (string | number | null)[];
/**
 * Filled by remember() outside the timings, so that the bare pass finds its rows in memory and
 * doesn't pay for querying them.
 */
const known = new Map<PersonalWikiIndex, { entries: Row[]; links: Map<string, Row[]> }>();

function remember(index: PersonalWikiIndex): void {
  const rows = (sql: string) => index.all(sql).map((row) => Object.values(row) as Row);
  // Grouped by the first column, the note a link stands in, so that the bare pass finds the links
  // of a note without searching.
  const links = Map.groupBy(rows("SELECT * FROM links"), ([source]) => source as string);
  known.set(index, { entries: rows("SELECT * FROM entries WHERE kind = 'MARKDOWN'"), links });
}

async function afterChanges(index: PersonalWikiIndex, root: string, isFlat: boolean): Promise<number> {
  const times: number[] = [];
  for (let change = 0; change < CHANGES; change += 1) {
    // 7 and 200 have no common factor, so the 40 changes meet 40 different notes: change 1 goes to
    // note 7, change 30 to note 10. All are among the first 200, which have the same names in the
    // small and the large wiki.
    const name = noteName((change * 7) % 200, isFlat);
    writeFileSync(path.join(root, name), `${TEXT}\n[[note ${change}]] [[note ${change + 1}]]`);
    times.push(
      await timed(async () => {
        // Asked for before waiting: the index may still be READY from before and not know of the
        // change, and the wait would then end at once.
        await ask(index, { kind: "refresh", path: name });
        await ready(index);
      }),
    );
    // The folder's watch reports it too.
    for (let turn = 0; turn < 20; turn += 1) await nextTurn();
    // Work that the watch has caused must not run into the next change's time.
    await ready(index);
  }
  return median(times);
}

{
  const root = writeNotes("opened", 200, true);
  const rules = { platform: process.platform, environment: {} };
  // Only the rules are given here, and only path and id for the repository. The casts stand in for
  // the rest of both types.
  const port = createRepositoryPort({ rules } as unknown as RepositoryPortOptions);
  const repository = { path: root, id: "wiki" } as unknown as ScopedWikiRepository;
  const opens: number[] = [];
  const reads: number[] = [];
  for (let note = 0; note < 200; note += 1) {
    // The bare read goes first, so a file that has to come from the disk counts against the
    // yardstick and not against the host.
    reads.push(await timed(() => readFile(path.join(root, noteName(note, true)), "utf8")));
    opens.push(await timed(() => port.readDocument(repository, noteName(note, true))));
  }
  // The host may take 16 ms more than a plain read, however fast that read is.
  report("the host reads a note", median(opens), "ms", median(reads) + 16);
}

for (const isFlat of [false, true]) {
  const kind = isFlat ? "a flat wiki" : "a wiki";
  const root = writeNotes(`large-${isFlat}`, COUNT, isFlat);
  const builds: number[] = [];
  const bares: number[] = [];
  let index: PersonalWikiIndex | undefined;
  for (let round = 0; round < ROUNDS; round += 1) {
    // Each round builds into a database file of its own, so a later one can't profit from the rows
    // of an earlier one.
    await index?.close();
    const started = performance.now();
    index = new PersonalWikiIndex(root, path.join(folder, `index-${isFlat}-${round}/wiki.sqlite`));
    await ready(index);
    builds.push(performance.now() - started);
    remember(index);
    // The type of a variable that can still change isn't narrowed inside a callback, so the
    // callback gets this constant.
    const built = index;
    bares.push(
      await timed(() => barePass(root, built, path.join(folder, `bare-${isFlat}-${round}/wiki.sqlite`))),
    );
  }
  if (!index) throw new Error("No index was built");
  const large = index;
  report(`the first index of ${kind} of ${COUNT} notes`, median(builds), "ms", 2 * median(bares));

  const smallRoot = writeNotes(`small-${isFlat}`, 200, isFlat);
  const small = new PersonalWikiIndex(smallRoot, path.join(folder, `index-small-${isFlat}/wiki.sqlite`));
  await ready(small);
  const fewer = await afterChanges(small, smallRoot, isFlat);
  const more = await afterChanges(large, root, isFlat);
  // The large wiki has a hundred times as many notes, yet may take only twice as long. Time that
  // grew with the number of notes would go far beyond that.
  report(`${kind} is ready again after a change`, more, "ms", 2 * fewer);

  // Calls the matcher once for each path in the table and does nothing else with the hits.
  const pass = () => large.all("SELECT path FROM entries WHERE wiki_matches(path, ?)", "note 1234.");
  const searches: number[] = [];
  const passes: number[] = [];
  for (let round = 0; round < 15; round += 1) {
    // Both are timed in each round, so that a slow spell of the machine meets both.
    passes.push(await timed(pass));
    searches.push(await timed(() => ask(large, { kind: "entries", search: "note 1234." })));
  }
  report(`a search in ${kind} with few hits`, median(searches), "ms", 2 * median(passes));
  // Both have to let go of their database files before the folder is deleted.
  await Promise.all([small.close(), large.close()]);
}
rmSync(folder, { recursive: true });
