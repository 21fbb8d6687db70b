import { expect, test } from "vitest";
import { isShowable, readImageSize } from "./imageSize.ts";

const bytes = (...parts: readonly (string | readonly number[])[]) =>
  Buffer.concat([...parts.map((part) => Buffer.from(part as string, "latin1")), Buffer.alloc(30)]);

test.each([
  [
    "PNG",
    bytes([0x89], "PNG\r\n\x1a\n", [0, 0, 0, 13], "IHDR", [0, 0, 0x80, 0, 0, 0, 0x80, 0]),
    32_768,
    32_768,
  ],
  ["GIF", bytes("GIF89a", [0x40, 1, 0xf0, 0]), 320, 240],
  // An application segment stands before the frame.
  ["JPEG", bytes([0xff, 0xd8, 0xff, 0xe1, 0, 4, 9, 9], [0xff, 0xc2, 0, 17, 8, 0, 240, 1, 64]), 320, 240],
  [
    "WebP",
    bytes("RIFF", [0, 0, 0, 0], "WEBPVP8X", [10, 0, 0, 0], [0, 0, 0, 0], [63, 1, 0], [239, 0, 0]),
    320,
    240,
  ],
  ["BMP", bytes("BM", "\0".repeat(16), [64, 1, 0, 0], [0x10, 0xff, 0xff, 0xff]), 320, 240],
])("reads the size of a %s from its header", (_type, head, width, height) => {
  expect(readImageSize(head)).toEqual({ width, height });
});

test("a small file with a billion pixels isn't shown, and broken ones have no size", () => {
  expect(isShowable({ width: 32_768, height: 32_768 })).toBe(false);
  expect(isShowable({ width: 8000, height: 6000 })).toBe(true);
  expect(readImageSize(bytes([0xff, 0xd8, 0xff, 0xe1, 0xff, 0xff]))).toBeUndefined();
  expect(readImageSize(bytes("<svg>"))).toBeUndefined();
});
