/*
 * Sets the shape and limits of a comment's blocks and derives from them the mentions, the plain
 * text and the request to orchestrations. Both text forms first join the blocks without knowledge
 * references and then treat the mention tokens in their own way. Mentions are read block by block
 * instead, because the block's kind decides whether they count.
 */
import { MENTION_TOKEN, withoutAddressees } from "../messages/mentionTokens.ts";
import { trimText } from "../text/trimText.ts";
import { isOneOf, isString, isTextList, isUuid, parseJson } from "../validation/values.ts";
import { WORK_ACTOR_TYPES, type WorkActorType } from "./vocabulary.ts";

export const COMMENT_BLOCK_KINDS = [
  "PARAGRAPH",
  "CODE",
  "QUOTE",
  "LIST_ITEM",
  "KNOWLEDGE_REFERENCE",
] as const;
export const MAX_COMMENT_BLOCKS = 200;
export const MAX_COMMENT_BLOCK_LENGTH = 20_000;
export const MAX_COMMENT_LENGTH = 50_000;
export const MAX_COMMENT_ATTACHMENTS = 20;
export const MAX_COMMENT_MENTIONS = 100;
export const MAX_COMMENT_KNOWLEDGE_REFERENCES = 20;

/** The text has mentions as `mentionToken` writes them. */
export interface CommentBlock {
  readonly kind: (typeof COMMENT_BLOCK_KINDS)[number];
  readonly text: string;
}

export interface CommentMention {
  readonly type: WorkActorType;
  readonly targetId: string;
}

/**
 * Checks only the number of blocks and of knowledge references, not their texts. It takes unknown
 * values, so a null block is counted rather than throwing.
 */
export const withinCommentBlockLimits = (blocks: readonly unknown[]): boolean =>
  blocks.length <= MAX_COMMENT_BLOCKS &&
  blocks.filter((block) => (block as CommentBlock | null)?.kind === "KNOWLEDGE_REFERENCE").length <=
    MAX_COMMENT_KNOWLEDGE_REFERENCES;

/** Each once. Code and quotes address nobody. */
export function extractCommentMentions(blocks: readonly CommentBlock[]): CommentMention[] {
  // Keyed by the lowercase id, so one target written in two cases gives one mention. It keeps the
  // place of its first appearance and the type of its last.
  const mentions = new Map<string, CommentMention>();
  for (const { kind, text } of blocks) {
    if (kind !== "PARAGRAPH" && kind !== "LIST_ITEM") continue;
    for (const [, , name = "", id] of text.matchAll(MENTION_TOKEN)) {
      const type = name.toUpperCase();
      if (isOneOf(type, WORK_ACTOR_TYPES) && isUuid(id))
        mentions.set(id.toLowerCase(), { type, targetId: id.toLowerCase() });
    }
  }
  return [...mentions.values()];
}

/**
 * Everything but a person can be set to work by a mention.
 */
export const isExecutingMention = ({ type }: CommentMention): boolean => type !== "MEMBER";

/** A text that was cut goes on as it was. Other clients, and earlier ones, store paragraphs without their line ends. */
export const joinCommentBlocks = (texts: readonly string[]): string =>
  texts
    .map((text, index) => {
      // A cut may stop one short of the limit to keep a surrogate pair whole, so 19,999 characters
      // count as cut too. "a" and "b" join with an empty line between them, "a\n" and "b" without.
      const isCut = text.endsWith("\n") || text.length >= MAX_COMMENT_BLOCK_LENGTH - 1;
      return index === texts.length - 1 || isCut ? text : `${text}\n\n`;
    })
    .join("");

const writtenText = (blocks: readonly CommentBlock[]): string =>
  joinCommentBlocks(blocks.flatMap(({ kind, text }) => (kind === "KNOWLEDGE_REFERENCE" ? [] : [text])));

/** With "@name" for each mention. */
export const commentPlainText = (blocks: readonly CommentBlock[]): string =>
  trimText(writtenText(blocks).replace(MENTION_TOKEN, "@$1"));

/** What it asks of the orchestrations that it mentions. */
export const commentRequest = (blocks: readonly CommentBlock[]): string =>
  withoutAddressees(writtenText(blocks));

/**
 * Null and "" mean no attachments. Anything else must be a JSON list of at most 20 ids, or it
 * throws; the length is checked before parsing.
 */
export function parseCommentAttachmentIds(json: unknown): string[] {
  if (json === null || json === "") return [];
  const ids = isString(json) && json.length <= 10_000 ? parseJson(json) : undefined;
  if (
    isTextList(ids) &&
    ids.length <= MAX_COMMENT_ATTACHMENTS &&
    ids.every((id) => /^[0-9a-f-]{36}$/i.test(id))
  )
    return ids;
  throw new Error("WORK_COMMENT_ATTACHMENTS_INVALID");
}
