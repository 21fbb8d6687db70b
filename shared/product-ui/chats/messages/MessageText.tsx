/*
 * Draws a message text as Markdown or as literal text with highlighted mentions, and cuts a long
 * one off behind a button. Whether it is unfolded is kept here, for each mounted text, and starts
 * as folded.
 */
import type { TextKind } from "@corvane/client-sdk/text/textKind.ts";
import { memo, useCallback, useState } from "react";
import { cn } from "../../components/cn.ts";
import { LiteralText } from "../../components/text/LiteralText.tsx";
import { AgentMarkdown } from "../../transcript/AgentMarkdown.tsx";
import { FoldButton, isLongerThan } from "../../transcript/FoldButton.tsx";
import { useChatScope } from "../types.ts";

const FOLDED_LENGTH = 2500;
const FOLDED_LINES = 30;

interface MessageTextProps {
  /** With mentions as tokens. */
  readonly text: string;
  readonly kind: TextKind;
  /**
   * False shows a long text in full and without the button.
   */
  readonly folds?: boolean;
}

export const MessageText = memo(function MessageText({ text, kind, folds = true }: MessageTextProps) {
  const [isUnfolded, setUnfolded] = useState(false);
  const { viewerId } = useChatScope();
  // True for mentions of everybody and of the viewer. The callback keeps its identity until the
  // viewer changes.
  const isAddressed = useCallback(
    (type: string, id: string) => type === "all" || id === viewerId,
    [viewerId],
  );
  // Either limit, characters or lines, is handed to the check; a short text gets neither the
  // height limit nor the button.
  const isLong = folds && isLongerThan(text, FOLDED_LENGTH, FOLDED_LINES);
  return (
    <div dir="auto" className="max-w-200 leading-6 wrap-anywhere">
      <div className={cn(isLong && !isUnfolded && "max-h-96 overflow-clip mask-b-from-75%")}>
        {kind === "markdown" ? (
          <AgentMarkdown text={text} readOnly />
        ) : (
          <LiteralText text={text} isAddressed={isAddressed} />
        )}
      </div>
      {isLong && <FoldButton isUnfolded={isUnfolded} onChange={setUnfolded} />}
    </div>
  );
});
