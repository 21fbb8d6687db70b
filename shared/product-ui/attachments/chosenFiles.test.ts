/*
 * Searches the sources of the product's pages for code that takes files from the browser, and
 * fails for each file that does so without a call of copyFiles.
 */
import { globSync, readFileSync } from "node:fs";
import path from "node:path";
import { expect, test } from "vitest";

/** The browser's own ways to a file that somebody has chosen, dropped or pasted. */
const TAKES_FILES =
  /getAsFile|type: "file"|type="file"|(?:clipboardData|dataTransfer|transfer)\.files|\bfiles\b[^=]*\} = event\.(?:clipboardData|dataTransfer)/;

test("no page takes a file from the browser without copying it, as it can't read one that is saved anew", () => {
  const root = path.join(import.meta.dirname, "../../..");
  const taking = globSync("{shared/product-ui,src/renderer}/**/*.{ts,tsx}", { cwd: root }).flatMap((file) => {
    // Tests count as empty text and so never match.
    const text = file.includes(".test.") ? "" : readFileSync(path.join(root, file), "utf8");
    return TAKES_FILES.test(text) ? [{ file, copies: text.includes("copyFiles(") }] : [];
  });
  // If the pattern or the folders no longer matched anything, the check below would pass without
  // checking.
  expect(taking).not.toEqual([]);
  expect(taking.filter(({ copies }) => !copies)).toEqual([]);
});
