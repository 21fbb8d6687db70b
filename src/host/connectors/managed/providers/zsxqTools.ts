/*
 * Describes the ZSXQ command groups as tools without starting the program, with titles and
 * descriptions in the language matched to the given locale and one shared input shape, a required
 * list of string arguments.
 */
import type { McpToolDiscovery } from "@corvane/client-sdk/connectors/records.ts";
import { matchLocale } from "@corvane/localization/locales.ts";
import { createTranslator } from "@corvane/localization/translator.ts";
import { ZSXQ_TOOL_GROUPS } from "../../../../main/connectors/localCliToolSettings.ts";

/** One tool for each of the program's command groups. */
export function zsxqToolDiscovery(locale: string): McpToolDiscovery {
  const t = createTranslator(matchLocale([locale]));
  // The group's name also forms both translation keys, so a new group needs a text under its name
  // and one under its name followed by "Description".
  const tools = ZSXQ_TOOL_GROUPS.map((name) => ({
    name,
    title: t(`connectors.managed.zsxq-cli.tools.${name}`),
    description: t(`connectors.managed.zsxq-cli.tools.${name}Description`),
    inputSchema: {
      type: "object",
      properties: { args: { type: "array", items: { type: "string" } } },
      required: ["args"],
      additionalProperties: false,
      "x-cli-help": `${name} --help`,
    },
  }));
  return { status: "ready", tools };
}
