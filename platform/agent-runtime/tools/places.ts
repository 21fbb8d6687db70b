import { createHash } from "node:crypto";
import { lstat, realpath } from "node:fs/promises";
import { homedir } from "node:os";
import path from "node:path";
import { fileURLToPath, pathToFileURL } from "node:url";
import { hasControlCharacter } from "@corvane/client-sdk/validation/values.ts";
import type { Session } from "../sessions/session.ts";
import type { WordKey } from "../texts/words.ts";
import { visibleName } from "./visibleName.ts";
import { fileFailure, ToolFailure, type ToolContext } from "./tool.ts";

/** A file or folder that a tool names: where it really is, whatever links lead there. */
export interface Place {
  readonly path: string;
  /** From the session's folder, with slashes; outside it the whole path. */
  readonly name: string;
  readonly isOutside: boolean;
  readonly steersPrograms: boolean;
}

/** Follows the links of what exists; the rest of the path is still to be made. */
async function followLinks(file: string): Promise<string> {
  try {
    return await realpath(file);
  } catch (failure) {
    const { code } = failure as NodeJS.ErrnoException;
    const parent = path.dirname(file);
    if (code !== "ENOENT" || parent === file) throw fileFailure(file, failure);
    return path.join(await followLinks(parent), path.basename(file));
  }
}

export function isWithin(folder: string, file: string): boolean {
  const way = path.relative(folder, file);
  return way === "" || (way !== ".." && !way.startsWith(`..${path.sep}`) && !path.isAbsolute(way));
}

type Purpose = "read" | "change" | "delete";

/** Here stands what programs run by themselves: a change is as good as a command. */
function steersPrograms(folder: string, file: string): boolean {
  const home = homedir();
  const isSystemFolder = /^(?:\.(?!\.)|Library\b|AppData\b)/i.test(path.relative(home, file));
  return (
    (isSystemFolder && isWithin(folder, home)) ||
    /(?:^|[\\/])\.git(?:[\\/]|$)/i.test(path.relative(folder, file))
  );
}

/** No agent deletes these, whoever may have agreed without a second look. */
async function checkDeletion({ path: file, name }: Place, folder: string): Promise<void> {
  if ([folder, homedir()].some((kept) => isWithin(file, kept))) {
    throw new ToolFailure(`${name} can't be deleted: the working folder or the user's home is in it.`);
  }
  if (!(await lstat(file).catch(() => undefined))) throw new ToolFailure(`There is no ${name}.`);
}

function pathOf(given: string): string {
  if (given.includes("\0")) throw new ToolFailure("A path can't hold a NUL character.");
  if (!/^file:/i.test(given)) return given.replace(/^~(?=[\\/]|$)/, homedir);
  try {
    return fileURLToPath(given);
  } catch {
    throw new ToolFailure(`${given} is not the address of a file.`);
  }
}

async function findPlace(folder: string, given: string, purpose: Purpose): Promise<Place> {
  const root = await realpath(folder);
  const meant = path.resolve(root, pathOf(given));
  // A link is deleted itself, and not what it leads to.
  const found =
    purpose === "delete" && meant !== root
      ? path.join(await followLinks(path.dirname(meant)), path.basename(meant))
      : await followLinks(meant);
  const isOutside = !isWithin(root, found);
  const name = (isOutside ? found : path.relative(root, found).split(path.sep).join("/")) || ".";
  const place = { path: found, name, isOutside, steersPrograms: steersPrograms(root, found) };
  if (purpose === "delete") await checkDeletion(place, root);
  return place;
}

/** What the user has attached may be read, wherever it lies, and what tools have put aside. */
async function isGiven({ outputFolder, conversation }: Session, file: string): Promise<boolean> {
  for (const address of [pathToFileURL(outputFolder), ...conversation.attachments]) {
    try {
      if (isWithin(await realpath(fileURLToPath(address)), file)) return true;
    } catch {
      // It is gone, or no file.
    }
  }
  return false;
}

/** Finds a place and makes sure that the tool may do there what it is about to. */
export async function reach(
  { turn: { session }, permits, words }: ToolContext,
  given: string,
  purpose: Purpose,
  verb: WordKey,
): Promise<Place> {
  const place = await findPlace(session.cwd, given, purpose);
  if (purpose === "read" && (!place.isOutside || (await isGiven(session, place.path)))) return place;
  // Links may lead elsewhere than the path says: the user is asked about where they really lead.
  const title = words(verb, { name: visibleName(place.name) }) + (place.isOutside ? words("outside") : "");
  const concern = place.isOutside ? "outside" : place.steersPrograms ? "command" : "change";
  await permits.require(purpose === "delete" ? purpose : concern, title);
  // The user may have taken their time, and has agreed to this place only.
  const { path: now } = await findPlace(session.cwd, given, purpose);
  if (now !== place.path) throw new ToolFailure(`${place.name} isn't there any more.`);
  return place;
}

/** An entry of the session's outputs, as far as the client can take the name. */
function describe({ name, isOutside }: Place, prefix: string, fields: object): object[] | undefined {
  if (isOutside || hasControlCharacter(name) || name.length > 4096) return undefined;
  const id = `${prefix}:${createHash("sha256").update(name).digest("hex").slice(0, 32)}`;
  return [{ op: "upsert", id, ...fields }];
}

export function changedFile(place: Place, change: "created" | "modified" | "deleted") {
  const files = describe(place, "file", { path: place.name, change });
  return files && { files };
}

export function openedFile(place: Place) {
  const fields = { label: place.name, sourceType: "local_file", reference: place.name, state: "opened" };
  const sources = describe(place, "source", fields);
  return sources && { sources };
}
