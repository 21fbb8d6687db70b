import { readImageSize } from "@corvane/client-sdk/files/imageSize.ts";
import { signedMediaType } from "@corvane/client-sdk/media/signatures.ts";
import { runOfficeJob } from "./officeJobs.ts";
import { MAX_PICTURE_LENGTH } from "./pictureLimits.ts";

/** What models take as it is. Providers count the 5 MB that they allow after it has been encoded. */
const SHOWN_TYPES: readonly string[] = ["image/png", "image/jpeg", "image/gif", "image/webp"];
const MAX_SHOWN_BYTES = 3_750_000;
/** Made smaller, the text of even longer ones could no longer be read: those are the provider's to judge. */
const MAX_READABLE_LENGTH = 2 * MAX_PICTURE_LENGTH;

/** The data URL of a picture as providers take it. Rejects when it is damaged or far too large. */
export async function shownPicture(content: Buffer, type: string, signal?: AbortSignal): Promise<string> {
  // Providers refuse a picture of another type than its name says.
  const realType = signedMediaType(content.toString("latin1", 0, 12)) ?? type;
  const { width = 0, height = 0 } = readImageSize(content) ?? {};
  const length = Math.max(width, height);
  const isTooLong = length > MAX_PICTURE_LENGTH && length <= MAX_READABLE_LENGTH;
  if (SHOWN_TYPES.includes(realType) && content.length <= MAX_SHOWN_BYTES && !isTooLong)
    return `data:${realType};base64,${content.toString("base64")}`;
  const picture = await runOfficeJob("shrinkPicture", [content], signal);
  return `data:image/jpeg;base64,${picture.toBase64()}`;
}
