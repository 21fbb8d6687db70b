import { resolveInboxPreviewWorkItemId } from "@corvane/client-sdk/inbox/previewSelection.ts";
import { useState, type PointerEvent } from "react";

interface ShownRecordOptions {
  readonly chosenId: string | undefined;
  /** Of the list, as it is now. */
  readonly ids: readonly string[];
  /** The first record is shown before anybody chooses one. */
  readonly offersFirst?: boolean;
}

/**
 * The record that a list shows beside it. What was shown by itself stays through reloads, and while somebody works in it
 * also once it has left the list, so that nothing typed reaches another.
 */
export function useShownRecord({ chosenId, ids, offersFirst = true }: ShownRecordOptions) {
  const [previousId, setPreviousId] = useState<string>();
  const [workedId, setWorkedId] = useState<string>();
  const [pointedId, setPointedId] = useState<string>();
  const [tookOver, setTookOver] = useState(false);
  const isHeld = previousId !== undefined && [workedId, pointedId].includes(previousId);
  const offered = offersFirst ? ids : [];
  const id = resolveInboxPreviewWorkItemId(
    chosenId,
    previousId,
    undefined,
    isHeld ? [...offered, previousId] : offered,
  );
  if (id !== previousId) {
    setPreviousId(id);
    setTookOver(previousId !== undefined);
  }
  const work = () => setWorkedId(id);
  return {
    id,
    /** It has taken another's place by itself, and keys that were meant for that one must not reach it. */
    tookOver: tookOver && chosenId === undefined,
    /** As if it had been chosen: where there is no room for both, it stands in the list's place. */
    isWorkedIn: id !== undefined && id === workedId,
    /** The work in it is done. */
    release() {
      setWorkedId(undefined);
      setPointedId(undefined);
    },
    /** For the element around the record. */
    workProps: {
      onFocus: work,
      onPointerDown: work,
      onPointerOver: ({ target }: PointerEvent) =>
        setPointedId((target as Element).closest("button, a") ? id : undefined),
      onPointerLeave: () => setPointedId(undefined),
    },
  };
}
