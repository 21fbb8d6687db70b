/*
 * Boils a node's configuration down to one line of text. `nodeSummary` picks a reader by component
 * key, or else the first mandatory field, and runs values through `text` or `address`, which put
 * names in place of references. Results are kept for each configuration object, and those that
 * contain names hold only as long as the nodes and the translator are the same. `namedSummary`
 * then deals with summaries that are bare ids.
 */
import { findComponentSchema } from "@corvane/client-sdk/orchestrations/components/registry.ts";
import { effectiveConfiguration } from "@corvane/client-sdk/orchestrations/configuration.ts";
import type { GraphNode, OrchestrationNode } from "@corvane/client-sdk/orchestrations/graph.ts";
import { settingAddress, settingText } from "@corvane/client-sdk/orchestrations/nodeNames.ts";
import { describeVariable } from "@corvane/client-sdk/orchestrations/variables/options.ts";
import {
  isFilledText,
  isRecord,
  isString,
  isUuid,
  type ValueRecord,
} from "@corvane/client-sdk/validation/values.ts";
import type { Translate } from "@corvane/localization";

type TextOf = (value: unknown) => string;

/**
 * Strings stand for themselves; records give the first of `keys` with any text, so a field without
 * a label shows its name. Empty entries are dropped, and anything but an array gives an empty
 * text.
 */
const names = (value: unknown, text: TextOf, ...keys: string[]) =>
  Array.isArray(value)
    ? value
        .map((item) =>
          isString(item) ? item : keys.map((key) => text(isRecord(item) && item[key])).find(Boolean),
        )
        .filter(Boolean)
        .join(" · ")
    : "";

const OPERATORS = new Map<string, string>([
  ["eq", "="],
  ["ne", "≠"],
  ["gt", ">"],
  ["gte", "≥"],
  ["lt", "<"],
  ["lte", "≤"],
  ["contains", "∋"],
  ["not_contains", "∌"],
  ["is_empty", "= ∅"],
  ["is_not_empty", "≠ ∅"],
]);

/**
 * Field "status", operator "gte" and value "400" read as status ≥ 400. An operator missing from
 * the table appears as it stands, and an empty value simply drops out.
 */
const rule = (value: unknown, text: TextOf): string =>
  isRecord(value) && text(value["field"])
    ? [value["field"], OPERATORS.get(String(value["operator"])) ?? value["operator"], value["value"]]
        .map(text)
        .filter(Boolean)
        .join(" ")
    : "";

interface Reader {
  readonly text: TextOf;
  readonly address: TextOf;
}

/** The most telling setting of each component; the others show their first mandatory one. */
const summaries = new Map<string, (configuration: ValueRecord, reader: Reader) => string>([
  [
    "native.http-request",
    ({ method, url }, { text, address }) => (isFilledText(url) ? `${text(method)} ${address(url)}` : ""),
  ],
  [
    "native.condition",
    ({ conditionMode, conditions, expression, routingMode, branches }, { text }) => {
      if (routingMode === "branches") return names(branches, text, "name");
      return conditionMode === "expression"
        ? text(expression)
        : rule(Array.isArray(conditions) ? conditions[0] : undefined, text);
    },
  ],
  ["native.user-input", ({ fields }, { text }) => names(fields, text, "label", "name")],
  [
    "native.output",
    ({ template, output_variables: variables, outputMode }, { text }) =>
      outputMode === "json" ? names(variables, text, "name") : text(template),
  ],
  ["native.sql-database", ({ query }, { text }) => text(query)],
  ["native.mcp-tools", ({ tools }, { text }) => names(tools, text, "name")],
  ["native.web-crawler", ({ url }, { address }) => address(url)],
]);

interface Known {
  readonly summary: string;
  /** What the names of its references were read from; nothing without references. */
  readonly source: { readonly nodes: readonly GraphNode[]; readonly t: Translate } | undefined;
}

/**
 * Keyed by the configuration object itself, so a configuration has to be replaced, not altered in
 * place, for its summary to change. Entries go when their configuration does.
 */
const cache = new WeakMap<object, Known>();

/** One line that tells this node from others of its kind; a resource's id as it stands. */
export function nodeSummary(
  { componentKey, config }: Pick<OrchestrationNode, "componentKey" | "config">,
  nodes: readonly GraphNode[],
  t: Translate,
): string {
  // A summary without references holds for any nodes and language; one with references only for
  // the same array of nodes and the same translator.
  const known = cache.get(config);
  if (known && (!known.source || (known.source.nodes === nodes && known.source.t === t)))
    return known.summary;
  let hasReferences = false;
  const nameOf = (reference: string) => {
    hasReferences = true;
    // A reference that can't be described shows its last part: a.b.c becomes c.
    return describeVariable(reference, nodes, t)?.label ?? reference.split(".").at(-1) ?? "";
  };
  const text: TextOf = (value) => settingText(value, nameOf);
  const address: TextOf = (value) => settingAddress(value, nameOf);
  const effective = effectiveConfiguration(componentKey, config);
  const fields = Object.entries(findComponentSchema(componentKey)?.fields ?? {});
  const mandatory = fields.find(([, field]) => field.mandatory !== undefined);
  // Only a component without a reader falls back on the mandatory field. A reader's empty text is
  // kept, as `??` doesn't replace it.
  const summary =
    summaries.get(componentKey)?.(effective, { text, address }) ??
    (mandatory ? text(effective[mandatory[0]]) : "");
  // Only now is `hasReferences` final, since `nameOf` sets it while the summary is read.
  cache.set(config, { summary, source: hasReferences ? { nodes, t } : undefined });
  return summary;
}

/** A resource by its name; an id says nothing to people. */
export const namedSummary = (summary: string, names: ReadonlyMap<string, string>): string =>
  names.get(summary) ?? (isUuid(summary) ? "" : summary);
