/*
 * Looks over the calculated sheets and the way their numbers were read, and words what the agent
 * should know. Doubts about numbers come first, then a failed formula, then a sum that skips
 * texts. Every sentence begins with a space so that they can be joined, and with nothing to tell
 * the result is empty.
 */
import type { SourceSheet } from "@corvane/client-sdk/documents/spreadsheet/formulas/calculate.ts";
import { cellReference, parseCellReference } from "@corvane/client-sdk/documents/spreadsheet/references.ts";
import type { Notation } from "./cellValues.ts";

/**
 * Takes calls without inner parentheses. SUMIF doesn't match, as "(" must follow the name.
 */
const SUMS = /\b(?:AVERAGE|MAX|MEDIAN|MIN|SUM)\(([^()]*)\)/gi;
/**
 * Splits "'Day 1'!A2:A3" into sheet, first and last cell; the sheet and the last cell may be
 * absent.
 */
const RANGE = /^(?:(.+)!)?([^!:]+)(?::([^!:]+))?$/;
const ERROR = /^#(?:[A-Z]+[!?]|N\/A|DIV\/0!)$/;
/** "8h", "5 kg" or "~20". */
const HOLDS_NUMBER = /^[^\p{L}\d]{0,3}\d/u;

const firstOf = (texts: readonly string[]) => texts.slice(0, 3).join(" and ");

/**
 * Numbers in doubt go before a guess, and just one of the two is told.
 */
function remarkOnNumbers({ unsure, decimals: { guessed } }: Notation): string {
  if (unsure.length > 0)
    return ` ${firstOf(unsure)} may be thousands or decimals, so such numbers stay texts, which formulas leave out. Write the file again with "decimals".`;
  return guessed === undefined
    ? ""
    : ` ${guessed} counts as ${guessed.replace(".", "")}. If these are decimals, write the file again with "decimals".`;
}

/** A sum without its "5 kg" looks like any other. */
function remarkOnFormulas(sheets: readonly SourceSheet[], { unsure }: Notation): string {
  const cells = sheets.flatMap(({ name, rows }) =>
    rows.flatMap((row, at) =>
      row.map((cell, column) => ({ ...cell, sheet: name.toLowerCase(), row: at + 1, column: column + 1 })),
    ),
  );
  const formulas = cells.filter(({ formula }) => formula !== undefined);
  const failed = formulas.find(({ value }) => ERROR.test(String(value)));
  const failure = failed ? ` ${cellReference(failed)} says ${failed.value}.` : "";
  // Bold texts are left out, and so are those that the remark on numbers has already named.
  const texts = cells.filter(
    ({ value, formula, isBold }) =>
      formula === undefined &&
      !isBold &&
      typeof value === "string" &&
      HOLDS_NUMBER.test(value) &&
      !unsure.includes(value),
  );
  if (texts.length === 0) return failure;
  const textsIn = (range: string, own: string) => {
    // A single cell is a range that ends where it begins. A reference that can't be parsed holds
    // no texts, and one without a sheet means the formula's own.
    const [, sheet, first, last = first] = RANGE.exec(range.trim()) ?? [];
    const [start, end] = [parseCellReference(first), parseCellReference(last)];
    const name = sheet?.replace(/^'|'$/g, "").toLowerCase() ?? own;
    const isIn = (part: "row" | "column", place: (typeof texts)[number]) =>
      start && end && place[part] >= start[part] && place[part] <= end[part];
    return texts.filter((text) => text.sheet === name && isIn("row", text) && isIn("column", text));
  };
  // Stops at the first formula that skips something.
  for (const { formula = "", sheet, ...place } of formulas) {
    const ranges = Array.from(formula.matchAll(SUMS), ([, given = ""]) => given.split(",")).flat();
    const left = ranges.flatMap((range) => textsIn(range, sheet)).map(({ value }) => `"${value}"`);
    if (left.length > 0)
      return `${failure} ${cellReference(place)} leaves out ${firstOf(left)}, which are texts: write plain numbers, and their unit into the heading.`;
  }
  return failure;
}

/** For the agent: what it can't see of the workbook that it has made. */
export const remarkOn = (sheets: readonly SourceSheet[], notation: Notation): string =>
  remarkOnNumbers(notation) + remarkOnFormulas(sheets, notation);
