import { constants } from "node:fs";
import { mkdir, readFile, stat, writeFile } from "node:fs/promises";
import path from "node:path";
import { isOnOtherComputer } from "@corvane/node/otherComputers.ts";
import { followLinks, isWithin } from "../../tools/files/paths.ts";
import { addReadPart, endOfRead, type ReadPart } from "../../tools/files/readParts.ts";
import { versionOf } from "../../tools/files/replaceFile.ts";
import { text } from "../../tools/input.ts";
import { loadReadFiles, saveReadFiles } from "./readFiles.ts";
import { pageOf, pagesOf } from "./servedTool.ts";

/** The one folder that a file server works in: the configured one, or else the task's. */

const MAX_FILE_BYTES = 100 * 1024 * 1024;

export const pathField = text("From the connector's folder.");

export const rootFolder = (): Promise<string> => followLinks(path.resolve(process.env.ROOT_DIRECTORY || "."));

export async function resolveInRoot(name: string): Promise<string> {
  const root = await rootFolder();
  const meant = path.resolve(root, name);
  const file = isOnOtherComputer(root, meant) ? meant : await followLinks(meant);
  if (!isWithin(root, file)) throw new Error(`${name} is outside the connector's folder.`);
  return file;
}

export async function readInRoot(name: string, maxBytes = MAX_FILE_BYTES): Promise<Buffer> {
  const file = await resolveInRoot(name);
  const status = await stat(file);
  if (!status.isFile()) throw new Error(`${name} is not a file.`);
  if (status.size > maxBytes) throw new Error(`${name} has more than ${maxBytes} bytes.`);
  return readFile(file);
}

const readFiles = loadReadFiles();

/** Whoever gets only a part of a file must not write it back as the whole. */
export async function noteReadPart(name: string, part: ReadPart): Promise<void> {
  const file = await resolveInRoot(name);
  addReadPart(readFiles, file, versionOf(await stat(file)), part);
  saveReadFiles(readFiles);
}

export async function filePage(name: string, content: string, page = 1): Promise<string> {
  await noteReadPart(name, { from: page, to: page < pagesOf(content).length ? page + 1 : Infinity });
  return pageOf(content, page);
}

export async function writeInRoot(name: string, content: string | Uint8Array): Promise<string> {
  const file = await resolveInRoot(name);
  const found = await stat(file).catch(() => undefined);
  const version = found?.size ? versionOf(found) : undefined;
  const known = readFiles.knownFiles.get(file);
  const partly = readFiles.partlyReadFiles.get(file);
  if (version && partly) {
    // What has come to it since is unknown, too.
    const next = partly.version === version ? endOfRead(partly.parts) : 1;
    throw new Error(
      `Only a part of ${name} has been read, and the rest would be lost. Read it to its end first, from row or page ${next} on, or take another name.`,
    );
  }
  if (version && known && known !== version)
    throw new Error(
      `Somebody else has changed ${name} meanwhile. Read it again first, or take another name.`,
    );
  await mkdir(path.dirname(file), { recursive: true });
  // A link to a missing file passes the check above, and may lead anywhere.
  const flag = constants.O_WRONLY | constants.O_CREAT | constants.O_TRUNC | constants.O_NOFOLLOW;
  await writeFile(file, content, { flag });
  readFiles.partlyReadFiles.delete(file);
  // What was never read, such as the result of a nightly flow, may be replaced whatever has become of it.
  if (known) readFiles.knownFiles.set(file, versionOf(await stat(file)));
  saveReadFiles(readFiles);
  return `Wrote ${name}.`;
}
