import { IMAGE_HEAD_BYTES, isShowable, readImageSize } from "@corvane/client-sdk/files/imageSize.ts";
import { fileToBase64 } from "../files/fileToBase64.ts";

export const AVATAR_MEDIA_TYPES = ["image/jpeg", "image/png", "image/webp"];
export const MAX_AVATAR_BYTES = 2 * 1024 * 1024;

export interface PickedAvatar {
  readonly upload: { readonly fileName: string; readonly mediaType: string; readonly content: string };
  /** A data URL. */
  readonly preview: string;
}

/** A name says nothing: what can't be drawn would leave everybody without a picture. */
async function requireDrawable(file: File): Promise<void> {
  const size = readImageSize(new Uint8Array(await file.slice(0, IMAGE_HEAD_BYTES).arrayBuffer()));
  if (size && !isShowable(size)) throw new Error("FILE_PICTURE_TOO_LARGE");
  const drawn = await createImageBitmap(file).catch((cause: unknown) => {
    throw new Error("DESKTOP_PROFILE_AVATAR_TYPE_INVALID", { cause });
  });
  drawn.close();
}

/** Reads a chosen picture for upload. Undefined for no file or an empty one. */
export async function avatarFromFile(file: File | undefined): Promise<PickedAvatar | undefined> {
  if (!file || file.size === 0) return undefined;
  const mediaType = file.type.toLowerCase();
  if (!AVATAR_MEDIA_TYPES.includes(mediaType)) throw new Error("DESKTOP_PROFILE_AVATAR_TYPE_INVALID");
  if (file.size > MAX_AVATAR_BYTES) throw new Error("DESKTOP_PROFILE_AVATAR_SIZE_INVALID");
  await requireDrawable(file);
  const content = await fileToBase64(file);
  return {
    upload: { fileName: file.name, mediaType, content },
    preview: `data:${mediaType};base64,${content}`,
  };
}
