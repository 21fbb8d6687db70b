import { formatNumber } from "@corvane/localization/intl.ts";
import type { Locale } from "@corvane/localization/locales.ts";
import {
  serializeWorkbenchClarificationAnswersForHistory,
  type WorkbenchClarificationRound,
} from "../workbench/clarifications.ts";

/** The agent's questions as a text for a phone, whose user answers with numbers and letters. */

type Rounds = readonly WorkbenchClarificationRound[];

/** As spreadsheets name their columns. */
function optionLetter(position: number): string {
  const letter = String.fromCharCode(65 + (position % 26));
  return position < 26 ? letter : optionLetter(Math.floor(position / 26) - 1) + letter;
}

export const formatWeixinQuestions = (rounds: Rounds, locale: Locale): string =>
  rounds
    .map(({ question, options }, index) =>
      [
        `${formatNumber(index + 1, locale)}. ${question}`,
        ...options.map(
          ({ label, description }, position) =>
            `${optionLetter(position)}. ${label}${description ? ` — ${description}` : ""}`,
        ),
      ].join("\n"),
    )
    .join("\n\n");

const SEPARATOR = /\s*[,，;；\n]\s*/;
const ANSWER = /^(?:(?<number>[0-9]+)\s*[.、:：)）选]?\s*)?(?<letters>[a-z]+)$/i;

/** A reply such as "1A, 2B" becomes what the user has chosen; any other stays as it is. */
export function weixinAnswerPrompt(rounds: Rounds, reply: string): string {
  const parts = reply.trim().split(SEPARATOR);
  if (rounds.length === 0 || parts.length !== rounds.length) return reply;
  const chosen = new Map<string, string>();
  for (const part of parts) {
    const { number, letters = "" } = ANSWER.exec(part)?.groups ?? {};
    const round = number === undefined && rounds.length > 1 ? undefined : rounds[Number(number ?? 1) - 1];
    const option = round?.options.find((_, position) => optionLetter(position) === letters.toUpperCase());
    if (!round || !option || chosen.has(round.id)) return reply;
    chosen.set(round.id, option.value);
  }
  return serializeWorkbenchClarificationAnswersForHistory(rounds, chosen);
}
