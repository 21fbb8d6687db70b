/*
 * Normalizes one loosely typed entry of a component's template. Names and lists get a default when
 * they're missing, while the optional members appear only if the entry gives them, so a reader can
 * tell "not given" from false or null.
 */
import { isFilledText, isString, type ValueRecord } from "../validation/values.ts";

/** One input of a component, as flow files describe it. */
export interface FlowTemplateField {
  readonly kind: string;
  readonly name: string;
  readonly display_name: string;
  readonly info?: string;
  readonly required?: boolean;
  readonly advanced?: boolean;
  readonly input_types: readonly string[];
  readonly options: readonly unknown[];
  readonly value?: unknown;
  readonly is_list: boolean;
  readonly load_from_db?: boolean;
}

/** These entries describe the component itself. */
const RESERVED = ["_type", "code"];

const listOf = (value: unknown): readonly unknown[] => (Array.isArray(value) ? value : []);

/** Reads an entry of a component's template; undefined for one that is no input. */
export function readFlowTemplateField(key: string, field: ValueRecord): FlowTemplateField | undefined {
  if (RESERVED.includes(key)) return undefined;
  // The first filled text wins, so an empty `_input_type` falls through to `type`.
  const text = (...names: readonly string[]) => names.map((name) => field[name]).find(isFilledText);
  // Just real booleans count. Anything else gives undefined, and spreading that adds no member.
  const flag = <const Name extends string>(name: Name) =>
    typeof field[name] === "boolean" ? ({ [name]: field[name] } as Record<Name, boolean>) : undefined;
  const info = text("info");
  // Unlike the flags, `list` goes by truthiness: 1 makes `is_list` true.
  return {
    kind: text("_input_type", "type") ?? "Input",
    name: text("name") ?? key,
    display_name: text("display_name", "displayName") ?? key,
    ...(info !== undefined && { info }),
    ...flag("required"),
    ...flag("advanced"),
    input_types: listOf(field["input_types"]).filter(isString),
    options: listOf(field["options"]),
    ...("value" in field && { value: field["value"] }),
    is_list: Boolean(field["list"]),
    ...flag("load_from_db"),
  };
}
