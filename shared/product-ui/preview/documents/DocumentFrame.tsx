import { withWorkbookNotices } from "@corvane/client-sdk/documents/spreadsheet/notice.ts";
import { withLazyRowGroups } from "@corvane/client-sdk/documents/spreadsheet/rowGroups.ts";
import { use, useEffect, useMemo, useRef, useState } from "react";
import { cn } from "../../components/cn.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { MarkingContext } from "../annotations/marks.ts";
import { useMarkable } from "../annotations/useMarkable.ts";

/** A frame of the page's origin shares its thread, and laying out more than this would stall it. */
const MAX_SHARED_LENGTH = 2_000_000;

/** While the page around a frame is hidden, as by another tab, the browser forgets how far the frame was scrolled. */
function useScrollPlace(body: HTMLElement | undefined): void {
  const place = useRef({ left: 0, top: 0 });
  useEffect(() => {
    const view = body?.ownerDocument.defaultView;
    const frame = view?.frameElement;
    if (!view || !frame) return;
    let isShown = false;
    const sizes = new ResizeObserver(() => {
      const wasShown = isShown;
      isShown = frame.clientHeight > 0;
      if (isShown && !wasShown) view.scrollTo(place.current);
    });
    const remember = () => {
      if (isShown) place.current = { left: view.scrollX, top: view.scrollY };
    };
    sizes.observe(frame);
    view.addEventListener("scroll", remember, { passive: true });
    return () => {
      sizes.disconnect();
      view.removeEventListener("scroll", remember);
    };
  }, [body]);
}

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
  const t = useTranslate();
  const markup = useMemo(() => withWorkbookNotices(withLazyRowGroups(html), t), [html, t]);
  useMarkable(body);
  useScrollPlace(body);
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
