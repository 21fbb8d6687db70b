import type { WorkInboxItem } from "@corvane/client-sdk/inbox/workInbox.ts";
import type { Translate } from "@corvane/localization";
import { workStatusLabel } from "../workItems/fields/labels.ts";

/** What happened last on a work item, in a sentence. */
export function describeActivity(
  { kind, summary: text, actorName: name = "" }: WorkInboxItem["latestActivity"],
  t: Translate,
) {
  if (kind === "COMMENT") return name ? t("myWork.activity.comment", { name, text }) : text;
  if (kind === "WORK_ITEM_CREATED") return t("myWork.activity.created", { name });
  if (kind === "STATUS_CHANGED") return t("myWork.activity.status", { name, text: workStatusLabel(text, t) });
  if (kind === "ASSIGNEE_CHANGED" && text) return t("myWork.activity.assigned", { name, text });
  if (kind === "ATTACHMENT_ADDED") return t("myWork.activity.attached", { name, text });
  return t("myWork.activity.updated", { name });
}

/** The same, with the decision that it may have ended in: "Moved it to Done" would pass for a yes. */
export const describeLatest = (
  { latestActivity, humanDecision }: Pick<WorkInboxItem, "latestActivity" | "humanDecision">,
  t: Translate,
): string =>
  [describeActivity(latestActivity, t), humanDecision?.status === "REJECTED" && t("work.approval.denied")]
    .filter(Boolean)
    .join(" · ");
