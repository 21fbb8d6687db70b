/*
 * Writes a whole text file by filling a temporary one beside it and renaming that into place. The
 * tool first has the path resolved and the change permitted, then reports whether the file was
 * created or modified.
 */
import { randomUUID } from "node:crypto";
import { lstat, mkdir, rename, rm, writeFile as write } from "node:fs/promises";
import path from "node:path";
import { text } from "./input.ts";
import { changedFile, reach } from "./places.ts";
import { defineTool, ToolFailure } from "./tool.ts";

/** Puts a new content in a file's place at once: whoever reads meanwhile gets the old one or the new one. */
export async function replaceFile(
  file: string,
  name: string,
  content: string,
): Promise<"created" | "modified"> {
  // `lstat` doesn't follow links, so a link counts as no file and is refused rather than replaced.
  const old = await lstat(file).catch(() => undefined);
  if (old && !old.isFile()) throw new ToolFailure(`${name} is not a file.`);
  // In the same folder, because a rename replaces in one step just within one file system.
  const temporary = path.join(path.dirname(file), `.${randomUUID()}.tmp`);
  try {
    await mkdir(path.dirname(file), { recursive: true });
    // `wx` refuses a name that exists already. The old file's mode is passed on, so a script stays
    // executable.
    await write(temporary, content, { flag: "wx", mode: old?.mode });
    await rename(temporary, file);
  } catch (failure) {
    await rm(temporary, { force: true });
    throw new ToolFailure(`${name}: ${(failure as NodeJS.ErrnoException).code}`);
  }
  return old ? "modified" : "created";
}

export const writeFile = defineTool({
  name: "write_file",
  kind: "edit",
  isReading: false,
  description:
    "Writes a whole text file, with the folders that it needs. What was in it is lost: use edit_file to change a part.",
  fields: {
    path: text("The file, from the working folder."),
    content: text("All that is to stand in the file."),
  },
  title: ({ path: name }, words) => words("write", { name }),
  async run({ path: given, content }, context) {
    const place = await reach(context, given, "change", "write");
    const change = await replaceFile(place.path, place.name, content);
    return { text: `${place.name} is written.`, resources: changedFile(place, change) };
  },
});
