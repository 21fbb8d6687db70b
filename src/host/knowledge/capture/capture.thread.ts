import { createHash } from "node:crypto";
import { serveCalls, transferred } from "../../threads/calls.ts";
import type { EmbeddedImage } from "./document/images.ts";
import { writeDocument } from "./document/writeDocument.ts";
import type { ExtractedDocument, ImageAsset } from "./extraction/document.ts";
import { extract } from "./extraction/extract.ts";
import { captureFailure } from "./failure.ts";

/** More images than a capture has the time to fetch. */
const MAX_IMAGES = 1000;

/** What the host needs to know of an extracted page. Its blocks, of which there may be very many, stay here. */
export interface ExtractedPage extends Omit<ExtractedDocument, "blocks" | "text" | "schemaVersion"> {
  /** Whether there are more images than the assets name. */
  readonly hasMoreImages: boolean;
}

let extracted: ExtractedDocument | undefined;
let document: Uint8Array<ArrayBuffer> | undefined;
const images = new Map<string, EmbeddedImage>();

function extractPage(html: string, url: string): ExtractedPage {
  try {
    extracted = extract(html, url);
  } catch (failure) {
    // Elements that are nested too deeply exceed the stack.
    throw failure instanceof RangeError ? captureFailure("sourceTooLarge") : failure;
  }
  const { schemaVersion: _version, blocks: _blocks, text: _text, ...page } = extracted;
  const assets: readonly ImageAsset[] = page.assets.slice(0, MAX_IMAGES);
  return { ...page, assets, hasMoreImages: assets.length < page.assets.length };
}

const operations = {
  extract: extractPage,
  addImage: (id: string, image: EmbeddedImage): void => void images.set(id, image),
  /** Gives the document's SHA-256. */
  async write(): Promise<string> {
    document = await writeDocument(extracted ?? { blocks: [] }, images);
    return createHash("sha256").update(document).digest("hex");
  },
  take: () => transferred(document),
};

export type CaptureOperations = typeof operations;

serveCalls(operations);
