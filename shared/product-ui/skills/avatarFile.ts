/**
 * Turns an image file into a data URL of 128 by 128 pixels.
 */
const AVATAR_SIZE = 128;

/** The picture's central square, small enough to travel with every list of skills. */
export async function skillAvatarDataUrl(file: File): Promise<string> {
  const image = await createImageBitmap(file).catch((cause: unknown) => {
    throw new Error("DESKTOP_SKILL_AVATAR_INVALID", { cause });
  });
  const side = Math.min(image.width, image.height);
  const canvas = Object.assign(document.createElement("canvas"), { width: AVATAR_SIZE, height: AVATAR_SIZE });
  // An image of 400 by 300 has a side of 300, so left is 50 and top is 0.
  const [left, top] = [(image.width - side) / 2, (image.height - side) / 2];
  canvas.getContext("2d")?.drawImage(image, left, top, side, side, 0, 0, AVATAR_SIZE, AVATAR_SIZE);
  // Frees the bitmap, so it has to follow the draw.
  image.close();
  return canvas.toDataURL("image/webp", 0.85);
}
