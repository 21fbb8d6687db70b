import type { OfficeDocumentPreview } from "../../shared/workbench/files.ts";

const MAX_CACHE_BYTES = 64 * 1024 * 1024;

interface Entry {
  readonly preview: OfficeDocumentPreview;
  readonly size: number;
  readonly expires: number;
}

const copyOf = (preview: OfficeDocumentPreview): OfficeDocumentPreview =>
  preview.kind === "PDF" ? { ...preview, content: new Uint8Array(preview.content) } : { ...preview };

/** Text counts at the larger of its two encodings. */
const sizeOf = ({ content }: OfficeDocumentPreview) =>
  typeof content === "string" ? Math.max(Buffer.byteLength(content), 2 * content.length) : content.length;

/** The least recently used previews go first. It never shares bytes with a caller. */
export class PreviewCache {
  readonly #entries = new Map<string, Entry>();

  dropExpired(): void {
    for (const [key, { expires }] of this.#entries) if (expires <= Date.now()) this.#entries.delete(key);
  }

  /** A hit doesn't extend the entry's life. */
  get(key: string): OfficeDocumentPreview | undefined {
    const entry = this.#entries.get(key);
    if (!entry) return undefined;
    this.#entries.delete(key);
    this.#entries.set(key, entry);
    return copyOf(entry.preview);
  }

  set(key: string, preview: OfficeDocumentPreview, lifetimeMs: number): void {
    const size = sizeOf(preview);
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
