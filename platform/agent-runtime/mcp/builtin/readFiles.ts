import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { deserialize, serialize } from "node:v8";
import type { PartlyRead } from "../../tools/files/readParts.ts";

/** Names the file in which a server keeps what its conversation has read: that may go on after a restart. */
export const READ_FILES_MEMORY = "CORVANE_READ_FILES_MEMORY";

interface ReadFiles {
  readonly knownFiles: Map<string, string>;
  readonly partlyReadFiles: Map<string, PartlyRead>;
}

export function loadReadFiles(): ReadFiles {
  const memory = process.env[READ_FILES_MEMORY];
  try {
    if (memory) return deserialize(readFileSync(memory)) as ReadFiles;
  } catch {
    // Nothing has been read yet.
  }
  return { knownFiles: new Map(), partlyReadFiles: new Map() };
}

export function saveReadFiles(readFiles: ReadFiles): void {
  const memory = process.env[READ_FILES_MEMORY];
  if (!memory) return;
  try {
    mkdirSync(path.dirname(memory), { recursive: true, mode: 0o700 });
    writeFileSync(memory, serialize(readFiles), { mode: 0o600 });
  } catch {
    // What was asked for has been done all the same.
  }
}
