/*
 * Mirrors a workspace's facts and documents as Markdown files and answers which of them match a
 * query. readCompanionMarkdown renders the expected texts under hashed names, brings the folder in
 * line with them, then searches. The same map of names to texts serves for writing, for searching
 * and for the returned contents, so a result always belongs to the texts just mirrored. Two things
 * outlive a call: the module's cache of names and the caller's memo of the last search. The files
 * have to be updated before the search, because ripgrep may read them from the folder.
 */
import { createHash, randomUUID } from "node:crypto";
import { lstatSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync, type Dirent } from "node:fs";
import path from "node:path";
import type { DigitalCompanionMemory } from "@corvane/client-sdk/digitalCompanion/memory/items.ts";
import {
  digitalPartnerFactMarkdown,
  digitalPartnerTextSearch,
} from "@corvane/client-sdk/digitalCompanion/memory/matching.ts";
import { mapInTurns } from "../../main/digitalCompanion/inTurns.ts";
import type { CompanionDocument, CompanionMarkdown } from "../../main/digitalCompanion/ports.ts";
import { hasCode, moveFile } from "../files/durable.ts";
import { matchingCompanionFiles } from "./ripgrep.ts";

/** The last search, which a recall and the agent's own search often repeat. */
export interface SearchMemo {
  key?: string;
  names?: ReadonlySet<string>;
}

interface MirrorRequest {
  readonly root: string;
  readonly workspaceId: string;
  readonly ripgrep?: string;
  readonly query: string;
  readonly facts: readonly DigitalCompanionMemory[];
  readonly documents: readonly CompanionDocument[];
  /** Facts whose files stay although nobody asked for them now. */
  readonly retained: readonly DigitalCompanionMemory[];
  readonly memo: SearchMemo;
}

/**
 * The layer is optional here, but nameOf always writes one. A bare hash therefore counts as left
 * over and is removed, while names of any other form, temporary files among them, are passed over.
 */
const MIRROR_NAME = /^(?:L[234]-)?[a-f0-9]{64}\.md$/;

const digest = (text: string) => createHash("sha256").update(text).digest("hex");

/** The workspace's folder. */
export const companionMirror = (root: string, workspaceId: string): string =>
  path.join(root, digest(workspaceId));

const names = new Map<string, string>();
const MAX_NAMES = 10_000;

/** `L2-…md` for a fact. The names are computed again for every prompt. */
function nameOf(layer: string, id: string): string {
  const key = `${layer}:${id}`;
  let name = names.get(key);
  if (name === undefined) {
    // Emptying the whole cache is harmless: a name follows from its key alone and is computed
    // again.
    if (names.size >= MAX_NAMES) names.clear();
    name = `${layer}-${digest(key)}.md`;
    names.set(key, name);
  }
  return name;
}

const factName = ({ id }: DigitalCompanionMemory) => nameOf("L2", id);
const documentName = ({ layer, id }: CompanionDocument) => nameOf(layer, id);
const documentMarkdown = ({ title, body }: CompanionDocument) =>
  `# ${title.replace(/[\r\n]+/g, " ")}\n\n${body}\n`;

/**
 * Cuts off the heading and the last newline: "# A\n\nhello\n" has its first blank line at 3, and
 * slice(5, -1) gives "hello". This relies on documentMarkdown keeping line breaks out of the
 * title. An empty text stays empty.
 */
const mirroredText = (text: string) => text.slice(text.indexOf("\n\n") + 2, -1);

function makeDirectory(directory: string): void {
  mkdirSync(directory, { recursive: true, mode: 0o700 });
  // mkdirSync accepts a link that leads to a folder. lstat doesn't follow it, so such a link is
  // refused here.
  if (!lstatSync(directory).isDirectory()) throw new Error("DIGITAL_COMPANION_STORE_INVALID");
}

function replaceText(file: string, text: string): void {
  const temporary = `${file}.${randomUUID()}.tmp`;
  try {
    // Written under another name first, so that a failure halfway leaves the earlier file whole.
    // The flag "wx" refuses a file that already exists.
    writeFileSync(temporary, text, { flag: "wx", mode: 0o600 });
    moveFile(temporary, file);
  } finally {
    rmSync(temporary, { force: true });
  }
  if (readFileSync(file, "utf8") !== text) throw new Error("DIGITAL_COMPANION_MEMORY_SYNC_INVALID");
}

/** Leaves exactly these files in the directory, beside those that aren't the mirror's. */
async function updateFiles(
  directory: string,
  expected: ReadonlyMap<string, string>,
  retained: ReadonlySet<string>,
): Promise<void> {
  const present = new Set<string>();
  // A link goes even when its name is expected. It then isn't counted as present, and a regular
  // file is written in its place.
  const isLeftOver = (entry: Dirent) =>
    entry.isSymbolicLink() || !(expected.has(entry.name) || retained.has(entry.name));
  for (const entry of readdirSync(directory, { withFileTypes: true })) {
    if (!MIRROR_NAME.test(entry.name)) continue;
    if (isLeftOver(entry)) rmSync(path.join(directory, entry.name), { force: true });
    else if (entry.isFile()) present.add(entry.name);
  }
  // Thousands of small files are read fastest one after the other.
  await mapInTurns(expected, ([name, text]) => {
    const file = path.join(directory, name);
    // A file whose text is already right isn't written again. Retained facts aren't in the
    // expected map, so their files are kept as they are.
    if (!present.has(name) || readFileSync(file, "utf8") !== text) replaceText(file, text);
  });
}

/** Without the program nothing matches here; callers compare the texts themselves. */
async function search(
  ripgrep: string,
  directory: string,
  query: string,
  layers: readonly string[],
  files: ReadonlyMap<string, string>,
): Promise<ReadonlySet<string>> {
  try {
    return await matchingCompanionFiles(ripgrep, directory, query, layers, files);
  } catch (failure) {
    if (hasCode(failure, "ENOENT")) return new Set();
    throw failure;
  }
}

/** Facts are searched only when no topic answers the query already. */
async function matchingNames(
  request: MirrorRequest,
  directory: string,
  files: ReadonlyMap<string, string>,
): Promise<ReadonlySet<string>> {
  const { ripgrep = "", facts, documents } = request;
  const query = request.query.trim();
  const searchLayers = (...layers: readonly string[]) => search(ripgrep, directory, query, layers, files);
  const found = documents.length > 0 ? await searchLayers("L3", "L4") : new Set<string>();
  const matches = digitalPartnerTextSearch(query);
  // A topic counts only with a body and source facts. It answers the query by its id, by a hit in
  // its file, or by a match in its title and body, which also works when ripgrep is missing.
  const hasTopic = documents.some(
    (document) =>
      document.layer === "L3" &&
      document.body.trim() !== "" &&
      document.sourceFactIds.length > 0 &&
      (document.id === query ||
        found.has(documentName(document)) ||
        matches(`${document.title} ${document.body}`) > 0),
  );
  // With a topic found, the result names no L2 file, so exactIds comes back empty.
  if (hasTopic || facts.length === 0) return found;
  return new Set([...found, ...(await searchLayers("L2"))]);
}

/** Keeps one Markdown file for each fact and document of a workspace, and searches them. */
export async function readCompanionMarkdown(request: MirrorRequest): Promise<CompanionMarkdown> {
  const { root, workspaceId, ripgrep, query, facts, documents, retained, memo } = request;
  const directory = companionMirror(root, workspaceId);
  makeDirectory(root);
  makeDirectory(directory);
  const expected = new Map([
    ...(await mapInTurns(facts, (fact) => [factName(fact), digitalPartnerFactMarkdown(fact)] as const)),
    ...documents.map((document) => [documentName(document), documentMarkdown(document)] as const),
  ]);
  await updateFiles(directory, expected, new Set(retained.map(factName)));

  let matching: ReadonlySet<string> = new Set();
  if (ripgrep !== undefined && expected.size > 0 && query.trim() !== "") {
    // The texts are part of the key, so the same query is searched again once a fact or document
    // has changed.
    const key = digest(JSON.stringify([directory, query, [...expected]]));
    if (memo.key !== key || !memo.names) {
      // If the search fails, neither field is touched, and the memo still holds a matching pair.
      memo.names = await matchingNames(request, directory, expected);
      memo.key = key;
    }
    matching = memo.names;
  }
  const textOf = (name: string) => mirroredText(expected.get(name) ?? "");
  return {
    facts: facts.map((fact) => ({ ...fact, content: textOf(factName(fact)) })),
    documents: documents.map((document) => ({ ...document, body: textOf(documentName(document)) })),
    exactIds: facts.filter((fact) => matching.has(factName(fact))).map(({ id }) => id),
    documentHits: documents.filter((document) => matching.has(documentName(document))).map(({ id }) => id),
  };
}
