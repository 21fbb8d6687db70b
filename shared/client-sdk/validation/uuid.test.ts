import { expect, test } from "vitest";
import { createUuidV7 } from "./uuid.ts";

test("a UUID holds its time, version and variant", () => {
  expect(createUuidV7({ getRandomValues: (bytes) => bytes.fill(255) }, 0x1_00_01)).toBe(
    "00000001-0001-7fff-bfff-ffffffffffff",
  );
  expect(() => createUuidV7(undefined, 2 ** 48)).toThrow("UUID_ARGUMENT_INVALID");
});
