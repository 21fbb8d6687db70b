import { setImmediate as nextTurn } from "node:timers/promises";
import type { LineSplitter } from "@corvane/client-sdk/text/jsonLines.ts";

/** All readers together hold the event loop up for so long at once. */
const TURN_MS = 4;

let readers = 0;

/** Hands over every complete line, and gives way to the host's other work again and again. */
export async function takeLines(lines: LineSplitter, take: (line: string) => void): Promise<void> {
  readers += 1;
  try {
    let pause = performance.now() + TURN_MS / readers;
    for (let line = lines.next(); line !== undefined; line = lines.next()) {
      take(line);
      if (performance.now() < pause) continue;
      await nextTurn();
      pause = performance.now() + TURN_MS / readers;
    }
  } finally {
    readers -= 1;
  }
}
