import { readFile } from "node:fs/promises";
import path from "node:path";
import type { PrintJob } from "../../../platform/desktop-shell/index.ts";
import { lazy } from "../../shared/async/lazy.ts";

/** Beside the built host, or in `dist` for a run from source. */
const PLACES = [import.meta.dirname, path.join(import.meta.dirname, "../../../dist/host")];

const script = lazy(async () => {
  for (const place of PLACES) {
    const found = await readFile(path.join(place, "word-pages.js"), "utf8").catch(() => undefined);
    if (found !== undefined) return found;
  }
  throw new Error("DOCUMENT_PRINT_WORD_UNAVAILABLE");
});

/** All office files since 2007 are ZIP archives, and no page is one. */
export const isPackage = (bytes: Uint8Array): boolean => bytes[0] === 0x50 && bytes[1] === 0x4b;

/** An empty page, and what draws a Word file in it. */
export async function wordPages(bytes: Uint8Array): Promise<Pick<PrintJob, "html" | "draw">> {
  const html = Buffer.from("<!doctype html><meta charset=utf-8><body></body>");
  return { html, draw: `${await script.load()}\ndrawWord("${bytes.toBase64()}")` };
}
