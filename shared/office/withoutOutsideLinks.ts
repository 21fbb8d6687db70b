import { setImmediate } from "node:timers/promises";
import { attributesOf } from "@corvane/client-sdk/documents/xml.ts";
import { openZip, type ZipEntry } from "@corvane/client-sdk/zip/reader.ts";
import { writeZip } from "@corvane/client-sdk/zip/writer.ts";
import { decodeXml } from "./text/parts.ts";

const MAX_EXPANDED_BYTES = 512 * 1024 * 1024;
const SLICE_LENGTH = 1024 * 1024;
const NOWHERE = "http://127.0.0.1:1/";

/** Where Office Open XML and OpenDocument files name what they load. */
const NAMING_PART = /\.rels$|(?:^|\/)(?:content|styles)\.xml$/i;
/** No value holds a "<", so that nothing in a comment can hide the next element. */
const TAG = /<(?:[\w.-]+:)?([\w.-]+)(?=\s)(?:"[^"<]*"|'[^'<]*'|[^<>"'])*>/g;
const ADDRESS = /(?<=\s)((?:[\w.-]+:)?href|Target)\s*=\s*(?:"([^"]*)"|'([^']*)')/g;
const FOLLOWED_BY_READERS = /^(?:a|event-listener|area-\w+)$/;
const OUTSIDE =
  /^\s*(?:(?!vnd\.sun\.star\.(?:Package|GraphicObject|EmbeddedObject):)[a-z][\w+.-]*:|[/\\])|(?:^|[/\\])\.\.(?:[/\\]|$)/i;

function leadNowhere(tag: string, name: string): string {
  if (!/href|TargetMode/.test(tag)) return tag;
  const attributes = attributesOf({ attributes: tag });
  if (name === "Relationship") {
    const isLoaded =
      attributes.get("TargetMode") === "External" && !attributes.get("Type")?.endsWith("/hyperlink");
    return isLoaded ? tag.replace(ADDRESS, `$1="${NOWHERE}"`) : tag;
  }
  if (FOLLOWED_BY_READERS.test(name)) return tag;
  return tag.replace(ADDRESS, (whole, attribute: string) =>
    OUTSIDE.test(attributes.get(attribute) ?? "") ? `${attribute}="${NOWHERE}"` : whole,
  );
}

function decode(bytes: Uint8Array): string {
  const xml = decodeXml(bytes);
  const encoding = /^\s*<\?xml[^>]*?\sencoding\s*=\s*["']([^"']+)/.exec(xml)?.[1] ?? "utf-8";
  const text = /^utf-(?:8|16)/i.test(encoding) ? xml : new TextDecoder(encoding).decode(bytes);
  // What office programs don't write, and what could hide an address.
  if (/\0|<!(?:ENTITY|ATTLIST)/.test(text)) throw new Error("OFFICE_PACKAGE_INVALID");
  return text;
}

/**
 * An Office Open XML or OpenDocument file in which whatever a program would load by itself from outside leads
 * nowhere: also pictures of this computer, which are nobody else's business. Hyperlinks stay.
 */
export async function withoutOutsideLinks(bytes: Uint8Array): Promise<Uint8Array> {
  const entries = Array.from(openZip(bytes)).filter(({ isDirectory }) => !isDirectory);
  const changed = new Map<ZipEntry, string>();
  for (const entry of entries) {
    if (!NAMING_PART.test(entry.name)) continue;
    const xml = decode(await entry.read(MAX_EXPANDED_BYTES));
    let harmless = "";
    for (let start = 0; start < xml.length;) {
      const next = xml.indexOf("<", start + SLICE_LENGTH);
      const end = next < 0 ? xml.length : next;
      harmless += xml.slice(start, end).replace(TAG, leadNowhere);
      start = end;
      if (next >= 0) await setImmediate();
    }
    // It is written as UTF-8, whatever it said before.
    if (harmless !== xml) changed.set(entry, harmless.replace(/^\s*<\?xml[^>]*>/, ""));
  }
  if (changed.size === 0) return bytes;
  const parts = [];
  for (const entry of entries)
    parts.push({ name: entry.name, content: changed.get(entry) ?? (await entry.read(MAX_EXPANDED_BYTES)) });
  return writeZip(parts);
}
