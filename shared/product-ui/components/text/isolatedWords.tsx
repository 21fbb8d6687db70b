import type { ReactNode } from "react";

const RIGHT_TO_LEFT = /([\u0590-\u08ff\ufb1d-\ufdff\ufe70-\ufefc\u{10800}-\u{10fff}\u{1e800}-\u{1efff}]+)/u;

/**
 * Words that run from right to left would turn around what stands between them: `cp 'A' > 'B'` would read
 * `cp 'B' < 'A'`.
 */
export const isolatedWords = (text: string): ReactNode =>
  RIGHT_TO_LEFT.test(text)
    ? text.split(RIGHT_TO_LEFT).map((part, index) => (index % 2 ? <bdi key={index}>{part}</bdi> : part))
    : text;
