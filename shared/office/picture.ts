import { readImageSize, type ImageSize } from "@corvane/client-sdk/files/imageSize.ts";
import { createCanvas, loadImage, type Canvas } from "@napi-rs/canvas";
import { MAX_PICTURE_LENGTH } from "./pictureLimits.ts";

/** What models look at; they shrink larger pictures themselves. */
const MAX_EDGE = 2000;
/** The text of a page or chat that is this many times longer than wide must stay readable. */
const LONG = 4;
const LONG_WIDTH = 1080;
/** Phones take up to 200 million. A small file can unpack to far more. */
const MAX_PIXELS = 210_000_000;
const QUALITY = 85;

const isHeif = (bytes: Uint8Array) =>
  /^ftyp(?:he[iv][cmsx]|mif1|msf1)/.test(String.fromCharCode(...bytes.subarray(4, 12)));

function requireSize(size: ImageSize | undefined): void {
  if (!size || size.width * size.height > MAX_PIXELS) throw new Error("PICTURE_TOO_LARGE");
}

interface HeifImage extends ImageSize {
  decode(): Promise<ImageSize & { readonly data: Uint8ClampedArray }>;
}

async function drawHeif(buffer: Uint8Array): Promise<Canvas> {
  // @ts-expect-error The package comes without types.
  const { default: decode } = await import("heic-decode");
  const images = (await decode.all({ buffer })) as readonly HeifImage[] & { dispose(): void };
  try {
    const [image] = images;
    requireSize(image);
    const { width, height, data } = await (image as HeifImage).decode();
    const canvas = createCanvas(width, height);
    const context = canvas.getContext("2d");
    const pixels = context.createImageData(width, height);
    pixels.data.set(data);
    context.putImageData(pixels, 0, 0);
    return canvas;
  } finally {
    images.dispose();
  }
}

/** Any picture as a JPEG, the right way up. Every model takes it unless `maxEdge` says how long it may be. */
export async function shrinkPicture(bytes: Uint8Array, maxEdge?: number): Promise<Uint8Array> {
  const isPhone = isHeif(bytes);
  if (!isPhone) requireSize(readImageSize(bytes));
  const picture = isPhone ? await drawHeif(bytes) : await loadImage(bytes);
  const length = Math.max(picture.width, picture.height);
  const width = Math.min(picture.width, picture.height);
  const readable =
    length > LONG * width ? Math.min(MAX_PICTURE_LENGTH, (LONG_WIDTH * length) / width) : MAX_EDGE;
  const maxLength = maxEdge ?? readable;
  const scale = Math.min(1, maxLength / length);
  const canvas = createCanvas(Math.ceil(picture.width * scale), Math.ceil(picture.height * scale));
  const context = canvas.getContext("2d");
  context.fillStyle = "#ffffff";
  context.fillRect(0, 0, canvas.width, canvas.height);
  context.drawImage(picture, 0, 0, canvas.width, canvas.height);
  return canvas.encode("jpeg", QUALITY);
}
