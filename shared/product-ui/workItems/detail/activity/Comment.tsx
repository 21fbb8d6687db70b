import type { WorkComment, WorkCommentItem } from "@corvane/client-sdk/workItems/collaboration.ts";
import { isDuplicateOfOutputs } from "@corvane/client-sdk/results/duplicates.ts";
import { commentMarkdown, isKnowledgeReference } from "@corvane/client-sdk/workItems/commentBlocks.ts";
import { resultTextWithoutFiles } from "@corvane/client-sdk/workItems/delegationArtifacts.ts";
import { commentTextKind } from "@corvane/client-sdk/text/textKind.ts";
import Check from "lucide-react/icons/check";
import Pencil from "lucide-react/icons/pencil";
import Reply from "lucide-react/icons/reply";
import RotateCcw from "lucide-react/icons/rotate-ccw";
import Trash from "lucide-react/icons/trash";
import { memo, useState } from "react";
import { ActorAvatar } from "../../../actors/ActorAvatar.tsx";
import { IconButton } from "../../../components/buttons/IconButton.tsx";
import { cn } from "../../../components/cn.ts";
import { useConfirmDeletion } from "../../../components/overlays/useConfirm.tsx";
import { RelativeTime } from "../../../components/text/RelativeTime.tsx";
import { useStore } from "../../../data/store.ts";
import { useMutation } from "../../../data/useMutation.ts";
import { ResultValueView } from "../../../executions/ResultValueView.tsx";
import { useLocale, useTranslate } from "../../../i18n/useTranslate.ts";
import { ReadText } from "../../../transcript/ReadText.tsx";
import { useWorkItemPorts } from "../ports.ts";
import { hasEditDraft } from "../drafts.ts";
import { useDetailScope } from "../scope.ts";
import { useActors } from "./authors.ts";
import { CommentComposer } from "./CommentComposer.tsx";
import { OrchestrationRuns } from "./OrchestrationRuns.tsx";
import { ReactionPicker, Reactions } from "./Reactions.tsx";
import { useCollaborationCommand } from "./useCollaborationCommand.ts";

function CommentResolveButton({ item: { comment, resolution } }: { readonly item: WorkCommentItem }) {
  const t = useTranslate();
  const command = useCollaborationCommand();
  const isResolved = resolution?.active === true;
  const toggle = useMutation(() =>
    command({ command: isResolved ? "unresolve" : "resolve", commentId: comment.id }),
  );
  return (
    <IconButton
      size="compact"
      icon={isResolved ? RotateCcw : Check}
      label={t(`work.collaboration.${isResolved ? "reopen" : "resolve"}`)}
      busy={toggle.isPending}
      onClick={() => toggle.mutate()}
    />
  );
}

function AuthorTools({ comment, onEdit }: { readonly comment: WorkComment; readonly onEdit: () => void }) {
  const [t, confirmDeletion, command] = [useTranslate(), useConfirmDeletion(), useCollaborationCommand()];
  const { viewerId, canModerate } = useDetailScope();
  const isOwn = comment.authorId === viewerId;
  async function remove() {
    if (await confirmDeletion(t("work.collaboration.deleteTitle")))
      await command({ command: "delete", commentId: comment.id, expectedVersion: comment.version });
  }
  if (!isOwn && !canModerate) return undefined;
  return (
    <>
      {isOwn && <IconButton size="compact" icon={Pencil} label={t("common.edit")} onClick={onEdit} />}
      <IconButton size="compact" icon={Trash} label={t("common.delete")} onClick={() => void remove()} />
    </>
  );
}

/** An agent's comment may hold just what its runs show below it. */
function useRepeatsResults({ comment, orchestrationRuns = [] }: WorkCommentItem, text: string): boolean {
  const locale = useLocale();
  const outputs = orchestrationRuns.flatMap(({ outputPayload, resultSummary }) => {
    const value = outputPayload ?? resultSummary;
    return value ? [{ value, truncated: false }] : [];
  });
  return (
    commentTextKind(comment) === "markdown" &&
    outputs.length > 0 &&
    isDuplicateOfOutputs(text, outputs, locale)
  );
}

export function CommentBody({ item }: { readonly item: WorkCommentItem }) {
  const t = useTranslate();
  const { comment } = item;
  const { FileCards, KnowledgeReference } = useWorkItemPorts();
  const { id, workItemId, blocks, attachments, answerSource } = comment;
  const markdown = commentMarkdown(blocks);
  const text = useRepeatsResults(item, markdown) ? "" : markdown;
  if (comment.deleted) return <p className="text-sm text-muted">{t("work.collaboration.deleted")}</p>;
  return (
    <>
      {text !== "" &&
        (answerSource ? (
          <ResultValueView value={resultTextWithoutFiles(text, attachments)} />
        ) : (
          <ReadText text={text} kind={commentTextKind(comment)} />
        ))}
      {blocks.filter(isKnowledgeReference).map((block) => (
        <KnowledgeReference key={block.text} reference={block.text} />
      ))}
      {attachments.length > 0 && (
        <FileCards
          workItemId={workItemId}
          commentId={id}
          files={attachments.map(({ fileId, ...file }) => ({ ...file, id: fileId }))}
        />
      )}
    </>
  );
}

interface CommentProps {
  readonly item: WorkCommentItem;
  readonly isRoot?: boolean;
  /** What it replies to, where that is not the start of the thread. */
  readonly parent?: WorkComment | undefined;
  readonly onReply: (comment: WorkComment) => void;
}

export const Comment = memo(function Comment({ item, isRoot = false, parent, onReply }: CommentProps) {
  const t = useTranslate();
  const actorOf = useActors();
  const scope = useDetailScope();
  const { canComment, references } = scope;
  const { comment } = item;
  const { id, parentId, deleted } = comment;
  const [editing, setEditing] = useState<"restored" | "opened" | undefined>(() =>
    hasEditDraft(scope, comment) ? "restored" : undefined,
  );
  // Most comments are only read, and their tools would be most of the cost of showing them.
  const [hasTools, setHasTools] = useState(false);
  const isTarget = useStore(references.store, ({ targetId }) => targetId === id);
  const author = actorOf(comment);
  const repliesTo = parent
    ? t("work.collaboration.replyTo", { name: actorOf(parent).name })
    : isRoot && parentId && t("work.collaboration.earlierComment");
  return (
    <article
      tabIndex={0}
      data-reference={id}
      aria-label={author.name}
      className={cn(
        "group/comment rounded-[inherit] px-3 pt-1.5 pb-2.5 -outline-offset-2 transition-colors not-first:rounded-t-none not-last:rounded-b-none",
        isTarget && "bg-accent-soft",
      )}
      onPointerEnter={() => setHasTools(true)}
      onFocus={() => setHasTools(true)}
    >
      <div className="flex h-7 items-center gap-2 text-sm text-muted">
        <ActorAvatar actor={author} />
        <span className="truncate font-medium text-ink">{author.name}</span>
        <RelativeTime value={comment.createdAt} className="shrink-0" />
        {comment.version > 0 && !deleted && (
          <span className="shrink-0">· {t("work.collaboration.edited")}</span>
        )}
        {repliesTo && (
          <button
            type="button"
            className="truncate rounded-sm hover:text-ink"
            onClick={() => references.scrollToReference(parentId)}
          >
            · {repliesTo}
          </button>
        )}
        {hasTools && canComment && !deleted && !editing && (
          <div className="-mr-1.5 ml-auto flex opacity-0 group-focus-within/comment:opacity-100 group-hover/comment:opacity-100 has-aria-expanded:opacity-100">
            <ReactionPicker item={item} />
            <IconButton
              size="compact"
              icon={Reply}
              label={t("work.collaboration.reply")}
              onClick={() => onReply(comment)}
            />
            {isRoot && !parentId && <CommentResolveButton item={item} />}
            <AuthorTools comment={comment} onEdit={() => setEditing("opened")} />
          </div>
        )}
      </div>
      <div className="grid grid-cols-1 gap-2 pl-7">
        {editing ? (
          <CommentComposer
            edited={comment}
            autoFocus={editing === "opened"}
            onDone={() => setEditing(undefined)}
          />
        ) : (
          <CommentBody item={item} />
        )}
        <OrchestrationRuns runs={item.orchestrationRuns} commentId={id} />
        {item.reactions.length > 0 && !deleted && <Reactions item={item} />}
      </div>
    </article>
  );
});
