/*
 * Renders an item's stored comments as lines of text for an agent. The outer call indexes the
 * given comments by id and prepares the name and time lookups for the caller; the function it
 * returns then tells one comment per call. Parent and thread root come from that same index, so
 * pass the whole discussion, not just the comments to be told.
 */
import { earlierLine, earlierText, inReplyTo } from "@corvane/client-sdk/text/earlierTexts.ts";
import { commentPlainText } from "@corvane/client-sdk/workItems/comments.ts";
import { stoppedWork } from "../../executions/stopped.ts";
import { saidTimesFor } from "../../models/today.ts";
import type { ControlPlane, WorkspaceCaller } from "../../module.ts";
import { fragment } from "../../storage/fragments.ts";
import { commentFiles, reactionsTo, type StoredComment } from "../collaboration/commentStore.ts";
import { isOutdatedReference, referencesIn, type ReferencedDocuments } from "../files/documents.ts";
import { presenter } from "../presenter.ts";

/**
 * Gives an item's comments as agents read them: with all that people see there beside the text. `documents` are those
 * that the reader has been given, and `askedIn` is the comment that asks it.
 */
export function commentTeller(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  comments: readonly StoredComment[],
  documents: ReferencedDocuments = new Map(),
  askedIn?: string,
) {
  const byId = new Map(comments.map((comment) => [comment.id, comment]));
  const { actor } = presenter(plane, caller);
  const timeOf = saidTimesFor(plane, caller);
  const fileNames = (comment: StoredComment) =>
    [
      ...commentFiles(plane, comment.id),
      ...referencesIn(comment).flatMap((reference) => documents.get(reference) ?? []),
    ].map(({ fileName }) => fileName);
  // A `text` passed in replaces only this comment's own words; a quoted parent is still told from
  // its blocks.
  return (comment: StoredComment, text = commentPlainText(comment.blocks)): string => {
    const parent = byId.get(comment.parentId ?? "");
    const files = fileNames(comment);
    // With three references of which one is in `documents`, `files` gains that one's name and this
    // is 2.
    const references = referencesIn(comment).filter((reference) => !documents.has(reference)).length;
    const outdated = referencesIn(comment).flatMap((reference) => {
      const file = documents.get(reference);
      return file && isOutdatedReference(plane, caller, reference) ? file.fileName : [];
    });
    const reactions = reactionsTo(plane, comment).map(({ code, actorIds }) => [
      code,
      actorIds.map((id) => actor({ type: "MEMBER", id }).displayName ?? ""),
    ]);
    // Spreading false or undefined adds no key, so whatever doesn't apply is left out rather than
    // told as empty. Resolution is read from the thread root, which marks replies too. The asking
    // comment goes without its stopped work.
    return earlierLine(comment.author.name ?? "", earlierText(text), {
      at: timeOf(comment.createdAt),
      ...(parent && inReplyTo(parent.author.name ?? "", commentPlainText(parent.blocks), fileNames(parent))),
      ...(files.length > 0 && { files }),
      ...(references > 0 && { notAttached: `documents of the knowledge centre: ${references}` }),
      ...(outdated.length > 0 && { newerInKnowledgeCentre: outdated }),
      ...(reactions.length > 0 && { reactions: Object.fromEntries(reactions) as object }),
      ...(byId.get(comment.threadRootId)?.resolution?.active && { isResolved: true }),
      ...(comment.id !== askedIn &&
        stoppedWork(plane, fragment`source_id = ${comment.id} ORDER BY position`)),
    });
  };
}
