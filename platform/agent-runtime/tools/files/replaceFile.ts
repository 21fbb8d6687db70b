import { randomUUID } from "node:crypto";
import type { Stats } from "node:fs";
import { chmod, lstat, mkdir, readFile, rename, rm, writeFile } from "node:fs/promises";
import path from "node:path";
import type { Readable } from "node:stream";
import { setTimeout as delay } from "node:timers/promises";
import { isTransientWindowsRenameError, SHARING_RETRY_DELAYS_MS } from "@corvane/node/sharingFailures.ts";
import type { Turn } from "../../sessions/turn.ts";
import { keepVersion } from "./earlierVersions.ts";
import { authorizePath, type Place } from "./places.ts";
import { noteWritten } from "./readParts.ts";
import { keepRecipe } from "./recipes.ts";
import { takeTurns } from "./takeTurns.ts";
import { MAIL } from "./unsearched.ts";
import { fileFailure, ToolFailure, type ToolContext } from "../tool.ts";

/** Identifies one version of a file's content. */
export const versionOf = ({ ino, size, mtimeMs }: Stats): string => `${ino} ${size} ${mtimeMs}`;

const statOf = (file: string): Promise<Stats | undefined> => lstat(file).catch(() => undefined);

const notReadNow = (name: string): ToolFailure =>
  new ToolFailure(
    "TOOL_FILE_CHANGED",
    // Who has read an encoded mail to its end has still not read what is attached.
    `${name} exists, and you haven't read all of it as it is now. ${MAIL.test(name) ? "Change" : "Read it to its end, change"} passages of it instead, or take another name.`,
  );

/** Whether a file's place is free for another that is based on this version. */
function isReplaceable(old: Stats | undefined, { name }: Place, version: string | undefined): boolean {
  if (old && !old.isFile()) throw new ToolFailure("TOOL_NOT_A_FILE", `${name} is not a file.`);
  return !old?.size || versionOf(old) === version;
}

/** A file that is about to be replaced, and the version of it that may be. */
export interface Replaceable {
  readonly place: Place;
  readonly version: string | undefined;
}

/**
 * Makes sure that a tool may write a whole file. `knownVersion` tells which version of it the agent knows: nobody is
 * asked about a file that stays anyway.
 */
export async function authorizeReplacement(
  context: ToolContext,
  given: string,
  knownVersion: (place: Place) => string | undefined | Promise<string | undefined>,
  factsOf?: (place: Place) => Promise<object>,
): Promise<Replaceable> {
  let found: Promise<Replaceable> | undefined;
  const check = async (place: Place): Promise<Replaceable> => {
    const version = await knownVersion(place);
    if (!isReplaceable(await statOf(place.path), place, version)) throw notReadNow(place.name);
    return { place, version };
  };
  const place = await authorizePath(
    context,
    given,
    "change",
    "write",
    factsOf,
    (each) => (found ??= check(each)),
  );
  return (found ??= check(place));
}

/** Puts the new file in its place if that still holds the version, and returns what was there. */
async function moveOver(
  temporary: string,
  place: Place,
  version: string | undefined,
): Promise<Stats | undefined> {
  const { path: file, name } = place;
  for (const pause of [...SHARING_RETRY_DELAYS_MS, undefined]) {
    const old = await statOf(file);
    if (!isReplaceable(old, place, version)) break;
    if (old) await chmod(temporary, old.mode);
    // Windows replaces no read-only file.
    const isLocked = process.platform === "win32" && old !== undefined && !(old.mode & 0o200);
    if (isLocked) await chmod(file, 0o600);
    try {
      await rename(temporary, file);
      return old;
    } catch (failure) {
      if (isLocked) await chmod(file, old.mode);
      if (pause === undefined || !isTransientWindowsRenameError(failure)) throw failure;
      await delay(pause);
    }
  }
  throw notReadNow(name);
}

interface Replacement {
  readonly change: "created" | "modified";
  /** For the model: how the user can have the earlier version back. */
  readonly remark: string;
}

type Content = string | Uint8Array | Readable;

/** What is to stand in a file, and the version that it is based on. */
interface Revision {
  readonly content: Content;
  readonly version: string | undefined;
}

export const replaceFile = (
  turn: Turn,
  { place, version }: Replaceable,
  content: Content,
): Promise<Replacement> =>
  takeTurns(place.path, async () => {
    turn.signal.throwIfAborted();
    return replaceNow(turn, place, { content, version }, false);
  });

/** The same for what is made of the file as it is: `revise` reads it, and nobody else writes into it until the end. */
export const reviseFile = (turn: Turn, place: Place, revise: () => Promise<Revision>): Promise<Replacement> =>
  takeTurns(place.path, async () => {
    turn.signal.throwIfAborted();
    return replaceNow(turn, place, await revise(), true);
  });

/**
 * Replaces a file atomically: a concurrent reader sees either the old or the new content. Only the version
 * that the new content is based on is replaced, so that concurrent changes are not lost. What an answer finds,
 * or others write while it runs, is kept for the user.
 */
async function replaceNow(
  { session, changes, writtenVersions, signal }: Turn,
  place: Place,
  { content, version }: Revision,
  isRevision: boolean,
): Promise<Replacement> {
  const { conversation, knownFiles, outputFolder } = session;
  const { path: file, name } = place;
  const folder = path.dirname(file);
  const temporary = path.join(folder, `.${randomUUID()}.tmp`);
  let kept: string | undefined;
  try {
    await mkdir(folder, { recursive: true });
    await writeFile(temporary, content, { flag: "wx", flush: true, signal });
    const found = await statOf(file);
    const isOwn = found !== undefined && writtenVersions.get(file) === versionOf(found);
    if (found?.isFile() && found.size && versionOf(found) === version && !isOwn)
      kept = await keepVersion(outputFolder, file);
    await keepRecipe(session, name, () => readFile(file, "utf8").catch(() => ""));
    // Not afterwards: by then somebody may have written into it.
    const written = versionOf(await lstat(temporary));
    const old = await moveOver(temporary, place, version);
    // Editing one passage does not make the rest of the file known, nor what was seen of it outdated.
    if (!old?.size || knownFiles.get(file) === version)
      noteWritten(session, file, written, isRevision ? version : undefined);
    if (conversation.looks.get(file) === version) session.record("looked", { files: { [file]: written } });
    writtenVersions.set(file, written);
    const change = changes.get(file) ?? (old ? "modified" : "created");
    changes.set(file, change);
    return { change, remark: kept ? ` What was in it before is kept as ${kept}` : "" };
  } catch (failure) {
    await rm(temporary, { force: true });
    if (kept) await rm(path.dirname(kept), { recursive: true, force: true });
    if (failure instanceof ToolFailure) throw failure;
    throw fileFailure(name, failure);
  }
}
