/** Holds "59 minutes ago", the longest that a `RelativeTime` says. */
export const TIME_COLUMN_WIDTH = 136;
