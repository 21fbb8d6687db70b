import type { FileHandle } from "node:fs/promises";
import path from "node:path";
import { documentExtension } from "@corvane/client-sdk/files/documentPreview.ts";
import { workbenchAttachmentMediaType } from "@corvane/client-sdk/files/mediaTypes.ts";
import {
  convertLegacyOfficeDocument,
  officeCounterpart,
  officeExtension,
} from "@corvane/office/convertToPdf.ts";
import { READABLE, runOfficeJob } from "@corvane/office/officeJobs.ts";
import type { Place } from "../files/places.ts";
import { ToolFailure, type ToolContext } from "../tool.ts";
import { callBroker, canConvert, canPrint } from "./brokers.ts";

const MAX_DOCUMENT_BYTES = 100 * 1024 * 1024;

export const extensionOf = ({ path: file }: Place): string => documentExtension(file);

export const isDocument = (file: string): boolean =>
  /\.pdf$/i.test(file) || officeExtension(workbenchAttachmentMediaType(file)) !== undefined;

const waysToMake = () => [
  "write_document makes .docx and .xlsx files from Markdown",
  ...(canPrint() ? ["export_pdf makes PDF files from HTML and office files"] : []),
  "run_script makes others",
];

/** Text under such a name would open in no program. */
export function refuseDocument(file: string, ways: readonly string[] = waysToMake()): void {
  // Of those, rich text alone is written as text.
  if (!isDocument(file) || /\.rtf$/i.test(file)) return;
  throw new ToolFailure(
    "TOOL_FILE_NOT_TEXT",
    `${path.basename(file)} can't be written as text: no program would open it. ${ways.join(". ")}.`,
  );
}

export async function readBytes(
  file: FileHandle,
  { name }: Place,
  maxBytes = MAX_DOCUMENT_BYTES,
): Promise<Buffer> {
  if ((await file.stat()).size > maxBytes)
    throw new ToolFailure("TOOL_FILE_TOO_LARGE", `${name} has more than ${maxBytes} bytes.`);
  return file.readFile();
}

export const failConversion = ({ name }: Place): never => {
  throw new ToolFailure(
    "TOOL_DOCUMENT_UNREADABLE",
    `${name} could not be converted: this format needs LibreOffice, or the file is damaged.`,
  );
};

export const officeDocument = (bytes: Uint8Array, place: Place) => ({
  bytes,
  mediaType: workbenchAttachmentMediaType(place.path),
});

export const unreadable =
  ({ name }: Place, signal: AbortSignal) =>
  (): never => {
    signal.throwIfAborted();
    const way = /\.pdf$/i.test(name) ? " With its password, run_script can save a copy that needs none." : "";
    throw new ToolFailure(
      "TOOL_DOCUMENT_UNREADABLE",
      `${name} can't be read: it is damaged, encrypted or too large.${way}`,
    );
  };

export const readDocumentText = async (file: FileHandle, place: Place, { turn, signal }: ToolContext) =>
  documentTextOf(await readBytes(file, place), place, signal, turn.session.settings.documentWorkspaceId);

/** For an older document whose text can be read here, too. */
const MAX_WAIT_MS = 30_000;

/** By the workspace's server. */
async function convertOnServer(
  bytes: Buffer,
  extension: string,
  workspaceId: string | undefined,
  signal: AbortSignal,
): Promise<Uint8Array | undefined> {
  if (workspaceId === undefined || !canConvert()) return undefined;
  const request = { workspaceId, extension: extension.slice(1), contentBase64: bytes.toString("base64") };
  const limits = READABLE.includes(extension) ? [signal, AbortSignal.timeout(MAX_WAIT_MS)] : [signal];
  try {
    const response = await callBroker("CONVERT", JSON.stringify(request), AbortSignal.any(limits));
    return response.ok ? await response.bytes() : undefined;
  } catch {
    signal.throwIfAborted();
    return undefined;
  }
}

/** Not what is only called so, such as a web page. */
const isOlderWord = (bytes: Buffer, extension: string) =>
  extension === ".doc" && bytes.readUInt32BE(0) === 0xd0cf11e0;

/** Office programs store a file with a password in the form of older ones. */
const isLocked = (bytes: Buffer) => bytes.includes("EncryptedPackage", 0, "utf16le");

/** With a workspace, its server reads what takes an office suite. */
export async function documentTextOf(
  bytes: Buffer,
  place: Place,
  signal: AbortSignal,
  workspaceId?: string,
): Promise<string> {
  const extension = extensionOf(place);
  const counterpart = officeCounterpart(extension);
  if (/^\.(?:docx|pptx|xlsx)$/.test(extension) && bytes[0] === 0xd0 && isLocked(bytes))
    throw new ToolFailure(
      "TOOL_DOCUMENT_UNREADABLE",
      `${place.name} opens only with its password, in an office program. Ask the user for a copy that was saved without one.`,
    );
  const isWord = bytes.length > 4 && isOlderWord(bytes, extension);
  // An office suite tells more of an older file, such as its clauses' numbers and tracked changes.
  const modern =
    counterpart &&
    ((await convertLegacyOfficeDocument(officeDocument(bytes, place))) ??
      (isWord || extension === ".ppt"
        ? await convertOnServer(bytes, extension, workspaceId, signal)
        : undefined));
  if (!modern && !READABLE.includes(extension)) failConversion(place);
  const source = modern ? ([modern, `.${counterpart}`] as const) : ([bytes, extension] as const);
  const text = await runOfficeJob("text", [...source], signal).catch(unreadable(place, signal));
  if (!text && extension === ".pptx")
    return "(It has no slides yet. In a .pptx file, edit_file adds them if the old passage is empty.)";
  if (!text) return "(The document has no text.)";
  return (isWord || extension === ".odt") && !modern
    ? `(The numbers of its lists and clauses can't be read here.)\n\n${text}`
    : text;
}
