import path from "node:path/posix";
import { parseCellReference } from "@corvane/client-sdk/documents/spreadsheet/references.ts";
import { attributesOf, decodeXmlEntities } from "@corvane/client-sdk/documents/xml.ts";
import { escapeHtml } from "@corvane/client-sdk/text/html.ts";
import { addressesOf, showsAddress, typedAddress } from "../text/parts.ts";
import { SheetRows } from "./sheet.ts";
import type { WorkbookParts } from "./workbookParts.ts";

const STRINGS = "xl/sharedStrings.xml";
const STRING = /<((?:\w+:)?si)(?:\s[^<>]*)?(?:\/>|>[^]*?<\/\1\s*>)/g;
const LINK = /<((?:\w+:)?hyperlink)\s((?:"[^"]*"|'[^']*'|[^"'<>])*?)(?:\/>|>[^]*?<\/\1>)/g;
const NO_LINKS = /<((?:\w+:)?hyperlinks)(?:\s[^<>]*)?>\s*<\/\1>/g;
const RELATION = /<(?:\w+:)?Relationship\s(?:"[^"]*"|'[^']*'|[^"'<>])*>/g;

const relationsOf = (part: string) => path.join(path.dirname(part), "_rels", `${path.basename(part)}.rels`);

const textsIn = (xml: string): string =>
  Array.from(xml.matchAll(/<(?:\w+:)?t(?:\s[^<>]*)?>([^<]*)/g), ([, text = ""]) => text).join("");

/** What the cells say that open an address, by its id. */
function linkedTexts(xml: string, strings: readonly string[]): ReadonlyMap<string, readonly string[]> {
  const rows = new SheetRows(xml);
  const texts = new Map<string, string[]>();
  for (const [, , attributes = ""] of xml.matchAll(LINK)) {
    const link = attributesOf({ attributes });
    const { row = 0, column = 0 } = parseCellReference(link.get("ref")?.split(":")[0]) ?? {};
    const { content = "", attributes: own } = rows.cell(row, column) ?? {};
    const text = own?.get("t") === "s" ? strings[Number(/\d+/.exec(content)?.[0])] : textsIn(content);
    const id = link.get("r:id") ?? "";
    texts.set(id, [...(texts.get(id) ?? []), decodeXmlEntities(text ?? "").trim()]);
  }
  return texts;
}

/**
 * Where a cell says the mail address or page that it opens, it still does once it says another one: else a letter would go
 * to whoever stood there before. Addresses that nothing opens any more leave the file. Gives the ids of those that are said.
 */
export function followTexts(parts: WorkbookParts, part: string): ReadonlySet<string> {
  const said = new Set<string>();
  const addresses = addressesOf(parts.read, part);
  if (addresses.size === 0) return said;
  const strings = Array.from(parts.read(STRINGS).matchAll(STRING), ([string]) => textsIn(string));
  const before = linkedTexts(parts.original(part), strings);
  const now = linkedTexts(parts.read(part), strings);
  const changed = new Map<string, string | undefined>();
  for (const [id = "", address] of addresses) {
    const [old = "", text = ""] = [before, now].map((texts) => texts.get(id)?.join("\n"));
    const shown = typedAddress(address);
    const isAddress = /^\S+$/.test(text) && text.includes("@") === shown.includes("@");
    if (!parts.read(part).includes(`"${id}"`)) changed.set(id, undefined);
    else if (text !== old && typedAddress(old) === shown)
      changed.set(id, isAddress ? address.replace(shown, () => typedAddress(text)) : undefined);
    const opened = changed.has(id) ? changed.get(id) : address;
    if (opened !== undefined && text !== "" && showsAddress(text, opened)) said.add(id);
  }
  parts.change(relationsOf(part), (xml) =>
    xml.replace(RELATION, (relation) => {
      const id = attributesOf({ attributes: relation }).get("Id") ?? "";
      if (!changed.has(id)) return relation;
      const target = escapeHtml(changed.get(id) ?? "");
      return target && relation.replace(/(?<=\sTarget\s*=\s*)(?:"[^"]*"|'[^']*')/, () => `"${target}"`);
    }),
  );
  parts.change(part, (xml) =>
    xml
      .replace(LINK, (link, _name, attributes: string) => {
        const id = attributesOf({ attributes }).get("r:id") ?? "";
        return changed.has(id) && changed.get(id) === undefined ? "" : link;
      })
      .replace(NO_LINKS, ""),
  );
  return said;
}
