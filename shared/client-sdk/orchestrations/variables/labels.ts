/*
 * Reduces the spellings of a variable reference to one form, translates the last segment of a
 * label, and takes a label apart for display. The functions depend only on their arguments and on
 * constant patterns. Reference paths are split at dots, labels at "·" or "›", so the two notations
 * mustn't be mixed up.
 */
import type { Translate } from "@corvane/localization/translator.ts";
import { isFilledText } from "../../validation/values.ts";
import { outputName } from "../flow/schemas.ts";

/** Other spellings that stand in older configurations. */
const aliases = new Map([
  ["input", "in"],
  ["inputs", "in"],
  ["item", "loop.item"],
  ["index", "loop.index"],
]);

const UUID = "[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}";
const BARE_NODE = new RegExp(`^(?:nodes\\.)?(${UUID})\\.(.+)$`, "is");
const UPSTREAM = /^upstream\.([0-9a-f-]{36})\.(inputs|outputs|config)\.(.+)$/s;

/** One spelling for each value, whatever form a configuration names it in. */
export function canonicalVariableReference(text: string): string {
  const reference = text
    .replace(/^\{\{\s*/, "")
    .replace(/\s*\}\}$/, "")
    .trim();
  // Only a whole reference is an alias: "item" becomes "loop.item", while "item.name" passes on
  // unchanged to the patterns below.
  const alias = aliases.get(reference);
  if (alias) return alias;
  const [, id = "", rest = ""] = BARE_NODE.exec(reference) ?? [];
  // "{{ nodes.<ID>.text }}" becomes "upstream.<id>.outputs.text". Lower case makes two spellings
  // of one id compare as equal.
  if (id) return `upstream.${id.toLowerCase()}.outputs.${rest}`;
  const [, upstreamId = "", part = "", path = ""] = UPSTREAM.exec(reference) ?? [];
  return upstreamId ? `upstream.${upstreamId}.${part}.${path}` : reference;
}

export interface VariableLabels {
  /** Its segments are separated by "·" or "›". */
  readonly label: string;
  readonly chipLabel?: string;
  /** They are names that a user gave. */
  readonly preserveLabel?: boolean;
}

const LOOP_VARIABLE = /^loop\.(item|index|inputs|state|result)$/;

/** Puts the last segment into the user's language, where it is a name of ours. */
export function localizeVariableLabel<Option extends VariableLabels>(
  path: string,
  option: Option,
  t: Translate,
): Option {
  if (option.preserveLabel) return option;
  const [, variable] = LOOP_VARIABLE.exec(path) ?? [];
  // Any other path keeps its label, even if its last segment happens to equal the name of a
  // translated output.
  const isKnown =
    variable !== undefined || /^(?:upstream\.|nodes\.|in\.|input\.)/.test(path) || BARE_NODE.test(path);
  const name = path.split(".").at(-1) ?? "";
  const text = variable
    ? t(`orchestration.loop.variable.${variable as "item" | "index" | "inputs" | "state" | "result"}`)
    : outputName(name, t);
  if (!isKnown || text === name) return option;
  const localized = (label: string) => {
    // Without a separator both searches give -1, so the start is 0 and the whole label counts as
    // its last segment.
    const start = Math.max(label.lastIndexOf("·"), label.lastIndexOf("›")) + 1;
    const last = label.slice(start);
    // A last segment that differs from the path's name stays as it is. Replacing inside the
    // segment keeps the spaces around it, and the callback keeps a "$" in the translation from
    // being read as a replacement pattern.
    return last.trim() === name ? label.slice(0, start) + last.replace(name, () => text) : label;
  };
  return {
    ...option,
    label: localized(option.label),
    ...(option.chipLabel !== undefined && { chipLabel: localized(option.chipLabel) }),
  };
}

/**
 * Needs at least one dot, and no segment may begin with a digit: "customer.name" matches, "total"
 * and "1.5" don't.
 */
const IDENTIFIERS = /^[\p{L}_$][\p{L}\p{N}_$]*(?:\.[\p{L}_$][\p{L}\p{N}_$]*)+$/u;

export function splitVariableLabel(sourcePrefix: string, label: string) {
  // The separator counts only with white space on both sides. With an empty prefix, "Step ›
  // customer.name" gives the source "Step", the field "name" and the full label "Step ›
  // customer.name".
  const parts = label.split(/\s+[·›]\s+/).filter((part) => part.trim() !== "");
  const fieldPart = parts.at(-1) ?? label;
  const before = parts.slice(0, -1);
  const prefix = sourcePrefix.trim();
  const isPath = !fieldPart.startsWith("sys.") && IDENTIFIERS.test(fieldPart);
  return {
    source: prefix || before[0] || "",
    field: isPath ? (fieldPart.split(".").at(-1) ?? fieldPart) : fieldPart,
    fullLabel: [prefix, ...before, fieldPart].filter(isFilledText).join(" › "),
  };
}
