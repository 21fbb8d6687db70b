import { randomUUID } from "node:crypto";
import { closeSync, fsyncSync, mkdirSync, openSync, renameSync, rmSync, writeSync } from "node:fs";
import path from "node:path";
import { retrySharing } from "@corvane/node/sharingFailures.ts";

/**
 * Writes that are on disk when they return, for threads that may wait. What outlives the process only
 * with the next flush of the system is lost with the power.
 */

/** Windows cannot flush a directory, and does not need to. */
const CANNOT_FLUSH = new Set(["EPERM", "EISDIR", "EINVAL", "EBADF"]);

export const hasCode = (failure: unknown, ...codes: string[]): boolean =>
  codes.includes((failure as NodeJS.ErrnoException | undefined)?.code ?? "");

/** Nothing when the file does not exist. */
export function unlessMissing<Value>(read: () => Value): Value | undefined {
  try {
    return read();
  } catch (failure) {
    if (hasCode(failure, "ENOENT")) return undefined;
    throw failure;
  }
}

export function withFile<Value>(file: string, flags: string, use: (descriptor: number) => Value): Value {
  const descriptor = openSync(file, flags, 0o600);
  try {
    return use(descriptor);
  } finally {
    closeSync(descriptor);
  }
}

/** Names in a directory last only once the directory itself is flushed. */
export function flushDirectory(directory: string): void {
  try {
    withFile(directory, "r", fsyncSync);
  } catch (failure) {
    if (!hasCode(failure, ...CANNOT_FLUSH)) throw failure;
  }
}

/** Makes a private directory with those above it. */
export function makeDirectory(directory: string): void {
  const first = mkdirSync(directory, { recursive: true, mode: 0o700 });
  if (first === undefined) return;
  for (let made = directory; made.length >= first.length; made = path.dirname(made)) {
    flushDirectory(path.dirname(made));
  }
}

/** Moves a file, over another one if there is one. Flush the directory to make it last. */
export const moveFile = (from: string, to: string): void => retrySharing(() => renameSync(from, to));

/** A write may take less than it was given. */
export function writeWhole(descriptor: number, bytes: Uint8Array): void {
  for (let written = 0; written < bytes.length;) written += writeSync(descriptor, bytes, written);
}

/** Makes a private file that must not exist yet. */
export function createFile(file: string, ...parts: readonly Uint8Array[]): void {
  try {
    withFile(file, "wx", (descriptor) => {
      for (const part of parts) writeWhole(descriptor, part);
      fsyncSync(descriptor);
    });
  } catch (failure) {
    if (!hasCode(failure, "EEXIST")) rmSync(file, { force: true });
    throw failure;
  }
}

export const temporaryName = (file: string): string => `${file}.${randomUUID()}.tmp`;
