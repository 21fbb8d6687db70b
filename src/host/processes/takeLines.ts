import { setImmediate as nextTurn } from "node:timers/promises";
import type { LineSplitter } from "@corvane/client-sdk/jsonLines.ts";

const SLICE_MS = 2;

/** Hands over every complete line, and gives way to the host's other work again and again. */
export async function takeLines(lines: LineSplitter, take: (line: string) => void): Promise<void> {
  let sliceEnd = performance.now() + SLICE_MS;
  for (let line = lines.next(); line !== undefined; line = lines.next()) {
    take(line);
    if (performance.now() < sliceEnd) continue;
    await nextTurn();
    sliceEnd = performance.now() + SLICE_MS;
  }
}
