import { randomUUID } from "node:crypto";
import { constants, copyFile, mkdir } from "node:fs/promises";
import path from "node:path";
import { fileURLToPath } from "node:url";
import type { Attachment, Prompt } from "./prompt.ts";
import type { Session } from "./session.ts";

/** The model is told so many files of a folder one by one. */
const MAX_LISTED = 20;
const COPIES_AT_ONCE = 16;

export interface AttachedFolder {
  readonly name: string;
  /** Its path, as commands need it. */
  readonly place: string;
}

/** In which the files of large attached folders lie, each of them in a folder of its own. */
export const copiesFolder = ({ outputFolder }: Pick<Session, "outputFolder">): string =>
  path.join(outputFolder, ".corvane-agentic/attachments");

const folderNameOf = ({ name }: Attachment): string => name.slice(0, Math.max(0, name.indexOf("/")));

/** The folder here from which the file was sent. */
function sourceFolderOf(file: Attachment): string | undefined {
  if (file.sourceUri === undefined) return undefined;
  const source = fileURLToPath(file.sourceUri).split(path.sep).join("/");
  return source.endsWith(`/${file.name}`)
    ? source.slice(0, folderNameOf(file).length - file.name.length)
    : undefined;
}

/** Each copy that was sent lies in a folder of its own. Returns those that lie in the new folder now. */
async function copyTogether(files: readonly Attachment[], folder: string): Promise<Set<Attachment>> {
  const copied = new Set<Attachment>();
  const waiting = files.values();
  async function copyAll(): Promise<void> {
    for (const file of waiting) {
      const target = path.join(folder, ...file.name.split("/").filter((segment) => segment !== ".."));
      try {
        await mkdir(path.dirname(target), { recursive: true, mode: 0o700 });
        await copyFile(fileURLToPath(file.uri), target, constants.COPYFILE_EXCL | constants.COPYFILE_FICLONE);
        copied.add(file);
      } catch {
        // It stays where it is, such as one of two files of the same name, and is told by itself.
      }
    }
  }
  await Promise.all(Array.from({ length: COPIES_AT_ONCE }, copyAll));
  return copied;
}

const isLarge = (files: readonly Attachment[]): boolean => files.length > MAX_LISTED;

export const hasLargeFolder = ({ attachments }: Prompt): boolean =>
  isLarge(attachments) && isLarge(attachments.filter((file) => folderNameOf(file) !== ""));

/** Finds or makes the folder in which the files of a large attached one lie together. */
export async function gatherFolders(
  prompt: Prompt,
  session: Pick<Session, "outputFolder" | "settings">,
): Promise<Prompt> {
  const { settings } = session;
  const folders = new Map<Attachment, AttachedFolder>();
  const inFolders = prompt.attachments.filter((file) => folderNameOf(file) !== "");
  const groups = Map.groupBy(
    inFolders,
    (file) => (settings.cloud ? undefined : sourceFolderOf(file)) ?? `/${folderNameOf(file)}`,
  );
  for (const [, files] of groups) {
    const [first] = files;
    if (!first || !isLarge(files)) continue;
    const name = folderNameOf(first);
    const source = sourceFolderOf(first);
    if (settings.cloud || source !== undefined) {
      const place = settings.cloud ? `attachments/*/${name}` : path.normalize(source ?? "");
      for (const file of files) folders.set(file, { name, place });
      continue;
    }
    // By its place, too, it is what the user has sent, which is read and never changed.
    const copies = path.join(copiesFolder(session), randomUUID());
    const copied = await copyTogether(files, copies);
    const place = path.join(copies, name);
    for (const file of copied) folders.set(file, { name, place });
  }
  return {
    ...prompt,
    attachments: prompt.attachments.map((file) => ({ ...file, folder: folders.get(file) })),
  };
}
