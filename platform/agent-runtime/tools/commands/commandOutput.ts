import { createWriteStream, type WriteStream } from "node:fs";
import type { Readable } from "node:stream";
import { stripVTControlCharacters } from "node:util";
import type { Locale } from "@corvane/localization/locales.ts";
import { redactValues } from "@corvane/mcp/tools.ts";
import { PiecewiseDecoder } from "../encoding.ts";
import { MAX_OUTPUT_LENGTH } from "../shortenResult.ts";

const KEPT_CHARACTERS = MAX_OUTPUT_LENGTH / 2;
const SHOWN_CHARACTERS = 4_000;
const MAX_SAVED = 1 << 28;

/** What a text ends with that may be the beginning of a secret. */
function beginningOf(secrets: readonly string[], text: string): string {
  const lengths = secrets.flatMap((secret) => {
    const ends = Array.from({ length: Math.min(secret.length - 1, text.length) }, (_, index) => index + 1);
    return ends.findLast((length) => text.endsWith(secret.slice(0, length))) ?? 0;
  });
  return text.slice(text.length - Math.max(0, ...lengths));
}

/**
 * Keeps how an output begins and how it ends. A longer one goes to a file as a whole, where it can be
 * read and searched.
 */
export class CommandOutput {
  readonly #file: string;
  readonly #streams: Readable[] = [];
  readonly #locale: Locale;
  readonly #secrets: readonly string[];
  #start = "";
  #end = "";
  #dropped = 0;
  #saving: WriteStream | undefined;
  #saved = 0;

  constructor(file: string, locale: Locale, secrets: readonly string[] = []) {
    this.#file = file;
    this.#locale = locale;
    this.#secrets = secrets;
  }

  /** Reads one of the command's streams, and calls back on each chunk. */
  follow(stream: Readable, onChunk: () => void): void {
    const decoder = new PiecewiseDecoder(this.#locale);
    this.#streams.push(stream);
    let held = "";
    const add = (text: string) => {
      this.#save(text);
      this.#keep(text);
      onChunk();
    };
    stream.on("data", (bytes: Buffer) => {
      const text = stripVTControlCharacters(decoder.decode(bytes) ?? bytes.toString());
      const known = redactValues(held + text, this.#secrets);
      held = beginningOf(this.#secrets, known);
      add(known.slice(0, known.length - held.length));
    });
    stream.on("end", () => held && add(held));
  }

  #keep(text: string): void {
    const room = KEPT_CHARACTERS - this.#start.length;
    this.#start += text.slice(0, room);
    this.#end += text.slice(room);
    if (this.#end.length <= 2 * KEPT_CHARACTERS) return;
    this.#dropped += this.#end.length - KEPT_CHARACTERS;
    this.#end = this.#end.slice(-KEPT_CHARACTERS);
  }

  #beginSaving(): void {
    if (this.#saving) return;
    const goOn = () => this.#streams.forEach((stream) => stream.resume());
    this.#saving = createWriteStream(this.#file, { mode: 0o600 }).on("error", goOn).on("drain", goOn);
    this.#saving.write(this.#start + this.#end);
  }

  #save(text: string): void {
    if (this.#start.length + this.#end.length + text.length > 2 * KEPT_CHARACTERS) this.#beginSaving();
    this.#saved += text.length;
    if (!this.#saving?.writable || this.#saved > MAX_SAVED || this.#saving.write(text)) return;
    for (const stream of this.#streams) stream.pause();
  }

  /** The latest output, for progress updates. */
  get latest(): string {
    return (this.#start + this.#end).slice(-SHOWN_CHARACTERS);
  }

  /** What has come since the last call. */
  take(isOver: boolean): string {
    const [start, end, dropped] = [this.#start, this.#end, this.#dropped];
    // The file is to hold this part, too.
    if (!isOver && start) this.#beginSaving();
    if (isOver) this.#saving?.end();
    this.#start = this.#end = "";
    this.#dropped = 0;
    if (!dropped) return start + end;
    const isWhole = !this.#saving?.errored && this.#saved <= MAX_SAVED;
    const remark = `${dropped} characters are left out here.${isWhole ? ` All of it is in ${this.#file}` : ""}`;
    return `${start}\n\n(${remark})\n\n${end}`;
  }
}
