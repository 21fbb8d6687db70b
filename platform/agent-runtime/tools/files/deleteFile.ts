import { lstat, readdir, rmdir, unlink } from "node:fs/promises";
import path from "node:path";
import { moveToTrash } from "@corvane/node/trash.ts";
import { KeptDocuments } from "../commands/keptDocuments.ts";
import * as z from "zod/mini";
import { list, optional, text } from "../input.ts";
import { authorizeDeletions, changedFile, removedFile, type Place } from "./places.ts";
import { defineTool, ToolFailure, toToolFailure, type ToolContext } from "../tool.ts";

const given = (only: string | undefined, others: readonly string[]): string[] => [
  ...new Set([only ?? [], others].flat()),
];

/** Sequential, so that a large folder blocks nothing and its deletion can be cancelled midway. */
async function remove(file: string, signal: AbortSignal): Promise<void> {
  signal.throwIfAborted();
  if (!(await lstat(file)).isDirectory()) return unlink(file);
  for (const name of await readdir(file)) await remove(path.join(file, name), signal);
  await rmdir(file);
}

async function deletePlace({ turn, signal }: ToolContext, place: Place) {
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
  return {
    text: `${place.name} ${isFinal ? "is deleted" : "is in the system's trash now"}.`,
    files: isNew ? [removedFile(place.name) ?? []].flat() : (changedFile(place, "deleted")?.files ?? []),
  };
}

export const deleteFile = defineTool({
  name: "delete_file",
  kind: "delete",
  isReadOnly: false,
  readsFirst: true,
  sharesQuestion: true,
  description:
    "Moves files, or folders with all that is in them, to the system's trash. The user is asked first, once for all of a call.",
  fields: {
    path: optional(text()),
    paths: optional(list(z.string(), "In its place, to delete several.")),
  },
  title({ path: only, paths = [] }, translate) {
    const [name = "", ...others] = given(only, paths);
    const title = translate("delete", { name });
    return others.length > 0 ? translate("andMore", { name: title, count: String(others.length) }) : title;
  },
  async run({ path: only, paths = [] }, context) {
    const places = await authorizeDeletions(context, given(only, paths));
    if (places.length === 0) throw new ToolFailure("TOOL_INPUT_INVALID", "Name what is to be deleted.");
    const done: Awaited<ReturnType<typeof deletePlace>>[] = [];
    for (const place of places)
      done.push(
        await deletePlace(context, place).catch((failure: unknown) => {
          const { code, message } = toToolFailure(failure);
          throw new ToolFailure(code, [...done.map(({ text: each }) => each), message].join("\n"));
        }),
      );
    const files = done.flatMap((each) => each.files);
    return {
      text: done.map(({ text: each }) => each).join("\n"),
      shown: "",
      ...(files.length > 0 && { resources: { files } }),
    };
  },
});
