/*
 * Tests that copied tables and lists keep their meaning in other programs.
 */
import { expect, test } from "vitest";
import { clipboardHtml } from "./clipboardHtml.ts";

test("a copied table keeps what a spreadsheet would take for another number or a date", () => {
  const cells = ["110101199003071234", "007", "3-5", "+8613812345678", "(1)", "8613812345678"];
  const others = ["12.5", "-3", "2026-05-04", "1,200", "Ann", "0", "0.5", ""];
  // Only cells that were given a format carry `sdnum`, so the matches are exactly the changed
  // ones. The 13 digits at the end of `cells` get a number format, the others a text format.
  const html = clipboardHtml(`<tr>${[...cells, ...others].map((cell) => `<td>${cell}</td>`).join("")}</tr>`);
  expect(Array.from(html.matchAll(/sdnum="[^"]*">([^<]*)/g), ([, cell]) => cell)).toEqual(cells);
});

test("a copied list still tells what is done", () => {
  const box = (more: string) => `<li><input class="checked:b" type="checkbox"${more}> Pay</li>`;
  expect(clipboardHtml(box(' checked=""') + box(""))).toBe("<li>☑ Pay</li><li>☐ Pay</li>");
});
