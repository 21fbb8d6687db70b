import type { LineSplitter } from "@corvane/client-sdk/jsonLines.ts";
import { createPace } from "../threads/pace.ts";

/** Hands over every complete line, and gives way to the host's other work again and again. */
export async function takeLines(lines: LineSplitter, take: (line: string) => void): Promise<void> {
  const pace = createPace();
  for (let line = lines.next(); line !== undefined; line = lines.next()) {
    take(line);
    const pause = pace();
    if (pause) await pause;
  }
}
