import type { OfficeDocumentPreview } from "../../shared/workbench/files.ts";

const MAX_CACHE_BYTES = 64 * 1024 * 1024;

export type CachedPreview = Extract<OfficeDocumentPreview, { readonly content: Uint8Array }>;

interface Entry {
  readonly preview: CachedPreview;
  readonly size: number;
  readonly expires: number;
}

/** HTML is only ever passed on to a page, and too large to copy without holding up the event loop. */
const copyOf = (preview: CachedPreview): CachedPreview =>
  preview.kind === "PDF" ? { ...preview, content: new Uint8Array(preview.content) } : { ...preview };

/** The least recently used previews go first. */
export class PreviewCache {
  readonly #entries = new Map<string, Entry>();

  dropExpired(): void {
    for (const [key, { expires }] of this.#entries) if (expires <= Date.now()) this.#entries.delete(key);
  }

  /** A hit doesn't extend the entry's life. */
  get(key: string): CachedPreview | undefined {
    const entry = this.#entries.get(key);
    if (!entry) return undefined;
    this.#entries.delete(key);
    this.#entries.set(key, entry);
    return copyOf(entry.preview);
  }

  set(key: string, preview: CachedPreview, lifetimeMs: number): void {
    const size = preview.content.length;
    if (size > MAX_CACHE_BYTES) return;
    this.#entries.delete(key);
    this.#entries.set(key, { preview: copyOf(preview), size, expires: Date.now() + lifetimeMs });
    let total = this.#entries.values().reduce((sum, entry) => sum + entry.size, 0);
    for (const [oldest, entry] of this.#entries) {
      if (total <= MAX_CACHE_BYTES) break;
      this.#entries.delete(oldest);
      total -= entry.size;
    }
  }
}
