/*
 * Shows the comments below a post and the field in which the member writes another or answers the
 * companion. The text and the comment being answered live in a stored draft, not in component
 * state, so every change goes through the draft and the field is filled from it. Whether the field
 * was asked for is the parent's state, but a draft with text keeps it open regardless. The post
 * brings some comments with it; a longer list is loaded on request and then takes their place.
 */
import { trimText } from "@corvane/client-sdk/text/trimText.ts";
import {
  TODAY_MOMENTS_COMMENT_MAX_LENGTH,
  type TodayMomentsComment,
  type TodayMomentsPost,
} from "@corvane/client-sdk/todayHome/moments/posts.ts";
import SendHorizontal from "lucide-react/icons/send-horizontal";
import { useState } from "react";
import * as z from "zod/mini";
import { IconButton } from "../../components/buttons/IconButton.tsx";
import { TextButton } from "../../components/buttons/TextButton.tsx";
import { useSaidEntries } from "../../components/feedback/useSaidEntries.ts";
import { FormError } from "../../components/forms/FormError.tsx";
import { Textarea } from "../../components/forms/Input.tsx";
import { RelativeTime } from "../../components/text/RelativeTime.tsx";
import { readDraft, useDraft, writeDraft, writtenSince } from "../../data/drafts.ts";
import { useDraftMutation } from "../../data/useDraftMutation.ts";
import { useQuery } from "../../data/useQuery.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { MOMENT_POSTS_KEY, momentDetailKey } from "../keys.ts";
import type { MomentsSource } from "./port.ts";

/**
 * How many comments are asked for at once. Only page 1 is requested, so a post with 80 comments
 * still offers the button for all of them after 50 have been loaded.
 */
const PAGE_SIZE = 50;

/**
 * Stored drafts are read through this schema, so its shape must match what is written under the
 * same key.
 */
const draftSchema = z.lazy(() => z.object({ text: z.string(), replyTo: z.optional(z.string()) }));

/**
 * A comment is either the member's or the companion's. The states of the awaited reply belong to
 * the member's comments, and the reply button to the companion's.
 */
function Comment({
  comment,
  companion,
  onReply,
}: {
  readonly comment: TodayMomentsComment;
  readonly companion: string;
  readonly onReply: () => void;
}) {
  const t = useTranslate();
  const isMember = comment.authorType === "user";
  // An empty member name falls back to the "removed" label just as a missing one does, which ??
  // would not do.
  const name = isMember ? comment.memberName || t("todayMoments.comment.removed") : companion;
  return (
    <li className="py-1">
      <p translate="no" className="wrap-anywhere whitespace-pre-wrap">
        <span className="mr-2 font-medium text-accent-ink">{name}</span>
        {comment.body}
      </p>
      <p className="flex items-center gap-2 text-sm text-muted">
        <RelativeTime value={comment.createdAt} />
        {isMember && comment.replyState === "pending" && (
          <span role="status">{t("todayMoments.comment.pending")}</span>
        )}
        {isMember && comment.replyState === "unavailable" && <span>{t("todayMoments.comment.noReply")}</span>}
        {!isMember && (
          <TextButton className="font-normal text-muted" onClick={onReply}>
            {t("todayMoments.comment.reply")}
          </TextButton>
        )}
      </p>
    </li>
  );
}

interface MomentCommentsProps {
  readonly post: TodayMomentsPost;
  readonly source: MomentsSource;
  readonly isWriting: boolean;
  readonly onWritingChange: (writing: boolean) => void;
}

/** The latest comments, all on request, and the field for another. The companion answers. */
export function MomentComments({ post, source, isWriting, onWritingChange }: MomentCommentsProps) {
  const t = useTranslate();
  const { id, commentCount } = post;
  // The key holds both the source and the post, so that a text begun under one post doesn't turn
  // up under another.
  const draftKey = `momentComment:${source.key}:${id}`;
  const { text, replyTo } = useDraft(draftKey, draftSchema) ?? { text: "" };
  // An empty text alone doesn't delete the draft: a reply whose text hasn't been begun must still
  // remember which comment it answers. Only when both are gone is the draft removed.
  function change(next: z.infer<typeof draftSchema>): void {
    writeDraft(draftKey, next.text === "" && next.replyTo === undefined ? undefined : next);
  }
  // Zero means that the longer list hasn't been asked for, which keeps the query below switched
  // off.
  const [pageSize, setPageSize] = useState(0);
  const all = useQuery({
    key: momentDetailKey(id, "comments", pageSize),
    enabled: pageSize > 0,
    keepPrevious: true,
    invalidateOn: [source.onChanged],
    load: async () => (await source.loadComments(id, { page: 1, pageSize: PAGE_SIZE })).items.toReversed(),
  });
  // The post's own comments stay on screen until the longer list has arrived. A loaded list counts
  // even when it is empty, as an empty array is truthy.
  const comments = (pageSize > 0 && all.data) || post.comments;
  // Only the companion's comments get a text to be said; the member's own give undefined.
  useSaidEntries(comments, ({ id: commentId, authorType, body }) => ({
    id: commentId,
    text:
      authorType === "companion"
        ? () => t("common.labelled", { label: post.publisher.name, text: body })
        : undefined,
  }));
  // The draft is trimmed only for sending, so the stored text keeps its spaces. The id of the
  // answered comment is left out altogether when there is none.
  const add = useDraftMutation(
    draftKey,
    ({ text: body, replyTo: answered }: z.infer<typeof draftSchema>, clientRequestId) =>
      source.addComment(id, {
        clientRequestId,
        body: trimText(body),
        ...(answered !== undefined && { replyToCommentId: answered }),
      }),
    {
      invalidates: [MOMENT_POSTS_KEY, momentDetailKey(id, "comments")],
      inlineError: true,
      // The draft is read anew here because typing may have gone on while the comment was under
      // way. Only what was written since stays, and it loses the reply target, which belonged to
      // the comment just sent.
      onSuccess(_added, { text: sent }) {
        // The next one may have been begun.
        const rest = writtenSince(sent, readDraft(draftKey, draftSchema)?.text ?? "");
        writeDraft(draftKey, rest.trim() === "" ? undefined : { text: rest });
      },
    },
  );
  // Enter calls this without passing the button, so the check for a blank text has to be here as
  // well as in its disabled state.
  const send = () => text.trim() !== "" && add.mutate({ text, replyTo });
  const isOpen = isWriting || text !== "";
  // This return must stay below all the hooks, as React needs them called in the same order on
  // every render.
  if (comments.length === 0 && !isOpen) return undefined;
  return (
    <div data-slot="moment-comments" className="mt-2 rounded-lg bg-canvas px-3 py-2">
      {commentCount > comments.length && (
        <TextButton
          className="text-sm font-normal"
          disabled={all.isFetching}
          onClick={() => setPageSize(PAGE_SIZE)}
        >
          {t("todayMoments.comment.all", { count: commentCount })}
        </TextButton>
      )}
      <ul>
        {comments.map((comment) => (
          <Comment
            key={comment.id}
            comment={comment}
            companion={post.publisher.name}
            onReply={() => {
              // What has already been typed is kept; only its target changes.
              change({ text, replyTo: comment.id });
              onWritingChange(true);
            }}
          />
        ))}
      </ul>
      {isOpen && (
        <div className="mt-1 flex items-end gap-1.5">
          <Textarea
            autoGrow
            autoFocus={isWriting}
            rows={1}
            value={text}
            maxLength={TODAY_MOMENTS_COMMENT_MAX_LENGTH}
            aria-label={t("todayMoments.comment")}
            placeholder={t(
              replyTo === undefined ? "todayMoments.comment.placeholder" : "todayMoments.comment.replying",
            )}
            onValueChange={(typed) => change({ text: typed, replyTo })}
            onEnter={send}
            onKeyDown={(event) => {
              if (event.key !== "Escape") return;
              // Keeps the key from handlers further up, where Escape may mean leaving something
              // else.
              event.stopPropagation();
              // Drops the reply target but keeps the text. If there is any, the field stays open
              // despite the call below, because a draft with text opens it by itself.
              change({ text });
              onWritingChange(false);
            }}
          />
          <IconButton
            icon={SendHorizontal}
            label={t("todayMoments.comment.send")}
            busy={add.isPending}
            disabled={text.trim() === ""}
            onClick={send}
          />
        </div>
      )}
      <FormError text={add.errorText} className="mt-1" />
    </div>
  );
}
