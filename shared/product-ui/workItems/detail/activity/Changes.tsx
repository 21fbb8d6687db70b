/*
 * Lists the timeline entries that fall together in the activity, folding the older part of a long
 * series behind a button. `Changes` picks the entries to show and `Change` draws each with its
 * actor, wording and time. A failed collaboration decision also gets a retry button if the viewer
 * may comment.
 */
import type { WorkTimelineEntry } from "@corvane/client-sdk/workItems/collaboration.ts";
import { useState } from "react";
import { ActorAvatar } from "../../../actors/ActorAvatar.tsx";
import { TextButton } from "../../../components/buttons/TextButton.tsx";
import { RelativeTime } from "../../../components/text/RelativeTime.tsx";
import { useMutation } from "../../../data/useMutation.ts";
import { useTranslate } from "../../../i18n/useTranslate.ts";
import { useChangeText } from "../../changeText.ts";
import { useDetailScope } from "../scope.ts";
import { useActors } from "./authors.ts";
import { useCollaborationCommand } from "./useCollaborationCommand.ts";

/**
 * How many entries stay visible at the end of a folded series.
 */
const MAX_UNFOLDED = 4;

function RetryDecision({ decisionEventId }: { readonly decisionEventId: string }) {
  const t = useTranslate();
  const command = useCollaborationCommand();
  // The button is disabled while this is pending, so a second click does not send the command
  // again.
  const retry = useMutation(() => command({ command: "retryDecision", decisionEventId }, { announce: true }));
  return (
    <TextButton className="ml-2" disabled={retry.isPending} onClick={() => retry.mutate()}>
      {t("common.retry")}
    </TextButton>
  );
}

function Change({ entry }: { readonly entry: WorkTimelineEntry }) {
  const { canComment } = useDetailScope();
  // Renames the entry's actor fields to the author fields that the lookup takes.
  const actor = useActors()({
    authorId: entry.actorId,
    authorName: entry.actorName,
    authorType: entry.actorKind,
  });
  // `useChangeText` is a hook called within the markup, so it must stay outside the conditional
  // part below.
  return (
    <li className="flex gap-2">
      <ActorAvatar actor={actor} />
      <p className="min-w-0 wrap-anywhere">
        <span className="font-medium text-ink">{actor.name}</span> {useChangeText()(entry)} ·{" "}
        <RelativeTime value={entry.occurredAt} />
        {canComment && entry.type === "COLLABORATION_DECISION_FAILED" && (
          <RetryDecision decisionEventId={entry.eventId} />
        )}
      </p>
    </li>
  );
}

/** The changes between two comments. A long series shows its end. */
export function Changes({ entries }: { readonly entries: readonly WorkTimelineEntry[] }) {
  const t = useTranslate();
  const [unfolded, setUnfolded] = useState(false);
  // Number of entries hidden at the start. Five entries are shown in full, since the button would
  // take the line it saves; six hide 2 and show the last 4.
  const folded = unfolded || entries.length <= MAX_UNFOLDED + 1 ? 0 : entries.length - MAX_UNFOLDED;
  return (
    <ul className="grid gap-1.5 px-3.25 text-sm text-muted">
      {folded > 0 && (
        <li className="pl-7">
          <TextButton className="font-normal" onClick={() => setUnfolded(true)}>
            {t("work.collaboration.moreChanges", { count: folded })}
          </TextButton>
        </li>
      )}
      {entries.slice(folded).map((entry) => (
        <Change key={entry.eventId} entry={entry} />
      ))}
    </ul>
  );
}
