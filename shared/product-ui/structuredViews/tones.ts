/*
 * Gives a view's tones their text colour classes. A missing tone takes the caller's fallback, and
 * teal and green share the success ink.
 */
import type { JsonRenderProps } from "@corvane/client-sdk/structuredViews/catalog.ts";

export type ViewTone = NonNullable<JsonRenderProps<"Badge">["tone"]>;

const inks: Readonly<Record<ViewTone, string>> = {
  neutral: "text-ink",
  blue: "text-accent-ink",
  teal: "text-success-ink",
  green: "text-success-ink",
  amber: "text-warning-ink",
  red: "text-danger-ink",
};

export const toneInk = (tone: ViewTone | null | undefined, fallback = "text-muted"): string =>
  tone ? inks[tone] : fallback;
