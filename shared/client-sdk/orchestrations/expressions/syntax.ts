/*
 * Parses an expression's text into a tree and works out its value. The text is cut into tokens, a
 * recursive descent parser builds the tree, and evaluation walks it, asking the caller's reader
 * for what each reference stands for. Parsing reports bad text as undefined, which evaluation
 * turns into a thrown code. The syntax check uses the same parser, so a text that passes it won't
 * fail to parse when evaluated.
 */
import { isFilledText, isString, parseGivenJson } from "../../validation/values.ts";
import { comparedValue, foundValue, isSameText, isSameValue, orderOf } from "./comparison.ts";

const COMPARISONS = ["==", "!=", ">=", "<=", ">", "<"] as const;
type Comparison = (typeof COMPARISONS)[number];

export type Expression =
  | { readonly type: "literal"; readonly value: unknown }
  | { readonly type: "reference"; readonly text: string; readonly segments: readonly string[] }
  | { readonly type: "not"; readonly operand: Expression }
  | {
      readonly type: "join";
      readonly operator: "&&" | "||";
      readonly left: Expression;
      readonly right: Expression;
    }
  | {
      readonly type: "compare";
      readonly operator: Comparison;
      readonly left: Expression;
      readonly right: Expression;
    };

/** What a reference's path stands for; null when nothing is there. */
export type ReadReference = (segments: readonly string[]) => unknown;

/**
 * Hyphens belong to names, so that ids fit in a path; `a-b` is therefore one name and not a
 * subtraction.
 */
const SEGMENT = "[\\p{L}\\p{N}_$-]+";
/** Stands for every element of a list: `rows[].name` are the names of all rows. */
const EACH = "[]";
const REFERENCE = new RegExp(
  `^[\\p{L}\\p{N}_$]${SEGMENT.replace("+", "*")}(?:\\.${SEGMENT}|\\[\\d*\\])*$`,
  "u",
);
/**
 * The order of the alternatives matters. A number is tried before a name, and its lookahead
 * rejects `2e60` in `2e60bcd1-…`, which then matches as a name. Two-sign operators come before
 * single signs, or `>=` would be split. The sticky flag makes a match start exactly where the last
 * one ended, so an unknown sign can't be skipped.
 */
const TOKEN = new RegExp(
  [
    `\\s+`,
    `\\{\\{[^{}]+\\}\\}`,
    `"(?:[^"\\\\]|\\\\.)*"`,
    `-?\\d+(?:\\.\\d+)?(?:[eE][+-]?\\d+)?(?![\\p{L}\\p{N}_.-])`,
    `[\\p{L}\\p{N}_$]${SEGMENT.replace("+", "*")}(?:\\.${SEGMENT}|\\[\\d*\\])*`,
    `&&|\\|\\||[=!<>]=|[<>!()]`,
  ].join("|"),
  "uy",
);

/** An id may begin like a number, as in 2e60bcd1-…. */
const LITERAL = /^(?:"|-?\d+(?:\.\d+)?(?:[eE][+-]?\d+)?$)/;

const MAX_LENGTH = 20_000;
/**
 * Counts the `!` and `(` that are open at once, which bounds the parser's recursion; a long chain
 * of `&&` adds nothing to it.
 */
const MAX_DEPTH = 100;

function tokens(text: string): string[] | undefined {
  const found: string[] = [];
  // The pattern is shared and keeps its position between calls, so each text must start from 0.
  TOKEN.lastIndex = 0;
  while (TOKEN.lastIndex < text.length) {
    const token = TOKEN.exec(text)?.[0];
    if (token === undefined) return undefined;
    if (token.trim()) found.push(token);
  }
  return found;
}

const literals = new Map<string, unknown>([
  ["true", true],
  ["false", false],
  ["null", null],
]);

/** `a.b == "text" && (c > 1 || !d)`, where a, b, c and d are references; undefined for anything else. */
export function parseExpression(text: string): Expression | undefined {
  const list = text.length <= MAX_LENGTH ? tokens(text) : undefined;
  if (!list) return undefined;
  let next = 0;
  let depth = 0;
  const take = <Token extends string>(...expected: readonly Token[]): Token | undefined => {
    const token = expected.find((each) => each === list[next]);
    if (token) next += 1;
    return token;
  };

  function primary(): Expression | undefined {
    if (depth > MAX_DEPTH) return undefined;
    // Takes a single operand, so `!a == b` means `(!a) == b`.
    if (take("!")) {
      depth += 1;
      const operand = primary();
      depth -= 1;
      return operand && { type: "not", operand };
    }
    if (take("(")) {
      depth += 1;
      const inner = joined("||");
      depth -= 1;
      return take(")") && inner;
    }
    // Past the end this is an empty token, which matches neither a literal nor a reference, so `a
    // ==` is refused.
    const token = list?.[next] ?? "";
    next += 1;
    if (literals.has(token)) return { type: "literal", value: literals.get(token) };
    const bare = token.startsWith("{{") ? token.slice(2, -2).trim() : token;
    if (!token.startsWith("{{") && LITERAL.test(token)) {
      const value = parseGivenJson(token);
      return value === undefined ? undefined : { type: "literal", value };
    }
    if (!REFERENCE.test(bare)) return undefined;
    // Brackets become segments of their own: `out[0].name` gives out, 0, name, and `rows[].name`
    // gives rows, [], name. The text keeps its braces, so a condition built from it reads as it
    // was written.
    return {
      type: "reference",
      text: token,
      segments: bare.replace(/\[(\d*)\]/g, (_, index) => `.${index || EACH}`).split("."),
    };
  }

  // Takes one operator at most; in `a < b < c` the second is left over and the whole text is
  // refused.
  function comparison(): Expression | undefined {
    const left = primary();
    const operator = left && take(...COMPARISONS);
    if (!operator) return left;
    const right = primary();
    return right && { type: "compare", operator, left, right };
  }

  // `||` takes `&&` chains as its operands, so `a || b && c` is `a || (b && c)`. Equal operators
  // group to the left. A missing right side makes `left` undefined, which ends the loop and fails
  // the parse.
  function joined(operator: "&&" | "||"): Expression | undefined {
    const operand = () => (operator === "||" ? joined("&&") : comparison());
    let left = operand();
    while (left && take(operator)) {
      const right = operand();
      left = right && { type: "join", operator, left, right };
    }
    return left;
  }

  const expression = joined("||");
  return next === list.length ? expression : undefined;
}

export const checkOrchestrationExpressionSyntax = (text: string): boolean =>
  isFilledText(text) && parseExpression(text) !== undefined;

const isScalar = (value: unknown): boolean => ["string", "number", "boolean"].includes(typeof value);
const isOrdered = (value: unknown): boolean => isScalar(value) && typeof value !== "boolean";

function compare(operator: Comparison, first: unknown, second: unknown): boolean {
  // Each side is read in the light of the other, so both calls need the original values, not the
  // other's result.
  const left = comparedValue(first, second);
  const right = comparedValue(second, first);
  if (operator === "==" || operator === "!=") {
    const areTexts = isString(left) && isString(right);
    const isSame = areTexts
      ? isSameText(left, right)
      : isScalar(left) && isScalar(right)
        ? isSameValue(left, right)
        : left === right || (typeof left === "object" && JSON.stringify(left) === JSON.stringify(right));
    return isSame === (operator === "==");
  }
  // With null, a boolean or a list on either side no order holds, so `a < 8` and `a >= 8` can both
  // be false. The same goes for an order that is not a number.
  if (!isOrdered(left) || !isOrdered(right)) return false;
  const order = orderOf(left, right);
  if (operator === ">") return order > 0;
  if (operator === ">=") return order >= 0;
  return operator === "<" ? order < 0 : order <= 0;
}

function readReference(segments: readonly string[], read: ReadReference): unknown {
  const position = segments.indexOf(EACH);
  if (position === -1) return read(segments);
  const [list, rest] = [segments.slice(0, position), segments.slice(position + 1)];
  const elements = read(list);
  // Each element is read again by its full path, `rows.0.name` and so on, which lets the recursion
  // deal with further `[]` in the rest.
  return Array.isArray(elements)
    ? elements.map((_, index) => readReference([...list, String(index), ...rest], read))
    : null;
}

function evaluate(expression: Expression, read: ReadReference): unknown {
  switch (expression.type) {
    case "literal":
      return expression.value;
    case "reference":
      return readReference(expression.segments, read);
    case "not":
      return !evaluate(expression.operand, read);
    case "compare":
      return compare(
        expression.operator,
        foundValue(evaluate(expression.left, read)),
        foundValue(evaluate(expression.right, read)),
      );
    case "join": {
      const left = Boolean(evaluate(expression.left, read));
      // True settles `||` and false settles `&&`; the right side's references are then not read.
      if (left === (expression.operator === "||")) return left;
      return Boolean(evaluate(expression.right, read));
    }
  }
}

export const EXPRESSION_INVALID = "ORCHESTRATION_EXPRESSION_INVALID";

export function evaluateOrchestrationExpression(text: string, read: ReadReference): unknown {
  const expression = parseExpression(text);
  if (!expression) throw new Error(EXPRESSION_INVALID);
  return evaluate(expression, read);
}
