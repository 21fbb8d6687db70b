/*
 * Pins how `parseCsv` picks a separator, by the last row of each text.
 */
import { expect, test } from "vitest";
import { parseCsv } from "./csv.ts";

// In the second text semicolons give three cells in both lines, commas four and two.
test.each([
  ["Prices, as of May\n\nName;Price\nTea;12,50", ["Tea", "12,50"]],
  ["Name, first name;Town, street;Price, EUR\nAnn;Ulm;1,5", ["Ann", "Ulm", "1,5"]],
  ['Name,Price\n"Lee; Ann",1.5', ["Lee; Ann", "1.5"]],
  ['Pipe 5" wide;3\nPipe 6" wide;4', ['Pipe 6" wide', "4"]],
  ["Name\tPrice\nTea, green\t1,50", ["Tea, green", "1,50"]],
])("the cells of %j are parted by what parts all lines", (text, last) => {
  expect(parseCsv(text).at(-1)).toEqual(last);
});
