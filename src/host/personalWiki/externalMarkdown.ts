import path from "node:path";
import { serviceToken } from "../lifecycle/host.ts";

const MAXIMUM_PENDING = 32;
const EXTENSIONS = new Set([".md", ".markdown"]);

function isExternalMarkdown(file: string): boolean {
  return path.isAbsolute(file) && EXTENSIONS.has(path.extname(file).toLocaleLowerCase("en-US"));
}

/** Markdown files that the user opened with the application, waiting for what shows them. */
export class ExternalMarkdownQueue {
  readonly #pending: string[] = [];
  #open: ((file: string) => Promise<void>) | undefined;
  #flushing = false;

  accept(file: string): void {
    if (!isExternalMarkdown(file) || this.#pending.includes(file)) return;
    if (this.#pending.length === MAXIMUM_PENDING) this.#pending.shift();
    this.#pending.push(file);
    void this.#flush();
  }

  /** Whether a command line names Markdown files, be they new or waiting already. */
  acceptArguments(commandLine: readonly string[]): boolean {
    const files = commandLine.filter(isExternalMarkdown);
    for (const file of files) this.accept(file);
    return files.length > 0;
  }

  /** Opens what waits, and from now on every file as it comes. */
  async openWith(open: (file: string) => Promise<void>): Promise<void> {
    this.#open = open;
    await this.#flush();
  }

  close(): void {
    this.#open = undefined;
  }

  async #flush(): Promise<void> {
    if (this.#flushing) return;
    this.#flushing = true;
    while (this.#open && this.#pending.length > 0) {
      try {
        await this.#open(this.#pending.shift() as string);
      } catch {
        // A file that is gone, too large or not allowed stays closed.
      }
    }
    this.#flushing = false;
  }
}

export const externalMarkdown = serviceToken<ExternalMarkdownQueue>("DESKTOP_EXTERNAL_MARKDOWN_UNAVAILABLE");
