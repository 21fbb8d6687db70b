import type { Stats } from "node:fs";
import { lstat, readFile, realpath, rm } from "node:fs/promises";
import path from "node:path";
import type { Turn } from "../../sessions/turn.ts";
import { isDocument } from "../documents/documentJobs.ts";
import { copyVersion, newVersionsFolder, removeOldestVersions } from "../files/earlierVersions.ts";
import { isWithin } from "../files/paths.ts";
import { nameFrom } from "../files/places.ts";
import { versionOf } from "../files/replaceFile.ts";
import { statFiles } from "../files/statFiles.ts";
import type { FolderWatch } from "./folderChanges.ts";
import { filesNamedIn } from "./namedScripts.ts";

/** Beyond those that the command or its scripts name, there is room and time for so much. */
const MAX_BYTES = 1 << 28;
const MAX_WAIT_MS = 1_000;
/** Each copy's original is looked at again before and after every command. On a slow drive, no more are made for it. */
const MAX_CHECK_MS = 250;
const PARALLEL_COPIES = 16;
const MAX_LISTED = 20;

interface Found {
  /** From the working folder. */
  readonly name: string;
  readonly version: string;
  readonly size: number;
  readonly time: number;
}

type Stated = ReadonlyMap<string, Stats | undefined>;

interface Copy extends Pick<Found, "name" | "version"> {
  readonly folder: string;
}

const statOf = (file: string): Promise<Stats | undefined> => lstat(file).catch(() => undefined);

/** Reading it would download it first. */
const isOnlyInCloud = ({ size, blocks }: Stats): boolean =>
  process.platform !== "linux" && size > 0 && blocks === 0;

/**
 * The documents of the working folder as an answer's commands have found them. Any program may write over them, and not all
 * keep what they don't know.
 */
export class KeptDocuments {
  static readonly #ofTurns = new WeakMap<Turn, KeptDocuments>();

  /** All commands of an answer share their copies. */
  static of(turn: Turn): KeptDocuments {
    const documents = KeptDocuments.#ofTurns.get(turn) ?? new KeptDocuments(turn);
    KeptDocuments.#ofTurns.set(turn, documents);
    return documents;
  }

  readonly #turn: Turn;
  readonly #copies = new Map<string, Copy>();
  /** What commands have made of them is the answer's own, and kept no more than what other tools write. */
  readonly #ownVersions = new Map<string, string>();
  #untold: Copy[] = [];
  /** With what was told in them. */
  readonly #folders = new Map<string, boolean>();
  #commands = 0;

  private constructor(turn: Turn) {
    this.#turn = turn;
  }

  /**
   * Call before a command, with what was seen of the folder and the scripts that it runs, and `release` when all of it has
   * ended.
   */
  async keep(
    { files, stats }: Pick<FolderWatch, "files" | "stats">,
    command: string,
    scripts: readonly string[],
  ): Promise<void> {
    this.#commands += 1;
    const checkedAt = Date.now();
    // Another command may be at work, or have left something that is.
    await this.#findChanged();
    const isSlow = this.#copies.size > PARALLEL_COPIES && Date.now() - checkedAt > MAX_CHECK_MS;
    const root = await realpath(this.#turn.session.cwd);
    const read = scripts.map((script) => readFile(path.resolve(root, script), "utf8").catch(() => ""));
    const texts = [command, ...(await Promise.all(read))].join("\n");
    const documents = files.filter(isDocument);
    const isNamed = (name: string) => texts.includes(path.basename(name));
    // There may have been no time to list the folder that they are in.
    const inTexts = filesNamedIn(texts)
      .map((name) => path.resolve(root, name))
      .filter((file) => isDocument(file) && isWithin(root, file))
      .map((file) => nameFrom(root, file));
    const named = [...new Set([...documents.filter(isNamed), ...inTexts])];
    await this.#copy(root, await statFiles(root, named, () => false), true);
    if (isSlow) return;
    const start = Date.now();
    const others = documents.filter((name) => !isNamed(name));
    const unseen = others.filter((name) => !stats.has(name));
    const seen = await statFiles(root, unseen, () => Date.now() - start > MAX_WAIT_MS / 2);
    const found = new Map(others.map((name) => [name, stats.get(name) ?? seen.get(name)]));
    await this.#copy(root, found, false, start + MAX_WAIT_MS);
  }

  /** Those of which there is no copy yet, the latest first: all, or as many as there is room and time for. */
  async #copy(root: string, stats: Stated, isNamed: boolean, end = Infinity): Promise<void> {
    const found = [...stats].flatMap(([name, each]) => this.#find(root, name, each, isNamed) ?? []);
    if (found.length === 0) return;
    const folder = await newVersionsFolder(this.#turn.session.outputFolder);
    this.#folders.set(folder, false);
    const waiting = found.toSorted((one, other) => other.time - one.time).values();
    let spare = isNamed ? Infinity : MAX_BYTES;
    const copyAll = async () => {
      for (const { name, version, size } of waiting) {
        if (size > spare || Date.now() > end) continue;
        spare -= size;
        const file = path.join(root, name);
        // Whoever may not read it may not stop the command either.
        await copyVersion(file, path.join(folder, name)).then(
          () => this.#copies.set(file, { name, version, folder }),
          () => undefined,
        );
      }
    };
    await Promise.all(Array.from({ length: PARALLEL_COPIES }, copyAll));
  }

  #find(root: string, name: string, stats: Stats | undefined, isNamed: boolean): Found | undefined {
    const { changes, writtenVersions } = this.#turn;
    const file = path.join(root, name);
    if (changes.get(file) === "created" || !stats?.isFile() || stats.size === 0) return undefined;
    const version = versionOf(stats);
    const known = [this.#copies.get(file)?.version, this.#ownVersions.get(file), writtenVersions.get(file)];
    if (known.includes(version) || (isOnlyInCloud(stats) && !isNamed)) return undefined;
    return { name, version, size: stats.size, time: stats.mtimeMs };
  }

  /** Gives those that are there still, with their new versions. */
  async #findChanged(movedAway?: ReadonlySet<string>): Promise<ReadonlyMap<string, string>> {
    const changed = new Map<string, string>();
    await Promise.all(
      Array.from(this.#copies, async ([file, copy]) => {
        const now = await statOf(file);
        const version = now && versionOf(now);
        if (version === copy.version || this.#copies.get(file) !== copy) return;
        this.#copies.delete(file);
        // Whatever else has written it keeps its own copy.
        if (version !== undefined && version === this.#turn.writtenVersions.get(file)) return;
        if (version !== undefined) changed.set(file, version);
        if (version === undefined && movedAway?.has(copy.name)) return;
        this.#untold.push(copy);
        this.#folders.set(copy.folder, true);
      }),
    );
    return changed;
  }

  /** Says once of each document that a command has changed or deleted where its copy is. */
  async tellChanged(movedAway: ReadonlySet<string>): Promise<string> {
    for (const [file, version] of await this.#findChanged(movedAway)) this.#ownVersions.set(file, version);
    const told = this.#untold;
    this.#untold = [];
    const remarks = told
      .slice(0, MAX_LISTED)
      .map(({ name, folder }) => `What was in ${name} before is kept as ${path.join(folder, name)}`);
    const more = told[MAX_LISTED];
    if (more) remarks.push(`(So are ${told.length - MAX_LISTED} more documents, in ${more.folder})`);
    return remarks.join("\n");
  }

  /** For what goes to the system's trash. */
  forget(place: string): void {
    for (const file of this.#copies.keys()) if (isWithin(place, file)) this.#copies.delete(file);
  }

  /** Once nothing may change the documents any more, the copies of those that are as they were can go. */
  async release(): Promise<void> {
    this.#commands -= 1;
    if (this.#commands > 0) return;
    await this.#findChanged();
    const copies = Array.from(this.#copies.values(), ({ folder, name }) => path.join(folder, name));
    this.#copies.clear();
    const unneeded = [...this.#folders].flatMap(([folder, isNeeded]) => (isNeeded ? [] : [folder]));
    for (const each of [...unneeded, ...copies]) await rm(each, { recursive: true, force: true });
    for (const folder of unneeded) this.#folders.delete(folder);
    await removeOldestVersions(this.#turn.session.outputFolder);
  }
}
