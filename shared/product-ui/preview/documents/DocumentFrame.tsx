import { withLazyRowGroups } from "@corvane/client-sdk/documents/spreadsheet/rowGroups.ts";
import { use, useMemo, useState } from "react";
import { cn } from "../../components/cn.ts";
import { MarkingContext } from "../annotations/marks.ts";
import { useMarkable } from "../annotations/useMarkable.ts";

/** A frame of the page's origin shares its thread, and laying out more than this would stall it. */
const MAX_SHARED_LENGTH = 2_000_000;

interface DocumentFrameProps {
  readonly title: string;
  readonly html: string;
  /** For markup that has a dark appearance. */
  readonly followsTheme?: boolean;
}

/** Markup from a file. It never runs a script, so the page may reach in to see what the user marks. */
export function DocumentFrame({ title, html, followsTheme }: DocumentFrameProps) {
  const isReachable = use(MarkingContext) !== undefined || html.length <= MAX_SHARED_LENGTH;
  const [body, setBody] = useState<HTMLElement>();
  const markup = useMemo(() => withLazyRowGroups(html), [html]);
  useMarkable(body);
  return (
    <iframe
      key={String(isReachable)}
      title={title}
      referrerPolicy="no-referrer"
      sandbox={isReachable ? "allow-same-origin" : ""}
      srcDoc={markup}
      className={cn("min-h-0 w-full grow", !followsTheme && "bg-on-accent scheme-light")}
      onLoad={({ currentTarget }) => setBody(currentTarget.contentDocument?.body)}
    />
  );
}
