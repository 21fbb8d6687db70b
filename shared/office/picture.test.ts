/*
 * Runs `shrinkPicture` on pictures held or made in memory and checks the JPEG signature and size
 * of what comes back. A last case expects a refusal based on the size in the header alone.
 */
import { readImageSize } from "@corvane/client-sdk/files/imageSize.ts";
import { createCanvas } from "@napi-rs/canvas";
import { expect, test } from "vitest";
import { shrinkPicture } from "./picture.ts";

/** 24 by 16 pixels, as phones write them. */
const HEIC =
  "AAAAHGZ0eXBoZWljAAAAAG1pZjFoZWljbWlhZgAAAaptZXRhAAAAAAAAACFoZGxyAAAAAAAAAABwaWN0AAAAAAAAAAAAAAAAAAAAAA5waXRtAAAAAAACAAAAEGlkYXQAAAAAABgAEAAAADhpbG9jAQAAAERAAAIAAQAAAAAAAAHOAAEAAAAAAAAALAACAAEAAAAAAAAAAQAAAAAAAAAIAAAAOGlpbmYAAAAAAAIAAAAVaW5mZQIAAAEAAQAAaHZjMQAAAAAVaW5mZQIAAAAAAgAAZ3JpZAAAAADVaXBycAAAALNpcGNvAAAAc2h2Y0MBA3AAAAAAAAAAAAAe8AD8/fj4AAAPAyAAAQAYQAEMAf//A3AAAAMAkAAAAwAAAwAeugJAIQABACdCAQEDcAAAAwCQAAADAAADAB6gIIEFluqumubAgAAAAwCAAAADAIQiAAEABkQBwXPBiQAAABRpc3BlAAAAAAAAAEAAAABAAAAAFGlzcGUAAAAAAAAAGAAAABAAAAAQcGl4aQAAAAADCAgIAAAAGmlwbWEAAAAAAAAAAgABAoECAAICA4QAAAAaaXJlZgAAAAAAAAAOZGltZwACAAEAAQAAADRtZGF0AAAAKCgBr1IWJSTm/Oq//5xr//K1JD2ErTIlR6CkSlstqoCWWm6rUItLbLM=";

async function jpeg(width: number, height: number, orientation = 1): Promise<Buffer> {
  const picture = await createCanvas(width, height).encode("jpeg");
  // Big-endian TIFF data with a single entry, tag 0x0112, the orientation. It fills one hex digit,
  // so 6 gives the value 0006.
  const exif = `457869660000 4d4d002a00000008 0001 01120003 00000001 000${orientation}0000 00000000`;
  const segment = Buffer.from(exif.replaceAll(" ", ""), "hex");
  // The segment's length counts its own two bytes: 32 + 2 = 34, which fits the low byte.
  const head = Buffer.from([0xff, 0xd8, 0xff, 0xe1, 0, segment.length + 2]);
  // The encoded picture's own first two bytes go, since `head` already starts with that marker.
  return Buffer.concat([head, segment, picture.subarray(2)]);
}

// 4000 by 1000 is exactly four times as long as wide, not more, so the edge limit of 2000 halves
// it. 1080 by 12000 counts as long and is scaled by 8000 / 12000.
test.each([
  ["a phone's own format", async () => Buffer.from(HEIC, "base64"), { width: 24, height: 16 }],
  ["a picture that was taken upright", () => jpeg(30, 20, 6), { width: 20, height: 30 }],
  ["a large picture", () => jpeg(4000, 1000), { width: 2000, height: 500 }],
  ["a long chat", () => jpeg(1080, 12_000), { width: 720, height: 8000 }],
])("%s becomes one that every model takes", async (_, read, size) => {
  const shown = await shrinkPicture(await read());
  expect([...shown.subarray(0, 3)]).toEqual([0xff, 0xd8, 0xff]);
  expect(readImageSize(shown)).toEqual(size);
});

test("a small file that would fill the memory is not unpacked", async () => {
  const bomb = Buffer.from(await createCanvas(8, 8).encode("png"));
  // A PNG has its width at byte 16 and its height at byte 20; 60,000 squared is 3.6 billion
  // pixels, above the limit of 210 million.
  bomb.writeUInt32BE(60_000, 16);
  bomb.writeUInt32BE(60_000, 20);
  await expect(shrinkPicture(bomb)).rejects.toThrow("PICTURE_TOO_LARGE");
});
