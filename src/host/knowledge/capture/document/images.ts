export interface ImageInfo {
  readonly extension: "png" | "jpeg";
  /** In pixels, at least 1. */
  readonly width: number;
  readonly height: number;
}

export interface EmbeddedImage extends ImageInfo {
  readonly bytes: Uint8Array;
}

const PNG_SIGNATURE = Buffer.from("89504e470d0a1a0a", "hex");
/** The frames that word processors show: baseline, extended sequential and progressive. */
const JPEG_FRAMES = [0xc0, 0xc1, 0xc2];

const sized = (extension: ImageInfo["extension"], width: number, height: number): ImageInfo | undefined =>
  width > 0 && height > 0 ? { extension, width, height } : undefined;

/** Recognises a PNG or JPEG image by its own header. */
export function imageInfo(bytes: Uint8Array): ImageInfo | undefined {
  const data = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length);
  if (data.length >= 24 && data.subarray(0, 8).equals(PNG_SIGNATURE))
    return sized("png", data.readUInt32BE(16), data.readUInt32BE(20));
  if (data.length <= 4 || data.readUInt16BE(0) !== 0xffd8) return undefined;
  for (let start = 2; start + 4 <= data.length;) {
    const marker = data[start + 1] as number;
    const length = data.readUInt16BE(start + 2);
    const end = start + 2 + length;
    if (data[start] !== 0xff || length < 2 || end > data.length) return undefined;
    if (JPEG_FRAMES.includes(marker) && length >= 7)
      return sized("jpeg", data.readUInt16BE(start + 7), data.readUInt16BE(start + 5));
    start = end;
  }
  return undefined;
}
