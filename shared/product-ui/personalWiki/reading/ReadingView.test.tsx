/*
 * Checks that a selection in a virtualized note still yields its whole text after its first
 * paragraphs have scrolled away. The mocks are restored after the test because they sit on
 * `HTMLElement.prototype`.
 */
import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, expect, test, vi } from "vitest";
import { ReadingView } from "./ReadingView.tsx";

afterEach(() => {
  cleanup();
  vi.restoreAllMocks();
});

test("a passage that begins out of sight in a long note is copied from its beginning", () => {
  // jsdom does no layout, so the virtualizer needs these heights to find any rows in view.
  vi.spyOn(HTMLElement.prototype, "clientHeight", "get").mockReturnValue(600);
  vi.spyOn(HTMLElement.prototype, "offsetHeight", "get").mockReturnValue(60);
  // About 208 characters each, so 200 clauses exceed the 30,000 above which the view virtualizes.
  const clauses = Array.from({ length: 200 }, (_, index) => `Clause ${index} ${"word ".repeat(40).trim()}`);
  render(<ReadingView label="Lease" text={clauses.join("\n\n")} path="" place={{ place: 0 }} />);
  const change = (select: (selection: Selection) => void) =>
    act(() => {
      select(getSelection()!);
      document.dispatchEvent(new Event("selectionchange"));
    });
  change((selection) => selection.collapse(screen.getByText(/^Clause 1 /).firstChild, 0));
  fireEvent.scroll(screen.getByRole("document"), { target: { scrollTop: 12_000 } });
  expect(screen.queryByText(/^Clause 2 /)).toBeNull();
  const last = screen.getAllByText(/^Clause/).at(-1)!;
  change((selection) => selection.extend(last, 1));
  const end = clauses.indexOf(last.textContent);
  expect(end).toBeGreaterThan(20);
  expect(getSelection()?.toString()).toBe(clauses.slice(1, end + 1).join(""));
});
