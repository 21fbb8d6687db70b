import { formatMessage } from "@corvane/localization/messageFormat.ts";
import { workItemNoticeMessages } from "@corvane/localization/messages/workItemNotices.ts";
import type { ControlPlane, WorkspaceCaller } from "../module.ts";
import { recordTable } from "../storage/records.ts";

const DEFAULT_COLORS = {
  request: "#3b82f6",
  problem: "#ef4444",
  improvement: "#10b981",
  research: "#8b5cf6",
  document: "#64748b",
  customer: "#f59e0b",
} as const;

export const labelTable = recordTable<{ name: string; color: string }>({
  name: "work_labels",
  aggregateType: "work_label",
  notFoundCode: "WORK_LABEL_NOT_FOUND",
});

/** A workspace gets a starting set in the language of the first member who asks. */
export function listLabels(plane: ControlPlane, caller: WorkspaceCaller) {
  const labels = labelTable.list(plane, caller);
  if (labels.length > 0) return labels;
  return plane.transaction(() =>
    Object.entries(DEFAULT_COLORS).map(([key, color]) => {
      const message = workItemNoticeMessages[`workItems.defaultLabels.${key as keyof typeof DEFAULT_COLORS}`];
      return labelTable.create(plane, caller, "WORK_LABEL_CREATED", {
        name: formatMessage(message, caller.locale),
        color,
      });
    }),
  );
}

export const labelIdsOf = ({ sql }: ControlPlane, workItemId: string): string[] =>
  sql.all`SELECT label_id FROM work_item_labels WHERE work_item_id = ${workItemId}`.map(
    (row) => row["label_id"] as string,
  );
