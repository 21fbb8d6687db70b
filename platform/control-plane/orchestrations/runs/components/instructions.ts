import { isExpression } from "@corvane/client-sdk/orchestrations/configuration.ts";
import { isFilledText } from "@corvane/client-sdk/validation/values.ts";
import type { NodeContext } from "../component.ts";
import { proseText } from "../values.ts";

const isNothing = (value: unknown) =>
  value === null || value === undefined || (typeof value === "object" && Object.keys(value).length === 0);

/** What somebody is asked to do: the field's text, and what came in unless the text says itself what it needs. */
export function instructionsOf({ config, settings, input, inputText }: NodeContext, field: string): string {
  const given = isExpression(settings[field]) || isNothing(input) ? "" : inputText;
  return [proseText(config[field]), given].filter(isFilledText).join("\n\n");
}
