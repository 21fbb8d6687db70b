import { createContext, memo, use, useMemo, useState, type ComponentProps, type ReactNode } from "react";
import ReactMarkdown, { type Components, type ExtraProps, type Options } from "react-markdown";
import remarkGfm from "remark-gfm";
import { cn } from "../cn.ts";
import { CodeBlock } from "./code/CodeBlock.tsx";
import {
  completeHalfWritten,
  createBlockSplitter,
  readFencedCode,
  splitTable,
  type FencedCode,
  type MarkdownBlock,
} from "./markdownBlocks.ts";

interface RenderOptions extends Pick<Options, "components" | "remarkPlugins" | "urlTransform"> {
  /** Draws a fenced block as something other than code; returns undefined to leave it. */
  readonly renderCodeBlock?: ((block: FencedCode) => ReactNode) | undefined;
}

const OptionsContext = createContext<RenderOptions>({});

function Fence(block: FencedCode) {
  return (
    use(OptionsContext).renderCodeBlock?.(block) ?? <CodeBlock code={block.code} language={block.language} />
  );
}

function NestedFence({ node }: ExtraProps) {
  const [code] = node?.children ?? [];
  if (code?.type !== "element") return null;
  const text = code.children.map((child) => (child.type === "text" ? child.value : "")).join("");
  const language = /language-(\S+)/.exec(String(code.properties["className"]))?.[1];
  return <Fence code={text.replace(/\n$/, "")} language={language} isOpen={false} />;
}

const Table = ({ children }: ComponentProps<"table">) => (
  <div data-slot="table" className="overflow-x-auto">
    <table>{children}</table>
  </div>
);

const baseComponents: Components = {
  // The host decides whether a new window's URL may open in the browser. An unsafe URL arrives empty.
  a: ({ node: _node, ...link }) =>
    link.href ? <a target="_blank" rel="noreferrer" {...link} /> : link.children,
  pre: NestedFence,
  table: Table,
};

const firstRows: Components = { table: ({ children }) => children };
const laterRows: Components = { ...firstRows, thead: () => null };

const Parsed = memo(function Parsed({
  source,
  overrides,
}: {
  readonly source: string;
  readonly overrides?: Components;
}) {
  const { components, remarkPlugins, urlTransform } = use(OptionsContext);
  return (
    <ReactMarkdown
      components={{ ...baseComponents, ...components, ...overrides }}
      remarkPlugins={[[remarkGfm, { singleTilde: false }], ...(remarkPlugins ?? [])]}
      urlTransform={urlTransform}
    >
      {source}
    </ReactMarkdown>
  );
});

const columnCount = (row = "") =>
  row
    .trim()
    .replace(/^\||\|$/g, "")
    .split(/(?<!\\)\|/).length;

const Block = memo(function Block({
  kind,
  source,
  continues,
  streaming,
}: Omit<MarkdownBlock, "start"> & { readonly streaming: boolean }) {
  if (kind === "code") return <Fence {...readFencedCode(source, streaming)} />;
  const [header, delimiter] = kind === "table" ? source.split("\n", 2) : [];
  if (kind === "table" && columnCount(header) === columnCount(delimiter)) {
    return (
      <Table>
        {splitTable(source, streaming).map((rows, index) => (
          <Parsed key={index} source={rows} overrides={index === 0 ? firstRows : laterRows} />
        ))}
      </Table>
    );
  }
  const parsed = <Parsed source={streaming ? completeHalfWritten(source) : source} />;
  return continues ? <div data-continues>{parsed}</div> : parsed;
});

/** Link definitions and footnotes reach across blocks. */
const DEFINITION = /^ {0,3}\[[^\]\n]+\]: /m;

export interface MarkdownProps extends RenderOptions {
  readonly text: string;
  /** The text is still growing. Keep the other props stable then, or every block is parsed again. */
  readonly streaming?: boolean | undefined;
  readonly className?: string | undefined;
}

/** GitHub-flavoured Markdown from any source: raw HTML stays text, and unsafe URLs are dropped. */
export const Markdown = memo(function Markdown(props: MarkdownProps) {
  const {
    text,
    streaming = false,
    className,
    components,
    remarkPlugins,
    urlTransform,
    renderCodeBlock,
  } = props;
  const [split] = useState(createBlockSplitter);
  const options = useMemo(
    () => ({ components, remarkPlugins, urlTransform, renderCodeBlock }),
    [components, remarkPlugins, urlTransform, renderCodeBlock],
  );
  const blocks = split(text);
  const needsWholeText =
    !streaming &&
    (remarkPlugins || blocks.some(({ kind, source }) => kind === "text" && DEFINITION.test(source)));
  return (
    <div className={cn("cvn-markdown", className)}>
      <OptionsContext value={options}>
        {needsWholeText ? (
          <Parsed source={text} />
        ) : (
          blocks.map(({ start, ...block }, index) => (
            <Block key={start} {...block} streaming={streaming && index === blocks.length - 1} />
          ))
        )}
      </OptionsContext>
    </div>
  );
});
