import type { WorkInboxItem } from "@corvane/client-sdk/inbox/workInbox.ts";
import { useTranslate } from "../i18n/useTranslate.ts";
import { useChangeText } from "../workItems/changeText.ts";

/** Returns functions that say what happened last on a work item. */
export function useActivityText() {
  const t = useTranslate();
  const changeText = useChangeText();
  function describeActivity({ kind, summary, actorName: name }: WorkInboxItem["latestActivity"]): string {
    const isComment = kind === "COMMENT";
    const text = isComment ? summary : changeText({ type: kind, summary });
    return name ? t(`myWork.activity.${isComment ? "comment" : "change"}`, { name, text }) : text;
  }
  /** With the decision that it may have ended in: "Moved it to Done" would pass for a yes. */
  const describeLatest = ({
    latestActivity,
    humanDecision,
  }: Pick<WorkInboxItem, "latestActivity" | "humanDecision">): string =>
    [describeActivity(latestActivity), humanDecision?.status === "REJECTED" && t("work.approval.denied")]
      .filter(Boolean)
      .join(" · ");
  return { describeActivity, describeLatest };
}
