/*
 * Writes documents and PDFs into the cloud sandbox, and refuses where an existing file holds more
 * than the agent has seen of it. Both tools resolve the name, ask for the change permission and
 * hand their bytes to one replacing step. That step keeps the turn for the name while it reads the
 * old file, lets the check refuse, compares digests and gives back the new content. The digest of
 * what was written is noted last, under the same name.
 */
import { hash } from "node:crypto";
import { runOfficeJob } from "@corvane/office/officeJobs.ts";
import type { Session } from "../sessions/session.ts";
import type { Turn } from "../sessions/turn.ts";
import {
  checkPdfName,
  exportPdfHeader,
  isAsPrinted,
  print,
  showPrintable,
} from "../tools/documents/documentTools.ts";
import {
  CHANGE_IT,
  findSentOriginal,
  holdsMore,
  makeDocument,
  notReadNow,
  READ_IT,
  writeDocumentHeader,
} from "../tools/documents/writeDocument.ts";
import { noteWritten } from "../tools/files/readParts.ts";
import { defineTool } from "../tools/tool.ts";
import { Sandbox } from "./sandbox.ts";

/** What people have made isn't replaced by the less that a script, a text or a print would keep of it, nor gets a namesake. */
export async function checkDocument({ session, signal }: Turn, name: string, old: Buffer): Promise<void> {
  const { conversation, knownFiles } = session;
  const isPdf = /\.pdf$/i.test(name);
  // A PDF that was read to its end may be printed anew, wherever it lies.
  const isAsMade = (bytes: Buffer) =>
    isPdf
      ? isAsPrinted(bytes) || [...knownFiles.values()].includes(hash("sha256", bytes))
      : runOfficeJob("isAsMade", [bytes], signal);
  const isOwn = conversation.made.get(name) === hash("sha256", old);
  // An empty `old` means there is nothing to lose: `readOld` gives no bytes for a missing file.
  // The digest is compared first, so the costlier look into the bytes is taken only when the file
  // isn't the one recorded as made under this name.
  if (old.length > 0 && !isOwn && !(await isAsMade(old)))
    throw holdsMore(`${name} exists, and`, isPdf ? READ_IT : CHANGE_IT);
  // This runs even if the name is still free, so a new file can be refused as well.
  const sent = await findSentOriginal(session, name, isAsMade);
  if (sent)
    throw holdsMore(`The ${sent.name} that was sent to you`, isPdf ? READ_IT : `${CHANGE_IT}, where it lies`);
}

/** The conversation may go on after a restart. */
export const noteDocument = (session: Session, name: string, version: string): void =>
  session.record("documents.known", { documents: { [name]: version }, isInCloud: true });

/** Replaces only what the agent knows, as `replaceableVersion` sees to it on this computer. */
async function replaceDocument(turn: Turn, name: string, content: Uint8Array): Promise<void> {
  const { session } = turn;
  const sandbox = Sandbox.of(turn);
  // Whatever throws in here leaves the file as it was, because `revise` writes only after the
  // callback has returned.
  await sandbox.revise(name, async () => {
    const old = await sandbox.readOld(name);
    await checkDocument(turn, name, old);
    const version = hash("sha256", old);
    // Either record will do, but its digest must be that of the bytes just read. A file that was
    // changed since then counts as unknown.
    const isKnown = [session.knownFiles, session.conversation.documents].some(
      (known) => known.get(name) === version,
    );
    if (old.length > 0 && !isKnown) throw notReadNow(name);
    return { content };
  });
  const written = hash("sha256", content);
  noteWritten(session, name, written);
  noteDocument(session, name, written);
}

export const writeDocument = defineTool({
  ...writeDocumentHeader,
  async run(input, { turn, permits, signal }) {
    const name = Sandbox.of(turn).nameOf(input.path);
    const { bytes, remark } = await makeDocument(input, signal);
    await permits.require("change");
    await replaceDocument(turn, name, bytes);
    return { text: `${name} is written.${remark}`, shown: "", output: { previewPaths: [] } };
  },
});

export const exportPdf = defineTool({
  ...exportPdfHeader,
  async run({ source, path: given }, context) {
    const { turn, permits } = context;
    checkPdfName(given);
    const sandbox = Sandbox.of(turn);
    const [page, name] = [sandbox.nameOf(source), sandbox.nameOf(given)];
    const place = { path: page, name: page, isOutside: true };
    const bytes = await sandbox.read(page);
    await showPrintable(bytes, place, context);
    await permits.require("change");
    // Prints the bytes read before the question was asked, so a change of the source meanwhile
    // doesn't get into the PDF.
    const { pdf, remark } = await print(bytes, place, context);
    await replaceDocument(turn, name, pdf);
    return { text: `${name} is written.${remark}`, shown: "", output: { previewPaths: [] } };
  },
});
