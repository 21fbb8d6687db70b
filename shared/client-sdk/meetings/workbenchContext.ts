import type { MeetingAction, MeetingAnswers, MeetingCommand, MeetingCommandOf } from "./commands.ts";
import type { MeetingUtterance } from "./records.ts";
import { MAX_EARLIER_LENGTH } from "../text/earlierTexts.ts";
import { partNote } from "../text/shorten.ts";
import { isUuidShaped } from "../validation/values.ts";

/** What a conversation's agent is told of the meeting that was recorded there. */

/** Whether a conversation can name it as the meeting that was recorded there. */
export const isWorkbenchMeetingId = isUuidShaped;

/**
 * Words of the four languages in which people speak of a meeting, of what was said, and of what came of it: also who
 * does what by when.
 */
const MEETING_WORDS =
  /会议|会上|开会|纪要|录音|转写|发言|讨论|提到|说了|说过|决定|结论|待办|行动项|总结|刚才|谁|负责|跟进|下一步|哪天|几号|几点|什么时候|答应|约定|meeting|minutes|transcript|recording|recorded|discuss|mention|\bsaid\b|\bsay\b|decision|decided|action item|agenda|takeaway|summar|\bwho\b|\bwhen (?:is|are|will|did|do|does)\b|next step|follow.?up|deadline|agreed|promised|会議|ミーティング|議事録|録音|文字起こし|話した|言って|言った|決定|議論|要約|まとめ|誰|担当|いつ|期限|회의|회의록|녹음|전사|논의|말했|결정|요약|정리|누가|누구|담당|언제|기한|다음 단계/i;

export const isWorkbenchMeetingQuestion = (prompt: string): boolean => MEETING_WORDS.test(prompt);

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

/** Each utterance is a part of its own: of a meeting that goes on, an agent is told only what is new. */
export async function readWorkbenchMeetingContext(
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
  const { title, createdAt, captureState, durationMs, analysisState, minutesState, missing, location } =
    meeting;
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
