/*
 * Shows how a moment is linked to earlier and later ones, and lets the member record that a later
 * moment corrects it. The thread is loaded on demand and drops a follow-up link where a correction
 * already joins the same two moments. To correct, the member picks a later moment, which loads the
 * evidence of both; their digests are then sent along as the expected state. Confirming
 * invalidates the details of both moments, since the link concerns either end.
 */
import { trimText } from "@corvane/client-sdk/text/trimText.ts";
import { MAX_CORRECTION_REASON } from "@corvane/client-sdk/todayHome/moments/evidence.ts";
import type { TodayMomentsPost } from "@corvane/client-sdk/todayHome/moments/posts.ts";
import { createUuidV7 } from "@corvane/client-sdk/validation/uuid.ts";
import CornerDownRight from "lucide-react/icons/corner-down-right";
import CornerLeftUp from "lucide-react/icons/corner-left-up";
import PenLine from "lucide-react/icons/pen-line";
import { useState } from "react";
import { Actions } from "../../components/buttons/Actions.tsx";
import { Button } from "../../components/buttons/Button.tsx";
import { FormError } from "../../components/forms/FormError.tsx";
import { Textarea } from "../../components/forms/Input.tsx";
import { Select } from "../../components/forms/Select.tsx";
import { decorativeIcon } from "../../components/icon.tsx";
import { RelativeTime } from "../../components/text/RelativeTime.tsx";
import { useMutation } from "../../data/useMutation.ts";
import { useQuery } from "../../data/useQuery.ts";
import { useFormat, useTranslate } from "../../i18n/useTranslate.ts";
import { useLeaveGuard } from "../../shell/tabs/useLeaveGuard.ts";
import { momentDetailKey } from "../keys.ts";
import type { MomentsSource } from "./port.ts";

interface MomentThreadProps {
  readonly post: TodayMomentsPost;
  readonly source: MomentsSource;
  /**
   * Nothing is requested until this is true, so moments whose thread is not asked for cost no
   * call.
   */
  readonly wanted: boolean;
  readonly onOpen: (postId: string) => void;
  /** Of all moments: only a new one can follow this one. */
  readonly newestId?: string | undefined;
}

/** What came before and after a moment, and what has been corrected. */
export function MomentThread({ post: { id }, source, wanted, onOpen, newestId }: MomentThreadProps) {
  const t = useTranslate();
  // A new newestId changes the key and so fetches again, while keepPrevious leaves the old links
  // on screen until the answer arrives.
  const links = useQuery({
    key: momentDetailKey(id, "thread", newestId),
    enabled: wanted,
    keepPrevious: true,
    // Only the first ten links are requested, and no further page is loaded.
    load: async () => (await source.loadContinuity(id, { page: 1, pageSize: 10 })).items,
  }).data;
  // Covers both missing data and an empty list, so no empty, bordered list is drawn and no loading
  // state is shown.
  if (!links?.length) return undefined;
  // A correction says more than that one has followed the other.
  const corrected = new Set(
    links.flatMap(({ relationType, relatedPost }) => (relationType === "CORRECTION" ? [relatedPost.id] : [])),
  );
  // If a moment is linked both as a follow-up and as a correction, just the correction stays. A
  // follow-up to a moment that has no correction is kept, and corrections themselves are never
  // removed.
  const shown = links.filter(
    ({ relationType, relatedPost }) => relationType === "CORRECTION" || !corrected.has(relatedPost.id),
  );
  return (
    <ul data-slot="moment-thread" className="mt-2 border-l-2 border-line pl-3 text-sm">
      {shown.map(({ id: linkId, relationType, previousPostId, relatedPost, reason }) => {
        // The link records its earlier end. If that is this moment, the related one came later;
        // otherwise the related one is the earlier. With previousPostId 7, the thread of 7 says
        // "later" and that of its counterpart says "earlier".
        const isLater = previousPostId === id;
        const isCorrection = relationType === "CORRECTION";
        const direction = isLater ? "later" : "earlier";
        return (
          <li key={linkId}>
            <button
              type="button"
              className="flex w-full items-baseline gap-2 rounded-sm py-1 text-left hover:text-accent-ink"
              onClick={() => onOpen(relatedPost.id)}
            >
              {decorativeIcon(
                isCorrection ? PenLine : isLater ? CornerDownRight : CornerLeftUp,
                "self-start mt-0.5 text-muted",
              )}
              <span className="min-w-0 grow">
                <span className="mr-1.5 font-medium">
                  {t(`todayMoments.thread.${isCorrection ? "correction" : "followUp"}.${direction}`)}
                </span>
                <span className="wrap-anywhere">{relatedPost.body}</span>
                {reason !== undefined && <span className="block text-muted">{reason}</span>}
              </span>
              <RelativeTime value={relatedPost.publishedAt} className="shrink-0 text-muted" />
            </button>
          </li>
        );
      })}
    </ul>
  );
}

/**
 * Counted in UTF-16 units, as slice does, so an emoji outside the basic plane uses up two.
 */
const MAX_LABEL = 60;

/** Says that a later moment corrects this one. The member confirms what both say now. */
export function MomentCorrection({
  post,
  source,
  onClose,
}: {
  readonly post: TodayMomentsPost;
  readonly source: MomentsSource;
  readonly onClose: () => void;
}) {
  const t = useTranslate();
  const format = useFormat();
  const [nextId, setNextId] = useState<string>();
  const [reason, setReason] = useState("");
  useLeaveGuard(reason.trim() !== "");
  // The function is passed uncalled, so it runs once on mount. Every confirm from this open form,
  // including a retry after a failure, therefore sends the same id.
  const [clientRequestId] = useState(createUuidV7);
  const later = useQuery({
    key: momentDetailKey(post.id, "later"),
    // Picks from the first page of 50 those published strictly later. A moment with the same time
    // is left out, and so is this moment itself. Date.parse compares points in time rather than
    // strings.
    load: async () =>
      (await source.loadPage({ page: 1, pageSize: 50 })).items.filter(
        ({ publishedAt }) => Date.parse(publishedAt) > Date.parse(post.publishedAt),
      ),
  });
  // Loads both ends once a later moment is chosen. As nextId is in the key, another choice has its
  // own entry and the digests of one pair are not used for another.
  const seen = useQuery({
    key: momentDetailKey(post.id, "seen", nextId),
    enabled: nextId !== undefined,
    // The result keeps this order, and confirm relies on it when it unpacks before and after. The
    // empty fallback only satisfies the type, because the query is disabled without a nextId.
    load: () => Promise.all([source.getEvidence(post.id), source.getEvidence(nextId ?? "")]),
  });
  const confirm = useMutation(
    async () => {
      // Narrows the types for the code below; the confirm button is disabled until this data is
      // there.
      if (!seen.data || nextId === undefined) return;
      // The digests come from the evidence as it was loaded, not from a fresh read at confirm
      // time, so they stand for the state on which the member decided.
      const [before, after] = seen.data;
      await source.confirmCorrection(post.id, {
        nextPostId: nextId,
        reason: trimText(reason),
        clientRequestId,
        confirmed: true,
        expectedPreviousPostDigest: before.postDigest,
        expectedNextPostDigest: after.postDigest,
        expectedPreviousSourcesDigest: before.currentSourcesDigest,
        expectedNextSourcesDigest: after.currentSourcesDigest,
      });
    },
    {
      invalidates: [momentDetailKey(post.id), momentDetailKey(nextId ?? "")],
      errors: { fallback: "todayMoments.correction.failed" },
      inlineError: true,
      onSuccess: onClose,
    },
  );
  // False while the list is still loading, so the form appears at once with no choices and gives
  // way to the "none" text only when the loaded list is empty. The label below is cut at 60 units,
  // which can split an emoji at positions 59 and 60; toWellFormed then replaces the stray half.
  const hasNone = later.data?.length === 0;
  return (
    <div className="mt-2 rounded-lg border border-line px-3 py-3">
      <p className="mb-2 text-sm text-muted">{t(`todayMoments.correction.${hasNone ? "none" : "hint"}`)}</p>
      {!hasNone && (
        <div className="grid gap-2">
          <Select
            aria-label={t("todayMoments.correction.next")}
            placeholder={t("todayMoments.correction.next")}
            value={nextId}
            onValueChange={setNextId}
            choices={(later.data ?? []).map(({ id, body, publishedAt }) => ({
              value: id,
              label: body.slice(0, MAX_LABEL).toWellFormed(),
              description: format.dateTime(publishedAt),
            }))}
          />
          <Textarea
            readOnly={confirm.isPending}
            autoGrow
            value={reason}
            maxLength={MAX_CORRECTION_REASON}
            aria-label={t("todayMoments.correction.reason")}
            placeholder={t("todayMoments.correction.reason")}
            onValueChange={setReason}
          />
        </div>
      )}
      <FormError text={confirm.errorText} className="mt-2" />
      <Actions className="mt-3">
        <Button onClick={onClose}>{t(hasNone ? "common.close" : "common.cancel")}</Button>
        {!hasNone && (
          <Button
            tone="primary"
            busy={confirm.isPending}
            disabled={!seen.data || reason.trim() === ""}
            onClick={() => confirm.mutate()}
          >
            {t("todayMoments.correction.confirm")}
          </Button>
        )}
      </Actions>
    </div>
  );
}
