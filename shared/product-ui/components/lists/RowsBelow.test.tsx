/*
 * Checks that long lists start with few rows and get the others later, by the timer or by use.
 * Timers are faked and the observer is a stub that never reports, so each test decides what brings
 * the remaining rows.
 */
import { act, cleanup, render, screen } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { DataTable } from "./DataTable.tsx";
import { VirtualList } from "./VirtualList.tsx";

const names = (count: number) => Array.from({ length: count }, (_, index) => `item ${index}`);
const drawn = () => screen.getAllByText(/^item/).map((element) => element.textContent);

beforeEach(() => {
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  // Sets how many rows count as in view: a list with rows of 40 pixels begins with (600 - 200) /
  // 40 = 10.
  vi.stubGlobal("innerHeight", 600);
  vi.stubGlobal(
    "IntersectionObserver",
    class {
      observe() {}
      disconnect() {}
    },
  );
});
afterEach(() => {
  cleanup();
  vi.restoreAllMocks();
  vi.useRealTimers();
});

test("a table begins with the rows in view, and has them all once the page has come to rest", () => {
  const columns = [{ id: "name", header: "Name", cell: (row: string) => row }];
  render(<DataTable aria-label="Items" columns={columns} rows={names(30)} rowKey={String} />);
  expect(drawn().length).toBeLessThan(15);
  // The full count, 30 rows and the header, though fewer are drawn.
  expect(screen.getByRole("table").getAttribute("aria-rowcount")).toBe("31");
  act(() => void vi.advanceTimersByTime(1000));
  expect(drawn()).toEqual(names(30));
});

test("what somebody turns to in a long list stays as the rows below follow", () => {
  vi.spyOn(HTMLElement.prototype, "clientHeight", "get").mockReturnValue(600);
  vi.spyOn(HTMLElement.prototype, "offsetHeight", "get").mockReturnValue(40);
  render(
    <VirtualList aria-label="Items" items={names(1000)} itemKey={String}>
      {(item) => <button type="button">{item}</button>}
    </VirtualList>,
  );
  // Taken before any use, to compare with afterwards.
  const before = drawn();
  const first = screen.getByRole("button", { name: "item 0" });
  // The clock stands still here, so focus alone must bring the rows.
  act(() => first.focus());
  expect(drawn().slice(0, before.length)).toEqual(before);
  expect(drawn().length).toBeGreaterThan(before.length);
  // Fails if the focused row was drawn anew, as the focus would be lost with its element.
  expect(document.activeElement).toBe(first);
});
