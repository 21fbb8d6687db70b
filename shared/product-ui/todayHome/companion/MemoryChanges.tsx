/*
 * Shows under each segment of a transcript what the companion remembered or forgot in it, with a
 * way to undo that. MemoryChanges provides a render function through a context; the transcript
 * calls it with a session and a range of sequence numbers. Each segment queries the changes of the
 * whole session and keeps those in its range. Undoing invalidates the memory key, and the state
 * that a change is read with decides what its row says.
 */
import Bookmark from "lucide-react/icons/bookmark";
import BookmarkX from "lucide-react/icons/bookmark-x";
import { useCallback, type ReactNode } from "react";
import type { CompanionMemoryChange } from "../../../../src/shared/digitalCompanion/types.ts";
import { DoneRow } from "../../components/lists/DoneRow.tsx";
import { FormError } from "../../components/forms/FormError.tsx";
import type { InvalidationSource } from "../../data/invalidation.ts";
import { useMutation } from "../../data/useMutation.ts";
import { useQuery } from "../../data/useQuery.ts";
import { useFormat, useTranslate } from "../../i18n/useTranslate.ts";
import { MEMORY_KEY } from "../../digitalCompanion/memory/memoryPort.ts";
import { AfterSegmentContext } from "../../transcript/Transcript.tsx";

export interface MemoryChangeSource {
  readonly load: (sessionId: string) => Promise<readonly CompanionMemoryChange[]>;
  readonly onChanged: InvalidationSource;
  readonly unremember: (id: string) => Promise<unknown>;
  readonly restore: (ids: readonly string[]) => Promise<unknown>;
}

/**
 * Begins with MEMORY_KEY, the key that an undo invalidates. The session id is added for each
 * query.
 */
const KEY = [...MEMORY_KEY, "changes"] as const;

interface ChangeRowProps {
  readonly source: MemoryChangeSource;
  readonly change: CompanionMemoryChange;
}

function ChangeRow({ source, change: { kind, memories, state, until } }: ChangeRowProps) {
  const t = useTranslate();
  const format = useFormat();
  // Undefined for a change without memories. The row then has an empty text, and undoing a
  // remembered one calls nothing.
  const [first] = memories;
  const isForgotten = kind === "forgotten";
  // Memories that were forgotten together come back in one call with all their ids. For something
  // remembered, only the first memory is taken back.
  const undo = useMutation(
    async () =>
      isForgotten ? source.restore(memories.map(({ id }) => id)) : first && source.unremember(first.id),
    {
      invalidates: [MEMORY_KEY],
      errors: { DIGITAL_COMPANION_MEMORY_CAPACITY: "todayHome.done.full", fallback: "todayHome.done.failed" },
      inlineError: true,
    },
  );
  const count = memories.length;
  // Taking back something remembered means forgetting it, so that case has a wording of its own.
  const noteOf = (past: Exclude<CompanionMemoryChange["state"], "done">) =>
    past === "undone" && !isForgotten ? t("memoryHub.forgotten") : t(`todayHome.done.${past}`);
  // The end date shows only while the change is done or settled, and an undo error only while it
  // is done.
  return (
    <DoneRow
      icon={isForgotten ? BookmarkX : Bookmark}
      note={state === "done" ? undefined : noteOf(state)}
      action={{ label: t("todayHome.done.undo"), onPress: undo.mutate, busy: undo.isPending }}
    >
      {count > 1 ? (
        <>
          {t("todayHome.done.forgottenMany", { count })}
          <ul className="max-h-40 list-disc overflow-y-auto pl-4 wrap-anywhere">
            {memories.map(({ id, content }) => (
              <li key={id}>{content}</li>
            ))}
          </ul>
        </>
      ) : (
        <span className="wrap-anywhere">{t(`todayHome.done.${kind}`, { text: first?.content ?? "" })}</span>
      )}
      {(state === "done" || state === "settled") && until !== undefined && (
        <span className="text-muted"> · {t("memoryHub.until", { date: format.date(until) })}</span>
      )}
      {state === "done" && <FormError text={undo.errorText} />}
    </DoneRow>
  );
}

interface SegmentChangesProps {
  readonly source: MemoryChangeSource;
  readonly sessionId: string;
  readonly from: number;
  readonly to: number;
}

function SegmentChanges({ source, sessionId, from, to }: SegmentChangesProps) {
  // Segments of one session use the same key. Until the changes are read, the list is empty and
  // nothing is rendered.
  const { data = [] } = useQuery({
    key: [...KEY, sessionId],
    invalidateOn: [source.onChanged],
    load: () => source.load(sessionId),
  });
  // Both ends belong to the range: from 4 to 6 takes in changes at 4, 5 and 6. Segments that
  // shared a number would both show its change.
  const changes = data.filter(({ sequence }) => sequence >= from && sequence <= to);
  if (changes.length === 0) return null;
  // The row key leaves out the state, so a row stays mounted, with its mutation, when its change
  // goes from done to undone.
  return (
    <div className="mb-4">
      {changes.map((change) => (
        <ChangeRow
          key={`${change.sequence} ${change.kind} ${change.memories[0]?.content}`}
          source={source}
          change={change}
        />
      ))}
    </div>
  );
}

/** What the companion has remembered or forgotten is a row under the answer, wherever the conversation is held. */
export function MemoryChanges({
  source,
  children,
}: {
  readonly source: MemoryChangeSource;
  readonly children: ReactNode;
}) {
  const render = useCallback(
    (place: Omit<SegmentChangesProps, "source">) => <SegmentChanges source={source} {...place} />,
    [source],
  );
  return <AfterSegmentContext value={render}>{children}</AfterSegmentContext>;
}
