import { pageEncodingOf } from "@corvane/client-sdk/text/decodePage.ts";

const MAX_DRAFT_BYTES = 100 * 1024 * 1024;

const HEADERS = {
  "Content-Security-Policy":
    "sandbox allow-scripts; default-src 'none'; script-src 'unsafe-inline'; style-src 'unsafe-inline'; img-src data: blob:; font-src data:; media-src data: blob:; base-uri 'none'; form-action 'none'",
  "Cache-Control": "no-store",
  "Referrer-Policy": "no-referrer",
  "X-Content-Type-Options": "nosniff",
};

/** Serves one HTML file that is not uploaded yet, from memory. It may run its own scripts and reach nothing. */
export class DesktopDraftHtmlPreview {
  #current: { readonly url: string; readonly bytes: Uint8Array } | undefined;

  open(bytes: unknown): string {
    if (!(bytes instanceof Uint8Array) || bytes.length === 0 || bytes.length > MAX_DRAFT_BYTES) {
      throw new Error("DESKTOP_DRAFT_HTML_PREVIEW_INVALID");
    }
    this.#current = { url: `cvn-file://draft-html/${crypto.randomUUID()}`, bytes };
    return this.#current.url;
  }

  allows(url: unknown): boolean {
    return this.#current !== undefined && this.#current.url === url;
  }

  close(url: unknown): void {
    if (this.allows(url)) this.clear();
  }

  clear(): void {
    this.#current = undefined;
  }

  respond({ method, url }: Request): Response {
    if (method !== "GET" || !this.allows(url)) return new Response(null, { status: 404 });
    const bytes = this.#current?.bytes as Uint8Array<ArrayBuffer>;
    const type = `text/html; charset=${pageEncodingOf(bytes)}`;
    return new Response(bytes, { headers: { ...HEADERS, "Content-Type": type } });
  }
}
