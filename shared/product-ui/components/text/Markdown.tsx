import { memo } from "react";
import ReactMarkdown, { type Components, type Options } from "react-markdown";
import remarkGfm from "remark-gfm";
import { cn } from "../cn.ts";

const baseComponents: Components = {
  // The host decides whether a new window's URL may open in the browser.
  a: ({ node: _node, ...link }) => <a target="_blank" rel="noreferrer" {...link} />,
  table: ({ node: _node, ...table }) => (
    <div className="overflow-x-auto">
      <table {...table} />
    </div>
  ),
};

interface MarkdownProps extends Pick<Options, "components" | "remarkPlugins" | "urlTransform"> {
  readonly text: string;
  readonly className?: string;
}

/** GitHub-flavoured Markdown from any source: raw HTML stays text, and unsafe URLs are dropped. */
export const Markdown = memo(function Markdown({
  text,
  className,
  components,
  remarkPlugins,
  urlTransform,
}: MarkdownProps) {
  return (
    <div className={cn("cvn-markdown", className)}>
      <ReactMarkdown
        components={{ ...baseComponents, ...components }}
        remarkPlugins={[remarkGfm, ...(remarkPlugins ?? [])]}
        urlTransform={urlTransform}
      >
        {text}
      </ReactMarkdown>
    </div>
  );
});
