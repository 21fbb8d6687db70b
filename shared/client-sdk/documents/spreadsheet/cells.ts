import { withLookAsText } from "../officeText.ts";
import { attributesOf, type XmlElement } from "../xml.ts";
import type { DefinedName } from "./formulas/calculate.ts";
import { shownFormula } from "./formulas/names.ts";
import { CellError, type Cell as Result } from "./formulas/values.ts";
import { attribute, decodeText, indexNumber, prefixed } from "./markup.ts";
import { NumberFormats, type ShownValue } from "./numberFormats.ts";

const scan = {
  formula: prefixed("f"),
  inlineString: prefixed("is"),
  name: prefixed("definedName"),
  properties: prefixed("workbookPr"),
  calculation: prefixed("calcPr"),
  sheet: prefixed("sheet"),
  readingAids: /<(\w+:)?rPh\b.*?<\/\1rPh>/gs,
  string: prefixed("si"),
  texts: prefixed("t"),
  value: prefixed("v"),
};

/** All that most cells hold. */
const PLAIN_VALUE = /^<v>([^<>]*)<\/v>$/;
/** A formula that has no result, or a zero. */
const WITHOUT_RESULT =
  /(?:<\/(?:\w+:)?f|<(?:\w+:)?f\s[^<>]*\/)>\s*(?:<\/(?:\w+:)?c>|<(?:\w+:)?v\s*(?:\/>|>\s*0?\s*<\/))/i;

export const isOn = (flag: string | undefined): boolean => flag === "1" || flag === "true";

/** Control characters are stored as "_x000D_", and such a text as "_x005F_x000D_". */
const unescapeText = (text: string) =>
  text.includes("_x")
    ? text.replace(/_x([\da-f]{4})_/gi, (_, code: string) => String.fromCharCode(Number.parseInt(code, 16)))
    : text;

/** Without the reading aids above Japanese and Chinese words, which would repeat them. */
export function stringItemText(xml: string): string {
  let text = "";
  for (const { content } of scan.texts.all(xml.includes("rPh") ? xml.replace(scan.readingAids, "") : xml))
    text += decodeText(content.replace(/<[^<>]*>/g, ""));
  return unescapeText(text);
}

export interface StoredCell {
  readonly style: number;
  readonly type: "number" | "text" | "boolean" | "error";
  /** Without a number format: a date is its number of days. */
  readonly value: string;
  readonly formula?: StoredFormula;
  /** Whether whoever opens the workbook has to calculate it. */
  readonly lacksResult: boolean;
}

interface StoredFormula {
  /** Without "=". Empty in a cell that it has been filled to. */
  readonly text: string;
  /** The same for all cells that it has been filled to. */
  readonly share?: string | undefined;
  readonly filledTo?: string | undefined;
}

function readFormula(element: XmlElement): StoredFormula {
  const text = shownFormula(decodeText(element.content));
  if (element.attributes.trim() === "") return { text };
  const attributes = attributesOf(element);
  return { text, share: attributes.get("si"), filledTo: attributes.get("ref")?.split(":")[1] };
}

export interface ShownCell extends ShownValue {
  readonly isNumber: boolean;
}

export interface WorkbookTexts {
  readonly workbook: string;
  readonly sharedStrings: string;
  readonly styles: string;
}

function definedNames(workbook: string): DefinedName[] {
  const sheets = Array.from(scan.sheet.all(workbook), (sheet) => attribute(sheet, "name")?.trim());
  return Array.from(scan.name.all(workbook), (element) => ({
    name: attribute(element, "name") ?? "",
    sheet: sheets[indexNumber(attribute(element, "localSheetId")) ?? -1],
    meaning: shownFormula(decodeText(element.content)),
  }));
}

/** Reads a workbook's cells, and words them as a spreadsheet program shows them. */
export class CellReader {
  readonly formats: NumberFormats;
  readonly countsFrom1904: boolean;
  /** What formulas name. */
  readonly names: readonly DefinedName[];
  readonly #strings: readonly string[];
  /** Some programs store zeros in place of results, and have them calculated where the workbook is opened. */
  readonly #isRecalculated: boolean;

  constructor(
    { workbook, sharedStrings, styles }: WorkbookTexts,
    { areDatesFixed = false, maxStrings = Infinity } = {},
  ) {
    this.countsFrom1904 = isOn(attribute(scan.properties.first(workbook), "date1904"));
    this.#isRecalculated = isOn(attribute(scan.calculation.first(workbook), "fullCalcOnLoad"));
    this.names = definedNames(workbook);
    this.formats = new NumberFormats(styles, this.countsFrom1904, areDatesFixed);
    this.#strings = Array.from(
      scan.string.all(withLookAsText(sharedStrings)).take(maxStrings),
      ({ content }) => stringItemText(content),
    );
  }

  /** Whether a sheet may have formulas to calculate. */
  lacksResults = (sheet: string): boolean => WITHOUT_RESULT.test(sheet);

  read({ content }: XmlElement, attributes: ReadonlyMap<string, string>): StoredCell {
    const type = attributes.get("t") ?? "n";
    const style = indexNumber(attributes.get("s")) ?? 0;
    if (type === "inlineStr") {
      const value = stringItemText(scan.inlineString.first(content)?.content ?? content);
      return { style, type: "text", value, lacksResult: false };
    }
    const plain = PLAIN_VALUE.exec(content)?.[1];
    const written = plain ?? scan.value.first(content)?.content;
    const stored = decodeText(written);
    if (type === "s")
      return {
        style,
        type: "text",
        value: this.#strings[indexNumber(stored) ?? -1] ?? "",
        lacksResult: false,
      };
    const formula = plain === undefined ? scan.formula.first(content) : undefined;
    const isZero = this.#isRecalculated && type === "n" && stored === "0";
    const hasResult = type === "str" ? written !== undefined : stored.trim() !== "" && !isZero;
    const cell = {
      style,
      lacksResult: formula !== undefined && !hasResult,
      ...(formula && { formula: readFormula(formula) }),
    };
    if (type === "b") return { ...cell, type: "boolean", value: stored === "1" ? "TRUE" : "FALSE" };
    if (type === "e") return { ...cell, type: "error", value: stored };
    const isNumber = type === "n" && stored.trim() !== "" && Number.isFinite(Number(stored));
    return { ...cell, type: isNumber ? "number" : "text", value: isNumber ? stored : unescapeText(stored) };
  }

  /** `result` is what has been calculated where none is stored. */
  show({ type, value, style }: StoredCell, result?: Result): ShownCell {
    const pattern = this.formats.patternOf(style);
    const shown = result ? result.value : type === "number" ? Number(value) : value;
    if (typeof shown === "number")
      return {
        ...this.formats.number(shown, pattern ?? this.formats.patternOfResult(shown, result?.format)),
        isNumber: true,
      };
    if (shown instanceof CellError) return { text: shown.message, isNumber: false };
    if (typeof shown === "boolean") return { text: shown ? "TRUE" : "FALSE", isNumber: false };
    return {
      ...(type === "text" ? this.formats.text(shown ?? "", pattern) : { text: shown ?? "" }),
      isNumber: false,
    };
  }
}
