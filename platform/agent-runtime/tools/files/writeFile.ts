import { isUtf8 } from "node:buffer";
import { readFile, stat } from "node:fs/promises";
import type { Session } from "../../sessions/session.ts";
import { text } from "../input.ts";
import { changedFile, previewOf, authorizePath, type Place } from "./places.ts";
import { replaceFile, versionOf } from "./replaceFile.ts";
import { defineTool, describeTool } from "../tool.ts";

export const writeFileHeader = describeTool({
  name: "write_file",
  kind: "edit",
  isReadOnly: false,
  description:
    "Writes a whole text file, with the folders that it needs. What was in it is lost, so you must have read it before. To change a part, use edit_file.",
  fields: {
    path: text("The file, from the working folder."),
    content: text("All that is to stand in the file."),
  },
  title: ({ path: name }, translate) => translate("write", { name }),
});

const MAX_COMPARED_BYTES = 1 << 20;

/** Lets the user see what changes. Only a version that the model knows is replaced. */
async function replacedText({ knownFiles }: Session, { path }: Place): Promise<object> {
  const found = await stat(path).catch(() => undefined);
  if (!found || found.size > MAX_COMPARED_BYTES || knownFiles.get(path) !== versionOf(found)) return {};
  const bytes = await readFile(path).catch(() => undefined);
  return bytes && isUtf8(bytes) ? { old: bytes.toString() } : {};
}

export const writeFile = defineTool({
  ...writeFileHeader,
  async run({ path: given, content }, context) {
    const { session } = context.turn;
    const place = await authorizePath(context, given, "change", "write", (found) =>
      replacedText(session, found),
    );
    const change = await replaceFile(session, place, content, session.knownFiles.get(place.path));
    return {
      text: `${place.name} is written.`,
      shown: "",
      output: previewOf(place),
      resources: changedFile(place, change),
    };
  },
});
