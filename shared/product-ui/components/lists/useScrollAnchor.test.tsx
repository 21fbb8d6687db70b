/*
 * Rerenders the hook with changed lists of 40 pixel rows and checks how far it scrolls. `scrollBy`
 * is a mock, so `scrollTop` changes only where the test sets it.
 */
import { renderHook } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import { useScrollAnchor } from "./useScrollAnchor.ts";

test("rows that others add above are scrolled past, another order is not followed", () => {
  const scrollBy = vi.fn<(x: number, y: number) => void>();
  const scroller = { current: Object.assign(document.createElement("div"), { scrollBy }) };
  const rows = ["a", "b", "c", "d", "e"];
  const { rerender } = renderHook(
    (items: readonly string[]) => useScrollAnchor(scroller, items, (item) => item, 40),
    { initialProps: rows },
  );
  // At the very top nothing is held in place, so new rows may appear there.
  rerender(["new", ...rows]);
  expect(scrollBy).not.toHaveBeenCalled();
  rerender(rows);
  scroller.current.scrollTop = 90;
  rerender(["new", "newer", ...rows]);
  // 90 / 40 puts "c" at index 2; it is now at 4, hence 2 * 40.
  expect(scrollBy.mock.lastCall).toEqual([0, 80]);
  rerender(["new", "newer", ...rows].toReversed());
  expect(scrollBy).toHaveBeenCalledTimes(1);
});
