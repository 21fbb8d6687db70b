/** Styles know it by themselves; this is for what scripts move. */
export const isMotionReduced = (): boolean => matchMedia("(prefers-reduced-motion: reduce)").matches;

/** How a graph's canvas moves by itself. */
export const glide = (duration: number) => ({ duration: isMotionReduced() ? 0 : duration });
