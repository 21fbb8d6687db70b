/*
 * Maps the status words of different sources to four kinds of progress, and known codes to
 * translated labels. Both lookups ignore case by turning the text to upper case first.
 */
import type { Translate } from "@corvane/localization";

/** How far a piece of work is, by whatever name a source has for it. */
export type WorkStatusKind = "done" | "blocked" | "active" | "pending";

/**
 * The keys must be in upper case to be found. Cancelled work counts as pending.
 */
const KINDS = new Map(
  Object.entries({
    done: ["DONE", "COMPLETED", "已完成"],
    blocked: ["BLOCKED", "已阻塞", "受阻", "阻塞"],
    active: ["IN_PROGRESS", "IN_REVIEW", "进行中", "待确认", "复核中"],
    pending: ["TODO", "BACKLOG", "CANCELLED", "未开始", "待处理", "已取消"],
  }).flatMap(([kind, texts]) => texts.map((text) => [text, kind as WorkStatusKind])),
);

/**
 * "in_progress" gives "active"; "In progress", with a space, gives undefined.
 */
export const workStatusKind = (text: string): WorkStatusKind | undefined => KINDS.get(text.toUpperCase());

const LABELS = {
  TODO: "workItems.status.TODO",
  BACKLOG: "workItems.status.BACKLOG",
  IN_PROGRESS: "workItems.status.IN_PROGRESS",
  IN_REVIEW: "workItems.status.IN_REVIEW",
  BLOCKED: "workItems.status.BLOCKED",
  DONE: "workItems.status.DONE",
  COMPLETED: "workItems.status.DONE",
  CANCELLED: "workItems.status.CANCELLED",
} as const;

/**
 * A text without a code here, such as "已完成", comes back unchanged.
 */
export function workStatusLabel(text: string, t: Translate): string {
  const code = text.toUpperCase();
  return Object.hasOwn(LABELS, code) ? t(LABELS[code as keyof typeof LABELS]) : text;
}
