import { earlierLine, earlierText, inReplyTo } from "@corvane/client-sdk/text/earlierTexts.ts";
import { isKnowledgeReference } from "@corvane/client-sdk/workItems/commentBlocks.ts";
import { commentPlainText } from "@corvane/client-sdk/workItems/comments.ts";
import { saidTimesFor } from "../../models/today.ts";
import type { ControlPlane, WorkspaceCaller } from "../../module.ts";
import { commentFiles, reactionsTo, type StoredComment } from "../collaboration/commentStore.ts";
import { presenter } from "../presenter.ts";

/** Gives an item's comments as agents read them: with all that people see there beside the text. */
export function commentTeller(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  comments: readonly StoredComment[],
) {
  const byId = new Map(comments.map((comment) => [comment.id, comment]));
  const { actor } = presenter(plane, caller);
  const timeOf = saidTimesFor(plane, caller);
  const fileNames = ({ id }: StoredComment) => commentFiles(plane, id).map(({ fileName }) => fileName);
  return (comment: StoredComment, text = commentPlainText(comment.blocks)): string => {
    const parent = byId.get(comment.parentId ?? "");
    const files = fileNames(comment);
    const references = comment.blocks.filter(isKnowledgeReference).length;
    const reactions = reactionsTo(plane, comment).map(({ code, actorIds }) => [
      code,
      actorIds.map((id) => actor({ type: "MEMBER", id }).displayName ?? ""),
    ]);
    return earlierLine(comment.author.name ?? "", earlierText(text), {
      at: timeOf(comment.createdAt),
      ...(parent && inReplyTo(parent.author.name ?? "", commentPlainText(parent.blocks), fileNames(parent))),
      ...(files.length > 0 && { files }),
      ...(references > 0 && { notAttached: `documents of the knowledge centre: ${references}` }),
      ...(reactions.length > 0 && { reactions: Object.fromEntries(reactions) as object }),
      ...(byId.get(comment.threadRootId)?.resolution?.active && { isResolved: true }),
    });
  };
}
