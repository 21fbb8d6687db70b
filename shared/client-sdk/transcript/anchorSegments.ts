/** A point in a history at which a segment of work starts. */
export interface SegmentAnchor<Round> {
  readonly historyIndex: number;
  readonly rounds: readonly Round[];
  readonly completedAnswer?: string | undefined;
}

export interface AnchorOptions<Entry, Round, Item> {
  readonly locateAnchors: (history: readonly Entry[]) => readonly SegmentAnchor<Round>[];
  /** The items from an anchor up to the history position `end`. */
  readonly buildSegment: (anchor: SegmentAnchor<Round>, end: number) => readonly Item[];
  readonly buildAnswer: (rounds: readonly Round[], answer: string) => readonly Item[];
}

/** The last segment, and those before it that only one reply separates from the next: a chain of questions. */
export function collectTrailingAnchorSegments<Entry, Round, Item>(
  history: readonly Entry[],
  { locateAnchors, buildSegment, buildAnswer }: AnchorOptions<Entry, Round, Item>,
): Item[] {
  const [last, ...earlier] = locateAnchors(history).toReversed();
  if (!last) return [];
  const segments = [buildSegment(last, history.length)];
  let end = last.historyIndex;
  for (const anchor of earlier) {
    const between = end - anchor.historyIndex - 1;
    if (between === 0 && anchor.completedAnswer)
      segments.unshift(buildAnswer(anchor.rounds, anchor.completedAnswer));
    else if (between === 1) segments.unshift(buildSegment(anchor, end));
    else break;
    end = anchor.historyIndex;
  }
  return segments.flat();
}
