import { appendFileSync, mkdirSync } from "node:fs";
import { appendFile, mkdir, rename, stat } from "node:fs/promises";
import path from "node:path";
import { createSerialQueue } from "../../shared/async/serialQueue.ts";

/** A private file with one JSON record a line. A full one is kept beside it as `.1` until the next is full. */
export class JsonLinesFile {
  readonly path: string;
  readonly #maximumBytes: number;
  readonly #queue = createSerialQueue();

  constructor(file: string, maximumBytes = Infinity) {
    this.path = file;
    this.#maximumBytes = maximumBytes;
  }

  async append(record: object): Promise<void> {
    const line = `${JSON.stringify(record)}\n`;
    await this.#queue(async () => {
      await mkdir(path.dirname(this.path), { recursive: true, mode: 0o700 });
      if (await this.#isFull()) await rename(this.path, `${this.path}.1`);
      await appendFile(this.path, line, { mode: 0o600 });
    });
  }

  /** For a process that ends before it could do anything more. */
  appendAtOnce(record: object): void {
    mkdirSync(path.dirname(this.path), { recursive: true, mode: 0o700 });
    appendFileSync(this.path, `${JSON.stringify(record)}\n`, { mode: 0o600 });
  }

  async #isFull(): Promise<boolean> {
    const status = await stat(this.path).catch(() => undefined);
    return status !== undefined && status.size >= this.#maximumBytes;
  }
}
