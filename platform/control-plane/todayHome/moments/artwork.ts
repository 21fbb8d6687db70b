import type { TodayMomentArtwork } from "@corvane/client-sdk/todayHome/moments/artwork.ts";
import { isUploader, type FileOwnerKind } from "../../files/owners.ts";
import { deleteFile, findFile, storeFile } from "../../files/fileStore.ts";
import type { Locale } from "@corvane/localization/locales.ts";
import { createTranslator } from "@corvane/localization/translator.ts";
import type { ControlPlane, WorkspaceCaller } from "../../module.ts";

/** The picture under a moment shows how far the work around it is: one dot for each work item of the project. */

export const ARTWORK_OWNER = "TODAY_MOMENT";
const RENDERER = "dots-1";
const WIDTH = 1200;
const HEIGHT = 400;
const MARGIN = 40;
const MIN_ITEMS = 3;
const MAX_DOTS = 400;

/** In the order in which work gets done. They are readable on light and on dark pages. */
const COLOURS = {
  DONE: "#22a06b",
  IN_REVIEW: "#8f7ee7",
  IN_PROGRESS: "#388bff",
  BLOCKED: "#e56910",
  TODO: "#8590a2",
  BACKLOG: "#b3b9c4",
} as const;

type Status = keyof typeof COLOURS;
const STATUSES = Object.keys(COLOURS) as Status[];

/** How many dots of each colour; of very many work items each dot stands for several. */
function dotsOf(progress: Readonly<Record<string, number>>): Status[] {
  const total = STATUSES.reduce((sum, status) => sum + (progress[status] ?? 0), 0);
  const scale = Math.min(1, MAX_DOTS / total);
  return STATUSES.flatMap((status) => {
    const count = progress[status] ?? 0;
    return Array.from({ length: count === 0 ? 0 : Math.max(1, Math.round(count * scale)) }, () => status);
  });
}

/** The largest dots that all fit. */
function layOut(count: number) {
  const [width, height] = [WIDTH - 2 * MARGIN, HEIGHT - 2 * MARGIN];
  let rows = 1;
  while (Math.ceil(count / rows) * (height / rows) > width) rows += 1;
  const columns = Math.ceil(count / rows);
  const step = Math.min(height / rows, width / columns, 140);
  return { rows, columns, step };
}

async function draw(dots: readonly Status[]): Promise<Buffer> {
  const { createCanvas } = await import("@napi-rs/canvas");
  const canvas = createCanvas(WIDTH, HEIGHT);
  const context = canvas.getContext("2d");
  const { rows, columns, step } = layOut(dots.length);
  const left = (WIDTH - columns * step) / 2;
  const top = (HEIGHT - rows * step) / 2;
  dots.forEach((status, index) => {
    const x = left + (Math.floor(index / rows) + 0.5) * step;
    const y = top + ((index % rows) + 0.5) * step;
    context.beginPath();
    context.arc(x, y, step * 0.36, 0, 2 * Math.PI);
    context.fillStyle = COLOURS[status];
    context.fill();
  });
  return canvas.encode("png");
}

/** Its description is written for each reader, in their language. */
export type StoredArtwork = Omit<TodayMomentArtwork, "locale" | "altText"> & {
  readonly progress: Readonly<Record<string, number>>;
};

/** Undefined where there is too little to see. */
export async function drawArtwork(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  postId: string,
  progress: Readonly<Record<string, number>> | undefined,
): Promise<StoredArtwork | undefined> {
  const dots = progress ? dotsOf(progress) : [];
  if (!progress || dots.length < MIN_ITEMS) return undefined;
  const names = { fileName: "progress.png", mediaType: "image/png" } as const;
  const owner = { type: ARTWORK_OWNER, id: postId };
  const file = await storeFile(plane, caller, owner, { ...names, content: await draw(dots) });
  return {
    mediaId: file.id,
    kind: "EXPLANATORY",
    ...names,
    width: WIDTH,
    height: HEIGHT,
    length: file.length,
    sha256: file.sha256,
    rendererVersion: RENDERER,
    createdAt: new Date(plane.now()).toISOString(),
    progress,
  };
}

export function describeArtwork({ progress, ...artwork }: StoredArtwork, locale: Locale): TodayMomentArtwork {
  const t = createTranslator(locale);
  const counts = STATUSES.filter((status) => progress[status]).map((status) =>
    t("todayMoments.artwork.count", {
      status: t(`workItems.status.${status}`),
      count: progress[status] ?? 0,
    }),
  );
  const altText = t("todayMoments.artwork.alt", {
    counts: counts.join(t("todayMoments.artwork.separator")),
  });
  return { ...artwork, locale, altText };
}

export function dropArtwork(plane: ControlPlane, artwork: StoredArtwork | undefined): void {
  const file = artwork && findFile(plane, artwork.mediaId);
  if (file) deleteFile(plane, file);
}

export const artworkOwnerKind = (): FileOwnerKind => ({
  type: ARTWORK_OWNER,
  maxBytes: 1024 * 1024,
  canRead: isUploader,
  canDelete: () => false,
});
