import { supportedLocales } from "@corvane/localization/locales.ts";
import * as z from "zod/mini";
import { tryParse } from "../validation/parse.ts";
import { boundedString, identifier, line } from "../validation/schemas.ts";

const MAX_MESSAGES = 12;
const MAX_MESSAGE_LENGTH = 2000;

const requestSchema = z.lazy(() =>
  z.strictObject({
    sessionId: identifier,
    directory: z.strictObject({ path: boundedString(4096, 1), authorizationId: boundedString(65_536, 1) }),
    locale: z.enum(supportedLocales),
    model: z.optional(z.strictObject({ provider: line(64), model: line(300) })),
    purpose: z.optional(identifier),
  }),
);
export type WorkbenchPromptSuggestionRequest = z.infer<typeof requestSchema>;

export const validateWorkbenchPromptSuggestionRequest = (
  value: unknown,
): WorkbenchPromptSuggestionRequest | null => tryParse(requestSchema, value) ?? null;

export interface WorkbenchSuggestionMessage {
  readonly role: "user" | "assistant";
  readonly text: string;
}

interface HistoryRow {
  readonly kind: string;
  readonly text?: string;
  readonly messagePhase?: string;
}

/** The latest questions and answers, bounded; progress commentary says nothing about what comes next. */
export const workbenchPromptSuggestionMessages = (
  entries: readonly HistoryRow[],
): WorkbenchSuggestionMessage[] =>
  entries
    .flatMap(({ kind, text = "", messagePhase }): WorkbenchSuggestionMessage[] => {
      const isAnswer =
        kind === "agent-message" && messagePhase !== "commentary" && messagePhase !== "discarded";
      if ((kind !== "user-message" && !isAnswer) || text.trim() === "") return [];
      return [{ role: isAnswer ? "assistant" : "user", text: text.trim().slice(-MAX_MESSAGE_LENGTH) }];
    })
    .slice(-MAX_MESSAGES);
