/*
 * Plays a row of clicks, with their click counts, against real buttons in the page and compares
 * which of them got through.
 */
import { expect, test } from "vitest";
import { ignoreStrayClicks } from "./strayClicks.ts";

test("a double click presses a button that stays twice, but never one that has just appeared, or become another", () => {
  const pressed: string[] = [];
  const button = (name: string, then?: () => void) => {
    const element = document.createElement("button");
    element.append(document.createElement("svg"));
    element.addEventListener("click", () => {
      pressed.push(name);
      // Each press swaps the icon, so the next click has a new target. A guard that remembered the
      // icon instead of its button would find it gone and drop month's second click.
      element.replaceChildren(document.createElement("svg"));
      then?.();
    });
    return element;
  };
  const click = (element: HTMLElement, detail: number) =>
    element.firstElementChild?.dispatchEvent(new MouseEvent("click", { bubbles: true, detail }));
  ignoreStrayClicks();

  const join = button("join");
  const next = button("next", () => next.replaceWith(join));
  const month = button("month", () => month.append("1"));
  const run = button("run", () => run.append("Stop"));
  const [first, second] = [button("close 1", () => first.remove()), button("close 2")];
  document.body.append(next, month, run, first, second);
  for (const [element, detail] of [
    [month, 1],
    [month, 2],
    [next, 1],
    [join, 2],
    [join, 1],
    [run, 1],
    [run, 2],
    [first, 1],
    [second, 2],
    [second, 3],
  ] as const) {
    click(element, detail);
  }
  // Three of the ten clicks are missing: join at 2, as next had left the page, run at 2, as its
  // text had become "Stop", and close 2 at 2, as close 1 was gone.
  expect(pressed).toEqual(["month", "month", "next", "join", "run", "close 1", "close 2"]);
});
