/*
 * Plays a video or sound or shows an image, and gives way to `NoPreview` when the element reports
 * an error. An image is a button that switches between fitted and actual size, except while
 * marking, when it stands in a plain wrapper and a click doesn't zoom.
 */
import { use, useState } from "react";
import { cn } from "../../components/cn.ts";
import { Media } from "../../components/media/Media.tsx";
import { MarkingContext } from "../annotations/marks.ts";
import { contentUrl } from "../contentUrl.ts";
import { NoPreview } from "./NoPreview.tsx";
import type { ViewerProps } from "./types.ts";

export function MediaViewer({ file, name, preview: { kind, content } }: ViewerProps) {
  const url = contentUrl(content);
  // The URL that failed, not a flag, so content with another URL gets its own try.
  const [failedUrl, setFailedUrl] = useState<string>();
  const [isActualSize, setActualSize] = useState(false);
  const isMarking = use(MarkingContext) !== undefined;
  // Stays below the hooks, which React needs called in the same order on every render.
  if (url === failedUrl) return <NoPreview file={file} />;
  const onError = () => setFailedUrl(url);
  const source = { src: url, onError };
  const media = { url, onError, "aria-label": name };
  // Another file gets a new player, while new content of the same file keeps the one it has.
  const key = `${file.attachment?.id} ${file.path}`;
  return (
    <div className="flex min-h-0 grow overflow-auto bg-canvas p-4">
      {kind === "VIDEO" && (
        <Media key={key} {...media} kind="video" className="m-auto max-h-full max-w-full" />
      )}
      {kind === "AUDIO" && <Media key={key} {...media} kind="audio" className="m-auto w-full max-w-120" />}
      {kind === "IMAGE" && isMarking && (
        <div data-image className="relative m-auto cursor-crosshair">
          <img {...source} alt={name} className="max-w-full" />
        </div>
      )}
      {kind === "IMAGE" && !isMarking && (
        <button
          type="button"
          aria-pressed={isActualSize}
          onClick={() => setActualSize(!isActualSize)}
          className={cn(
            "flex",
            isActualSize ? "m-auto shrink-0 cursor-zoom-out" : "size-full cursor-zoom-in",
          )}
        >
          <img
            {...source}
            alt={name}
            className={isActualSize ? "max-w-none" : "size-full object-scale-down"}
          />
        </button>
      )}
    </div>
  );
}
