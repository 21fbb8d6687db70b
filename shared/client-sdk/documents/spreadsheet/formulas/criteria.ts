/*
 * Turns lookup values and SUMIF-like criteria into tests for single cells. Parsing and building
 * the pattern happen once, and the returned closure is then run on many cells. `conditionOf` may
 * also name a value by which callers can find candidates, but `holds` alone decides.
 */
import { CellError, compare, numberIn, toText, type Scalar } from "./values.ts";

/** With "*" and "?", unless a tilde stands before them. */
function wildcard(text: string): RegExp {
  // "a~*b?" becomes ^a\*b.$, as the tilde pair gives a literal star and the bare question mark any
  // character. Other syntax characters are escaped.
  const pattern = text.replace(
    /~([*?~])|([*?])|[\\^$.|+()[\]{}]/g,
    (found, escaped?: string, any?: string) => {
      if (any) return any === "*" ? ".*" : ".";
      return `\\${escaped ?? found}`;
    },
  );
  return new RegExp(`^${pattern}$`, "isu");
}

/** Whether a cell's text is this one, as lookups and conditions take it. */
export function matcherOf(wanted: Scalar): (value: Scalar) => boolean {
  if (typeof wanted !== "string")
    return (value) => value !== null && !(value instanceof CellError) && compare(value, wanted) === 0;
  const pattern = wildcard(wanted);
  return (value) => typeof value === "string" && pattern.test(value);
}

interface Condition {
  readonly holds: (value: Scalar) => boolean;
  /** Given where only cells with this value can fulfil it. */
  readonly wanted?: Scalar;
}

/** A condition as SUMIF takes it: a value, or a text such as ">=5". */
export function conditionOf(criterion: Scalar): Condition {
  if (criterion instanceof CellError)
    return { holds: (value) => value instanceof CellError && value.message === criterion.message };
  // Operators of two characters stand first, or "<>5" would be read as "<" and ">5".
  const [, operator = "", wanted = ""] = /^(<>|<=|>=|[=<>]?)(.*)$/s.exec(toText(criterion)) ?? [];
  const number = numberIn(wanted);
  if (operator === "" || operator === "=" || operator === "<>") {
    const isEqual = (value: Scalar): boolean => {
      // "=" alone fits only empty cells, an empty criterion also empty text. "<>" alone is the
      // opposite of "=".
      if (wanted === "") return value === null || (operator === "" && value === "");
      if (value === null || value instanceof CellError) return false;
      if (number !== undefined) {
        const own = typeof value === "string" ? numberIn(value) : value;
        return typeof own === "number" && compare(own, number) === 0;
      }
      if (typeof value === "boolean") return toText(value) === wanted.toUpperCase();
      return pattern.test(toText(value)) && typeof value === "string";
    };
    const pattern = wildcard(wanted);
    if (operator === "<>") return { holds: (value) => !isEqual(value) };
    return { holds: isEqual, ...(wanted !== "" && { wanted: number ?? wanted }) };
  }
  const holds = (value: Scalar) => {
    if (value === null || value instanceof CellError || typeof value === "boolean") return false;
    // Numbers are ordered only against numbers and texts against texts: ">=5" is false for the
    // text "7".
    if ((number === undefined) !== (typeof value === "string")) return false;
    const order = compare(value, number ?? wanted);
    if (order === 0) return operator.endsWith("=");
    return operator.startsWith("<") ? order < 0 : order > 0;
  };
  return { holds };
}
