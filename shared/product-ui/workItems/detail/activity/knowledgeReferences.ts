/*
 * Adds picked documents to a comment draft as reference blocks, whose text is `id:version`. Blocks
 * that are there already aren't repeated, but their titles are renewed. Past the limit nothing is
 * added: the user gets a warning and the caller false.
 */
import { isKnowledgeReference } from "@corvane/client-sdk/workItems/commentBlocks.ts";
import {
  MAX_COMMENT_KNOWLEDGE_REFERENCES,
  type CommentBlock,
} from "@corvane/client-sdk/workItems/comments.ts";
import type { Translate } from "@corvane/localization";
import type { KnowledgeChoice } from "../../../knowledge/references/choice.ts";
import { productToast } from "../../../components/feedback/ProductToaster.tsx";

interface Draft {
  readonly blocks: readonly CommentBlock[];
  /** By a reference's text. */
  readonly titles: ReadonlyMap<string, string>;
}

/** The draft with references to the documents, or false if that would make too many. */
export function addKnowledgeReferences(
  { blocks, titles }: Draft,
  documents: readonly KnowledgeChoice[],
  t: Translate,
): Draft | false {
  // Two versions of one document are two references, while the same version picked twice is one,
  // under its last title.
  const picked = new Map(documents.map(({ id, version, title }) => [`${id}:${version}`, title]));
  const existing = blocks.filter(isKnowledgeReference).map(({ text }) => text);
  const added = [...picked.keys()].filter((text) => !existing.includes(text));
  // Only new texts count: one held and 21 picked, among them the held one, make 21 and not 22.
  if (existing.length + added.length > MAX_COMMENT_KNOWLEDGE_REFERENCES) {
    productToast.warning(
      t("work.attachments.knowledgeCommentLimit", { limit: MAX_COMMENT_KNOWLEDGE_REFERENCES }),
    );
    return false;
  }
  return {
    blocks: [...blocks, ...added.map((text) => ({ kind: "KNOWLEDGE_REFERENCE", text }) as const)],
    titles: new Map([...titles, ...picked]),
  };
}
