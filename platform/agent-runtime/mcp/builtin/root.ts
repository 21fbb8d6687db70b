import { constants } from "node:fs";
import { mkdir, readFile, stat, writeFile } from "node:fs/promises";
import path from "node:path";
import { isOnOtherComputer } from "@corvane/node/otherComputers.ts";
import { followLinks, isWithin } from "../../tools/files/paths.ts";
import { text } from "../../tools/input.ts";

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

export async function writeInRoot(name: string, content: string | Uint8Array): Promise<string> {
  const file = await resolveInRoot(name);
  await mkdir(path.dirname(file), { recursive: true });
  // A link to a missing file passes the check above, and may lead anywhere.
  const flag = constants.O_WRONLY | constants.O_CREAT | constants.O_TRUNC | constants.O_NOFOLLOW;
  await writeFile(file, content, { flag });
  return `Wrote ${name}.`;
}
