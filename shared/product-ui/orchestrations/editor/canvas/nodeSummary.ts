import { findComponentSchema } from "@corvane/client-sdk/orchestrations/components/registry.ts";
import { effectiveConfiguration } from "@corvane/client-sdk/orchestrations/configuration.ts";
import type { OrchestrationNode } from "@corvane/client-sdk/orchestrations/graph.ts";
import { settingAddress, settingText } from "@corvane/client-sdk/orchestrations/nodeNames.ts";
import { isFilledText, isRecord, isString, type ValueRecord } from "@corvane/client-sdk/validation/values.ts";

const names = (value: unknown, ...keys: string[]) =>
  Array.isArray(value)
    ? value
        .map((item) =>
          isString(item) ? item : keys.map((key) => settingText(isRecord(item) && item[key])).find(Boolean),
        )
        .filter(Boolean)
        .join("、")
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

const rule = (value: unknown): string =>
  isRecord(value) && settingText(value["field"])
    ? [value["field"], OPERATORS.get(String(value["operator"])) ?? value["operator"], value["value"]]
        .map(settingText)
        .filter(Boolean)
        .join(" ")
    : "";

/** The most telling setting of each component; the others show their first mandatory one. */
const summaries = new Map<string, (configuration: ValueRecord) => string>([
  [
    "native.http-request",
    ({ method, url }) => (isFilledText(url) ? `${settingText(method)} ${settingAddress(url)}` : ""),
  ],
  [
    "native.condition",
    ({ conditionMode, conditions, expression, routingMode, branches }) => {
      if (routingMode === "branches") return names(branches, "name");
      return conditionMode === "expression"
        ? settingText(expression)
        : rule(Array.isArray(conditions) ? conditions[0] : undefined);
    },
  ],
  ["native.user-input", ({ fields }) => names(fields, "label", "name")],
  [
    "native.output",
    ({ template, output_variables: variables, outputMode }) =>
      outputMode === "json" ? names(variables, "name") : settingText(template),
  ],
  ["native.sql-database", ({ query }) => settingText(query)],
  ["native.mcp-tools", ({ tools }) => names(tools, "name")],
  ["native.web-crawler", ({ url }) => settingAddress(url)],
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
    summaries.get(componentKey)?.(effective) ?? (mandatory ? settingText(effective[mandatory[0]]) : "");
  cache.set(config, summary);
  return summary;
}
