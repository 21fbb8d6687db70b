import path from "node:path";
import { runOfficeJob } from "@corvane/office/officeJobs.ts";
import type { Passage } from "@corvane/office/edit/passage.ts";
import { describeNearPassage } from "../files/nearPassage.ts";
import type { Place } from "../files/places.ts";
import { ToolFailure } from "../tool.ts";
import { documentTextOf, extensionOf, isDocument, unreadable } from "./documentJobs.ts";

const EDITED = [".docx", ".pptx", ".xlsx"];

const ownExtension = ({ path: file }: Place) => path.extname(file).toLowerCase();

export const isRichText = (file: string): boolean => /\.rtf$/i.test(file);

/** A copy under another name, such as a letter made from a template, which programs wouldn't open as it is. */
export async function copiedDocument(
  read: () => Promise<Buffer>,
  source: Place,
  copy: Place,
  signal: AbortSignal,
): Promise<Uint8Array | undefined> {
  const isOther = ownExtension(source) !== ownExtension(copy) && extensionOf(source) === extensionOf(copy);
  if (!isOther || !EDITED.includes(extensionOf(copy))) return undefined;
  return runOfficeJob("asKind", [await read(), ownExtension(copy)], signal).catch(unreadable(source, signal));
}

/** Rich text is stored as a text. */
export const isEditedInPlace = (file: string): boolean => isDocument(file) && !isRichText(file);

/** A document with a passage replaced, which is given as the document is read, and the result for the model. */
export async function editedDocument(bytes: Buffer, place: Place, passage: Passage, signal: AbortSignal) {
  const { name } = place;
  if (!EDITED.includes(extensionOf(place)))
    throw new ToolFailure(
      "TOOL_FILE_NOT_TEXT",
      `Passages can be replaced in text, Word, PowerPoint and Excel files, and ${name} is of an older or another format. run_script may be able to change it.`,
    );
  const edit = await runOfficeJob("edit", [bytes, ownExtension(place), passage], signal).catch(
    unreadable(place, signal),
  );
  if ("refusal" in edit) throw new ToolFailure("TOOL_INPUT_INVALID", edit.refusal);
  const { bytes: content, count } = edit;
  if (content) {
    const text = [`${name} is changed in ${count} place(s), and all else is as it was.`, edit.remark];
    return { content, text: text.filter(Boolean).join(" ") };
  }
  if (count > 1)
    throw new ToolFailure(
      "TOOL_PASSAGE_AMBIGUOUS",
      `The old passage stands there ${count} times. Give more of what is around it, or the line of its sheet or slide above it.`,
    );
  const near = describeNearPassage(await documentTextOf(bytes, place, signal), passage.old);
  throw new ToolFailure(
    "TOOL_PASSAGE_NOT_FOUND",
    `The old passage is not in ${name}, or goes on from one part to another: headers, footers, notes, sheets and slides are changed by themselves. ${near || "Read the file again."}`,
  );
}
