/*
 * Checks the chart's card positions and its initial zoom and offset against numbers worked out by
 * hand.
 */
import { expect, test } from "vitest";
import { fitChart, layOutTree } from "./chartLayout.ts";

/**
 * Depths in reading order describe a tree: 0, 1, 2, 2, 1 is a root with two children, the first
 * having two of its own.
 */
const treeOf = (...depths: number[]) => layOutTree(depths.map((depth) => ({ depth })));

test("parents stand centred above their children", () => {
  // Leaves stand 238 apart (214 card, 24 gap). The inner parent is at (0 + 238) / 2 = 119, the
  // root at (119 + 476) / 2 = 297.5.
  expect(treeOf(0, 1, 2, 2, 1).map(({ x, parent }) => [x, parent])).toEqual([
    [297.5, undefined],
    [119, 0],
    [0, 1],
    [238, 1],
    [476, 0],
  ]);
});

test("a chart that fits is centred, and a larger one stays legible around the focus", () => {
  // The chart is 238 + 214 = 452 wide, which leaves (1000 - 452) / 2 = 274 on each side.
  expect(fitChart(treeOf(0, 1, 1), { x: 0, y: 0 }, 1000, 800)).toEqual({ x: 274, y: 48, zoom: 1 });
  expect(fitChart(treeOf(0, 1, 1, 1, 1, 1), { x: 23, y: 0 }, 1000, 800)).toEqual({
    x: 380,
    y: 48,
    zoom: 12 / 13,
  });
});
