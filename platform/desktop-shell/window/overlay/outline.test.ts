/*
 * Checks the strips for covered runs, gaps and runs that reach the right edge.
 */
import { expect, test } from "vitest";
import { outlineOf } from "./outline.ts";

test("an outline holds what is seen of each row, up to its edges", () => {
  const rows = ["#.##", "....", "-###"];
  // 128 is the faintest alpha that counts as covered.
  const alpha = { "#": 128, "-": 127, ".": 0 };
  const pixels = rows.flatMap((row) => row.split("").flatMap((mark) => [9, 9, 9, alpha[mark as "#"]]));
  expect(outlineOf(Uint8Array.from(pixels), 4, 3)).toEqual([
    [0, 0, 1, 1],
    [2, 0, 2, 1],
    [1, 2, 3, 1],
  ]);
});
