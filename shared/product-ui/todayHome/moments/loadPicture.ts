/*
 * Fetches a moment's picture and hands it on only if it passes a check at run time.
 */
import type { MomentPictureContent, MomentsSource } from "./port.ts";

/** The picture of a file, unless `isWanted` has changed its mind meanwhile. */
export async function loadTodayMomentImage(
  source: Partial<Pick<MomentsSource, "loadMomentImage">>,
  postId: string,
  fileId: string,
  signal: AbortSignal,
): Promise<MomentPictureContent> {
  signal.throwIfAborted();
  if (!source.loadMomentImage) throw new Error("TODAY_MOMENT_IMAGE_ACCESS_UNAVAILABLE");
  const picture: MomentPictureContent = await source.loadMomentImage(postId, fileId, signal);
  // The request may finish in spite of an abort, so the signal is looked at again.
  signal.throwIfAborted();
  const { status, kind, content, momentImageEvidenceState: evidence } = picture;
  // A missing evidence state fails too, although the type lets it be left out.
  const isValid =
    status === "ready" &&
    kind === "IMAGE" &&
    content instanceof Blob &&
    content.type.startsWith("image/") &&
    (evidence === "recorded" || evidence === "unknown");
  if (!isValid) throw new Error("TODAY_MOMENT_IMAGE_INVALID");
  return picture;
}
