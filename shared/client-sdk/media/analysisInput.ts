import * as z from "zod/mini";
import { parse } from "../validation/parse.ts";
import { line, multiline } from "../validation/schemas.ts";

const inputSchema = z.lazy(() =>
  z.union([
    z.strictObject({ attachmentId: line(200), question: multiline(8000, 1) }),
    // Only what is said in it.
    z.strictObject({
      attachmentId: line(200),
      mode: z.literal("transcript"),
      retry: z.optional(z.boolean()),
    }),
  ]),
);

export const parseMediaAnalysisInput = (value: unknown) =>
  parse(inputSchema, value, "MEDIA_ANALYSIS_INPUT_INVALID");
