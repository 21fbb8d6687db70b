import { lstat, mkdir, open, rm } from "node:fs/promises";
import path from "node:path";
import * as z from "zod/mini";
import { writeFileAtomically } from "../files/atomicWrite.ts";
import { sha256 } from "../files/digests.ts";
import { readJsonFile } from "../files/readJson.ts";
import { downloadFetch } from "./downloadFetch.ts";
import type { Fetch } from "./proxiedFetch.ts";

export type DownloadFault =
  /** A failed status, no body, or a compressed one. */
  | "response"
  /** The answer continues elsewhere than where the bytes on disk end. */
  | "range"
  /** The announced length isn't the expected one. */
  | "length"
  | "tooLarge"
  | "incomplete"
  | "digest";

export interface DownloadOptions {
  readonly url: string;
  /** Keeps the bytes received so far, with a record in `<file>.json`. The caller removes the record. */
  readonly file: string;
  /** In lower case. */
  readonly sha256: string;
  readonly size?: number | undefined;
  readonly maxBytes: number;
  /** The messages of the errors. */
  readonly codes: Readonly<Record<DownloadFault, string>>;
  /** After these, as after a wrong digest, the bytes on disk are worth nothing. */
  readonly discardAfter?: readonly DownloadFault[];
  /** Tells whose bytes the file holds, unless its name does. */
  readonly identity?: string;
  /** Has the server send the whole file again if its strong entity tag has changed. */
  readonly usesEntityTag?: boolean;
  /** Fails for a file that an earlier attempt left complete but wrong, instead of receiving it again. */
  readonly reportsLeftDigest?: boolean;
  readonly signal?: AbortSignal;
  /** For the answer with its whole body. */
  readonly timeoutMs?: number;
  /** For each wait for the server; a slow disk doesn't count. */
  readonly idleTimeoutMs?: number;
  readonly fetchImpl?: Fetch;
  readonly onProgress?: (download: ResumableDownload) => void;
}

const UNLIMITED_MS = 2 ** 31 - 1;
const STRONG_ENTITY_TAG = /^"[^"\r\n]*"$/;
const CONTENT_RANGE = /^bytes (\d{1,15})-(\d{1,15})\/(\d{1,15})$/;

const recordSchema = z.lazy(() =>
  z.object({
    identity: z.optional(z.string()),
    total: z.optional(z.int().check(z.positive())),
    etag: z.nullish(z.string()),
  }),
);

function readLength(headers: Headers): number | undefined {
  const text = headers.get("Content-Length") ?? "";
  return /^[1-9]\d{0,14}$/.test(text) ? Number(text) : undefined;
}

/** Goes on from the bytes that an earlier attempt left on disk, and checks the whole file. */
export class ResumableDownload {
  /** What it is doing, or was when it failed. */
  stage: "prepare" | "request" | "response" | "read" | "write" | "verify" = "prepare";
  /** The bytes on disk. */
  bytes = 0;
  total: number | undefined;
  /** Of the last answer. */
  status: number | undefined;
  /** Whether it gave up waiting for the server. */
  isIdle = false;

  readonly #options: DownloadOptions;
  readonly #record: string;
  readonly #request = new AbortController();
  #signal = this.#request.signal;
  #entityTag: string | null = null;
  #fault: DownloadFault | undefined;

  constructor(options: DownloadOptions) {
    this.#options = options;
    this.#record = `${options.file}.json`;
  }

  /** Network failures and the signal's reason pass through. */
  async run(): Promise<void> {
    try {
      await this.#resume();
      if (this.bytes > 0 && this.bytes === this.total) {
        if (await this.#isVerified()) return;
        if (this.#options.reportsLeftDigest) this.#fail("digest");
        await this.#discard();
      }
      await this.#receive(await this.#ask());
      if (!(await this.#isVerified())) this.#fail("digest");
    } catch (failure) {
      if (this.#fault === "digest" || this.#discards(this.#fault)) await this.#discard();
      throw failure;
    } finally {
      this.#request.abort();
    }
  }

  #fail(fault: DownloadFault, cause?: Error): never {
    this.#fault = fault;
    throw new Error(this.#options.codes[fault], { cause });
  }

  #discards(fault: DownloadFault | undefined): boolean {
    return fault !== undefined && (this.#options.discardAfter?.includes(fault) ?? false);
  }

  async #discard(): Promise<void> {
    this.bytes = 0;
    this.total = this.#options.size;
    await rm(this.#options.file, { recursive: true, force: true });
    await rm(this.#record, { force: true });
  }

  async #isVerified(): Promise<boolean> {
    this.stage = "verify";
    this.#options.onProgress?.(this);
    return (await sha256(this.#options.file, this.#options.signal)) === this.#options.sha256;
  }

  async #resume(): Promise<void> {
    const { file, size, maxBytes, identity } = this.#options;
    if (size !== undefined && size > maxBytes) this.#fail("tooLarge");
    await mkdir(path.dirname(file), { recursive: true, mode: 0o700 });
    const record = await readJsonFile(this.#record, recordSchema);
    const left = await lstat(file).catch(() => undefined);
    const total = size ?? record?.total;
    if (!left?.isFile() || left.size > (total ?? maxBytes) || record?.identity !== identity) {
      return this.#discard();
    }
    this.bytes = left.size;
    this.total = total;
    this.#entityTag = record?.etag ?? null;
  }

  async #ask(): Promise<Response> {
    this.stage = "request";
    const { url, signal, timeoutMs = UNLIMITED_MS, fetchImpl = downloadFetch } = this.#options;
    this.#signal = AbortSignal.any([
      this.#request.signal,
      AbortSignal.timeout(timeoutMs),
      ...(signal ? [signal] : []),
    ]);
    const headers = new Headers({ "Accept-Encoding": "identity" });
    if (this.bytes > 0) {
      headers.set("Range", `bytes=${this.bytes}-`);
      if (STRONG_ENTITY_TAG.test(this.#entityTag ?? "")) headers.set("If-Range", this.#entityTag ?? "");
    }
    const response = await this.#wait(
      fetchImpl(url, { headers, signal: this.#signal, cache: "no-store", redirect: "error" }),
    );
    this.stage = "response";
    this.status = response.status;
    if (response.status !== 416 || this.bytes === 0 || !this.#discards("range")) return response;
    // The file on the server is shorter than what is here.
    await response.body?.cancel();
    await this.#discard();
    return this.#ask();
  }

  async #wait<Value>(answer: Promise<Value>): Promise<Value> {
    const timer = setTimeout(() => {
      this.isIdle = true;
      this.#request.abort();
    }, this.#options.idleTimeoutMs ?? UNLIMITED_MS);
    try {
      return await answer;
    } finally {
      clearTimeout(timer);
    }
  }

  async #receive({ body, headers, status }: Response): Promise<void> {
    const { file, identity, maxBytes, usesEntityTag } = this.#options;
    const isPlain = (headers.get("Content-Encoding") ?? "identity") === "identity";
    if (!body || !isPlain || (status !== 200 && status !== 206)) {
      this.#fail("response", Object.assign(new Error("HTTP_REQUEST_FAILED"), { code: `HTTP_${status}` }));
    }
    this.total = status === 206 ? this.#readRange(headers) : this.#readWhole(headers);

    await using handle = await open(file, this.bytes > 0 ? "a" : "w", 0o600);
    const record = {
      ...(identity !== undefined && { identity, total: this.total }),
      ...(usesEntityTag && { etag: headers.get("ETag") }),
    };
    await writeFileAtomically(this.#record, JSON.stringify(record));
    const reader = body.getReader();
    for (;;) {
      this.stage = "read";
      this.#options.onProgress?.(this);
      const { done, value } = await this.#wait(reader.read());
      this.#signal.throwIfAborted();
      if (done) break;
      if (this.bytes + value.length > (this.total ?? maxBytes)) this.#fail("tooLarge");
      this.stage = "write";
      await handle.appendFile(value);
      this.bytes += value.length;
    }
    if (this.bytes === 0 || this.bytes < (this.total ?? 0)) this.#fail("incomplete");
    await handle.sync();
  }

  /** The server goes on where the bytes on disk end. */
  #readRange(headers: Headers): number {
    const range = CONTENT_RANGE.exec(headers.get("Content-Range") ?? "");
    const [start, end, size = 0] = range?.slice(1).map(Number) ?? [];
    const isRest =
      start === this.bytes &&
      end === size - 1 &&
      size === (this.total ?? size) &&
      size <= this.#options.maxBytes &&
      (readLength(headers) ?? size - start) === size - start;
    return isRest ? size : this.#fail("range");
  }

  /** The server sends all of the file, whatever it was asked for. */
  #readWhole(headers: Headers): number | undefined {
    const { size, maxBytes } = this.#options;
    this.bytes = 0;
    const total = readLength(headers) ?? size;
    if (total !== undefined && total > maxBytes) this.#fail("tooLarge");
    if (total !== (size ?? total)) this.#fail("length");
    return total;
  }
}
