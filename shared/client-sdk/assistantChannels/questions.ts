import { formatNumber } from "@corvane/localization/intl.ts";
import type { Locale } from "@corvane/localization/locales.ts";
import {
  serializeWorkbenchClarificationAnswersForHistory,
  type WorkbenchClarificationRound,
} from "../workbench/clarifications.ts";
import type { AssistantChannelProvider } from "./channels.ts";

/** The agent's questions as a text for a phone, whose user answers with numbers and letters. */

export interface ChannelQuestion extends Pick<WorkbenchClarificationRound, "id" | "question"> {
  readonly options: readonly {
    readonly label: string;
    readonly value: string;
    readonly description?: string | undefined;
  }[];
}
type Rounds = readonly ChannelQuestion[];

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

interface ReceivedMessage {
  readonly provider: AssistantChannelProvider;
  readonly receivedAt: number;
  readonly message: { readonly sentAt?: number | undefined };
}

/** Some services count in seconds. */
const CLOCK_TOLERANCE_MS = 2000;

/**
 * Whether a message was only late to arrive, and its writer had not seen the question. Each clock is compared with
 * itself, from the message whose agent has asked.
 */
export function wasWrittenBefore(askedAt: number, asked: ReceivedMessage, answer: ReceivedMessage): boolean {
  const [from, to] = [asked.message.sentAt, answer.message.sentAt];
  if (asked.provider !== answer.provider || from === undefined || to === undefined) return false;
  return to - from < askedAt - asked.receivedAt - CLOCK_TOLERANCE_MS;
}
