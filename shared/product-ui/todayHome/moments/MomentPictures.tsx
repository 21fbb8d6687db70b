/*
 * Shows the pictures of a post, each of which loads by itself once it is wanted and can be opened
 * in a larger preview. A picture goes from a skeleton to either the image or a button that tries
 * again. The post's artwork comes first in its own proportions, followed by the work's images in a
 * grid whose columns depend on their number.
 */
import type { TodayMomentsPost } from "@corvane/client-sdk/todayHome/moments/posts.ts";
import ImageOff from "lucide-react/icons/image-off";
import { useEffect, useEffectEvent, useState, type CSSProperties } from "react";
import { cn } from "../../components/cn.ts";
import { Skeleton } from "../../components/feedback/Skeleton.tsx";
import { decorativeIcon } from "../../components/icon.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { contentUrl } from "../../preview/contentUrl.ts";
import { MediaViewer } from "../../preview/viewers/MediaViewer.tsx";
import { PreviewDialog } from "../../workAttachments/AttachmentPreviewCard.tsx";
import { loadTodayMomentImage } from "./loadPicture.ts";
import type { MomentPictureContent, MomentsSource } from "./port.ts";

/**
 * What one picture needs, whatever it is loaded from: the artwork and the work's images differ
 * only in the load function and the shape of the frame.
 */
interface PictureProps {
  readonly name: string;
  readonly load: (signal: AbortSignal) => Promise<MomentPictureContent>;
  /** Not loaded before it has been looked at. */
  readonly wanted: boolean;
  readonly className: string;
  readonly style?: CSSProperties;
}

/**
 * The frame's classes and style are the same in all three states, so the space is held from the
 * start and the page doesn't jump when the image arrives or fails.
 */
function Picture({ name, load, wanted, className, style }: PictureProps) {
  const t = useTranslate();
  const [attempt, setAttempt] = useState(0);
  // Undefined covers both a picture that isn't wanted yet and one still loading; either shows the
  // skeleton.
  const [loaded, setLoaded] = useState<MomentPictureContent | "failed">();
  const [isOpen, setOpen] = useState(false);
  // The parents pass a new load function on every render. As an effect event it stays out of the
  // dependencies; otherwise each render would abort the load and begin it again.
  const begin = useEffectEvent(load);
  useEffect(() => {
    if (!wanted) return undefined;
    const controller = new AbortController();
    const { signal } = controller;
    // Both outcomes check the signal first, so an aborted attempt can't put its late result or its
    // failure over that of a newer one.
    begin(signal).then(
      (picture) => signal.aborted || setLoaded(picture),
      () => signal.aborted || setLoaded("failed"),
    );
    // Runs on unmounting and before each new attempt, so at most one load per picture is still
    // listened to.
    return () => controller.abort();
  }, [wanted, attempt]);
  const picture = loaded === "failed" ? undefined : loaded;
  const url = contentUrl(picture?.content);
  const frame = cn("w-full overflow-hidden rounded-lg border border-line bg-canvas", className);
  if (loaded === "failed")
    return (
      <button
        type="button"
        className={cn(frame, "grid place-items-center text-sm text-muted hover:text-ink")}
        style={style}
        onClick={() => {
          // Clearing the state brings the skeleton back, and the higher number makes the effect
          // run again. Without the number nothing among its dependencies would change and no new
          // load would start.
          setLoaded(undefined);
          setAttempt(attempt + 1);
        }}
      >
        <span className="flex items-center gap-2">
          {decorativeIcon(ImageOff)}
          {t("todayMoments.picture.failed")}
        </span>
      </button>
    );
  if (!url)
    return (
      <div className={frame} style={style}>
        <Skeleton className="size-full rounded-none" />
      </div>
    );
  // The note about a changed picture is a sibling of the button, so within the grid it would take
  // up one narrow cell; it spans the whole row instead.
  return (
    <>
      <button
        type="button"
        className={frame}
        style={style}
        aria-label={t("work.attachments.preview", { name })}
        onClick={() => setOpen(true)}
      >
        <img src={url} alt={name} draggable={false} className="size-full object-cover" />
      </button>
      {picture?.momentImageEvidenceState === "unknown" && (
        <p className="col-span-full text-sm text-muted">{t("todayMoments.picture.changed", { name })}</p>
      )}
      {isOpen && (
        <PreviewDialog name={name} onClose={() => setOpen(false)}>
          <MediaViewer
            file={{ path: name }}
            name={name}
            preview={{ status: "ready", kind: "IMAGE", content: url }}
          />
        </PreviewDialog>
      )}
    </>
  );
}

interface MomentPicturesProps {
  readonly post: TodayMomentsPost;
  readonly source: MomentsSource;
  readonly wanted: boolean;
}

/** The drawing that explains a moment, and the pictures that the work has brought. */
export function MomentPictures({ post: { id, images, artwork }, source, wanted }: MomentPicturesProps) {
  // Without this a post that has neither would still get an empty block with its margin.
  if (!artwork && images.length === 0) return undefined;
  // A single image takes the full width in a wide frame. Two or four go in two columns, so that
  // four make an even square, and any other number goes in three: five become a row of three and a
  // row of two.
  const isSingle = images.length === 1;
  return (
    <div className="mt-3 grid gap-1.5">
      {artwork && (
        <figure>
          <Picture
            name={artwork.altText}
            wanted={wanted}
            className=""
            style={{ aspectRatio: `${artwork.width} / ${artwork.height}` }}
            load={(signal) => source.loadMomentArtwork(id, artwork.mediaId, signal)}
          />
          <figcaption className="mt-1 text-sm text-muted">{artwork.altText}</figcaption>
        </figure>
      )}
      {images.length > 0 && (
        <div
          className={cn(
            "grid gap-1.5",
            !isSingle && (images.length === 2 || images.length === 4 ? "grid-cols-2" : "grid-cols-3"),
          )}
        >
          {images.map(({ fileId, fileName }) => (
            <Picture
              key={fileId}
              name={fileName}
              wanted={wanted}
              className={isSingle ? "aspect-video" : "aspect-square"}
              load={(signal) => loadTodayMomentImage(source, id, fileId, signal)}
            />
          ))}
        </div>
      )}
    </div>
  );
}
