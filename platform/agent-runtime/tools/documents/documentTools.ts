import { hash } from "node:crypto";
import path from "node:path";
import type { PageImages } from "@corvane/client-sdk/documents/viewerPages.ts";
import { isString } from "@corvane/client-sdk/validation/values.ts";
import { runOfficeJob } from "@corvane/office/officeJobs.ts";
import { showContents, shownFile, shownText } from "../files/namedFile.ts";
import { openFile } from "../files/openFile.ts";
import { requireVision, showPictures } from "../files/pictures.ts";
import { authorizePath, changedFile, openedFile, previewOf, type Place } from "../files/places.ts";
import { authorizeReplacement, replaceFile } from "../files/replaceFile.ts";
import { count, optional, text } from "../input.ts";
import { defineTool, describeTool, ToolFailure, type ToolContext } from "../tool.ts";
import { callBroker, canShowPages } from "./brokers.ts";
import { extensionOf, failConversion, isDocument, readBytes, unreadable } from "./documentJobs.ts";
import { officePdf } from "./officePdf.ts";
import { noteWritten, replaceableVersion } from "./writeDocument.ts";

const MAX_PAGES = 4;
const MAX_OFFICE_BYTES = 25 * 1024 * 1024;
const MAX_HTML_BYTES = 32 * 1024 * 1024;
const OUTSIDE_PICTURE = /<img\s(?:[^>]*\s)?src\s*=\s*["']?(?!data:)[^\s"'>]/i;

async function readPlace(place: Place, maxBytes?: number): Promise<Buffer<ArrayBuffer>> {
  await using file = await openFile(place.path, place.name);
  return (await readBytes(file, place, maxBytes)) as Buffer<ArrayBuffer>;
}

interface ShownPages {
  readonly pageCount: number;
  /** As `data:` URLs. */
  readonly images: readonly string[];
}

async function drawHere(
  place: Place,
  startPage: number,
  maxPages: number,
  signal: AbortSignal,
): Promise<ShownPages | undefined> {
  const bytes = await readPlace(place);
  const pdf = extensionOf(place) === ".pdf" ? bytes : (await officePdf(bytes, place, signal))?.pdf;
  if (!pdf) return undefined;
  const { pageCount, images } = await runOfficeJob("pdfImages", [pdf, startPage, maxPages], signal).catch(
    unreadable(place, signal),
  );
  return { pageCount, images: images.map((image) => `data:image/png;base64,${image.toBase64()}`) };
}

/** Office packages go through the workspace's preview; what it doesn't take is drawn here. */
async function renderPages(
  place: Place,
  startPage: number,
  maxPages: number,
  { turn, signal }: ToolContext,
): Promise<ShownPages> {
  const workspaceId = turn.session.settings.documentWorkspaceId;
  const isPackage = [".docx", ".pptx", ".xlsx"].includes(extensionOf(place));
  if (!workspaceId || !canShowPages() || !isPackage)
    return (await drawHere(place, startPage, maxPages, signal)) ?? failConversion(place);
  const contentBase64 = (await readPlace(place, MAX_OFFICE_BYTES)).toString("base64");
  const name = path.basename(place.path, path.extname(place.path)) + extensionOf(place);
  const request = { workspaceId, name, contentBase64, startPage, maxPages };
  const response = await callBroker("PAGE", JSON.stringify(request), signal);
  if (!response.ok) {
    const code = await response.text();
    const drawn = await drawHere(place, startPage, maxPages, signal);
    if (drawn) return drawn;
    throw new ToolFailure(
      "TOOL_DOCUMENT_PAGES_UNAVAILABLE",
      `The pages of ${place.name} can't be shown (${code}). read_file gives its text.`,
      code,
    );
  }
  const { pageCount, pages } = (await response.json()) as PageImages<{ contentBase64: string }>;
  return { pageCount, images: pages.map((page) => `data:${page.mediaType};base64,${page.contentBase64}`) };
}

export const viewPages = defineTool({
  name: "view_pages",
  kind: "read",
  isReadOnly: true,
  description:
    "Shows pages of a PDF, Word, Excel or PowerPoint file as they look. Use it for layout, charts and scans, and to check a document that you made.",
  fields: {
    path: text(),
    from: optional(count("The first page.")),
    pages: optional(count(`How many, at most ${MAX_PAGES}.`)),
  },
  title: ({ path: name }, translate) => translate("read", { name }),
  async run({ path: given, from = 1, pages = MAX_PAGES }, context) {
    const place = await authorizePath(context, given, "read", "read");
    if (!isDocument(place.path))
      throw new ToolFailure("TOOL_INPUT_INVALID", `${place.name} has no pages. Use read_file.`);
    requireVision(context, place.name);
    const { pageCount, images } = await renderPages(place, from, Math.min(pages, MAX_PAGES), context);
    if (images.length === 0)
      throw new ToolFailure("TOOL_INPUT_INVALID", `${place.name} has only ${pageCount} page(s).`);
    const shown = await showPictures(images, place.name, context);
    const range = `Pages ${from} to ${from + images.length - 1} of ${pageCount}.`;
    return {
      ...shown,
      text: `${range} ${shown.text}`,
      resources: openedFile(place),
      output: previewOf(place),
    };
  },
});

/** A comment behind the PDF. Whoever changes the file changes its bytes, or writes behind that. */
const sealOf = (pdf: Uint8Array) => `\n%printed from HTML: ${hash("sha256", pdf)}\n`;
const SEAL_LENGTH = sealOf(Buffer.alloc(0)).length;

export const isAsPrinted = (bytes: Buffer): boolean =>
  bytes.subarray(-SEAL_LENGTH).toString("latin1") === sealOf(bytes.subarray(0, -SEAL_LENGTH));

const isPage = ({ path: file }: Place) => /\.(?:x?html?|svg)$/i.test(file);

export function checkPdfName(given: string): void {
  if (!/\.pdf$/i.test(given))
    throw new ToolFailure("TOOL_INPUT_INVALID", 'The name of a PDF ends with ".pdf".');
}

/** Shows what is to be printed, which must have a look. */
export async function showPrintable(bytes: Buffer, page: Place, context: ToolContext): Promise<void> {
  const { name } = page;
  if (extensionOf(page) === ".pdf") throw new ToolFailure("TOOL_INPUT_INVALID", `${name} is a PDF already.`);
  // Anything else would be printed as the signs that it is stored with.
  if (!isDocument(page.path) && !isPage(page)) {
    if (isString(shownText(bytes, context)))
      throw new ToolFailure(
        "TOOL_INPUT_INVALID",
        `${name} is a text without a layout. An HTML file gives it one, and can be printed.`,
      );
    throw saveItThere(name);
  }
  await showContents(context, async () => new Map([[name, await shownFile(bytes, page, context)]]));
}

const sealed = (pdf: Uint8Array) => Buffer.concat([pdf, Buffer.from(sealOf(pdf))]);

/** An HTML file as the desktop prints it, and an office file as it looks. */
export async function print(bytes: Buffer<ArrayBuffer>, page: Place, context: ToolContext) {
  const { name } = page;
  if (isDocument(page.path)) {
    const printed = await officePdf(bytes, page, context.signal);
    if (!printed) throw saveItThere(name);
    const remark = printed.isDrawn
      ? " It was drawn without an office program, and may differ a little from the original: look at its pages if you can, and tell the user."
      : "";
    return { pdf: sealed(printed.pdf), remark };
  }
  const response = await callBroker("PRINT", bytes, context.signal);
  if (!response.ok)
    throw new ToolFailure("TOOL_DOCUMENT_PRINT_FAILED", `Printing failed with status ${response.status}.`);
  const leftOut = OUTSIDE_PICTURE.test(bytes.toString())
    ? " Pictures that aren't data: URLs are left out."
    : "";
  return { pdf: sealed(await response.bytes()), remark: leftOut };
}

/** A text with the same words would lack the letterhead, the notes and the charts. */
const saveItThere = (name: string) =>
  new ToolFailure(
    "TOOL_DOCUMENT_PRINT_FAILED",
    `${name} can't be printed here as it looks. If it is a person's, tell the user to open it in the program that made it, and to save it as a PDF there. Only if you have made all of it yourself, lay the same out as an HTML file, and print that.`,
  );

export const exportPdfHeader = describeTool({
  name: "export_pdf",
  kind: "edit",
  isReadOnly: false,
  readsFirst: true,
  description:
    "Saves a Word, Excel or PowerPoint file as a PDF, as it looks, or prints an HTML file on A4, or on the size that its @page rule names. In HTML, scripts don't run and nothing is loaded: put styles inline, and pictures and fonts into data: URLs. Before it replaces a PDF that isn't from this conversation, read that.",
  fields: {
    source: text("The office file, or the HTML file in UTF-8."),
    path: text("The PDF to write."),
  },
  title: ({ path: name }, translate) => translate("write", { name }),
});

export const exportPdf = defineTool({
  ...exportPdfHeader,
  async run({ source, path: given }, context) {
    const { turn } = context;
    checkPdfName(given);
    const page = await authorizePath(context, source, "read", "read");
    const bytes = await readPlace(page, isPage(page) ? MAX_HTML_BYTES : undefined);
    await showPrintable(bytes, page, context);
    const replaced = await authorizeReplacement(context, given, (found) =>
      replaceableVersion(turn, found, isAsPrinted),
    );
    const { place } = replaced;
    const { pdf, remark: drawn } = await print(bytes, page, context);
    const { change, remark } = await replaceFile(turn, replaced, pdf);
    noteWritten(turn, place);
    return {
      text: `${place.name} is written.${drawn}${remark}`,
      shown: "",
      output: previewOf(place),
      resources: changedFile(place, change),
    };
  },
});
