/*
 * Checks the contrast of the theme's colours in light and dark. The colours are read from the text
 * of `theme.css` into a map of light and dark pairs, from which `contrasts` works out both ratios;
 * text needs 4.5, the edge of a control 3.
 */
import { readFileSync } from "node:fs";
import path from "node:path";
import { expect, test } from "vitest";

const theme = readFileSync(path.join(import.meta.dirname, "theme.css"), "utf8");

const colours = new Map<string, string[]>();
// A value with a single hex colour counts for both modes, as `dark` defaults to `light`.
for (const [, name = "", value = ""] of theme.matchAll(/--color-([\w-]+): ([^;]+);/g)) {
  const [light = "", dark = light] = value.match(/#\w{6}/g) ?? [];
  colours.set(name, [light, dark]);
}

/**
 * The offsets 1, 3 and 5 skip the `#`. White comes to 1 and black to 0.
 */
function luminance(colour: string): number {
  const [red = 0, green = 0, blue = 0] = [1, 3, 5].map((at) => {
    const part = parseInt(colour.slice(at, at + 2), 16) / 255;
    return part <= 0.04045 ? part / 12.92 : ((part + 0.055) / 1.055) ** 2.4;
  });
  return 0.2126 * red + 0.7152 * green + 0.0722 * blue;
}

function contrasts(first: string, second: string): number[] {
  return [0, 1].map((index) => {
    // Sorting puts the darker one first, so the order of the arguments doesn't matter: black and
    // white give 1.05 / 0.05 = 21. An unknown name yields NaN, which fails both tests.
    const [dark = 0, light = 0] = [first, second]
      .map((name) => luminance(colours.get(name)?.[index] ?? ""))
      .sort((one, other) => one - other);
    return (light + 0.05) / (dark + 0.05);
  });
}

const grounds = ["canvas", "surface", "raised", "fill", "fill-strong"];
const statuses = ["accent", "success", "warning", "danger"];
const readable = [
  ...["ink", "muted", ...statuses.map((status) => `${status}-ink`)].flatMap((text) =>
    grounds.map((ground) => [text, ground]),
  ),
  ...statuses.flatMap((status) => ["ink", "muted", `${status}-ink`].map((text) => [text, `${status}-soft`])),
  ["on-accent", "accent"],
  ["on-accent", "accent-strong"],
];

test("every text can be read on every ground that it may stand on, light and dark", () => {
  // Collecting the failing pairs lets the message name them.
  const poor = readable.filter(
    ([text = "", ground = ""]) => !contrasts(text, ground).every((ratio) => ratio >= 4.5),
  );
  expect(poor).toEqual([]);
});

test("the edge of a control can be seen on what it stands on", () => {
  for (const ground of ["canvas", "surface", "raised"]) {
    expect(Math.min(...contrasts("edge", ground)), ground).toBeGreaterThanOrEqual(3);
  }
});
