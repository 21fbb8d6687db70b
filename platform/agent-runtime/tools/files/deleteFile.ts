import { lstat, readdir, rmdir, unlink } from "node:fs/promises";
import path from "node:path";
import { moveToTrash } from "@corvane/node/trash.ts";
import { KeptDocuments } from "../commands/keptDocuments.ts";
import { text } from "../input.ts";
import { authorizePath, changedFile, removedFile } from "./places.ts";
import { defineTool, ToolFailure } from "../tool.ts";

/** Sequential, so that a large folder blocks nothing and its deletion can be cancelled midway. */
async function remove(file: string, signal: AbortSignal): Promise<void> {
  signal.throwIfAborted();
  if (!(await lstat(file)).isDirectory()) return unlink(file);
  for (const name of await readdir(file)) await remove(path.join(file, name), signal);
  await rmdir(file);
}

export const deleteFile = defineTool({
  name: "delete_file",
  kind: "delete",
  isReadOnly: false,
  readsFirst: true,
  description:
    "Moves a file, or a folder with all that is in it, to the system's trash. The user is asked first.",
  fields: { path: text("The file or folder, from the working folder.") },
  title: ({ path: name }, translate) => translate("delete", { name }),
  async run({ path: given }, context) {
    const { turn, signal } = context;
    const place = await authorizePath(context, given, "delete", "delete");
    const isFinal = turn.session.settings.isBackground && !place.isOutside;
    if (isFinal) await remove(place.path, signal);
    else
      await moveToTrash(process.platform, process.env, place.path).catch((failure: Error) => {
        throw new ToolFailure(
          "TOOL_FAILED",
          `${place.name} is not deleted, because the system's trash doesn't take it: ${failure.message}`,
        );
      });
    KeptDocuments.of(turn).forget(place.path);
    const isNew = turn.changes.get(place.path) === "created";
    turn.changes.delete(place.path);
    const resources = isNew
      ? { files: [removedFile(place.name) ?? []].flat() }
      : changedFile(place, "deleted");
    const outcome = isFinal ? "is deleted" : "is in the system's trash now";
    return { text: `${place.name} ${outcome}.`, shown: "", resources };
  },
});
