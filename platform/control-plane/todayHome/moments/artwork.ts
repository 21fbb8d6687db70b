import type { TodayMomentArtwork } from "@corvane/client-sdk/todayHome/moments/artwork.ts";
import { isUploader, type FileOwnerKind } from "../../files/owners.ts";
import { deleteFile, findFile, storeFile } from "../../files/fileStore.ts";
import type { Locale } from "@corvane/localization/locales.ts";
import { createTranslator } from "@corvane/localization/translator.ts";
import type { ControlPlane, WorkspaceCaller } from "../../module.ts";

/** The picture under a moment about a project shows how far it is: a bar with one piece for each work item. */

export const ARTWORK_OWNER = "TODAY_MOMENT";
const RENDERER = "bar-1";
const WIDTH = 1200;
const HEIGHT = 96;
const MARGIN = 16;
const GAP = 8;
const RADIUS = 12;
const MIN_ITEMS = 3;
/** More of them would be too thin: each status is then one piece. */
const MAX_PIECES = 50;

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

interface Piece {
  readonly status: Status;
  readonly share: number;
}

function piecesOf(progress: Readonly<Record<string, number>>): Piece[] {
  const counts = STATUSES.map((status) => ({ status, count: progress[status] ?? 0 }));
  const total = counts.reduce((sum, { count }) => sum + count, 0);
  if (total < MIN_ITEMS) return [];
  return counts.flatMap(({ status, count }) => {
    if (count === 0) return [];
    if (total > MAX_PIECES) return [{ status, share: count / total }];
    return Array.from({ length: count }, () => ({ status, share: 1 / total }));
  });
}

/** The picture has no text. For one, all fonts of the system would be read first, while every request waits. */
async function loadCanvas() {
  process.env["DISABLE_SYSTEM_FONTS_LOAD"] = "1";
  try {
    return await import("@napi-rs/canvas");
  } finally {
    delete process.env["DISABLE_SYSTEM_FONTS_LOAD"];
  }
}

async function draw(pieces: readonly Piece[]): Promise<Buffer> {
  const { createCanvas } = await loadCanvas();
  const canvas = createCanvas(WIDTH, HEIGHT);
  const context = canvas.getContext("2d");
  const length = WIDTH - 2 * MARGIN - (pieces.length - 1) * GAP;
  let left = MARGIN;
  for (const { status, share } of pieces) {
    const width = Math.max(2, length * share);
    context.beginPath();
    context.roundRect(left, MARGIN, width, HEIGHT - 2 * MARGIN, Math.min(RADIUS, width / 2));
    context.fillStyle = COLOURS[status];
    context.fill();
    left += width + GAP;
  }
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
  const pieces = progress ? piecesOf(progress) : [];
  if (!progress || pieces.length === 0) return undefined;
  const names = { fileName: "progress.png", mediaType: "image/png" } as const;
  const owner = { type: ARTWORK_OWNER, id: postId };
  const file = await storeFile(plane, caller, owner, { ...names, content: await draw(pieces) });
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
