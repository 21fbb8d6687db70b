import { closeSync, openSync, readSync } from "node:fs";
import {
  beginsLikeAvatar,
  IMAGE_HEAD_BYTES,
  isShowable,
  readImageSize,
  type ImageSize,
} from "@corvane/client-sdk/files/imageSize.ts";
import { ApiError, type ControlPlane } from "../module.ts";
import { contentPath } from "./contentStore.ts";
import { findFile } from "./fileStore.ts";

function readHead(plane: ControlPlane, fileId: string): Uint8Array {
  const file = openSync(contentPath(plane, fileId), "r");
  try {
    const head = Buffer.alloc(IMAGE_HEAD_BYTES);
    return head.subarray(0, readSync(file, head));
  } finally {
    closeSync(file);
  }
}

/** Undefined for whatever isn't a picture that we know. */
export function readPictureSize(plane: ControlPlane, fileId: string): ImageSize | undefined {
  if (!findFile(plane, fileId)?.mediaType.startsWith("image/")) return undefined;
  return readImageSize(readHead(plane, fileId));
}

/** Everybody's window would unpack the avatar, whatever its name says that it is. */
export function requireShowable(plane: ControlPlane, fileId: string): void {
  const head = readHead(plane, fileId);
  if (!beginsLikeAvatar(head)) throw new ApiError(415, "FILE_MEDIA_TYPE_DENIED");
  const size = readImageSize(head);
  if (size && !isShowable(size)) throw new ApiError(413, "FILE_PICTURE_TOO_LARGE");
}
