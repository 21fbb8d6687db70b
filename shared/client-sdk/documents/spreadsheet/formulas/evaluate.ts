/*
 * Evaluates one formula from left to right, without building a tree. `tokensOf` cuts the text into
 * tokens and puts in what names mean; `evaluate` then walks them by precedence, its inner
 * functions calling each other and sharing the position `next` and the flag `isOfArrays`. Ranges
 * stay whole as operands until a sign or the end needs one value. Two kinds of failure are kept
 * apart: `guarded` turns a CellError into a value, while an UnsupportedFormula gives up the whole
 * formula.
 */
import { isDateFormat, isTimeFormat } from "./formats.ts";
import { FUNCTIONS, takesOneCell } from "./functions.ts";
import { isRange, rangeOf, single, type Operand, type Range } from "./range.ts";
import {
  CellError,
  commonFormat,
  compare,
  plus,
  toNumber,
  toText,
  UnsupportedFormula,
  type Cell,
  type Scalar,
} from "./values.ts";

const COLUMN = String.raw`\$?[A-Z]{1,3}`;
/**
 * The first piece opens a group that the last one closes, so blanks around each token are skipped.
 * Cells come before names, which "A1" would fit as well. The lookahead after cells keeps "LOG10("
 * from being read as column LOG, row 10. The sticky flag allows a match only at `lastIndex`, so no
 * character is passed over unseen.
 */
const TOKEN = new RegExp(
  [
    String.raw`\s*(?:"(?<text>(?:[^"]|"")*)"`,
    String.raw`(?:(?:'(?<quoted>(?:[^']|'')+)'|(?<sheet>[\p{L}_][\p{L}\p{N}_.]*))!)?` +
      String.raw`(?<cells>${COLUMN}\$?\d+(?::${COLUMN}\$?\d+)?|${COLUMN}:${COLUMN})(?![\w(!.])`,
    // LibreOffice writes "FALSE()".
    String.raw`(?<truth>TRUE|FALSE)(?:\(\s*\)|\b(?![.(]))`,
    String.raw`(?<call>[A-Z][A-Z\d.]*)\(`,
    String.raw`(?<name>[\p{L}_\\][\p{L}\p{N}_.]*(?:\[(?:[^[\]]|\[[^[\]]*\])*\])?)(?![\p{L}\p{N}_.(![])`,
    String.raw`(?<number>(?:\d+\.?\d*|\.\d+)(?:e[-+]?\d+)?)`,
    String.raw`(?<sign><>|<=|>=|[-+*/^%(),&=<>]))\s*`,
  ].join("|"),
  "iuy",
);

type Groups = Readonly<Partial<Record<string, string>>>;

/** A name may stand for others, and wrongly for itself. */
const MAX_NAMES = 10;

function tokensOf(formula: string, meaningOf: Place["meaningOf"], depth = 0): Groups[] {
  const tokens: Groups[] = [];
  for (let at = 0; at < formula.length;) {
    // The recursion for names moves the same TOKEN, so each round sets the position from its own
    // `at`.
    TOKEN.lastIndex = at;
    const { groups } = TOKEN.exec(formula) ?? {};
    if (!groups) throw new UnsupportedFormula();
    at = TOKEN.lastIndex;
    if (groups.name === undefined) {
      tokens.push(groups);
      continue;
    }
    const meaning = depth < MAX_NAMES ? meaningOf(groups.name) : undefined;
    if (meaning === undefined) throw new UnsupportedFormula();
    // The parentheses keep a meaning together: with Total as "A1+A2", "Total*2" becomes (A1+A2)*2.
    tokens.push({ sign: "(" }, ...tokensOf(meaning, meaningOf, depth + 1), { sign: ")" });
  }
  return tokens;
}

/** Errors are values, so that IFERROR can see them. */
function guarded(calculate: () => Cell): Cell {
  try {
    return calculate();
  } catch (failure) {
    if (failure instanceof CellError) return { value: failure };
    throw failure;
  }
}

/**
 * From 1 for comparisons to 5 for powers. Signs that aren't here, such as ")" and ",", end an
 * expression.
 */
const STRENGTHS = new Map(
  [["=", "<>", "<", ">", "<=", ">="], ["&"], ["+", "-"], ["*", "/"], ["^"]].flatMap((signs, at) =>
    signs.map((sign) => [sign, at + 1] as const),
  ),
);

function calculated(sign: string, one: Scalar, other: Scalar): Scalar {
  if (sign === "&") return toText(one) + toText(other);
  if (STRENGTHS.get(sign) === 1) {
    const order = compare(one, other);
    if (sign === "=" || sign === "<>") return (order === 0) === (sign === "=");
    return order === 0 ? sign.endsWith("=") : order < 0 === sign.startsWith("<");
  }
  const [left, right] = [toNumber(one), toNumber(other)];
  if (sign === "/" && right === 0) throw new CellError("#DIV/0!");
  const result =
    sign === "+"
      ? plus(left, right)
      : sign === "-"
        ? plus(left, -right)
        : sign === "*"
          ? left * right
          : sign === "/"
            ? left / right
            : left ** right;
  // Overflow gives Infinity, and (-8)^0.5 gives NaN.
  if (!Number.isFinite(result)) throw new CellError("#NUM!");
  return result;
}

/** The time between dates is none, and a share of an amount isn't one. Hours times 24 or a wage are a number. */
function formatAfter(sign: string, one: Cell, other: Cell): string | undefined {
  const [isTime, isOtherTime] = [isTimeFormat(one.format), isTimeFormat(other.format)];
  if (sign === "-" && isTime && isOtherTime && /[AP]M/i.test(one.format ?? "")) return "[h]:mm";
  if (sign === "*" && (isTime || isOtherTime))
    return commonFormat([one, other].filter(({ format }) => !isTimeFormat(format)));
  const areAlike = isDateFormat(one.format) && isDateFormat(other.format);
  if (sign === "+" || sign === "-") return areAlike ? undefined : commonFormat([one, other]);
  if (sign === "*") return commonFormat([one, other].filter(({ format }) => !format?.includes("%")));
  // A divisor without a format or with "0" is taken as a plain number, so an amount divided by it
  // stays an amount.
  const isShare = other.format !== undefined && other.format !== "0";
  return sign === "/" && !isShare && !isDateFormat(one.format) ? one.format : undefined;
}

const combined = (sign: string, one: Cell, other: Cell): Cell =>
  guarded(() => ({ value: calculated(sign, one.value, other.value), format: formatAfter(sign, one, other) }));

const hasMany = (operand: Operand) => isRange(operand) && operand.size > 1;

/** Cell by cell, where one of them is a range. */
function combineRanges(sign: string, one: Operand, other: Operand): Range {
  const [range, shape] = isRange(one) ? [one, other] : [rangeOf(other), one];
  // Cells are paired by index, so the size alone isn't enough: 2 by 3 and 3 by 2 cells have the
  // same.
  if (isRange(shape) && (shape.size !== range.size || shape.width !== range.width))
    throw new UnsupportedFormula();
  const at = (operand: Operand, index: number) => (isRange(operand) ? operand.at(index) : operand);
  return range.map((_, index) => combined(sign, at(one, index), at(other, index)));
}

/** A function of single values gives one for each cell of a range. */
function applyToEach(
  name: string,
  args: readonly Operand[],
  apply: (args: readonly Operand[]) => Cell,
): Operand {
  // Only arguments that the function wants as one value are spread. Others, such as the table of
  // VLOOKUP, go whole into each call.
  const isSpread = args.map((arg, at) => hasMany(arg) && takesOneCell(name, at));
  const [range, ...others] = args.filter((_, at) => isSpread[at]).map(rangeOf);
  if (!range) return guarded(() => apply(args));
  if (others.some(({ size, width }) => size !== range.size || width !== range.width))
    throw new UnsupportedFormula();
  return range.map((_, index) =>
    guarded(() => apply(args.map((arg, at) => (isSpread[at] && isRange(arg) ? arg.at(index) : arg)))),
  );
}

export interface Place {
  readonly row: number;
  readonly column: number;
  /** Gives the cells of a range such as "A1:B2" or "C:C". */
  readonly read: (range: string, sheet: string | undefined) => Range;
  /** What somebody has named, or "Sales[Price]" of a table, as a formula without "=". */
  readonly meaningOf: (name: string) => string | undefined;
}

export function evaluate(formula: string, { row, column, read, meaningOf }: Place): Cell {
  const tokens = tokensOf(formula, meaningOf);
  let next = 0;
  /** Elsewhere, programs differ in what they make of ranges between signs. */
  let isOfArrays = false;
  const takes = (sign: string) => {
    const isNext = tokens[next]?.sign === sign;
    if (isNext) next += 1;
    return isNext;
  };

  function call(name: string): Operand {
    // Without arguments these are the formula's own place. Otherwise `takes` consumes nothing, and
    // the lookup below finds no such function.
    if ((name === "ROW" || name === "COLUMN") && takes(")")) return { value: name === "ROW" ? row : column };
    const apply = FUNCTIONS.get(name);
    if (!apply) throw new UnsupportedFormula();
    const wasOfArrays = isOfArrays;
    // Everything nested in SUMPRODUCT works cell by cell, at any depth. The flag is put back
    // before the function itself is applied, so that an outermost SUMPRODUCT gets its ranges
    // whole.
    isOfArrays ||= name === "SUMPRODUCT";
    const args: Operand[] = [];
    if (!takes(")")) {
      do {
        // A left-out argument, as in IF(A1,,2), counts as empty; its comma stays for the loop to
        // take.
        const isEmpty = [",", ")"].includes(tokens[next]?.sign ?? "");
        args.push(isEmpty ? { value: null } : expression(1));
      } while (takes(","));
      if (!takes(")")) throw new UnsupportedFormula();
    }
    isOfArrays = wasOfArrays;
    return isOfArrays ? applyToEach(name, args, apply) : guarded(() => apply(args));
  }

  function operand(): Operand {
    // A leading minus binds tighter than the signs between operands, so -2^2 is (-2)^2 = 4.
    if (takes("-")) return combine("*", { value: -1 }, operand());
    if (takes("+")) return operand();
    let value: Operand;
    if (takes("(")) {
      value = expression(1);
      if (!takes(")")) throw new UnsupportedFormula();
    } else {
      const token = tokens[next] ?? {};
      next += 1;
      if (token.text !== undefined) value = { value: token.text.replaceAll('""', '"') };
      else if (token.number !== undefined) value = { value: Number(token.number) };
      else if (token.truth !== undefined) value = { value: token.truth.toUpperCase() === "TRUE" };
      else if (token.call !== undefined) value = call(token.call.toUpperCase());
      else if (token.cells !== undefined)
        value = read(token.cells, token.quoted?.replaceAll("''", "'") ?? token.sheet);
      else throw new UnsupportedFormula();
    }
    while (takes("%")) value = combine("/", value, { value: 100 });
    return value;
  }

  function combine(sign: string, one: Operand, other: Operand): Operand {
    return isOfArrays && (hasMany(one) || hasMany(other))
      ? combineRanges(sign, one, other)
      : combined(sign, single(one), single(other));
  }

  function expression(strength: number): Operand {
    let value = operand();
    for (;;) {
      const sign = tokens[next]?.sign ?? "";
      const own = STRENGTHS.get(sign) ?? 0;
      if (own < strength || own === 0) return value;
      next += 1;
      // Asking for more strength on the right groups equal signs from the left: 8-3-2 is 5-2 = 3,
      // and 2^3^2 is 8^2 = 64. In 1+2*3 the right side asks for 4, which "*" has, so 2*3 comes
      // first.
      value = combine(sign, value, expression(own + 1));
    }
  }

  const result = single(expression(1));
  // Leftover tokens, as in "1 2" or after a stray ")", mean that the formula wasn't understood.
  if (next < tokens.length) throw new UnsupportedFormula();
  return result;
}
