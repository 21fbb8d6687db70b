/*
 * Passes a set of work item ids down through React context, and shows a badge for a work item
 * whose id is in that set.
 */
import type { Translate } from "@corvane/localization";
import CircleCheck from "lucide-react/icons/circle-check";
import { createContext, use, type ReactNode } from "react";
import { Badge } from "../components/feedback/Badge.tsx";

/**
 * Without a provider above it, the badge finds this empty set and renders nothing.
 */
const UnreadWorkItems = createContext<ReadonlySet<string>>(new Set());

interface ProviderProps {
  /** In lower case. */
  readonly unreadWorkItemIds: ReadonlySet<string>;
  readonly children: ReactNode;
}

export const ProductTaskCompletionAttentionProvider = ({ unreadWorkItemIds, children }: ProviderProps) => (
  <UnreadWorkItems value={unreadWorkItemIds}>{children}</UnreadWorkItems>
);

/** Marks a work item whose completion the user hasn't seen yet. */
export function ProductTaskCompletionUnreadBadge({
  t,
  workItemId,
}: {
  readonly t: Translate;
  readonly workItemId: string;
}) {
  // A set compares strings exactly, so the id is lowered to match the provider's: "AB-1" is looked
  // up as "ab-1".
  if (!use(UnreadWorkItems).has(workItemId.toLowerCase())) return null;
  const label = t("taskCompletion.unread");
  return (
    <Badge
      tone="success"
      icon={CircleCheck}
      role="img"
      aria-label={label}
      title={label}
      data-task-completion-unread=""
    >
      {label}
    </Badge>
  );
}
