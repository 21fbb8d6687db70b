import { upgradePlainMentions, type WorkbenchMentionGroup } from "../messages/mentionTokens.ts";
import { trimText } from "../text/trimText.ts";
import { hasFields, isOneOf, isString, parseJson } from "../validation/values.ts";
import {
  COMMENT_BLOCK_KINDS,
  joinCommentBlocks,
  MAX_COMMENT_BLOCK_LENGTH,
  withinCommentBlockLimits,
  type CommentBlock,
} from "./comments.ts";

const blockFields = {
  kind: (kind: unknown) => isOneOf(kind, COMMENT_BLOCK_KINDS),
  text: (text: unknown) => isString(text) && text.length <= MAX_COMMENT_BLOCK_LENGTH,
};

export function parseCommentBlocks(json: unknown, hasAttachments: boolean): CommentBlock[] {
  const value = isString(json) ? parseJson(json) : undefined;
  if (Array.isArray(value) && value.length > 0 && value.every((block) => hasFields(block, blockFields))) {
    const blocks = value as unknown as CommentBlock[];
    if (withinCommentBlockLimits(blocks) && (hasAttachments || blocks.some(({ text }) => text.trim() !== "")))
      return blocks;
  }
  throw new Error("DESKTOP_WORK_COLLABORATION_BLOCKS_INVALID");
}

/** Cuts behind line ends where it can, and never through a character. */
export function toParagraphBlocks(text: string, kind: CommentBlock["kind"] = "PARAGRAPH"): CommentBlock[] {
  const blocks: CommentBlock[] = [];
  for (let rest = text; rest !== "";) {
    let end = rest.length;
    if (end > MAX_COMMENT_BLOCK_LENGTH) {
      end = rest.lastIndexOf("\n", MAX_COMMENT_BLOCK_LENGTH - 1) + 1;
      if (end < MAX_COMMENT_BLOCK_LENGTH / 2)
        end =
          MAX_COMMENT_BLOCK_LENGTH -
          (/[\ud800-\udbff]/.test(rest[MAX_COMMENT_BLOCK_LENGTH - 1] ?? "") ? 1 : 0);
    }
    blocks.push({ kind, text: rest.slice(0, end).toWellFormed() });
    rest = rest.slice(end);
  }
  return blocks;
}

/** With the line end and the empty lines behind it. */
const CODE_OR_QUOTE = /((?:^```[^]*?^```[^\S\n]*|^>.*(?:\n>.*)*)(?:\n(?:[^\S\n]*\n)*|(?![^])))/m;

/** With a token for each name that calls somebody. */
export const withCommentMentions = (text: string, groups: readonly WorkbenchMentionGroup[]): string =>
  text
    .split(CODE_OR_QUOTE)
    .map((part, index) => (index % 2 === 0 ? upgradePlainMentions(part, groups) : part))
    .join("");

/**
 * Code and quotes get blocks of their own, so that a mention in them addresses nobody. `joinCommentBlocks` gives back
 * what was typed.
 */
export function toCommentBlocks(text: string): CommentBlock[] {
  const blocks = trimText(text)
    .split(CODE_OR_QUOTE)
    .flatMap((part, index) => {
      const kind = index % 2 === 0 ? "PARAGRAPH" : part.startsWith(">") ? "QUOTE" : "CODE";
      return toParagraphBlocks(part, kind);
    });
  // A comment of files alone still needs a block.
  return blocks.length > 0 ? blocks : [{ kind: "PARAGRAPH", text: "" }];
}

/** Other clients leave the marks to the block's kind. */
function blockMarkdown({ kind, text }: CommentBlock): string {
  if (kind === "CODE" && !text.startsWith("```")) return `\`\`\`\n${text}\n\`\`\``;
  if (kind === "QUOTE" && !text.startsWith(">")) return text.replace(/^/gm, "> ");
  return kind === "LIST_ITEM" && !/^(?:[-*]|\d+\.) /.test(text) ? `- ${text}` : text;
}

/** Long code or a long line goes on in the next block of its kind, which has no marks of its own. */
const goesOn = ({ kind, text }: CommentBlock): boolean =>
  kind === "CODE"
    ? !/\n```\s*$/.test(text)
    : kind === "QUOTE" && text.length >= MAX_COMMENT_BLOCK_LENGTH - 1 && !text.endsWith("\n");

function blockTexts(blocks: readonly CommentBlock[]): string[] {
  let open: CommentBlock["kind"] | undefined;
  return blocks.map((block) => {
    const { kind, text } = block;
    const isRest = kind === open;
    open = (isRest || /^(?:```|>)/.test(text)) && goesOn(block) ? kind : undefined;
    return isRest ? text : blockMarkdown(block);
  });
}

export const isKnowledgeReference = ({ kind }: CommentBlock): boolean => kind === "KNOWLEDGE_REFERENCE";

export const commentMarkdown = (blocks: readonly CommentBlock[]): string =>
  joinCommentBlocks(blockTexts(blocks.filter((block) => !isKnowledgeReference(block))));
