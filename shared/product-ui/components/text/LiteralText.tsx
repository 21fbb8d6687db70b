import { mayContainEmoji } from "@corvane/client-sdk/text/emoji.ts";
import {
  endsWithEmptyLine,
  literalBlocks,
  literalLinkUrl,
  literalSpans,
  plainBlocks,
  type LiteralBlock,
  type LiteralSpan,
} from "@corvane/client-sdk/text/literalText.ts";
import { Fragment, memo, use, useMemo, type ReactNode } from "react";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { useMaskedText } from "../../transcript/useMaskedText.ts";
import { WorkMessageEmojiText } from "../../workMessages/WorkMessageEmojiText.tsx";
import { cn } from "../cn.ts";
import { CodeBlock } from "./code/CodeBlock.tsx";
import { DecidedTextContext, useVisibleText } from "./decidedText.ts";
import { MentionChip } from "./MentionChip.tsx";
import { TableFrame } from "./TableFrame.tsx";
import { WebLink } from "./WebLink.tsx";

/** Whether a mention stands out, such as the reader's own. */
type IsAddressed = (type: string, id: string) => boolean;

interface SpansProps {
  readonly spans: readonly LiteralSpan[];
  readonly isAddressed: IsAddressed;
}

function Mention({
  name,
  isChip,
  type,
}: {
  readonly name: string;
  readonly isChip: boolean;
  readonly type: string;
}) {
  const t = useTranslate();
  const label = `@${type === "all" ? t("groupChat.mention.allMembers") : name}`;
  return isChip ? (
    <MentionChip>{label}</MentionChip>
  ) : (
    <bdi className="font-medium text-accent-ink">{label}</bdi>
  );
}

function Spans({ spans, isAddressed }: SpansProps): ReactNode {
  return spans.map((span, index) => {
    switch (span.kind) {
      case "text":
        return mayContainEmoji(span.text) ? (
          <WorkMessageEmojiText key={index} value={span.text} />
        ) : (
          span.text
        );
      case "link":
        return (
          <WebLink
            key={index}
            href={literalLinkUrl(span.text)}
            className="text-accent-ink underline decoration-accent-ink/40 underline-offset-2 hover:decoration-current"
          >
            {span.text}
          </WebLink>
        );
      case "code":
        return (
          <code key={index} className="rounded-sm bg-fill px-1 py-px text-sm">
            {span.text}
          </code>
        );
      case "strong":
        return (
          <strong key={index} className="font-semibold">
            <Spans spans={span.spans} isAddressed={isAddressed} />
          </strong>
        );
      case "mention":
        return (
          <Mention key={index} name={span.name} type={span.type} isChip={isAddressed(span.type, span.id)} />
        );
    }
  });
}

/** Rather too much than too little, whatever the font: else values stand below the heading of another column. */
const widthOf = (cell: string) =>
  Array.from(cell).reduce(
    (sum, sign) => sum + (sign >= "\u2014" ? 1.05 : /[A-Zmw@%]/.test(sign) ? 0.85 : 0.62),
    1,
  );

/** In em. Longer cells go on in their next line, or what stands behind them would leave its column. */
const MAX_COLUMN_WIDTH = 30;

/** In em, of all columns but the last, which needs none. */
const columnWidths = (rows: readonly (readonly string[])[]): number[] =>
  (rows[0] ?? []).map((_, column, { length }) =>
    column === length - 1
      ? 0
      : Math.min(
          MAX_COLUMN_WIDTH,
          Math.ceil(rows.reduce((most, cells) => Math.max(most, widthOf(cells[column] ?? "")), 0)),
        ),
  );

interface BlockProps {
  readonly block: LiteralBlock;
  readonly drawn: (text: string) => ReactNode;
}

function Block({ block, drawn }: BlockProps) {
  const isDecided = use(DecidedTextContext);
  switch (block.kind) {
    case "lines":
      return (
        <div>
          {drawn(block.text)}
          {endsWithEmptyLine(block.text) && <span className="inline-block" />}
        </div>
      );
    case "columns": {
      const widths = columnWidths(block.rows);
      return (
        <div className={cn("[tab-size:0]", !isDecided && "overflow-x-auto whitespace-pre")}>
          {block.rows.map((cells, row) => (
            <Fragment key={row}>
              {row > 0 && "\n"}
              {cells.map((cell, column) => (
                <Fragment key={column}>
                  {column > 0 && "\t"}
                  <span
                    className="inline-block pe-[0.9em] align-top whitespace-pre-wrap"
                    style={{
                      minWidth: `min(${widths[column]}em, 100%)`,
                      maxWidth: `min(${MAX_COLUMN_WIDTH}em, 100%)`,
                    }}
                  >
                    {drawn(cell)}
                  </span>
                </Fragment>
              ))}
            </Fragment>
          ))}
        </div>
      );
    }
    case "heading":
      return (
        <div
          role="heading"
          aria-level={block.level}
          className={cn("font-semibold", ["text-xl", "text-lg"][block.level - 1])}
        >
          {drawn(block.text)}
        </div>
      );
    case "list":
      return (
        <ul>
          {block.items.map(({ indent, marker, text }, index) => (
            <li
              key={index}
              style={{
                paddingInlineStart: `${indent + marker.length + 1.5}ch`,
                textIndent: `-${marker.length + 0.5}ch`,
              }}
            >
              <span className="text-muted">{marker}</span> {drawn(text)}
            </li>
          ))}
        </ul>
      );
    case "table": {
      const [header = [], ...rows] = block.rows;
      return (
        <div className="cvn-markdown my-1">
          <TableFrame>
            <table>
              <thead>
                <tr>
                  {header.map((cell, index) => (
                    <th key={index}>{drawn(cell)}</th>
                  ))}
                </tr>
              </thead>
              <tbody>
                {rows.map((cells, index) => (
                  <tr key={index}>
                    {cells.map((cell, column) => (
                      <td key={column}>{drawn(cell)}</td>
                    ))}
                  </tr>
                ))}
              </tbody>
            </table>
          </TableFrame>
        </div>
      );
    }
    case "code":
      return (
        <div className="my-1">
          <CodeBlock code={block.text} language={block.language} />
        </div>
      );
  }
}

interface LiteralTextProps {
  /** With mentions as tokens. */
  readonly text: string;
  readonly isAddressed?: IsAddressed;
  readonly className?: string;
}

const everybody = () => true;

/** What somebody has typed or pasted, or a file holds: each sign, tab, indent and empty line stays. */
export const LiteralText = memo(function LiteralText({
  text,
  isAddressed = everybody,
  className,
}: LiteralTextProps) {
  const shown = useVisibleText(useMaskedText(text));
  const blocks = useMemo(() => literalBlocks(shown), [shown]);
  const drawn = (line: string) => <Spans spans={literalSpans(line)} isAddressed={isAddressed} />;
  return (
    <div className={cn("min-w-0 leading-6 wrap-anywhere whitespace-pre-wrap", className)}>
      {blocks.map((block, index) => (
        <Block key={index} block={block} drawn={drawn} />
      ))}
    </div>
  );
});

const asItIs = (text: string) => text;

interface PlainTextProps {
  readonly text: string;
  readonly className?: string;
  readonly tabIndex?: number;
}

/** A text of which every sign shows. A pasted table's values still stand below their headings. */
export const PlainText = memo(function PlainText({ text, className, tabIndex }: PlainTextProps) {
  const blocks = useMemo(() => plainBlocks(text), [text]);
  return (
    <div tabIndex={tabIndex} className={cn("min-w-0 wrap-anywhere whitespace-pre-wrap", className)}>
      {blocks.map((block, index) => (
        <Block key={index} block={block} drawn={asItIs} />
      ))}
    </div>
  );
});
