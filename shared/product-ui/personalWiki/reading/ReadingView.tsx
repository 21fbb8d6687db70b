/*
 * Renders a note's Markdown for reading, as a column of blocks. `readBlocks` cuts the text into
 * blocks whose `start` is an offset into the full text, and the reading place is such an offset
 * too: read from `place` on mounting, written back on scrolling. Up to `MAX_EAGER_LENGTH` every
 * block is rendered; beyond it the virtualizer chooses the rows. `Link` and `Image` stand in for
 * the Markdown elements and sort addresses by their form, taking `path` and `onFollow` from
 * `SourceContext`.
 */
import { useVirtualizer } from "@tanstack/react-virtual";
import {
  createContext,
  memo,
  use,
  useCallback,
  useLayoutEffect,
  useMemo,
  useRef,
  type ReactNode,
} from "react";
import type { Components, ExtraProps } from "react-markdown";
import { cn } from "../../components/cn.ts";
import { RenderBoundary } from "../../components/feedback/RenderBoundary.tsx";
import { isMailLink, MailAddress } from "../../components/text/MailAddress.tsx";
import { Markdown } from "../../components/text/Markdown.tsx";
import { PictureText } from "../../components/text/PictureText.tsx";
import { WebLink } from "../../components/text/WebLink.tsx";
import { createBlockSplitter, type MarkdownBlock } from "../../components/text/markdownBlocks.ts";
import { useLocale, useTranslate } from "../../i18n/useTranslate.ts";
import { useOpenWiki } from "../context.ts";
import { useSelectedRows } from "./useSelectedRows.ts";
import { WikiInlineEmbed } from "./WikiInlineEmbed.tsx";
import { readableWikiMarkdown, STYLE_SCHEME, wikiTarget, withDefinitions } from "./wikiMarkdown.ts";

/** Longer notes lay out only the paragraphs on screen. */
const MAX_EAGER_LENGTH = 30_000;
/**
 * The lookahead wants a `key: ` line right after the opening dashes, so a note that merely begins
 * with a rule keeps it: "---\ntitle: A\n---\n" matches, "---\nSome text\n---\n" doesn't. The match
 * ends at the first later line that starts with three dashes.
 */
const FRONT_MATTER = /^---\r?\n(?=[^\s:][^\n:]*:\s)(?:(?!---)[^\n]*\n)*?---[ \t]*(?:\n|$)/;
/** Footnotes and named links reach across blocks. */
const DEFINITION = /^ {0,3}\[[^\]\n]+\]: /m;

interface Source {
  readonly path: string;
  /** Without it, links to other notes are text. */
  readonly onFollow?: ((target: string) => void) | undefined;
}

const SourceContext = createContext<Source>({ path: "" });

/**
 * Keyed by what follows `STYLE_SCHEME` in an address. An unknown name gives a span without a
 * class, so its text still shows.
 */
const TONES = new Map<string, string>([
  ["danger", "text-danger-ink"],
  ["warning", "text-warning-ink"],
  ["primary", "text-accent-ink"],
  ["success", "text-success-ink"],
  ["note", "align-super text-xs text-muted"],
]);

/** Only web addresses become an `href`; what else is no file of the wiki stays text. */
function Link({
  href = "",
  children,
}: {
  readonly href?: string | undefined;
  readonly children?: ReactNode;
}) {
  const { onFollow } = use(SourceContext);
  // Must come before the other checks: such an address carries a style, not a destination.
  if (href.startsWith(STYLE_SCHEME))
    return <span className={TONES.get(href.slice(STYLE_SCHEME.length))}>{children}</span>;
  if (isMailLink(href)) return <MailAddress href={href}>{children}</MailAddress>;
  if (/^https?:\/\//i.test(href)) return <WebLink href={href}>{children}</WebLink>;
  const target = wikiTarget(href);
  if (target === undefined || !onFollow) return children;
  return (
    <button type="button" data-link title={target} onClick={() => onFollow(target)}>
      {children}
    </button>
  );
}

/** A remote picture is never fetched: its address could tell others that the note was read. */
function Image({
  src = "",
  alt = "",
  title,
}: {
  readonly src?: string | undefined;
  readonly alt?: string | undefined;
  readonly title?: string | undefined;
}) {
  const { path, onFollow } = use(SourceContext);
  const [locale, wiki] = [useLocale(), useOpenWiki()];
  const target = wikiTarget(src);
  // The picture's bytes are in the note itself, so showing it requests nothing. Other data types,
  // such as SVG, are not drawn by this branch.
  if (/^data:image\/(?:png|jpeg|gif|webp);/i.test(src))
    return (
      <>
        <img src={src} alt={alt} className="max-w-full" />
        <PictureText alt={alt} src={src} />
      </>
    );
  // With no wiki open or no way to follow links, the picture becomes a link or plain text,
  // labelled with its address if `alt` is empty.
  if (target === undefined || !wiki || !onFollow) return <Link href={src}>{alt || src}</Link>;
  // A title of digits alone is a width: "300" gives 300, while "Floor plan" gives none.
  const displayWidth = title && /^\d+$/.test(title) ? Number(title) : undefined;
  return (
    <WikiInlineEmbed
      reference={{ target, displayName: alt || target, displayWidth }}
      sourcePath={path}
      locale={locale}
      loader={wiki.loadPreview}
      onFollow={onFollow}
    />
  );
}

function TaskBox({ checked = false }: { readonly checked?: boolean | undefined }) {
  const t = useTranslate();
  return (
    <input
      type="checkbox"
      disabled
      checked={checked}
      readOnly
      aria-label={t(checked ? "markdownEditor.taskDone" : "markdownEditor.taskOpen")}
      className="mr-1.5 size-4 align-[-0.1875rem] accent-accent"
    />
  );
}

type Element = NonNullable<ExtraProps["node"]>;

/**
 * Searches at any depth, since a picture may sit inside a link or emphasis.
 */
const holdsImage = ({ children }: Element): boolean =>
  children.some((child) => child.type === "element" && (child.tagName === "img" || holdsImage(child)));

/** An embedded file brings blocks of its own, which a `p` can't hold. */
function Paragraph({ node, children }: ExtraProps & { readonly children?: ReactNode }) {
  if (!node || !holdsImage(node)) return <p>{children}</p>;
  return (
    <div role="paragraph" className="not-first:mt-3">
      {children}
    </div>
  );
}

/**
 * One constant for all views, so its identity never changes between renders; what differs per note
 * comes through `SourceContext`.
 */
const components: Components = { a: Link, img: Image, input: TaskBox, p: Paragraph };
/**
 * Leaves addresses as they are, so that style and `data:` ones reach `Link` and `Image`, which
 * decide what becomes of them.
 */
const keepUrl = (url: string) => url;

/**
 * The block's fields arrive as separate primitive props, so `memo` can skip unchanged blocks when
 * scrolling renders the view again. `flow-root` keeps the margins of the content inside the block,
 * and so inside its row's measured height.
 */
const Block = memo(function Block({ kind, source, continues, start }: MarkdownBlock) {
  const text = kind === "code" ? source : readableWikiMarkdown(source);
  return (
    <div
      data-start={start}
      className={cn(
        "flow-root",
        start > 0 && (continues ? "pt-1" : source.startsWith("#") ? "pt-5" : "pt-3"),
      )}
    >
      <RenderBoundary fallback={<p className="whitespace-pre-wrap">{source}</p>}>
        <Markdown kind="note" text={text} components={components} urlTransform={keepUrl} />
      </RenderBoundary>
    </div>
  );
});

function readBlocks(text: string): readonly MarkdownBlock[] {
  const properties = FRONT_MATTER.exec(text)?.[0] ?? "";
  const body = text.slice(properties.length);
  // A reference and its definition have to be parsed together, so a short note with definitions
  // stays one block. A longer one is split all the same, or there would be no rows to virtualize.
  const isWhole = text.length <= MAX_EAGER_LENGTH && DEFINITION.test(body);
  const blocks = isWhole
    ? [{ kind: "text" as const, start: 0, source: body, continues: false }]
    : withDefinitions(createBlockSplitter()(body));
  // Offsets count from the start of the full text: after the 17 characters of "---\ntitle:
  // A\n---\n", the body's first block moves from 0 to 17. That leaves 0 to the properties block.
  const shifted = blocks.map((block) => ({ ...block, start: block.start + properties.length }));
  if (!properties) return shifted;
  const yaml = properties.replace(/^---\r?\n|---[ \t]*\n?$/g, "");
  return [{ kind: "code", start: 0, source: `\`\`\`yaml\n${yaml}\`\`\``, continues: false }, ...shifted];
}

interface ReadingViewProps extends Source {
  readonly label: string;
  readonly text: string;
  /** Where the paragraph at the top begins: read at first, and kept current. */
  readonly place: { place: number };
}

/** A note as it reads. It runs no script and fetches nothing from outside. */
export function ReadingView({ label, text, path, onFollow, place }: ReadingViewProps) {
  const scroller = useRef<HTMLDivElement>(null);
  const blocks = useMemo(() => readBlocks(text), [text]);
  const isVirtual = text.length > MAX_EAGER_LENGTH;
  const virtualizer = useVirtualizer({
    count: blocks.length,
    enabled: isVirtual,
    getScrollElement: () => scroller.current,
    // A first guess until the row is measured: 36 px plus 26 for each full 80 characters, so 200
    // characters give 88.
    estimateSize: (index) => 36 + 26 * Math.floor((blocks[index]?.source.length ?? 0) / 80),
    overscan: 6,
    rangeExtractor: useSelectedRows(scroller, isVirtual),
    paddingStart: 8,
    paddingEnd: 160,
  });
  const source = useMemo(() => ({ path, onFollow }), [path, onFollow]);

  const showPlace = useCallback(() => {
    // The last block that begins at or before the place: with starts 0, 120 and 300, a place of
    // 200 gives index 1. Without a match, -1 becomes 0, and the view stays at the top.
    const index = Math.max(
      0,
      blocks.findLastIndex(({ start }) => start <= place.place),
    );
    if (index === 0) return;
    // The wanted row may not be in the DOM yet, so a virtualized note scrolls by index, not by
    // element.
    if (isVirtual) virtualizer.scrollToIndex(index, { align: "start" });
    else scroller.current?.querySelector(`[data-start="${blocks[index]?.start}"]`)?.scrollIntoView();
    // Only the view's first picture is placed.
    // oxlint-disable-next-line react/exhaustive-deps
  }, []);
  useLayoutEffect(showPlace, [showPlace]);

  function keepPlace(): void {
    const top = scroller.current?.getBoundingClientRect().top ?? 0;
    // Blocks come in reading order, so the first one reaching more than 4 px below the top edge is
    // the one being read. Rows above the edge are passed over.
    const first = [...(scroller.current?.querySelectorAll<HTMLElement>("[data-start]") ?? [])].find(
      (block) => block.getBoundingClientRect().bottom > top + 4,
    );
    if (first) place.place = Number(first.dataset["start"]);
  }

  // Rows are placed absolutely, so the container takes its height from `getTotalSize()`, which
  // already includes the virtualizer's padding; its own is therefore set to 0. `measureElement`
  // finds a row's index through `data-index`.
  const items = isVirtual ? virtualizer.getVirtualItems() : [];
  return (
    <SourceContext value={source}>
      <div
        ref={scroller}
        tabIndex={0}
        role="document"
        aria-label={label}
        data-slot="reading-view"
        className="min-h-0 grow overflow-y-auto -outline-offset-2"
        onScroll={keepPlace}
      >
        <div
          className="relative mx-auto max-w-180 px-6 pt-2 pb-40 text-[0.9375rem]"
          style={isVirtual ? { height: virtualizer.getTotalSize(), paddingBlock: 0 } : undefined}
        >
          {isVirtual
            ? items.map(({ index, start, key }) => (
                <div
                  key={key}
                  ref={virtualizer.measureElement}
                  data-index={index}
                  className="absolute inset-x-6 top-0"
                  style={{ translate: `0 ${start}px` }}
                >
                  <Block {...(blocks[index] as MarkdownBlock)} />
                </div>
              ))
            : blocks.map((block) => <Block key={block.start} {...block} />)}
        </div>
      </div>
    </SourceContext>
  );
}
