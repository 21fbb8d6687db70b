import * as z from "zod/mini";

const envelope = z.lazy(() =>
  z.object({
    choices: z
      .array(
        z.object({
          finish_reason: z.nullish(z.enum(["stop", "length", "content_filter"])),
          message: z.object({
            content: z.string(),
            refusal: z.nullish(z.string()),
            tool_calls: z.nullish(z.array(z.unknown()).check(z.maxLength(0))),
          }),
        }),
      )
      .check(z.minLength(1)),
  }),
);

const FENCED = /^```(?:json)?[ \t]*\r?\n([^]*)\r?\n```$/i;

/** The JSON of a chat completion. One that was cut off is no answer, even when it can be parsed. */
export function parseDemoCompletionValue(completion: unknown): unknown {
  const [choice] = z.parse(envelope, completion).choices;
  if (choice?.finish_reason === "length") throw new Error("TODAY_BRIEF_MODEL_TRUNCATED");
  if (choice?.finish_reason === "content_filter" || choice?.message.refusal)
    throw new Error("TODAY_BRIEF_MODEL_FILTERED");
  const content = choice?.message.content.trim() ?? "";
  return JSON.parse(FENCED.exec(content)?.[1] ?? content);
}
