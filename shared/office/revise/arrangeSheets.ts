import path from "node:path/posix";
import { attributesOf, decodeXmlEntities } from "@corvane/client-sdk/documents/xml.ts";
import { escapeHtml } from "@corvane/client-sdk/text/html.ts";
import { withOwnFormulas } from "../edit/sheet.ts";
import type { SheetPart } from "../edit/sheetEdit.ts";
import type { WorkbookParts } from "../edit/workbookParts.ts";

const MAIN = "xl/workbook.xml";
const TYPES = "[Content_Types].xml";
const SHEET = /<(?:\w+:)?sheet\s[^<>]*\/>/g;
const NAME = /<((?:\w+:)?definedName)\s([^<>]*)>([^<]*)<\/\1>/g;
const CELL_FORMULA = /<(?:x:)?f(?:\s[^<>]*)?>([^<]*)<\/(?:x:)?f>/g;
const FORMULA =
  /(<(?:\w+:)?(?:f|formula[12]?|definedName|calculatedColumnFormula|totalsRowFormula)(?:\s[^<>]*)?>)([^<]*!)([^<]*)(?=<)/g;

/** Gives the sheets that stand before cells other names. Between two, as in "Jan:Mar!B1", lie others. */
const eachSheetIn = (
  formula: string,
  rename: (names: readonly string[]) => readonly string[] | undefined,
): string =>
  formula.replace(
    /'((?:[^']|'')+)'!|(?<![\p{L}\p{N}_.\]])([\p{L}_][\p{L}\p{N}_.]*(?::[\p{L}_][\p{L}\p{N}_.]*)?)!/gu,
    (found, quoted?: string, plain = "") => {
      const names = rename((quoted?.replaceAll("''", "'") ?? plain).split(":"));
      return names ? `'${names.join(":").replaceAll("'", "''")}'!` : found;
    },
  );

/** The sheets that a workbook is to have. */
export type SheetOrder = readonly {
  readonly name: string;
  /** Its name until then. */
  readonly from: string;
}[];

export const isInOrder = (sheets: readonly SheetPart[], order: SheetOrder): boolean =>
  sheets.length === order.length &&
  order.every(({ name, from }, at) => name === from && sheets[at]?.name === name);

const nameOf = (element: string) => attributesOf({ attributes: element }).get("name") ?? "";

/** Whoever gets the file could still read what was on a deleted sheet, and what lay over it. */
function dropUnreachable(parts: WorkbookParts): void {
  const reached = new Set<string>();
  const reach = (part: string) => {
    for (const { target } of parts.related(part))
      if (!reached.has(target)) {
        reached.add(target);
        reach(target);
      }
  };
  reach("");
  const partOf = (name: string) =>
    path.basename(path.dirname(name)) === "_rels"
      ? path.join(name, "../..", path.basename(name, ".rels"))
      : name;
  const gone = parts.names.filter(
    (name) => !["", TYPES].includes(name) && !/^_rels\/|\/$/.test(name) && !reached.has(partOf(name)),
  );
  for (const name of gone) parts.changed.set(name, "");
  parts.change(TYPES, (xml) =>
    xml.replace(/<(?:\w+:)?Override\s[^<>]*>/g, (type) =>
      gone.includes((attributesOf({ attributes: type }).get("PartName") ?? "").slice(1)) ? "" : type,
    ),
  );
}

/**
 * Puts a workbook's sheets into this order under these names, and deletes all others. Formulas that name a deleted one keep
 * their results. False for a workbook that can't do without them.
 */
export function arrangeSheets(
  parts: WorkbookParts,
  sheets: readonly SheetPart[],
  wanted: SheetOrder,
): boolean {
  const names = Array.from(parts.read(MAIN).matchAll(SHEET), ([element]) => nameOf(element));
  const now = new Map(wanted.map(({ name, from }) => [from.toLowerCase(), name]));
  const places = new Map(
    names.map((name, at) => [String(at), String(wanted.findIndex(({ from }) => from === name))]),
  );
  const removed = sheets.filter(({ name }) => !now.has(name.toLowerCase()));
  // Pivot tables have a copy of what they count, and a chart may be a sheet.
  const isBound = removed.length > 0 && parts.names.some((name) => name.startsWith("xl/pivotCache/"));
  if (isBound || wanted.length === 0 || names.length !== sheets.length) return false;
  const ids = new Set(removed.map(({ part }) => part));
  const gone = parts.related(MAIN).flatMap(({ id, target }) => (ids.has(target) ? [id] : []));
  const goneNames = new Set<string>();
  const isGone = (formula: string) => {
    let is =
      goneNames.size > 0 &&
      (formula.match(/[\p{L}_][\p{L}\p{N}_.]*/gu) ?? []).some((word) => goneNames.has(word));
    eachSheetIn(formula, (names) => {
      is ||= names.some((name) => removed.some((sheet) => sheet.name.toLowerCase() === name.toLowerCase()));
      return undefined;
    });
    return is;
  };
  /** A sheet's name before a cell's, with the quotes that it may need. */
  const renamed = (formula: string) =>
    eachSheetIn(formula, (names) => {
      const own = names.map((name) => now.get(name.toLowerCase()) ?? name);
      return own.every((name, at) => name === names[at]) ? undefined : own;
    });
  for (const [, , attributes = "", formula = ""] of parts.read(MAIN).matchAll(NAME))
    if (isGone(decodeXmlEntities(formula))) goneNames.add(nameOf(attributes));
  for (const { part } of removed.length > 0 ? sheets : [])
    parts.change(part, (xml) =>
      withOwnFormulas(xml).replace(CELL_FORMULA, (element, formula: string) =>
        isGone(decodeXmlEntities(formula)) ? "" : element,
      ),
    );
  parts.changeEach(/^xl\/(?:workbook|(?:worksheets|charts|tables)\/[^/]+)\.xml$/, (xml) =>
    xml.replace(FORMULA, (_, tag: string, start: string, end: string) => {
      const formula = decodeXmlEntities(start + end);
      return tag + escapeHtml(isGone(formula) ? "#REF!" : renamed(formula));
    }),
  );
  parts.change(MAIN, (xml) => {
    const elements = new Map(Array.from(xml.matchAll(SHEET), ([element]) => [nameOf(element), element]));
    const arranged = wanted.map(({ name, from }) =>
      (elements.get(from) ?? "").replace(/( name=")[^"]*/, (_, start: string) => start + escapeHtml(name)),
    );
    // One of them has to be there for its readers.
    if (arranged.every((element) => /\sstate="\w*idden"/.test(element)))
      arranged[0] = arranged[0]?.replace(/\sstate="\w*"/, "") ?? "";
    const shown = arranged.findIndex((element) => !/\sstate="\w*idden"/.test(element));
    let at = 0;
    return xml
      .replace(SHEET, () => (at++ === 0 ? arranged.join("") : ""))
      .replace(/ (?:activeTab|firstSheet)="\d+"/g, "")
      .replace(/<(?:\w+:)?workbookView(?=[\s/>])/, (view) => `${view} activeTab="${shown}"`)
      .replace(NAME, (element, _tag, attributes: string, formula: string) => {
        const own = attributesOf({ attributes }).get("localSheetId");
        const place = own === undefined ? "" : places.get(own);
        if (place === "-1" || formula === "#REF!") return "";
        return element.replace(/( localSheetId=")\d+/, `$1${place}`);
      })
      .replace(/<((?:\w+:)?definedNames)>\s*<\/\1>/, "");
  });
  // Whatever is typed into one of several chosen sheets goes into all of them.
  for (const { part } of sheets)
    parts.change(part, (xml) => xml.replace(/(<(?:\w+:)?sheetView\s[^<>]*?) tabSelected="\w+"/g, "$1"));
  parts.change("xl/_rels/workbook.xml.rels", (xml) =>
    xml.replace(/<(?:\w+:)?Relationship\s[^<>]*>/g, (relation) =>
      gone.includes(attributesOf({ attributes: relation }).get("Id") ?? "") ? "" : relation,
    ),
  );
  // It lists the sheets' names, too.
  parts.change("docProps/app.xml", (xml) => xml.replace(/<(HeadingPairs|TitlesOfParts)>[^]*?<\/\1>/g, ""));
  if (removed.length > 0) dropUnreachable(parts);
  return true;
}
