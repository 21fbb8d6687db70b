/*
 * Shows a file's image once its preview has been loaded, and the fallback in its place until then
 * or when there is no image to show.
 */
import type { ReactNode } from "react";
import { contentUrl } from "./contentUrl.ts";
import { useResourcePreview } from "./resourceScope.tsx";
import type { FileTarget } from "./types.ts";

/**
 * Goes by the extension alone, in any case: "photo.JPG" counts, "drawing.svg" doesn't.
 */
export const isImageName = (name: string): boolean => /\.(?:avif|bmp|gif|jpe?g|png|webp)$/i.test(name);

interface FileThumbnailProps {
  readonly file: FileTarget;
  readonly alt?: string | undefined;
  readonly className: string;
  /** Shown until the image has loaded, and when it can't be read. */
  readonly fallback: ReactNode;
  readonly below?: ReactNode;
}

export function FileThumbnail({ file, alt = "", className, fallback, below }: FileThumbnailProps) {
  const outcome = useResourcePreview(file);
  const preview = outcome && "preview" in outcome ? outcome.preview : null;
  // A preview that is pending, failed or of another kind yields no content here. `below` is
  // likewise left out with the fallback.
  const url = contentUrl(
    preview?.status === "ready" && preview.kind === "IMAGE" ? preview.content : undefined,
  );
  if (!url) return fallback;
  return (
    <>
      <img src={url} alt={alt} draggable={false} className={className} />
      {below}
    </>
  );
}
