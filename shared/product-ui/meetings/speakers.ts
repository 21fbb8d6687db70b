/*
 * Derives the coloured spans of the player's time line and the number of speakers from transcript
 * blocks, and holds the classes for each tone.
 */
import type { PlayerSpan } from "../components/media/Player.tsx";
import type { SpeakerTone, TranscriptBlock } from "./rules/transcriptBlocks.ts";

/** A speaker's colours beside the text and on the time line. */
export const toneClasses: Readonly<Record<SpeakerTone, { readonly avatar: string; readonly line: string }>> =
  {
    accent: { avatar: "bg-accent-soft text-accent-ink", line: "bg-accent-ink" },
    success: { avatar: "bg-success-soft text-success-ink", line: "bg-success-ink" },
    warning: { avatar: "bg-warning-soft text-warning-ink", line: "bg-warning-ink" },
    neutral: { avatar: "bg-fill text-muted", line: "bg-muted" },
  };

const MAX_SPANS = 300;

/** Who speaks when. Changes too short to be seen are left out. */
export function speakerSpans(blocks: readonly TranscriptBlock[], durationMs: number): readonly PlayerSpan[] {
  // A recording of 600,000 ms gives 2000 ms.
  const shortest = durationMs / MAX_SPANS;
  const spans: { startMs: number; endMs: number; color: string }[] = [];
  for (const { tone, segments } of blocks) {
    const color = toneClasses[tone].line;
    const [startMs, endMs] = [segments[0]?.startMs ?? 0, segments.at(-1)?.endMs ?? 0];
    const last = spans.at(-1);
    const isNear = last !== undefined && startMs - last.endMs < shortest;
    // A near span of the same colour is extended. Another colour is absorbed only while the joined
    // span stays under the limit: with 2000 ms, 0 to 500 and then 600 to 1500 become 0 to 1500 in
    // the first colour.
    if (isNear && (last.color === color || endMs - last.startMs < shortest)) last.endMs = endMs;
    else spans.push({ startMs, endMs, color });
  }
  return spans;
}

/**
 * Blocks without a key aren't counted, because flattening an empty array adds nothing.
 */
export const countSpeakers = (blocks: readonly TranscriptBlock[]): number =>
  new Set(blocks.flatMap(({ speakerKey }) => speakerKey ?? [])).size;
