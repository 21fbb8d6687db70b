import { supportedLocales } from "@corvane/localization/locales.ts";
import * as z from "zod/mini";
import { tryParse } from "../validation/parse.ts";
import { boundedString, identifier, line } from "../validation/schemas.ts";

const MAX_MESSAGE_LENGTH = 1000;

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

/** The last question and the end of its answer, which cost a fraction of the answer. */
export function workbenchPromptSuggestionMessages(
  entries: readonly HistoryRow[],
): WorkbenchSuggestionMessage[] {
  const said = entries.filter(
    ({ kind, text = "", messagePhase }) =>
      text.trim() !== "" &&
      (kind === "user-message" ||
        // Commentary on the progress says nothing about what comes next.
        (kind === "agent-message" && messagePhase !== "commentary" && messagePhase !== "discarded")),
  );
  const [answer, question] = [said.at(-1), said.findLast(({ kind }) => kind === "user-message")];
  if (!question || answer?.kind !== "agent-message") return [];
  const endOf = ({ text = "" }: HistoryRow) => text.trim().slice(-MAX_MESSAGE_LENGTH);
  return [
    { role: "user", text: endOf(question) },
    { role: "assistant", text: endOf(answer) },
  ];
}
