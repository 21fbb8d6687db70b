export interface ScrollPosition {
  readonly scrollTop: number;
  readonly scrollLeft: number;
}

/** A list's position, kept by whoever outlives the list. Scrolling renders nothing. */
export function createScrollMemory(position: ScrollPosition) {
  return {
    read: () => position,
    write: ({ scrollTop, scrollLeft }: ScrollPosition) => void (position = { scrollTop, scrollLeft }),
  };
}

export type ScrollMemory = ReturnType<typeof createScrollMemory>;
