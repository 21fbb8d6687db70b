import { spawn } from "node:child_process";
import path from "node:path";
import { pipeline } from "node:stream/promises";
import { setImmediate as nextTurn } from "node:timers/promises";
import { digitalPartnerTerms } from "@corvane/client-sdk/digitalCompanion/memory/matching.ts";
import { mapInTurns } from "../../main/digitalCompanion/inTurns.ts";

const TIMEOUT_MS = 10_000;
const NO_MATCH = 1;

/** The search needs nothing else of the user's environment. */
const environment = () =>
  Object.fromEntries(["PATH", "SystemRoot"].map((name) => [name, process.env[name]] as const));

/**
 * Runs a search for a query's terms. They go in on standard input or behind `-e`, so that none of them is
 * taken for an option or a pattern. Fails with ENOENT when there is no such program.
 */
function run(
  executable: string,
  options: readonly string[],
  input: Iterable<string> | AsyncIterable<string> = [],
): Promise<string> {
  return new Promise((resolve, reject) => {
    const child = spawn(executable, ["--no-config", "--fixed-strings", "--ignore-case", ...options], {
      stdio: ["pipe", "pipe", "ignore"],
      windowsHide: true,
      timeout: TIMEOUT_MS,
      env: environment(),
    });
    const parts: Buffer[] = [];
    child.stdout.on("data", (part: Buffer) => parts.push(part));
    child.on("error", reject);
    child.on("close", (code) => {
      if (code === 0 || code === NO_MATCH) resolve(Buffer.concat(parts).toString("utf8"));
      else reject(new Error("DIGITAL_COMPANION_MEMORY_SEARCH_FAILED"));
    });
    // It may have ended before it has read everything.
    pipeline(input, child.stdin).catch(() => undefined);
  });
}

const patterns = (terms: readonly string[]) => terms.flatMap((term) => ["-e", term]);

/** In characters times terms. A message waits for the search, and to start a program takes longer than so much. */
const MAX_OWN_WORK = 10_000_000;

/** The places of the texts that match, or nothing when there are too many for the host to search by itself. */
async function ownMatches(
  terms: readonly string[],
  texts: readonly string[],
): Promise<ReadonlySet<number> | undefined> {
  const length = texts.reduce((sum, text) => sum + text.length, 0);
  if (length * terms.length > MAX_OWN_WORK) return undefined;
  const found = await mapInTurns(texts.entries(), ([index, text]) => {
    const lower = text.toLowerCase();
    return terms.some((term) => lower.includes(term)) ? [index] : [];
  });
  return new Set(found.flat());
}

/** The names of the mirror's files, of these layers, that match the query. `files` are their texts by name. */
export async function matchingCompanionFiles(
  executable: string,
  directory: string,
  query: string,
  layers: readonly string[],
  files: ReadonlyMap<string, string>,
): Promise<ReadonlySet<string>> {
  const terms = digitalPartnerTerms(query);
  if (terms.length === 0) return new Set();
  const searched = [...files].filter(([name]) => layers.some((layer) => name.startsWith(`${layer}-`)));
  const own = await ownMatches(
    terms,
    searched.map(([, text]) => text),
  );
  if (own) return new Set(searched.flatMap(([name], index) => (own.has(index) ? [name] : [])));
  const globs = layers.flatMap((layer) => ["--glob", `${layer}-*.md`]);
  const found = await run(executable, [
    "--files-with-matches",
    "--no-ignore",
    ...globs,
    ...patterns(terms),
    "--",
    directory,
  ]);
  return new Set(
    found
      .split("\n")
      .filter(Boolean)
      .map((file) => path.basename(file)),
  );
}

const PIECE_CHARACTERS = 64 * 1024;

/** A row a line, in pieces: the host does other work while the search takes them in. */
async function* linesOf(rows: readonly { readonly body: string }[]): AsyncGenerator<string> {
  let piece = "";
  for (const { body } of rows) {
    piece += `${body.replace(/[\r\n]+/g, " ")}\n`;
    if (piece.length < PIECE_CHARACTERS) continue;
    yield piece;
    piece = "";
    await nextTurn();
  }
  yield piece;
}

/** The rows that match. Their texts stay off the disk. */
export async function matchingCompanionTranscript<Row extends { readonly body: string }>(
  executable: string,
  query: string,
  rows: readonly Row[],
): Promise<readonly Row[]> {
  const terms = digitalPartnerTerms(query);
  if (terms.length === 0) return [];
  const own = await ownMatches(
    terms,
    rows.map(({ body }) => body),
  );
  if (own) return rows.filter((_row, index) => own.has(index));
  const options = ["--line-number", "--only-matching", ...patterns(terms), "--", "-"];
  const found = await run(executable, options, linesOf(rows));
  const lines = new Set(await mapInTurns(found.matchAll(/^\d+/gm), ([line]) => Number(line)));
  return rows.filter((_row, index) => lines.has(index + 1));
}
