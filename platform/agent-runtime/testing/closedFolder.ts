import { mkdir, rename } from "node:fs/promises";
import path from "node:path";
import { onTestFinished } from "vitest";

const PART = "a".repeat(250);
const MAX_PATH = process.platform === "linux" ? 4_096 : 1_024;

/**
 * Makes a folder below `closed` that nobody can read. A missing right wouldn't hold back an administrator, but systems
 * refuse too long a path to everybody.
 */
export async function makeClosedFolder(root: string): Promise<void> {
  const [deep, closed] = [path.join(root, "deep"), path.join(root, "closed", PART, PART)];
  const inner = Math.floor((MAX_PATH - deep.length - 1) / (PART.length + 1));
  await mkdir(path.join(deep, ...Array<string>(inner).fill(PART)), { recursive: true });
  await mkdir(path.dirname(closed), { recursive: true });
  await rename(deep, closed);
  // It could not be deleted there.
  onTestFinished(() => rename(closed, deep));
}

/** What a search says of it. */
export const CLOSED_REMARK = /^\(These can't be read, and may hold it, too: closed\/[a/]+\)$/;
