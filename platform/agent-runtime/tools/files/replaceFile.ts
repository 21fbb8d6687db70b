import { randomUUID } from "node:crypto";
import type { Stats } from "node:fs";
import { chmod, lstat, mkdir, rename, rm, writeFile } from "node:fs/promises";
import path from "node:path";
import type { Session } from "../../sessions/session.ts";
import type { Place } from "./places.ts";
import { fileFailure, ToolFailure } from "../tool.ts";

/** Identifies one version of a file's content. */
export const versionOf = ({ ino, size, mtimeMs }: Stats): string => `${ino} ${size} ${mtimeMs}`;

const statOf = (file: string): Promise<Stats | undefined> => lstat(file).catch(() => undefined);

/**
 * Replaces a file atomically: a concurrent reader sees either the old or the new content. Only the version
 * that the new content is based on is replaced, so that concurrent changes are not lost.
 */
export async function replaceFile(
  { knownFiles }: Session,
  { path: file, name }: Place,
  content: string | Uint8Array,
  version: string | undefined,
): Promise<"created" | "modified"> {
  const folder = path.dirname(file);
  const temporary = path.join(folder, `.${randomUUID()}.tmp`);
  try {
    await mkdir(folder, { recursive: true });
    await writeFile(temporary, content, { flag: "wx", flush: true });
    const old = await statOf(file);
    if (old && !old.isFile()) throw new ToolFailure("TOOL_NOT_A_FILE", `${name} is not a file.`);
    if (old?.size && versionOf(old) !== version) {
      throw new ToolFailure(
        "TOOL_FILE_CHANGED",
        `${name} exists, and you haven't read it as it is now. Read it first, or take another name.`,
      );
    }
    if (old) await chmod(temporary, old.mode);
    await rename(temporary, file);
    const written = await statOf(file);
    // Editing one passage does not make the rest of the file known.
    const isKnown = !old?.size || knownFiles.get(file) === version;
    if (written && isKnown) knownFiles.set(file, versionOf(written));
    return old ? "modified" : "created";
  } catch (failure) {
    await rm(temporary, { force: true });
    if (failure instanceof ToolFailure) throw failure;
    throw fileFailure(name, failure);
  }
}
