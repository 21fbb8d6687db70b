/*
 * Shows its children as an inline, accent-coloured label with slightly rounded corners.
 */
import type { ReactNode } from "react";

export const MentionChip = ({ children }: { readonly children: ReactNode }) => (
  <span className="rounded-sm bg-accent-soft px-1 font-medium text-accent-ink">{children}</span>
);
