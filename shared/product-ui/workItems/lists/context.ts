import type { WorkMonitorItem } from "@corvane/client-sdk/workItems/monitor.ts";
import type { DesktopWorkItem } from "@corvane/client-sdk/workItems/records.ts";
import { createContext } from "react";

/** A plain listing has no labels, counts or version, and so cannot be edited in place. */
export type ListedWorkItem = DesktopWorkItem &
  Partial<
    Pick<
      WorkMonitorItem,
      "labels" | "executionState" | "humanDecision" | "commentCount" | "childCount" | "version"
    >
  > & {
    readonly avatarUrls?: Readonly<Record<string, string>>;
    readonly running?: boolean;
    readonly awaitingApproval?: boolean;
  };

export interface WorkItemChange {
  readonly item: ListedWorkItem;
  readonly patch: { readonly status: string } | { readonly priority: string };
}

export const workItemDetailPath = (id: string): string => `/issues/${encodeURIComponent(id)}`;

/** Two contexts, so that moving the selection does not render the rows' content again. */
export const ActiveWorkItemContext = createContext<string | undefined>(undefined);
export const ChangeWorkItemContext = createContext<((change: WorkItemChange) => void) | undefined>(undefined);
