import { isCount } from "./values.ts";

interface RandomSource {
  readonly getRandomValues?: (bytes: Uint8Array<ArrayBuffer>) => unknown;
}

/** For pages, whose `crypto` makes only version 4. */
export function createUuidV7(random: RandomSource = crypto, now = Date.now()): string {
  if (!random.getRandomValues || !isCount(now) || now >= 2 ** 48) throw new Error("UUID_ARGUMENT_INVALID");
  const bytes = new Uint8Array(10);
  random.getRandomValues(bytes);
  const view = new DataView(bytes.buffer);
  view.setUint8(0, 0x70 | (view.getUint8(0) & 0x0f));
  view.setUint8(2, 0x80 | (view.getUint8(2) & 0x3f));
  return (now.toString(16).padStart(12, "0") + bytes.toHex()).replace(
    /^(.{8})(.{4})(.{4})(.{4})/,
    "$1-$2-$3-$4-",
  );
}
