import { constants } from "node:fs";
import { copyFile, rm, writeFile } from "node:fs/promises";
import path from "node:path";
import { stemOfWikiName } from "@corvane/client-sdk/personalWiki/paths.ts";
import { publishNewFile } from "../../files/atomicWrite.ts";
import { hasCode } from "../../files/durable.ts";
import { temporaryWikiName } from "../markdownFiles.ts";
import { ENTRY_EXISTS, ENTRY_INVALID } from "./entries.ts";

const MAX_NAME_BYTES = 255;
const NAMES = 10_000;

/** Cuts the stem, never within a character, so that the whole name fits the file system. */
export function fittingName(stem: string, ending: string): string {
  const room = MAX_NAME_BYTES - Buffer.byteLength(ending);
  if (room < 1) throw new Error(ENTRY_INVALID);
  let fitting = "";
  let bytes = 0;
  for (const { segment } of new Intl.Segmenter().segment(stem)) {
    bytes += Buffer.byteLength(segment);
    if (bytes > room) break;
    fitting += segment;
  }
  return fitting + ending;
}

/** The name itself, then "Plan 2.md" and so on; `second` is the number that the second file gets. */
export function* numberedNames(name: string, second: number): Generator<string> {
  const stem = stemOfWikiName(name);
  const extension = name.slice(stem.length);
  yield fittingName(stem, extension);
  for (let number = second; number < second + NAMES - 1; number += 1)
    yield fittingName(stem, ` ${number}${extension}`);
}

/**
 * Creates a file under the first free name and returns that name. It appears whole or not at all, and never
 * replaces another.
 */
async function createNumbered(
  folder: string,
  name: string,
  write: (temporary: string, name: string) => Promise<void>,
  second = 2,
  isSameForAll = true,
): Promise<string> {
  const temporary = path.join(folder, temporaryWikiName());
  try {
    let isWritten = false;
    for (const candidate of numberedNames(name, second)) {
      if (!isWritten) await write(temporary, candidate);
      isWritten = isSameForAll;
      if (await publishNewFile(temporary, path.join(folder, candidate))) return candidate;
    }
    throw new Error(ENTRY_EXISTS);
  } catch (cause) {
    throw hasCode(cause, "ENAMETOOLONG") ? new Error(ENTRY_INVALID, { cause }) : cause;
  } finally {
    await rm(temporary, { force: true });
  }
}

const writePrivately = (temporary: string, text: string) =>
  writeFile(temporary, text, { mode: 0o600, flush: true });

/** For a note whose text depends on the name that it gets: "Untitled.md", then "Untitled 1.md". */
export const createNamedNote = (folder: string, name: string, textOf: (name: string) => string) =>
  createNumbered(folder, name, (temporary, chosen) => writePrivately(temporary, textOf(chosen)), 1, false);

export const createTextFile = (folder: string, name: string, text: string): Promise<string> =>
  createNumbered(folder, name, (temporary) => writePrivately(temporary, text));

export const copyNewFile = (source: string, folder: string, name: string): Promise<string> =>
  createNumbered(folder, name, (temporary) =>
    copyFile(source, temporary, constants.COPYFILE_EXCL | constants.COPYFILE_FICLONE),
  );
