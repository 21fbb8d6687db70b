import { findComponentSchema } from "@corvane/client-sdk/orchestrations/components/registry.ts";
import { effectiveConfiguration } from "@corvane/client-sdk/orchestrations/configuration.ts";
import type { OrchestrationNode } from "@corvane/client-sdk/orchestrations/graph.ts";
import { isFilledText, isRecord, isString, type ValueRecord } from "@corvane/client-sdk/validation/values.ts";

const MAX_LENGTH = 120;

/** References as the name of what they refer to. */
const readable = (text: string) =>
  text.replace(/\{\{\s*([^{}]*?)\s*\}\}/g, (_whole, path: string) => `{${path.split(".").at(-1) ?? ""}}`);

const textOf = (value: unknown): string => {
  if (isFilledText(value)) return readable(value.trim()).slice(0, MAX_LENGTH);
  return typeof value === "number" ? String(value) : "";
};

const names = (value: unknown, ...keys: string[]) =>
  Array.isArray(value)
    ? value
        .map((item) =>
          isString(item) ? item : keys.map((key) => textOf(isRecord(item) && item[key])).find(Boolean),
        )
        .filter(Boolean)
        .join("、")
    : "";

/** Host and path, without what may be secret. */
const address = (value: unknown): string =>
  textOf(value)
    .replace(/^[a-z][a-z\d+.-]*:\/\/(?:[^/?#]*@)?/i, "")
    .replace(/[?#].*$|\/$/, "");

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

const rule = (value: unknown): string =>
  isRecord(value) && textOf(value["field"])
    ? [value["field"], OPERATORS.get(String(value["operator"])) ?? value["operator"], value["value"]]
        .map(textOf)
        .filter(Boolean)
        .join(" ")
    : "";

/** The most telling setting of each component; the others show their first mandatory one. */
const summaries = new Map<string, (configuration: ValueRecord) => string>([
  [
    "native.http-request",
    ({ method, url }) => (isFilledText(url) ? `${textOf(method)} ${address(url)}` : ""),
  ],
  [
    "native.condition",
    ({ conditionMode, conditions, expression, routingMode, branches }) => {
      if (routingMode === "branches") return names(branches, "name");
      return conditionMode === "expression"
        ? textOf(expression)
        : rule(Array.isArray(conditions) ? conditions[0] : undefined);
    },
  ],
  ["native.user-input", ({ fields }) => names(fields, "label", "name")],
  [
    "native.output",
    ({ template, output_variables: variables, outputMode }) =>
      outputMode === "json" ? names(variables, "name") : textOf(template),
  ],
  ["native.sql-database", ({ query }) => textOf(query)],
  ["native.mcp-tools", ({ tools }) => names(tools, "name")],
  ["native.web-crawler", ({ url }) => address(url)],
]);

const cache = new WeakMap<object, string>();

/** One line that tells this node from others of its kind; a resource's id as it stands. */
export function nodeSummary({
  componentKey,
  config,
}: Pick<OrchestrationNode, "componentKey" | "config">): string {
  const known = cache.get(config);
  if (known !== undefined) return known;
  const effective = effectiveConfiguration(componentKey, config);
  const fields = Object.entries(findComponentSchema(componentKey)?.fields ?? {});
  const mandatory = fields.find(([, field]) => field.mandatory !== undefined);
  const summary =
    summaries.get(componentKey)?.(effective) ?? (mandatory ? textOf(effective[mandatory[0]]) : "");
  cache.set(config, summary);
  return summary;
}
