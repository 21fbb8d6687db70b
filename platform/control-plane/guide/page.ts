/*
 * Sends a complete HTML document with its headers and an inline stylesheet, so that the page needs
 * no second request for its looks. The caller supplies the title as plain text and the body as
 * finished markup.
 */
import type { ServerResponse } from "node:http";
import { escapeHtml } from "@corvane/client-sdk/text/html.ts";
import type { Locale } from "@corvane/localization";

/**
 * `light-dark()` takes its first color in light mode and its second in dark mode, which works
 * because `:root` declares both schemes.
 */
const style = `
  :root { color-scheme: light dark; font: 1rem/1.7 system-ui, sans-serif; }
  body { background: light-dark(#f5f7f7, #111619); color: light-dark(#19282e, #e5ebec); margin: 0; }
  main { box-sizing: border-box; margin: 0 auto; max-width: 46rem; padding: 8vh 1.5rem; }
  h1 { font-size: 1.75rem; line-height: 1.3; text-wrap: balance; }
  h2 { font-size: 1rem; margin: 2.5rem 0 0; }
  p { margin: 0.5rem 0 0; }
  a { color: inherit; }
  pre { background: light-dark(#e8eded, #1c2429); border-radius: 0.5rem; font-size: 0.8125rem; margin: 0.5rem 0 0;
    overflow-wrap: anywhere; padding: 0.75rem 1rem; white-space: pre-wrap; }
  code { overflow-wrap: anywhere; user-select: all; }`;

/** A page of documentation, for the system's browser. */
export function sendPage(response: ServerResponse, locale: Locale, title: string, bodyHtml: string): void {
  // By default nothing may be loaded, scripts included, so the inline style element needs its own
  // exception. `Vary` keeps a cache from giving one language's page to readers of another.
  response.writeHead(200, {
    "Content-Type": "text/html; charset=utf-8",
    "Content-Security-Policy": "default-src 'none'; style-src 'unsafe-inline'; frame-ancestors 'none'",
    Vary: "Accept-Language",
  });
  // The title is escaped here but `bodyHtml` goes in unchanged, so callers must escape every text
  // they put into it.
  response.end(`<!doctype html>
<html lang="${locale}">
<meta charset="utf-8">
<meta name="viewport" content="width=device-width">
<title>${escapeHtml(title)}</title>
<style>${style}</style>
<main><h1>${escapeHtml(title)}</h1>${bodyHtml}</main>
</html>`);
}
