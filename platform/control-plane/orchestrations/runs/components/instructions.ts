import { trimText } from "@corvane/client-sdk/text/trimText.ts";
import { isDeepStrictEqual } from "node:util";
import { isExpression } from "@corvane/client-sdk/orchestrations/configuration.ts";
import type { Audience } from "@corvane/client-sdk/orchestrations/resultTexts.ts";
import { memberNames } from "@corvane/client-sdk/orchestrations/typedValues.ts";
import { isFilledText, isRecord, recordsIn } from "@corvane/client-sdk/validation/values.ts";
import type { NodeContext } from "../component.ts";
import { fileIdsIn } from "./files.ts";

export const isNothing = (value: unknown) =>
  value === null || value === undefined || (typeof value === "object" && Object.keys(value).length === 0);

/** They say themselves what they are. */
const UNNAMED = ["input", "about", "payload"];

/** What the run was started with, but for its files: each text by itself, and with its field's name. */
export function startTexts({ values, textFor }: Pick<NodeContext, "values" | "textFor">) {
  const { files: _files, fields, payload, ...given } = values;
  // A schedule's time says nothing to people. A call may name one among other things.
  const isSchedule = isRecord(payload) && Object.keys(payload).join() === "scheduledAt";
  const sent = isSchedule ? {} : { payload };
  return Object.entries({ ...given, ...sent, ...(isRecord(fields) && fields) }).flatMap(([name, value]) => {
    const text = fileIdsIn(value).length > 0 ? "" : trimText(memberNames(value) ?? textFor("asked", value));
    if (!isFilledText(text) || text === "null") return [];
    return { text, line: UNNAMED.includes(name) ? text : `${name}: ${text}` };
  });
}

/** With links to the files. */
function formText(context: NodeContext, audience: Audience): string {
  const { files: own, fields } = context.values;
  const files = [own, ...(isRecord(fields) ? Object.values(fields) : [])].flatMap(recordsIn);
  const lines = startTexts(context).map(({ line }) => line);
  return [...lines, ...(files.length > 0 ? [context.textFor(audience, files)] : [])].join("\n\n");
}

/** What came in, with what those who have approved it say of it. */
function withRemarks({ arrivals }: Pick<NodeContext, "arrivals">, text: string): string {
  const remarks = new Set(arrivals.flatMap((arrival) => arrival.remarks));
  // What a model has sorted may also come by an edge of its own.
  return [text, ...[...remarks].filter((remark) => !text.includes(remark))].filter(isFilledText).join("\n\n");
}

/** What came in, for somebody or a model to read. */
export function givenText(
  context: NodeContext,
  audience: Audience,
  textOf = (value: unknown) => context.textFor(audience, value),
): string {
  const { arrivals, input, values } = context;
  // They would find what the run was started with in the signs of a program.
  const isStart = (audience === "asked" || arrivals.length > 0) && isDeepStrictEqual(input, values);
  return withRemarks(context, isStart ? formText(context, audience) : textOf(input));
}

/** What the run was started with, if that is all that has come to its end: nobody would read it as data. */
export const startedText = (context: NodeContext): string | undefined =>
  isDeepStrictEqual(context.input, context.values)
    ? startTexts(context)
        .map(({ line }) => line)
        .join("\n\n")
    : undefined;

/** What somebody is asked to do: the field's text, and what came in unless the text says itself what it needs. */
export function instructionsOf(context: NodeContext, field: string, audience: Audience): string {
  const { config, settings, input, textFor, missingFor } = context;
  const isRead = isExpression(settings[field]) || isNothing(input);
  const given = isRead ? "" : givenText(context, audience);
  const asked = [textFor(audience, config[field]), given].filter(isFilledText);
  return asked.length > 0 ? [...asked, missingFor(audience)].filter(isFilledText).join("\n\n") : "";
}
