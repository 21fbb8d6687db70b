import { randomUUID } from "node:crypto";
import {
  copyFileSync,
  fchmodSync,
  fsyncSync,
  linkSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  rmSync,
  type Stats,
} from "node:fs";
import path from "node:path";
import { flushDirectory, hasCode, moveFile, unlessMissing, withFile } from "../../files/durable.ts";

/**
 * Files that are written once. They appear whole or not at all, and nothing that stands is replaced, so
 * that two who restore the same conversation can't harm each other's work.
 */

export const recoveryRequired = (cause?: unknown): Error =>
  new Error("WORKBENCH_CONTEXT_RECOVERY_REQUIRED", { cause });

/** What is there of the right kind, or nothing. Links are never followed, for they lead out of the place. */
function examine(file: string, isRight: (found: Stats) => boolean): Stats | undefined {
  const found = unlessMissing(() => lstatSync(file));
  if (found && !isRight(found)) throw recoveryRequired();
  return found;
}

export const regularFile = (file: string) => examine(file, (found) => found.isFile());
export const regularDirectory = (file: string) => examine(file, (found) => found.isDirectory());

export function privateDirectory(directory: string): void {
  if (regularDirectory(directory)) return;
  const parent = path.dirname(directory);
  if (parent === directory) throw recoveryRequired();
  privateDirectory(parent);
  // The agent runtime may be making the same directory.
  mkdirSync(directory, { recursive: true, mode: 0o700 });
  regularDirectory(directory);
  flushDirectory(parent);
}

/** Makes the file with what the writer puts into the one that it is given, unless the file is there. */
export function publishFile(target: string, write: (file: string) => void): void {
  if (regularFile(target)) return;
  const temporary = `${target}.${randomUUID()}.pending`;
  try {
    write(temporary);
    withFile(temporary, "r+", (descriptor) => {
      fchmodSync(descriptor, 0o600);
      fsyncSync(descriptor);
    });
    try {
      linkSync(temporary, target);
    } catch (failure) {
      // Not every disk knows links.
      if (!hasCode(failure, "EEXIST")) moveFile(temporary, target);
    }
    if (!regularFile(target)) throw recoveryRequired();
    flushDirectory(path.dirname(target));
  } finally {
    rmSync(temporary, { force: true });
  }
}

export function copyOutputTree(source: string, target: string): void {
  if (!regularDirectory(source)) return;
  privateDirectory(target);
  for (const entry of readdirSync(source, { withFileTypes: true })) {
    const [from, to] = [path.join(source, entry.name), path.join(target, entry.name)];
    if (entry.isDirectory()) copyOutputTree(from, to);
    else if (entry.isFile()) publishFile(to, (file) => copyFileSync(from, file));
    else throw recoveryRequired();
  }
}
