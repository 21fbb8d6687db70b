import { escapePattern } from "@corvane/client-sdk/text/patterns.ts";
import type { Locale } from "@corvane/localization/locales.ts";
import type { Passage } from "@corvane/office/edit/passage.ts";
import { readBytes } from "../documents/documentJobs.ts";
import { editedDocument, isEditedInPlace, isRichText } from "../documents/editedDocument.ts";
import { flag, optional, text } from "../input.ts";
import { openFile } from "./openFile.ts";
import { changedFile, previewOf, authorizePath, type Place } from "./places.ts";
import { describeNearPassage } from "./nearPassage.ts";
import { reviseFile, versionOf } from "./replaceFile.ts";
import { readStoredText, storeText, type StoredText } from "./storedText.ts";
import { MAIL } from "./unsearched.ts";
import { defineTool, describeTool, ToolFailure } from "../tool.ts";

const MAX_BYTES = 32 << 20;

const LINE_END = /\r\n?|\n/g;
const LINE_END_ONCE = /\r\n?|\n/;

/** Models write plain line feeds, whatever the file has. */
function passagePattern(passage: string): RegExp {
  const lines = passage.split(LINE_END).map(escapePattern);
  return new RegExp(lines.join("(?:\\r\\n?|\\n)"), "g");
}

const richText = (text: string): string =>
  text
    .replace(/[\\{}]/g, String.raw`\$&`)
    .replace(/\r\n?|\n/g, String.raw`\line `)
    .replace(/[^\0-\x7F]/g, (sign) => String.raw`\u${(sign.charCodeAt(0) << 16) >> 16}?`);

/** Agents read only the words of a ".rtf" file, unless they have written its marks themselves. */
const asStored = (passage: Passage, name: string): Passage =>
  !isRichText(name) || /[\\{}]/.test(passage.old)
    ? passage
    : { ...passage, old: richText(passage.old), new: richText(passage.new) };

/** The new content, and the result for the model. */
export function replacePassage(content: string, passage: Passage, name: string) {
  const { old, new: replacement, all = false } = asStored(passage, name);
  const found = old ? [...content.matchAll(passagePattern(old))] : [];
  if (found.length === 0) {
    const near =
      describeNearPassage(content, old) ||
      (MAIL.test(name)
        ? "Mails hold many texts encoded: only a program can change those."
        : "Read the file again.");
    throw new ToolFailure("TOOL_PASSAGE_NOT_FOUND", `The old passage is not in ${name}. ${near}`);
  }
  if (found.length > 1 && !all) {
    throw new ToolFailure(
      "TOOL_PASSAGE_AMBIGUOUS",
      `The old passage stands there ${found.length} times. Give more of what is around it.`,
    );
  }
  const [usualEnd = "\n"] = LINE_END_ONCE.exec(content) ?? [];
  const changed = content.replace(passagePattern(old), (passage) => {
    const [end] = LINE_END_ONCE.exec(passage) ?? [usualEnd];
    return replacement.replace(LINE_END, end);
  });
  return { content: changed, text: `${name} is changed in ${found.length} place(s).` };
}

async function readWhole({ path, name }: Place, locale: Locale): Promise<StoredText & { version: string }> {
  const file = await openFile(path, name);
  try {
    const found = await file.stat();
    if (found.size > MAX_BYTES) throw new ToolFailure("TOOL_FILE_TOO_LARGE", `${name} is too big to edit.`);
    return { ...(await readStoredText(await file.readFile(), name, locale)), version: versionOf(found) };
  } finally {
    await file.close();
  }
}

export const editFileHeader = describeTool({
  name: "edit_file",
  kind: "edit",
  isReadOnly: false,
  readsFirst: true,
  sharesQuestion: true,
  description:
    'Replaces a passage of a text, Word, PowerPoint or Excel file, which keeps all else. The old passage must stand there exactly as read_file gives it, a cell as "B13: 170", and only once unless all are to be replaced. Further lines in new are new rows or paragraphs, in Word files also tables, and "## Sheet: Name" with its cells or "## Slide 4" with its lines is a new one.',
  fields: {
    path: text(),
    old: text("Without line numbers."),
    new: text(),
    all: optional(flag()),
  },
  title: ({ path: name }, translate) => translate("edit", { name }),
});

export const editFile = defineTool({
  ...editFileHeader,
  async run(input, context) {
    const { session, locale } = context.turn;
    let outcome = "";
    const revise = async (place: Place) => {
      if (isEditedInPlace(place.path)) {
        await using file = await openFile(place.path, place.name);
        const version = versionOf(await file.stat());
        const edited = await editedDocument(await readBytes(file, place), place, input, context.signal);
        outcome = edited.text;
        return { content: edited.content, version };
      }
      const { content: old, encoding, version } = await readWhole(place, locale);
      const edited = replacePassage(old, input, place.name);
      outcome = edited.text;
      return { content: await storeText(edited.content, encoding, place.name), version };
    };
    const place = await authorizePath(context, input.path, "change", "edit", undefined, async (found) => {
      const isAsked = found.isOutside || session.approval === "always";
      // Of a file that hasn't been read, it would tell what is in there.
      const isRead = () =>
        [session.knownFiles, session.partlyReadFiles].some((files) => files.has(found.path));
      if (isAsked && isRead()) await revise(found);
    });
    const { change, remark } = await reviseFile(context.turn, place, () => revise(place));
    return {
      text: outcome + remark,
      shown: "",
      output: previewOf(place),
      resources: changedFile(place, change),
    };
  },
});
