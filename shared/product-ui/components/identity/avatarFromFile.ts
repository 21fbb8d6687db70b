export const AVATAR_MEDIA_TYPES = ["image/jpeg", "image/png", "image/webp"];
const MAX_AVATAR_BYTES = 2 * 1024 * 1024;
/** Few enough to pass as arguments. */
const SLICE_BYTES = 32_768;

export interface PickedAvatar {
  readonly upload: { readonly fileName: string; readonly mediaType: string; readonly content: string };
  /** A data URL. */
  readonly preview: string;
}

/** Reads a chosen picture for upload. Undefined for no file or an empty one. */
export async function avatarFromFile(file: File | undefined): Promise<PickedAvatar | undefined> {
  if (!file || file.size === 0) return undefined;
  const mediaType = file.type.toLowerCase();
  if (!AVATAR_MEDIA_TYPES.includes(mediaType)) throw new Error("DESKTOP_PROFILE_AVATAR_TYPE_INVALID");
  if (file.size > MAX_AVATAR_BYTES) throw new Error("DESKTOP_PROFILE_AVATAR_SIZE_INVALID");
  const bytes = new Uint8Array(await file.arrayBuffer());
  let binary = "";
  for (let start = 0; start < bytes.length; start += SLICE_BYTES) {
    binary += String.fromCharCode(...bytes.subarray(start, start + SLICE_BYTES));
  }
  const content = btoa(binary);
  return {
    upload: { fileName: file.name, mediaType, content },
    preview: `data:${mediaType};base64,${content}`,
  };
}
