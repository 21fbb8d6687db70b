import path from "node:path/posix";
import { inflateRawSync } from "node:zlib";
import { attributesOf, XmlScanner } from "@corvane/client-sdk/documents/xml.ts";
import { openZip } from "@corvane/client-sdk/zip/reader.ts";

const MAX_EXPANDED_BYTES = 200 * 1024 * 1024;

/** Gives a part's text, which is empty for a part that is missing. */
export type ReadPart = (name: string) => string;

export function decodeXml(bytes: Uint8Array): string {
  const isWide = (first: number, second: number) => bytes[0] === first && bytes[1] === second;
  const encoding = isWide(0xff, 0xfe) ? "utf-16le" : isWide(0xfe, 0xff) ? "utf-16be" : "utf-8";
  return new TextDecoder(encoding).decode(bytes);
}

/** Opens a file that is a ZIP archive of XML parts, as office files are. */
export function openParts(bytes: Uint8Array, decode = decodeXml): ReadPart {
  const entries = new Map(openZip(bytes).map((entry) => [entry.name, entry]));
  let remaining = MAX_EXPANDED_BYTES;
  return (name) => {
    const content = entries.get(name)?.readSync(remaining, inflateRawSync) ?? new Uint8Array();
    remaining -= content.length;
    return decode(content);
  };
}

export interface Relationship {
  readonly id: string;
  readonly type: string;
  /** The name of the part that it points to. */
  readonly target: string;
}

const relationships = new XmlScanner("Relationship");

const relationshipAttributes = (read: ReadPart, part: string) =>
  Array.from(
    relationships.all(read(path.join(path.dirname(part), "_rels", `${path.basename(part)}.rels`))),
    attributesOf,
  );

export function relationshipsOf(read: ReadPart, part: string): Relationship[] {
  const folder = path.dirname(part);
  return relationshipAttributes(read, part).map((attributes) => {
    return {
      id: attributes.get("Id") ?? "",
      type: path.basename(attributes.get("Type") ?? ""),
      target: path.resolve("/", folder, attributes.get("Target") ?? "").slice(1),
    };
  });
}

/** The addresses that a part's texts open, by the ids that they name. */
export const addressesOf = (read: ReadPart, part: string): ReadonlyMap<string | undefined, string> =>
  new Map(
    relationshipAttributes(read, part)
      .filter((attributes) => attributes.get("TargetMode") === "External")
      .filter((attributes) => attributes.get("Type")?.endsWith("/hyperlink"))
      .map((attributes) => [attributes.get("Id"), attributes.get("Target") ?? ""]),
  );

/** Office programs make a link of each address that is typed, and write it out: "ann@a.de" opens "mailto:ann@a.de". */
export const typedAddress = (address: string): string =>
  address.replace(/^(?:mailto:|https?:\/\/)(?=.)/i, "").replace(/(?<=.)\/$/, "");

export const showsAddress = (text: string, address: string): boolean => text.includes(typedAddress(address));

/** For readers who can't point at a text to see what it opens. */
export const linkNote = (text: string, address = ""): string[] =>
  showsAddress(text, address) ? [] : [`Link at “${text}”: ${address}`];
