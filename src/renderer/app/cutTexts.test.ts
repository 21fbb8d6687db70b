/*
 * Hovers over clipped and unclipped texts in turn and checks which of them carries a title after
 * each step.
 */
import { expect, test } from "vitest";
import { showCutTexts } from "./cutTexts.ts";

test("a text that is cut off has a title while the pointer is on it", () => {
  document.body.innerHTML =
    '<p class="truncate">long <b>name</b></p><p class="truncate">name</p>' +
    '<div title="own"><p class="line-clamp-2">long</p></div>';
  const texts = [...document.querySelectorAll("p")];
  // The width is set by hand: 200 counts as overflowing, 0 as fitting.
  for (const text of texts)
    Object.defineProperty(text, "scrollWidth", { value: text.innerText.includes("long") ? 200 : 0 });
  showCutTexts();
  const bold = document.querySelector("b") as Element;
  // Hovering the nested `b` titles its paragraph; moving on removes that title, and "own" on the
  // parent prevents another.
  const titles = [bold, ...texts.slice(1)].map((element) => {
    element.dispatchEvent(new Event("pointerover", { bubbles: true }));
    return texts.map(({ title }) => title);
  });
  expect(titles).toEqual([
    ["long name", "", ""],
    ["", "", ""],
    ["", "", ""],
  ]);
});
