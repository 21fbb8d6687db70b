/** Runs one script in a thread of its own, which whoever waits for it can end at any time. */
import { parentPort, workerData } from "node:worker_threads";
import type { Locale } from "@corvane/localization/locales.ts";
import { PiecewiseDecoder } from "../encoding.ts";
import { runInMachine, type Written } from "./machine.ts";

export interface ScriptOrder {
  readonly code: string;
  readonly files: ReadonlyMap<string, Uint8Array>;
  readonly locale: Locale;
  /** What its documents say, or why that can't be read. */
  readonly documents: ReadonlyMap<string, string | Error>;
}

export interface ScriptOutcome {
  readonly printed: string;
  /** Why it didn't come to its end. */
  readonly failure?: string;
  readonly written: readonly Written[];
}

/**
 * Counted in UTF-16 units over the whole run, 16,777,216 of them; the line breaks that join the
 * lines at the end are not counted.
 */
const MAX_PRINTED = 1 << 24;
const MAX_FAILURE_LENGTH = 2_000;

const { code, files, locale, documents } = workerData as ScriptOrder;
const lines: string[] = [];
let room = MAX_PRINTED;

/**
 * Takes the length off before it checks, so a line that goes over is not kept. `room` then stays
 * below zero: a script that catches the error gets it again at its next print.
 */
function print(line: string): void {
  room -= line.length;
  if (room < 0) throw new Error("The script prints too much: put it into a file.");
  lines.push(line);
}

/**
 * A document's prepared text, or the error in its place, goes before the bytes. No bytes at all
 * are an empty text and don't reach the decoder.
 */
function decode(bytes: Uint8Array, name = "It"): string {
  const said = documents.get(name);
  if (said instanceof Error) throw said;
  if (said !== undefined) return said;
  const decoder = new PiecewiseDecoder(locale);
  const text = bytes.length > 0 ? decoder.decode(bytes) : "";
  if (text === undefined) throw new Error(`${name} is no text: files[…] has its bytes.`);
  return text;
}

function describe(failure: unknown): string {
  if (!(failure instanceof Error)) return String(failure);
  const message = `${failure.name}: ${failure.message}`.slice(0, MAX_FAILURE_LENGTH);
  const [, line] = /\bscript:(\d+)/.exec(failure.stack ?? "") ?? [];
  return line === undefined ? message : `${message} (line ${line})`;
}

const outcome = await runInMachine(code, { files, decode, print, locale }).then(
  (written) => ({ written }),
  (failure: unknown) => ({ written: [], failure: describe(failure) }),
);
parentPort?.postMessage({ printed: lines.join("\n"), ...outcome } satisfies ScriptOutcome);
