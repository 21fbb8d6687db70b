import { closeSync, openSync, readSync } from "node:fs";
import {
  IMAGE_HEAD_BYTES,
  isShowable,
  readImageSize,
  type ImageSize,
} from "@corvane/client-sdk/files/imageSize.ts";
import { ApiError, type ControlPlane } from "../module.ts";
import { contentPath } from "./contentStore.ts";
import { findFile } from "./fileStore.ts";

/** Undefined for whatever isn't a picture that we know. */
export function readPictureSize(plane: ControlPlane, fileId: string): ImageSize | undefined {
  if (!findFile(plane, fileId)?.mediaType.startsWith("image/")) return undefined;
  const file = openSync(contentPath(plane, fileId), "r");
  try {
    const head = Buffer.alloc(IMAGE_HEAD_BYTES);
    return readImageSize(head.subarray(0, readSync(file, head)));
  } finally {
    closeSync(file);
  }
}

/** Everybody's window would unpack the avatar. */
export function requireShowable(plane: ControlPlane, fileId: string): void {
  const size = readPictureSize(plane, fileId);
  if (size && !isShowable(size)) throw new ApiError(413, "FILE_PICTURE_TOO_LARGE");
}
