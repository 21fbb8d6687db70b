import { stat } from "node:fs/promises";
import path from "node:path";
import { runOfficeJob } from "@corvane/office/officeJobs.ts";
import type { Turn } from "../../sessions/turn.ts";
import { openFile } from "../files/openFile.ts";
import { authorizePath, changedFile, previewOf, type Place } from "../files/places.ts";
import { replaceFile, versionOf } from "../files/replaceFile.ts";
import { text } from "../input.ts";
import { defineTool, ToolFailure, toToolFailure } from "../tool.ts";
import { decimalsField } from "./decimalsField.ts";
import { readBytes } from "./documentJobs.ts";

const MADE = [".docx", ".xlsx"] as const;

/** The conversation may go on after a restart. */
export const noteWritten = ({ session, writtenVersions }: Turn, { path: file }: Place): void =>
  session.record("documents.known", { documents: { [file]: writtenVersions.get(file) } });

/**
 * What the file holds now, if all of that came from here, though perhaps days ago. Last week's minutes, or what another
 * conversation has added, are replaced only by who has read them.
 */
export async function replaceableVersion(
  { session }: Turn,
  place: Place,
  isAsMade: (bytes: Buffer) => boolean | Promise<boolean>,
): Promise<string | undefined> {
  const found = await stat(place.path).catch(() => undefined);
  if (!found?.isFile() || !found.size) return undefined;
  const version = versionOf(found);
  if (session.knownFiles.get(place.path) === version) return version;
  const file = await openFile(place.path, place.name);
  try {
    const opened = versionOf(await file.stat());
    if (!(await isAsMade(await readBytes(file, place)))) return undefined;
    if (session.conversation.documents.get(place.path) === opened) return opened;
    throw new ToolFailure(
      "TOOL_FILE_CHANGED",
      `${place.name} exists, and you haven't read it as it is now. Read it, and write it with all that is to stay, or take another name for another document.`,
    );
  } finally {
    await file.close();
  }
}

export const writeDocument = defineTool({
  name: "write_document",
  kind: "edit",
  isReadOnly: false,
  readsFirst: true,
  description:
    "Makes a Word (.docx) or Excel (.xlsx) file from Markdown. Before it replaces one that isn't from this conversation, read that. In a workbook each heading names a sheet, and each line below it is a row, from row 1: numbers and dates become values, and =SUM(B2:B9)*0.19 a formula, always with English names and signs.",
  fields: {
    path: text("The file, from the working folder."),
    content: text("All that is to stand in it."),
    decimals: decimalsField,
  },
  title: ({ path: name }, translate) => translate("write", { name }),
  async run({ path: given, content, decimals }, context) {
    const { turn, signal } = context;
    const extension = MADE.find((each) => each === path.extname(given).toLowerCase());
    if (!extension)
      throw new ToolFailure("TOOL_INPUT_INVALID", `The name must end with ${MADE.join(" or ")}.`);
    const place = await authorizePath(context, given, "change", "write");
    const { bytes, remark: unsure } = await runOfficeJob("make", [content, extension, decimals], signal);
    const version = await replaceableVersion(turn, place, (old) => runOfficeJob("isAsMade", [old], signal));
    const { change, remark } = await replaceFile(turn, place, bytes, version).catch((failure: unknown) => {
      if (toToolFailure(failure).code !== "TOOL_FILE_CHANGED") throw failure;
      throw new ToolFailure(
        "TOOL_DOCUMENT_HOLDS_MORE",
        `${place.name} exists, and has more than Markdown can hold. Take another name.`,
      );
    });
    noteWritten(turn, place);
    const leftOut = /!\[[^\]]*\]\(/.test(content) ? " Its pictures are left out." : "";
    return {
      text: `${place.name} is written.${leftOut}${unsure}${remark}`,
      shown: "",
      output: previewOf(place),
      resources: changedFile(place, change),
    };
  },
});
