import { lstat, opendir } from "node:fs/promises";
import path from "node:path";
import { localTime } from "@corvane/client-sdk/schedules/day.ts";
import { optional, text } from "../input.ts";
import { authorizePath } from "./places.ts";
import { defineTool, describeTool, fileFailure } from "../tool.ts";
import { visibleName } from "./visibleName.ts";

const MAX_ENTRIES = 1_000;

/** With the time: automations look for what is new, and may run no command to find that out. */
async function describe(folder: string, name: string): Promise<string> {
  const found = await lstat(path.join(folder, name)).catch(() => undefined);
  if (found?.isDirectory()) return `${visibleName(name)}/`;
  if (found?.isSymbolicLink()) return `${visibleName(name)} (link)`;
  if (!found?.isFile()) return visibleName(name);
  const changed = localTime(found.mtime).slice(0, 16).replace("T", " ");
  return `${visibleName(name)}  ${found.size} bytes, changed ${changed}`;
}

export const listFilesHeader = describeTool({
  name: "list_files",
  kind: "read",
  isReadOnly: true,
  description: "Lists what is in a folder: files with their sizes, and folders with a slash at the end.",
  fields: {
    path: optional(text("The folder, from the working folder; without it the working folder itself.")),
  },
  title: ({ path: name }, translate) => (name ? translate("list", { name }) : translate("listHere")),
});

export const listFiles = defineTool({
  ...listFilesHeader,
  async run({ path: given = "." }, context) {
    const place = await authorizePath(context, given, "read", "list");
    const names: string[] = [];
    const folder = await opendir(place.path).catch((failure: unknown) => {
      throw fileFailure(place.name, failure);
    });
    for await (const { name } of folder) {
      context.signal.throwIfAborted();
      names.push(name);
    }
    // The transcript recognises this marker and localises it.
    if (!names.length) return { text: "(The folder is empty.)", shown: "empty directory" };
    // Sorted first: a part with holes would read as if files were missing.
    const shown = names.toSorted().slice(0, MAX_ENTRIES);
    const lines = await Promise.all(shown.map((name) => describe(place.path, name)));
    // The transcript takes each line for a path.
    const paths = shown.map((name) => visibleName(path.posix.join(place.name, name)));
    const rest = names.length - shown.length;
    if (rest > 0) lines.push(`(${rest} more come after these: search by name.)`);
    return { text: lines.join("\n"), shown: paths.join("\n") };
  },
});
