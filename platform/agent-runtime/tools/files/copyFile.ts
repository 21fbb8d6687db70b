import { stat } from "node:fs/promises";
import { isString } from "@corvane/client-sdk/validation/values.ts";
import type { Turn } from "../../sessions/turn.ts";
import { readBytes } from "../documents/documentJobs.ts";
import { copiedDocument } from "../documents/editedDocument.ts";
import { text } from "../input.ts";
import { openFile } from "./openFile.ts";
import { followLinks, isWithin } from "./paths.ts";
import { readNamed, showContents, shownText, type NamedFile } from "./namedFile.ts";
import { authorizePath, changedFile, isRunThere, previewOf, type Place } from "./places.ts";
import { forgetFile } from "./readParts.ts";
import { authorizeReplacement, replaceFile, versionOf } from "./replaceFile.ts";
import { defineTool, ToolFailure } from "../tool.ts";

/** The version that may be replaced: whatever is there when an earlier version is put back, as it is kept in turn. */
async function replaceableVersion(
  { session }: Turn,
  source: Place,
  place: Place,
): Promise<string | undefined> {
  if (!isWithin(await followLinks(session.outputFolder), source.path))
    return session.seenFiles.get(place.path) ?? session.knownFiles.get(place.path);
  const found = await stat(place.path).catch(() => undefined);
  return found && versionOf(found);
}

export const copyFile = defineTool({
  name: "copy_file",
  kind: "edit",
  isReadOnly: false,
  readsFirst: true,
  sharesQuestion: true,
  description:
    "Copies a file of any kind, such as an attachment to work on, a template to fill in, or an earlier version to put back. Any other file that it replaces must have been read before.",
  fields: {
    source: text(),
    path: text("Where the copy goes."),
  },
  title: ({ path: name }, translate) => translate("write", { name }),
  async run({ source: from, path: given }, context) {
    const { turn } = context;
    const source = await authorizePath(context, from, "read", "read");
    await using file = await openFile(source.path, source.name);
    let read: Promise<NamedFile> | undefined;
    const shown = async () => {
      const { bytes, size, sha256 } = await (read ??= readNamed(file, context.signal));
      return bytes ? shownText(bytes, context) : { size, sha256 };
    };
    await showContents(context, async () => new Map([[source.name, await shown()]]));
    if ((await isRunThere(context, given)) && !isString(await shown())) {
      throw new ToolFailure(
        "TOOL_PATH_PROTECTED",
        `Programs run what is there, and the user can't be shown what is in ${source.name}. Tell them to copy it themselves.`,
      );
    }
    const replaced = await authorizeReplacement(context, given, (found) =>
      replaceableVersion(turn, source, found),
    );
    const { place } = replaced;
    const bytes = (await read)?.bytes;
    const content =
      (await copiedDocument(async () => bytes ?? readBytes(file, source), source, place, context.signal)) ??
      bytes ??
      file.createReadStream({ start: 0, autoClose: false });
    const { change, remark } = await replaceFile(turn, replaced, content);
    const { session } = turn;
    // Whoever has copied a form hasn't read it, and may only copy over it again.
    if (/\.pdf$/i.test(place.path) && !session.knownFiles.has(source.path)) {
      forgetFile(session, place.path);
      session.seenFiles.set(place.path, turn.writtenVersions.get(place.path) ?? "");
    }
    return {
      text: `${place.name} is a copy of ${source.name} now.${remark}`,
      shown: "",
      output: previewOf(place),
      resources: changedFile(place, change),
    };
  },
});
