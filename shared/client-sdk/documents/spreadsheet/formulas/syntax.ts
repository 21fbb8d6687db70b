/**
 * Excel calls a workbook damaged if a single formula can't be read. So the usual slips are mended, and what is no
 * formula even then stays a text.
 */

const QUOTED = String.raw`"(?:[^"]|"")*"`;
const QUOTED_SHEET = String.raw`'(?:[^']|'')+'!`;
/**
 * Texts, quoted names and array constants are matched first and have no group, so they are put
 * back unchanged. The ";" in "{1;2}" thus still separates rows.
 */
const OUTSIDE_TEXTS = new RegExp(
  String.raw`${QUOTED}|'(?:[^']|'')+'|\{[^{}]*\}|([（），；;：“”＝＋－×÷≥≤≠])`,
  "g",
);

const SHEETS = new RegExp(`${QUOTED}|${QUOTED_SHEET}`, "g");

const SIGNS = new Map(
  Object.entries({
    "（": "(",
    "）": ")",
    "，": ",",
    "；": ",",
    ";": ",",
    "：": ":",
    "“": '"',
    "”": '"',
    "＝": "=",
    "＋": "+",
    "－": "-",
    "×": "*",
    "÷": "/",
    "≥": ">=",
    "≤": "<=",
    "≠": "<>",
  }),
);

/**
 * Sticky, so a token must start exactly where the last one ended. A name followed by "(" is tried
 * as a call before it can pass as an operand.
 */
const TOKEN = new RegExp(
  String.raw`\s*(?:(?<call>[\p{L}_][\p{L}\p{N}_.]*)\(` +
    String.raw`|(?<operand>${QUOTED}|\{[^{}]*\}|#(?:N/A|[A-Z]+[!?]|DIV/0!)` +
    String.raw`|(?:(?<sheet>${QUOTED_SHEET}|[\p{L}_][\p{L}\p{N}_.]*!))?[$\p{L}_][$\p{L}\p{N}_.]*` +
    String.raw`|(?:\d+\.?\d*|\.\d+)(?:e[-+]?\d+)?)` +
    String.raw`|(?<sign><>|<=|>=|[-+*/^%(),&=<>:#]))\s*`,
  "iuy",
);

/**
 * Walks the tokens once, tracking whether an operand is due and which brackets are open. In
 * "SUM(1,,2)" the second comma finds an operand due, but passes because it follows a comma inside
 * a call.
 */
function isFormula(formula: string, hasSheet: (name: string) => boolean): boolean {
  const open: ("call" | "group")[] = [];
  let [needsOperand, before] = [true, ""];
  TOKEN.lastIndex = 0;
  // Where no token matches, the groups are empty and the check for an empty sign returns, before
  // `at` could fall back to 0.
  for (let at = 0; at < formula.length; at = TOKEN.lastIndex) {
    const { call, operand, sheet, sign = "" } = TOKEN.exec(formula)?.groups ?? {};
    const isStart = call !== undefined || operand !== undefined || sign === "(";
    // Two operands side by side, as in "1 2", lack an operator.
    if (isStart && !needsOperand) return false;
    if (sheet !== undefined && !hasSheet(sheet.slice(0, -1).replace(/^'|'$/g, "").replaceAll("''", "'")))
      return false;
    if (call !== undefined || sign === "(") open.push(call === undefined ? "group" : "call");
    else if (operand !== undefined) needsOperand = false;
    else if (sign === ")" || sign === ",") {
      // A closing bracket ends the innermost level, a comma only looks at it.
      const isIn = sign === ")" ? open.pop() : open.at(-1);
      // An argument may be empty.
      if (needsOperand && !(isIn === "call" && /^(?:call|,)$/.test(before))) return false;
      // Commas separate arguments only, so "(A1,B1)" is refused, as is a bracket that was never
      // opened.
      if (isIn === undefined || (sign === "," && isIn === "group")) return false;
      needsOperand = sign === ",";
    } else if (sign === "%" || sign === "#") {
      // These follow a complete operand, as in "5%", and leave it complete.
      if (needsOperand) return false;
    } else if (sign === "" || (needsOperand && !/^[-+]$/.test(sign))) return false;
    else needsOperand = true;
    before = call === undefined ? sign : "call";
  }
  // "1+" still waits for an operand and "(1" for its bracket. An empty formula fails too.
  return !needsOperand && open.length === 0;
}

const escaped = (text: string) => text.replace(/[\\^$.*+?()[\]{}|]/g, String.raw`\$&`);

/** In Excel. */
const MAX_FORMULA_LENGTH = 8_192;

/** Takes and gives formulas without "=". Nothing for what is none. A sheet may be named as its heading is. */
export function formulaChecker(
  sheetNames: readonly string[],
  sheetNameOf: (heading: string) => string,
): (formula: string) => string | undefined {
  const known = new Set(sheetNames.map((name) => name.toLowerCase()));
  // Excel wants quotes around "1月" and "Q1 2026".
  const special = sheetNames
    .filter((name) => !/^[\p{L}_][\p{L}\p{N}_.]*$/u.test(name))
    .toSorted((one, other) => other.length - one.length);
  // Texts and names already in quotes are matched first, so that no name is quoted twice.
  const unquoted =
    special.length > 0 &&
    new RegExp(String.raw`${QUOTED}|${QUOTED_SHEET}|(${special.map(escaped).join("|")})!`, "gi");
  const quoted = (name: string) => `'${name.replaceAll("'", "''")}'!`;
  // Takes a match such as "'Costs'!" and keeps it if the sheet is known. Otherwise the name is
  // treated as a heading and looked up.
  const asNamed = (found: string): string => {
    const heading = found.slice(1, -2).replaceAll("''", "'");
    return known.has(heading.toLowerCase()) ? found : quoted(sheetNameOf(heading));
  };
  return (given) => {
    if (given.length > MAX_FORMULA_LENGTH) return undefined;
    let formula = given.replace(OUTSIDE_TEXTS, (found, sign?: string) => (sign && SIGNS.get(sign)) || found);
    if (unquoted)
      formula = formula.replace(unquoted, (found, name?: string) => (name ? quoted(name) : found));
    // Has to run before the check, which refuses sheets that aren't known.
    formula = formula.replace(SHEETS, (found) => (found.startsWith("'") ? asNamed(found) : found));
    return isFormula(formula, (name) => known.has(name.toLowerCase())) ? formula : undefined;
  };
}
