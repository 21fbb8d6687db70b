import { choice, optional } from "../input.ts";

/** Whoever writes "1.200" knows what it is. */
export const decimalsField = optional(
  choice(
    [".", ","],
    'For a workbook, what stands before decimals in its numbers: "," if they are written as 1.200,50, and "." if as 1,200.50.',
  ),
);
