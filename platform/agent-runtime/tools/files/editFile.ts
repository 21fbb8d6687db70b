import { isUtf8 } from "node:buffer";
import { flag, optional, text } from "../input.ts";
import { openFile } from "./openFile.ts";
import { changedFile, previewOf, authorizePath, type Place } from "./places.ts";
import { replaceFile, versionOf } from "./replaceFile.ts";
import { defineTool, describeTool, ToolFailure } from "../tool.ts";

const MAX_BYTES = 32 << 20;

export function decodeForEditing(bytes: Buffer, name: string): string {
  if (isUtf8(bytes)) return bytes.toString();
  throw new ToolFailure("TOOL_FILE_NOT_TEXT", `${name} is no UTF-8 text: editing would damage it.`);
}

/** The new content, and the result for the model. */
export function replacePassage(
  content: string,
  { old, new: replacement, all = false }: { old: string; new: string; all?: boolean },
  name: string,
) {
  // Models write plain line feeds, whatever the file has.
  const fit = (passage: string) =>
    content.includes("\r\n") ? passage.replaceAll(/\r?\n/g, "\r\n") : passage;
  const parts = old ? content.split(fit(old)) : [];
  if (parts.length < 2)
    throw new ToolFailure(
      "TOOL_PASSAGE_NOT_FOUND",
      `The old passage is not in ${name}. Read the file again.`,
    );
  if (parts.length > 2 && !all) {
    throw new ToolFailure(
      "TOOL_PASSAGE_AMBIGUOUS",
      `The old passage stands there ${parts.length - 1} times. Give more of what is around it.`,
    );
  }
  return {
    content: parts.join(fit(replacement)),
    text: `${name} is changed in ${parts.length - 1} place(s).`,
  };
}

async function readWhole({ path, name }: Place): Promise<{ content: string; version: string }> {
  const file = await openFile(path, name);
  try {
    const found = await file.stat();
    if (found.size > MAX_BYTES) throw new ToolFailure("TOOL_FILE_TOO_LARGE", `${name} is too big to edit.`);
    return { content: decodeForEditing(await file.readFile(), name), version: versionOf(found) };
  } finally {
    await file.close();
  }
}

export const editFileHeader = describeTool({
  name: "edit_file",
  kind: "edit",
  isReadOnly: false,
  description:
    "Replaces a passage of a text file. The old passage must stand there exactly as given, and only once unless all are to be replaced.",
  fields: {
    path: text("The file, from the working folder."),
    old: text("The passage as it stands in the file, without line numbers."),
    new: text("What is to stand in its place."),
    all: optional(flag("Whether every such passage is replaced.")),
  },
  title: ({ path: name }, translate) => translate("edit", { name }),
});

export const editFile = defineTool({
  ...editFileHeader,
  async run(input, context) {
    const place = await authorizePath(context, input.path, "change", "edit");
    const { content, version } = await readWhole(place);
    const edited = replacePassage(content, input, place.name);
    await replaceFile(context.turn.session, place, edited.content, version);
    return {
      text: edited.text,
      shown: "",
      output: previewOf(place),
      resources: changedFile(place, "modified"),
    };
  },
});
