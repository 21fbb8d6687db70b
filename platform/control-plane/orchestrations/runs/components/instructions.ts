import { isExpression } from "@corvane/client-sdk/orchestrations/configuration.ts";
import type { Audience } from "@corvane/client-sdk/orchestrations/resultTexts.ts";
import { isFilledText } from "@corvane/client-sdk/validation/values.ts";
import type { NodeContext } from "../component.ts";

const isNothing = (value: unknown) =>
  value === null || value === undefined || (typeof value === "object" && Object.keys(value).length === 0);

/** What somebody is asked to do: the field's text, and what came in unless the text says itself what it needs. */
export function instructionsOf(
  { config, settings, input, textFor, missingFor }: NodeContext,
  field: string,
  audience: Audience,
): string {
  const given = isExpression(settings[field]) || isNothing(input) ? "" : textFor(audience, input);
  const asked = [textFor(audience, config[field]), given].filter(isFilledText);
  return asked.length > 0 ? [...asked, missingFor(audience)].filter(isFilledText).join("\n\n") : "";
}
