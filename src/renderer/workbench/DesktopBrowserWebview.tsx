import type { BrowserPageProps } from "@corvane/product-ui/preview/types.ts";
import { useEffect, useRef, type ReactNode } from "react";

/** The shell takes a frame for a guest view only when it has a partition, no credentials and a sandbox. */
const GUEST_VIEW_ATTRIBUTES = {
  "data-partition": "corvane-web-preview",
  credentialless: true,
  // With popups a page could also have the browser offer other programs, and with modals hold up the window.
  sandbox: "allow-scripts allow-same-origin allow-forms",
  allow: "clipboard-write",
  referrerPolicy: "no-referrer",
} as const;

/** The shell reports only the guest's own navigations, not those of frames inside it. */
const GUEST_NAVIGATION_EVENTS = ["did-navigate", "did-navigate-in-page"];

/** A web page in the shell's guest view: it has storage of its own and no way to the bridge. */
export function DesktopBrowserWebview({ url, title, onNavigate }: Omit<BrowserPageProps, "reloadKey">) {
  const ref = useRef<HTMLIFrameElement>(null);
  const currentUrl = useRef<string>(undefined);
  useEffect(() => {
    const listening = new AbortController();
    const report = (event: Event) => onNavigate((currentUrl.current = (event as CustomEvent<string>).detail));
    for (const type of GUEST_NAVIGATION_EVENTS) ref.current?.addEventListener(type, report, listening);
    return () => listening.abort();
  }, [onNavigate]);
  useEffect(() => {
    if (ref.current && currentUrl.current !== url && /^https?:/i.test(url))
      ref.current.src = currentUrl.current = url;
  }, [url]);
  return (
    <iframe
      ref={ref}
      title={title}
      className="cvn-simulated-browser-frame min-h-0 w-full grow bg-on-accent scheme-light"
      {...GUEST_VIEW_ATTRIBUTES}
    />
  );
}

export const renderDesktopBrowserPage = ({ reloadKey, ...page }: BrowserPageProps): ReactNode => (
  <DesktopBrowserWebview key={reloadKey} {...page} />
);
