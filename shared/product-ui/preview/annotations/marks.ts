import {
  columnName,
  parseCellReference,
  type CellPosition,
} from "@corvane/client-sdk/documents/spreadsheet/references.ts";
import { shortenMiddle } from "@corvane/client-sdk/text/shorten.ts";
import type { ArtifactEditTarget } from "@corvane/client-sdk/toolCalls/labels.ts";
import { createContext } from "react";

const MAX_QUOTE_LENGTH = 20_000;

/** The agent changes what is quoted, and nothing behind it: of a very long passage it needs the end, too. */
export const quoteOf = (text: string): string => shortenMiddle(text, MAX_QUOTE_LENGTH);

/** Shares of the page's or the image's size, from its top left corner. */
export type Bounds = Readonly<Record<"x" | "y" | "width" | "height", number>>;

export interface MarkTarget extends ArtifactEditTarget {
  readonly bounds?: Bounds | undefined;
  /** The marked passage. */
  readonly text?: string | undefined;
}

export interface Mark {
  readonly target: MarkTarget;
  /** Where a passage stands in a document that has no pages. */
  readonly range?: Range | undefined;
}

export interface Marking {
  readonly marks: readonly Mark[];
  readonly add: (mark: Mark) => void;
}

/** Present while the user marks places in the file that is shown. */
export const MarkingContext = createContext<Marking | undefined>(undefined);

export const share = (value: number): number => Math.round(Math.min(1, Math.max(0, value)) * 1000) / 1000;

export function boundsWithin(area: Element, box: Pick<DOMRect, "left" | "top" | "right" | "bottom">): Bounds {
  const { left, top, width, height } = area.getBoundingClientRect();
  const [x, y] = [share((box.left - left) / width), share((box.top - top) / height)];
  return {
    x,
    y,
    width: share(share((box.right - left) / width) - x),
    height: share(share((box.bottom - top) / height) - y),
  };
}

/** The smallest range that holds all the given references, each a cell or a range itself. */
export function rangeAround(...references: readonly string[]) {
  const cells = references
    .flatMap((reference) => reference.split(":"))
    .flatMap((cell) => parseCellReference(cell) ?? []);
  const corner = (pick: typeof Math.min): CellPosition => ({
    row: pick(...cells.map(({ row }) => row)),
    column: pick(...cells.map(({ column }) => column)),
  });
  const [start, end] = [corner(Math.min), corner(Math.max)];
  const names = new Set([start, end].map(({ row, column }) => `${columnName(column)}${row}`));
  return { start, end, address: [...names].join(":") };
}
