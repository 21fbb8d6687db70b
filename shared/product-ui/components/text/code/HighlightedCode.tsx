/*
 * Renders code at once as plain text and colours it chunk by chunk as results come back. An effect
 * looks for the first chunk whose result is missing or outdated and requests it; storing the
 * answer runs the effect again for the next one. Each chunk needs the grammar's state from the one
 * before, so a block has one request under way at a time.
 */
import { Fragment, memo, useEffect, useId, useMemo, useRef, useState } from "react";
import { cn } from "../../cn.ts";
import { isolatedWords } from "../isolatedWords.tsx";
import { highlightChunk, releaseBlock } from "./highlighter.ts";
import type { HighlightResponse } from "./protocol.ts";

const LINES_PER_CHUNK = 30;
const MAX_HIGHLIGHTED_CHUNKS = 150;
/** Of longer code, only the chunks on screen are laid out. */
const MAX_EAGER_CHUNKS = 100;

interface Highlighted {
  readonly language: string;
  readonly code: string;
  readonly lines: HighlightResponse["lines"];
}

/**
 * 70 lines give chunks of 30, 30 and 10; empty code gives one empty chunk. Windows line ends
 * become "\n".
 */
function splitChunks(code: string): string[] {
  const lines = code.split(/\r?\n/);
  return Array.from({ length: Math.ceil(lines.length / LINES_PER_CHUNK) }, (_, index) =>
    lines.slice(index * LINES_PER_CHUNK, (index + 1) * LINES_PER_CHUNK).join("\n"),
  );
}

/** Text that arrived after the last highlighting stays plain until the next, so colours never blink. */
const Chunk = memo(function Chunk({
  code,
  highlighted,
}: {
  readonly code: string;
  readonly highlighted: Highlighted | undefined;
}) {
  // A result also serves code that has grown since: one for "let a" still colours the start of
  // "let a = 1", and " = 1" follows plain. If the start itself has changed, the whole chunk is
  // plain.
  const usable = highlighted?.lines && code.startsWith(highlighted.code) ? highlighted : undefined;
  const coloured = useMemo(
    () =>
      usable?.lines?.map((tokens, line) => (
        <Fragment key={line}>
          {line > 0 && "\n"}
          {tokens.map(([text, color], index) =>
            color ? (
              <span key={index} style={{ color }}>
                {isolatedWords(text)}
              </span>
            ) : (
              <Fragment key={index}>{isolatedWords(text)}</Fragment>
            ),
          )}
        </Fragment>
      )),
    [usable],
  );
  return (
    <span className="block">
      {coloured}
      {isolatedWords(`${code.slice(usable?.code.length)}\n`)}
    </span>
  );
});

interface HighlightedCodeProps {
  readonly code: string;
  /** A language's name, alias or file extension. */
  readonly language?: string | undefined;
  readonly className?: string;
  /** Unless it scrolls with what is around it. */
  readonly focusable?: boolean;
}

export function HighlightedCode({
  code,
  language: given,
  className,
  focusable = true,
}: HighlightedCodeProps) {
  const blockId = useId();
  const language = given?.toLowerCase();
  const chunks = useMemo(() => splitChunks(code), [code]);
  const [results, setResults] = useState<readonly Highlighted[]>([]);
  const isRequesting = useRef(false);

  // Apart from the requesting effect, so that a change of code doesn't discard the grammar states
  // that later chunks build on.
  useEffect(() => () => releaseBlock(blockId), [blockId]);
  useEffect(() => {
    // A first chunk without lines means that the language is unknown or highlighting failed, so no
    // more is requested until the language changes.
    const isUnknown = results[0]?.language === language && !results[0]?.lines;
    if (!language || isUnknown || isRequesting.current) return;
    const index = chunks.findIndex(
      (chunk, at) => results[at]?.code !== chunk || results[at].language !== language,
    );
    const chunk = chunks[index];
    if (chunk === undefined || index >= MAX_HIGHLIGHTED_CHUNKS) return;
    isRequesting.current = true;
    void highlightChunk({ blockId, index, language, code: chunk }).then((lines) => {
      isRequesting.current = false;
      setResults((known) => [...known.slice(0, index), { language, code: chunk, lines }]);
    });
  }, [blockId, chunks, language, results]);

  return (
    <pre
      tabIndex={focusable ? 0 : undefined}
      className={cn(
        "cvn-code overflow-x-auto px-3.5 py-3 text-sm -outline-offset-2",
        chunks.length > MAX_EAGER_CHUNKS &&
          "whitespace-pre-wrap [&>code>span]:[contain-intrinsic-size:auto_600px] [&>code>span]:[content-visibility:auto]",
        className,
      )}
    >
      <code>
        {chunks.map((chunk, index) => (
          <Chunk key={index} code={chunk} highlighted={results[index]} />
        ))}
      </code>
    </pre>
  );
}
