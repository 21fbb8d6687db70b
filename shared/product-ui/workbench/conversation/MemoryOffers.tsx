/*
 * Loads the memory offers of a session and adds them to the transcript through
 * AfterSegmentContext, whose function renders what follows a segment. Each offer appears below the
 * segment whose sequence range contains its sourceSequence, and answering one refetches the list.
 */
import { use, useCallback, type ContextType, type ReactNode } from "react";
import { MemoryOfferCard } from "../../agents/memory/MemoryOfferCard.tsx";
import { useQuery } from "../../data/useQuery.ts";
import { AfterSegmentContext } from "../../transcript/Transcript.tsx";
import { useScreen } from "../state/screen.ts";

/**
 * Taken from the context's own function type, so the two can't drift apart.
 */
type Place = Parameters<NonNullable<ContextType<typeof AfterSegmentContext>>>[0];

/** Puts what digital employees may remember of a message below their answer. */
export function MemoryOffers({
  sessionId,
  children,
}: {
  readonly sessionId: string | undefined;
  readonly children: ReactNode;
}) {
  const { actions } = useScreen().props;
  const { memoryOffers } = actions;
  // An outer provider may already add something after segments. Its output is rendered first,
  // because a nested provider would otherwise replace it.
  const renderOthers = use(AfterSegmentContext);
  const offers = useQuery({
    key: ["workbench", "memoryOffers", sessionId],
    enabled: sessionId !== undefined && memoryOffers !== undefined,
    staleMs: 0,
    load: async () => (await memoryOffers?.load(sessionId ?? "")) ?? [],
    invalidateOn: [
      (invalidate) =>
        actions.subscribe?.((signal) => {
          // Signals for other sessions or other areas don't trigger a reload.
          if (signal.sessionId === sessionId && signal.areas.includes("memoryOffers")) invalidate();
        }) ?? (() => {}),
    ],
  });
  const { data, refetch } = offers;
  // Both ends of the range count: an offer with sourceSequence 7 shows below a segment from 5 to
  // 9, and also below one from 7 to 7. The callback keeps its identity until a dependency changes,
  // which spares the context's consumers needless renders.
  const render = useCallback(
    (place: Place) => (
      <>
        {renderOthers?.(place)}
        {data
          ?.filter(({ sourceSequence }) => sourceSequence >= place.from && sourceSequence <= place.to)
          .map((offer) => (
            <MemoryOfferCard
              key={offer.sourceSequence}
              offer={offer}
              onAnswer={async (statements) =>
                memoryOffers?.answer(place.sessionId, offer.sourceSequence, statements).finally(refetch)
              }
            />
          ))}
      </>
    ),
    [renderOthers, data, refetch, memoryOffers],
  );
  // With no offers loaded, the outer function is passed through unchanged.
  return <AfterSegmentContext value={data?.length ? render : renderOthers}>{children}</AfterSegmentContext>;
}
