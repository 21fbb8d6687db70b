import { appendFile, chmod, mkdir, rename, stat } from "node:fs/promises";
import path from "node:path";
import { hasOnlyKeys, isRecord, parseJson } from "@corvane/client-sdk/validation/values.ts";
import {
  DESKTOP_HOST_SUPERVISOR_LOG_KEYS,
  type DesktopHostLogSink,
} from "../../../main/hostProgram/supervisor/structuredLog.ts";
import { createSerialQueue } from "../../../shared/async/serialQueue.ts";

const MAX_LINE_LENGTH = 16_384;
const DEFAULT_FILE_BYTES = 2 * 1024 * 1024;
const MAX_FILE_BYTES = 64 * 1024 * 1024;
/** Every status poll logs several transitions within moments; they are written together. */
const BATCH_MS = 250;

/** The allow-list is what keeps actor ids, credentials and tokens out of the file. */
export function safeDesktopHostSupervisorLogLine(line: string): boolean {
  if (line.length > MAX_LINE_LENGTH || line.indexOf("\n") !== line.length - 1) return false;
  const event = parseJson(line);
  return isRecord(event) && hasOnlyKeys(event, DESKTOP_HOST_SUPERVISOR_LOG_KEYS);
}

/** All host contexts share one sink, so that a full file is rotated once. */
export class JsonlDesktopHostStructuredLogSink implements DesktopHostLogSink {
  readonly #file: string;
  readonly #maxBytes: number;
  readonly #writes = createSerialQueue();
  readonly #pending: string[] = [];
  #timer: NodeJS.Timeout | undefined;

  constructor(file: string, maxBytes = DEFAULT_FILE_BYTES) {
    if (!Number.isInteger(maxBytes) || maxBytes < MAX_LINE_LENGTH || maxBytes > MAX_FILE_BYTES) {
      throw new Error("DESKTOP_HOST_SUPERVISOR_LOG_SIZE_INVALID");
    }
    this.#file = file;
    this.#maxBytes = maxBytes;
  }

  /** A logging error never delays or fails a host operation: the line is lost. */
  append(line: string): void {
    if (!safeDesktopHostSupervisorLogLine(line)) return;
    this.#pending.push(line);
    this.#timer ??= setTimeout(() => void this.flush(), BATCH_MS).unref();
  }

  flush(): Promise<void> {
    clearTimeout(this.#timer);
    this.#timer = undefined;
    const lines = this.#pending.splice(0);
    return this.#writes(() => this.#write(lines)).catch(() => undefined);
  }

  async #write(lines: readonly string[]): Promise<void> {
    if (lines.length === 0) return;
    const file = this.#file;
    const text = lines.join("");
    const status = await stat(file).catch(() => undefined);
    const overflows = (status?.size ?? 0) + Buffer.byteLength(text) > this.#maxBytes;
    if (overflows && lines.length > 1) {
      for (const line of lines) await this.#write([line]);
      return;
    }
    const isFull = status && overflows;
    if (!status) await mkdir(path.dirname(file), { recursive: true, mode: 0o700 });
    if (isFull) await rename(file, `${file}.1`);
    await appendFile(file, text, { mode: 0o600 });
    if (!status || isFull || (status.mode & 0o777) !== 0o600) await chmod(file, 0o600);
  }
}
