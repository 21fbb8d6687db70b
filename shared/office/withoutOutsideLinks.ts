import { promisify } from "node:util";
import { gunzip } from "node:zlib";
import { decodePage } from "@corvane/client-sdk/text/decodePage.ts";
import { openZip, type ZipEntry } from "@corvane/client-sdk/zip/reader.ts";
import { writeZip } from "@corvane/client-sdk/zip/writer.ts";
import { harmlessPage, harmlessRichText, harmlessXml } from "./outsideLinks.ts";
import { decodeXml } from "./text/parts.ts";

const MAX_EXPANDED_BYTES = 512 * 1024 * 1024;
const MAX_DEPTH = 4;
const HEAD_LENGTH = 4096;

/** Where Office Open XML and OpenDocument files name what they load. */
const NAMING_PART = /\.rels$|(?:^|\/)(?:content|styles)\.xml$/i;
const XML_PART = /\.(?:xml|rels|vml)$/i;
const DECLARATION = '<?xml version="1.0" encoding="UTF-8"?>';
// oxlint-disable-next-line no-control-regex
const BINARY = /^(?!\xff\xfe|\xfe\xff).{0,16}?[\0-\x08\x0e-\x1f]/s;
/** The first tag of a markup, behind comments and declarations. */
function firstTag(markup: string): string {
  for (let at = markup.indexOf("<"); at >= 0; at = markup.indexOf("<", at)) {
    const isComment = markup.startsWith("<!--", at);
    const end = markup.indexOf(isComment ? "-->" : ">", at);
    if (end < 0 || !/[!?]/.test(markup[at + 1] ?? "")) return markup.slice(at, end < 0 ? undefined : end);
    at = end;
  }
  return "";
}

function decodeDeclared(bytes: Uint8Array): string {
  const xml = decodeXml(bytes);
  const encoding = /^\s*<\?xml[^>]*?\sencoding\s*=\s*["']([^"']+)/.exec(xml)?.[1] ?? "utf-8";
  const text = /^utf-(?:8|16)/i.test(encoding) ? xml : new TextDecoder(encoding).decode(bytes);
  // What office programs don't write, and what could hide an address.
  if (/\0|<!(?:ENTITY|ATTLIST)/.test(text)) throw new Error("OFFICE_PACKAGE_INVALID");
  return text;
}

async function changeXml(bytes: Uint8Array): Promise<Uint8Array> {
  const xml = decodeDeclared(bytes);
  const harmless = await harmlessXml(xml);
  // It is written as UTF-8, whatever it said before. Without a declaration, a document in one piece passes for plain text.
  return harmless === xml ? bytes : Buffer.from(harmless.replace(/^(?:\s*<\?xml[^>]*>)?/, DECLARATION));
}

interface Budget {
  bytes: number;
}

async function changePackage(bytes: Uint8Array, budget: Budget, depth: number): Promise<Uint8Array> {
  const entries = Array.from(openZip(bytes)).filter(({ isDirectory }) => !isDirectory);
  const changed = new Map<ZipEntry, Uint8Array>();
  for (const entry of entries) {
    const part = await entry.read(budget.bytes);
    budget.bytes -= part.length;
    const harmless = await change(part, budget, depth + 1, XML_PART.test(entry.name)).catch(
      (failure: unknown) => {
        if (NAMING_PART.test(entry.name)) throw failure;
        return new Uint8Array();
      },
    );
    if (harmless !== part) changed.set(entry, harmless);
  }
  if (changed.size === 0) return bytes;
  const parts = [];
  for (const entry of entries)
    parts.push({ name: entry.name, content: changed.get(entry) ?? (await entry.read(MAX_EXPANDED_BYTES)) });
  return writeZip(parts);
}

async function change(bytes: Uint8Array, budget: Budget, depth = 0, isXml = false): Promise<Uint8Array> {
  const head = Buffer.from(bytes.subarray(0, HEAD_LENGTH)).toString("latin1");
  if (depth > MAX_DEPTH) throw new Error("OFFICE_PACKAGE_INVALID");
  if (head.startsWith("PK")) return changePackage(bytes, budget, depth);
  if (head.startsWith("\x1f\x8b")) {
    const unpacked = await promisify(gunzip)(bytes, { maxOutputLength: budget.bytes });
    budget.bytes -= unpacked.length;
    const harmless = await change(unpacked, budget, depth + 1);
    return harmless === unpacked ? bytes : harmless;
  }
  if (/^\s*\{\\rt/.test(head)) {
    const rtf = Buffer.from(bytes).toString("latin1");
    const harmless = await harmlessRichText(rtf);
    return harmless === rtf ? bytes : Buffer.from(harmless, "latin1");
  }
  if (isXml) return changeXml(bytes);
  // Some programs read this as markup, too.
  if (/^(?:\0<|<\0)/.test(head)) throw new Error("OFFICE_PACKAGE_INVALID");
  if (BINARY.test(head)) return bytes;
  const text = /^\s*</.test(decodeXml(bytes.subarray(0, HEAD_LENGTH))) ? decodePage(bytes) : undefined;
  if (text === undefined) return bytes;
  const tag = firstTag(text);
  const isMarkup = !/^<html\b/i.test(tag) && /^<[\w.-]+:|\sxmlns/.test(tag);
  return isMarkup ? changeXml(bytes) : Buffer.from(await harmlessPage(text));
}

/**
 * A document in which whatever a program would load by itself from outside leads nowhere: also pictures of this
 * computer, which are nobody else's business. Hyperlinks stay. Everything that is handed to a program which reads
 * documents passes here, whatever the file is called. Older binary files stay as they are.
 */
export const withoutOutsideLinks = (bytes: Uint8Array): Promise<Uint8Array> =>
  change(bytes, { bytes: MAX_EXPANDED_BYTES });
