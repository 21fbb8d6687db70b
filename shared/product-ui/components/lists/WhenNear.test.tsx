/*
 * Renders a thousand rows of 50 pixels into a 500 pixel window and checks which of them exist.
 * jsdom has no layout, so stubs supply the rectangles and the intersections: `scrolled` shifts
 * each top, and the test itself fires the latest observer.
 */
import { act, render, screen } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import { ItemsWhenNear } from "./WhenNear.tsx";

const HEIGHT = 50;
const VIEW = 500;

test("of a long list only what is in view is drawn at first, and the rest where one scrolls to", () => {
  let scrolled = 0;
  const observers: (() => void)[] = [];
  vi.stubGlobal("innerHeight", VIEW);
  vi.stubGlobal(
    "IntersectionObserver",
    class {
      constructor(listener: IntersectionObserverCallback) {
        // Nothing is reported until the test calls this, and then always as intersecting; the gap
        // still measures for itself what is near.
        observers.push(() => listener([{ isIntersecting: true }] as never, this as never));
      }
      observe() {}
      disconnect() {}
    },
  );
  // As a browser lays them out, one below the other.
  vi.spyOn(HTMLElement.prototype, "getBoundingClientRect").mockImplementation(function (this: HTMLElement) {
    const heightOf = (element: Element) => Number.parseFloat((element as HTMLElement).style.height);
    const parts = [...(this.parentElement?.children ?? [])];
    const top = parts
      .slice(0, parts.indexOf(this))
      .reduce((sum, element) => sum + heightOf(element), -scrolled);
    return { top, height: heightOf(this) } as DOMRect;
  });
  const items = Array.from({ length: 1000 }, (_, index) => `item ${index}`);
  render(
    <ItemsWhenNear items={items} itemKey={String} heightOf={() => HEIGHT}>
      {(item) => <p style={{ height: HEIGHT }}>{item}</p>}
    </ItemsWhenNear>,
  );
  const drawn = () => screen.getAllByText(/^item/).map((element) => element.textContent);
  // The eleventh row begins at exactly 500, which still counts as in view.
  expect(drawn()).toEqual(items.slice(0, 11));
  scrolled = 500 * HEIGHT;
  // Rows 499 to 510 touch the view now, so about 23 are drawn in all.
  act(() => observers.at(-1)?.());
  expect(drawn()).toContain("item 505");
  expect(drawn().length).toBeLessThan(60);
  expect(drawn()).toEqual(items.filter((item) => drawn().includes(item)));
});
