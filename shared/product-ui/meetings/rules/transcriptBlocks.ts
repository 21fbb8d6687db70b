/*
 * Turns a flat list of utterances into blocks of consecutive segments from one speaker, each block
 * with a label and a tone. `groupTranscriptBlocks` goes through the list once and compares each
 * utterance with the one before it, so it relies on the order it is given and doesn't sort. The
 * tone is computed from the speaker's label and id alone, without a stored assignment.
 */
import type { MeetingUtterance } from "@corvane/client-sdk/meetings/records.ts";

const MAX_GAP_MS = 1000;

export interface TranscriptSegment {
  readonly id: string;
  readonly startMs: number;
  readonly endMs: number;
  readonly text: string;
  readonly relatedQuestions: readonly string[];
}

export const SPEAKER_TONES = ["accent", "success", "warning", "neutral"] as const;
export type SpeakerTone = (typeof SPEAKER_TONES)[number];

export interface TranscriptBlock {
  /** That of its first segment. */
  readonly id: string;
  readonly label: string;
  readonly tone: SpeakerTone;
  readonly speakerKey: string | undefined;
  readonly speakerId: string | undefined;
  readonly segments: readonly TranscriptSegment[];
}

/** The same speaker has the same colour in every meeting. */
export function speakerTone({
  speakerLabel = "",
  speakerId = "",
}: Pick<MeetingUtterance, "speakerLabel" | "speakerId">): SpeakerTone {
  let sum = 0;
  // The remainder keeps the sum small. For the label Li without an id it is 76, then 76 * 31 + 105
  // = 2461, and 2461 % 4 = 1 gives "success".
  for (const character of speakerLabel + speakerId) sum = (sum * 31 + (character.codePointAt(0) ?? 0)) % 9973;
  return speakerLabel || speakerId ? (SPEAKER_TONES[sum % SPEAKER_TONES.length] ?? "neutral") : "neutral";
}

const segmentOf = ({
  seq,
  startMs,
  endMs,
  text,
  relatedQuestions = [],
}: MeetingUtterance): TranscriptSegment => ({ id: String(seq), startMs, endMs, text, relatedQuestions });

/** What a speaker says without a break stands together. */
export function groupTranscriptBlocks(
  utterances: readonly MeetingUtterance[],
  fallbackLabel: string,
): readonly TranscriptBlock[] {
  const blocks: (TranscriptBlock & { readonly segments: TranscriptSegment[] })[] = [];
  for (const [index, utterance] of utterances.entries()) {
    const { role, speakerLabel, speakerId, voiceId, jobId, startMs } = utterance;
    const speakerKey = speakerId ?? voiceId;
    const label = `${role ? `${role} · ` : ""}${speakerLabel ?? fallbackLabel}`;
    const segment = segmentOf(utterance);
    const [previous, block] = [utterances[index - 1], blocks.at(-1)];
    // A block doesn't keep its job, so that is read from the previous utterance, whose segment is
    // the block's last. Without a speaker key nothing joins, as two unknown voices may differ. A
    // gap of exactly 1000 ms still joins; an overlap doesn't.
    const goesOn =
      previous !== undefined &&
      block !== undefined &&
      speakerKey !== undefined &&
      speakerKey === block.speakerKey &&
      label === block.label &&
      previous.jobId === jobId &&
      startMs >= previous.endMs &&
      startMs - previous.endMs <= MAX_GAP_MS;
    if (goesOn) block.segments.push(segment);
    else
      blocks.push({
        id: segment.id,
        label,
        tone: speakerTone(utterance),
        speakerKey,
        speakerId,
        segments: [segment],
      });
  }
  return blocks;
}
