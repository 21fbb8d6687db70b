/*
 * Checks how far the reset reaches: climbing from the input, the section is the first region with
 * a list after it, so the lists outside it keep their 40.
 */
import { expect, test } from "vitest";
import { scrollListToTop } from "./scroll.ts";

test("a search begins at the top of its own list, and leaves the one before it alone", () => {
  document.body.innerHTML = `<div data-slot="page">
    <div data-slot="virtual-list"></div>
    <section><div><input></div><div data-slot="virtual-list"></div></section>
    <div data-slot="virtual-list"></div>
  </div>`;
  const lists = [...document.querySelectorAll("[data-slot=virtual-list]")];
  for (const list of lists) list.scrollTop = 40;
  scrollListToTop(document.querySelector("input"));
  expect(lists.map(({ scrollTop }) => scrollTop)).toEqual([40, 0, 40]);
});
