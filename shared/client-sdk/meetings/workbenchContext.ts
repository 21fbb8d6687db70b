import type { MeetingAction, MeetingAnswers, MeetingCommand, MeetingCommandOf } from "./commands.ts";
import type { MeetingUtterance } from "./records.ts";
import { timesForModels } from "../schedules/day.ts";
import { MAX_EARLIER_LENGTH } from "../text/earlierTexts.ts";
import { partNote } from "../text/shorten.ts";
import { isUuidShaped } from "../validation/values.ts";

/** What a conversation's agent is told of the meeting that was recorded there. */

/** Whether a conversation can name it as the meeting that was recorded there. */
export const isWorkbenchMeetingId = isUuidShaped;

/** Any message may be about it: "Which hotel do we take?" names no meeting, and its agent would answer from something else. */
export const isWorkbenchMeetingQuestion = (prompt: string): boolean => prompt.trim() !== "";

const PAGE_SIZE = 500;
/** What is said right before and after belongs to a passage. */
const NEIGHBOURS = 2;

/** Words, and pairs of characters where a script writes none. */
function termsOf(text: string): Set<string> {
  const terms = new Set<string>();
  for (const [run] of text.toLowerCase().matchAll(/[\p{L}\p{N}]+/gu)) {
    if (!/[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Hangul}]/u.test(run)) {
      if (run.length > 2) terms.add(run);
      continue;
    }
    for (let at = 0; at < run.length - 1; at += 1) terms.add(run.slice(at, at + 2));
  }
  return terms;
}

/** All of it, or the passages that have most in common with the question, in their order. */
export function relevantUtterances<Spoken extends Pick<MeetingUtterance, "text">>(
  utterances: readonly Spoken[],
  question: string,
  maxLength = MAX_EARLIER_LENGTH,
): readonly Spoken[] {
  const length = utterances.reduce((sum, { text }) => sum + text.length, 0);
  if (length <= maxLength) return utterances;
  const wanted = termsOf(question);
  const scored = utterances
    .map(({ text }, index) => ({
      index,
      score: [...termsOf(text)].filter((term) => wanted.has(term)).length,
    }))
    .sort((one, other) => other.score - one.score || one.index - other.index);
  const chosen = new Set<number>();
  let left = maxLength;
  for (const { index } of scored) {
    for (
      let at = Math.max(0, index - NEIGHBOURS);
      at <= Math.min(utterances.length - 1, index + NEIGHBOURS);
      at += 1
    ) {
      if (chosen.has(at)) continue;
      left -= utterances[at]?.text.length ?? 0;
      if (left < 0) return utterances.filter((_utterance, each) => chosen.has(each));
      chosen.add(at);
    }
  }
  return utterances;
}

/** Only the passages that may have to do with the question are there. */
export const missingPassages = (shown: number, all: number): string[] =>
  shown < all ? [`Of the transcript ${partNote(shown, all, "lines", { locale: "en-US" })}.`] : [];

/** Other work goes on without it. */
const UNREADABLE = [
  {
    isMissing:
      "The meeting can't be read just now. If the message is about it, say so, and don't answer from anything else. Otherwise ignore this.",
  },
];

/** Each utterance is a part of its own: of a meeting that goes on, an agent is told only what is new. */
export const readWorkbenchMeetingContext = (
  ...[request, id, prompt]: Parameters<typeof readMeeting>
): Promise<readonly object[]> => readMeeting(request, id, prompt).catch(() => UNREADABLE);

async function readMeeting(
  request: (command: MeetingCommand) => Promise<unknown>,
  id: string,
  prompt: string,
): Promise<readonly object[]> {
  const ask = <Action extends MeetingAction>(command: MeetingCommandOf<Action>) =>
    request(command) as Promise<MeetingAnswers[Action]>;
  const [meeting, minutes, notes] = await Promise.all([
    ask<"read">({ action: "read", id }),
    ask<"minutes">({ action: "minutes", id }),
    ask<"notes">({ action: "notes", id, page: 1, pageSize: 100 }),
  ]);
  const utterances: MeetingUtterance[] = [];
  for (let after: number | undefined = 0; after !== undefined;) {
    const page: MeetingAnswers["transcript"] = await ask<"transcript">({
      action: "transcript",
      id,
      after,
      limit: PAGE_SIZE,
    });
    utterances.push(...page.items);
    after = page.next;
  }
  const transcript = relevantUtterances(utterances, prompt);
  const { title, captureState, durationMs, analysisState, minutesState, missing, location } = meeting;
  // By the member's clock: its "tomorrow" is a day after that.
  const createdAt = meeting.createdAt && timesForModels()(meeting.createdAt);
  return [
    {
      meeting: { title, createdAt, captureState, durationMs, analysisState, minutesState, missing, location },
      ...(minutes.resultVersion > 0 && { minutes }),
      notes: notes.items.map(({ text, atMs }) => ({ text, atMs })),
    },
    ...transcript.map(({ startMs, speakerLabel, text }) => ({ startMs, speakerLabel, text })),
    ...missingPassages(transcript.length, utterances.length).map((isMissing) => ({ isMissing })),
  ];
}
