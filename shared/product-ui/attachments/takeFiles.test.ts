import { createTranslator } from "@corvane/localization";
import { expect, test, vi } from "vitest";
import { productToast } from "../components/feedback/ProductToaster.tsx";
import { takeFiles } from "./takeFiles.ts";

test("files that don't fit are never left out in silence", () => {
  const told = vi.spyOn(productToast, "error").mockReturnValue("");
  const take = (sizes: readonly number[], taken = 0) =>
    takeFiles(
      sizes.map((size) => new File(["x".repeat(size)], "file")),
      { count: 3, taken, bytes: 10 },
      createTranslator("en-US"),
    ).map(({ size }) => size);

  expect(take([1, 10])).toEqual([1, 10]);
  expect(told).not.toHaveBeenCalled();

  expect(take([0, 11, 2])).toEqual([2]);
  expect(take([1, 2, 3], 2)).toEqual([1]);
  expect(take([1], 4)).toEqual([]);
  expect(told).toHaveBeenCalledTimes(3);
});
