import { mayContainEmoji } from "@corvane/client-sdk/text/emoji.ts";
import { memo, useState, type ReactNode } from "react";
import { cn } from "../../components/cn.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { AgentMarkdown, MentionChip } from "../../transcript/AgentMarkdown.tsx";
import { FoldButton, isLongerThan } from "../../transcript/FoldButton.tsx";
import { WorkMessageEmojiText } from "../../workMessages/WorkMessageEmojiText.tsx";
import { useChatScope } from "../types.ts";
import { hasMarkdown, PIECES } from "./content.ts";

const GROUPS = 5;

const FOLDED_LENGTH = 2500;
const FOLDED_LINES = 30;

/** In items that hold blocks, the breaks between these would show, too. */
const KEEPS_LINES =
  "[&_p]:whitespace-pre-line [&_li:not(:has(>:is(p,ul,ol,pre,blockquote,table,div)))]:whitespace-pre-line";

const plain = (text: string): ReactNode =>
  mayContainEmoji(text) ? <WorkMessageEmojiText value={text} /> : text;

/** Most messages are a plain sentence, which needs no Markdown parser. */
function PlainText({ text }: { readonly text: string }) {
  const t = useTranslate();
  const { viewerId } = useChatScope();
  const parts = text.split(PIECES);
  const pieces = Array.from({ length: Math.ceil(parts.length / GROUPS) }, (_, index) => {
    const [before = "", name, type, id, url] = parts.slice(index * GROUPS, (index + 1) * GROUPS);
    const isAll = type?.toLowerCase() === "all";
    const label = `@${isAll ? t("groupChat.mention.allMembers") : name}`;
    return (
      <span key={index}>
        {plain(before)}
        {url && (
          <a
            href={url}
            target="_blank"
            rel="noreferrer"
            className="text-accent-ink underline decoration-accent-ink/40 underline-offset-2 hover:decoration-current"
          >
            {url}
          </a>
        )}
        {type &&
          (isAll || id?.toLowerCase() === viewerId ? (
            <MentionChip>{label}</MentionChip>
          ) : (
            <bdi className="font-medium text-accent-ink">{label}</bdi>
          ))}
      </span>
    );
  });
  return <div className="whitespace-pre-wrap">{pieces}</div>;
}

interface MessageTextProps {
  /** With mentions as tokens. */
  readonly text: string;
  readonly isAgent?: boolean;
  readonly folds?: boolean;
}

export const MessageText = memo(function MessageText({
  text,
  isAgent = false,
  folds = true,
}: MessageTextProps) {
  const [isUnfolded, setUnfolded] = useState(false);
  const isLong = folds && isLongerThan(text, FOLDED_LENGTH, FOLDED_LINES);
  return (
    <div dir="auto" className="max-w-200 leading-6 wrap-anywhere">
      <div className={cn(isLong && !isUnfolded && "max-h-96 overflow-clip mask-b-from-75%")}>
        {isAgent || hasMarkdown(text) ? (
          <AgentMarkdown text={text} readOnly className={isAgent ? "" : KEEPS_LINES} />
        ) : (
          <PlainText text={text} />
        )}
      </div>
      {isLong && <FoldButton isUnfolded={isUnfolded} onChange={setUnfolded} />}
    </div>
  );
});
