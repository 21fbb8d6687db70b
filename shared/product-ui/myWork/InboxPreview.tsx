/*
 * Shows an inbox item from the data of its list entry, laid out on the same grid as the detail
 * page. It edits nothing itself: pressing on a field reports that field's shortcut through
 * `onFieldClick`, and the header's button calls `onOpenPage`. While `busy`, that button has no
 * handler and the page is marked as a busy group instead of an article. When the preview goes
 * away, `onReplaced` is called.
 */
import type { WorkInboxItem } from "@corvane/client-sdk/inbox/workInbox.ts";
import { withMentionNames } from "@corvane/client-sdk/text/literalText.ts";
import { withoutMarkdown } from "@corvane/client-sdk/text/markdownExcerpt.ts";
import { useEffect, type PointerEvent } from "react";
import { Page } from "../components/layout/Page.tsx";
import { RelativeTime } from "../components/text/RelativeTime.tsx";
import { useStableCallback } from "../data/useStableCallback.ts";
import { useTranslate } from "../i18n/useTranslate.ts";
import { DETAIL_GRID } from "../workItems/detail/DetailStates.tsx";
import { HeaderBar } from "../workItems/detail/HeaderBar.tsx";
import { Property } from "../workItems/detail/Property.tsx";
import { WorkAssignees } from "../workItems/fields/chips.tsx";
import { WorkPriorityIcon, WorkStatusIcon } from "../workItems/fields/glyphs.tsx";
import { workPriorityLabel, workStatusLabel } from "../workItems/fields/labels.ts";
import { DueCell } from "../workItems/lists/cells.tsx";
import { useActivityText } from "./activityText.ts";

interface InboxPreviewProps {
  readonly item: WorkInboxItem;
  readonly onOpenPage: () => void;
  /** The item's page is on its way. The focus then waits for it, rather than on a control that goes. */
  readonly busy: boolean;
  /**
   * Receives the `data-shortcut` value of the pressed field, for example "e" for the title or
   * "description" for the text.
   */
  readonly onFieldClick: (field: string) => void;
  /**
   * Called as the preview unmounts, whatever the cause, and not when it merely shows another item.
   */
  readonly onReplaced: () => void;
}

/** An item's page as far as the list knows it, in the same places. */
export function InboxPreview({ item, onOpenPage, busy, onFieldClick, onReplaced }: InboxPreviewProps) {
  const t = useTranslate();
  const { describeActivity } = useActivityText();
  // The effect below depends on this function. With the raw prop, a parent passing a new function
  // on each render would set off the cleanup, and so report a replacement, while the preview is
  // still there.
  const noteReplaced = useStableCallback(onReplaced);
  // The effect does nothing on mounting; it returns the callback as its cleanup.
  useEffect(() => noteReplaced, [noteReplaced]);
  // No click follows where the preview is replaced before the button is let go.
  function onPointerDown({ target, button }: PointerEvent) {
    // Looks from the pressed element outwards, so a press on the text inside the title still finds
    // "e". Outside any field the result is undefined and nothing is reported. Button 0 is the
    // primary one, so a right click doesn't start an edit.
    const field = (target as Element).closest<HTMLElement>("[data-shortcut]")?.dataset["shortcut"];
    if (field !== undefined && button === 0) onFieldClick(field);
  }
  // The description is left out when empty. Markdown is reduced to plain text, other kinds get
  // their mentions as names, and the styling cuts both off after twelve lines. A missing due date
  // shows a placeholder, so its place in the grid stays filled.
  const { identifier, title, description, status, priority, dueDate, latestActivity } = item;
  return (
    <Page
      role={busy ? "group" : "article"}
      aria-busy={busy}
      aria-label={t("work.detail.label", { id: identifier })}
      className="@container"
      onPointerDown={onPointerDown}
    >
      <HeaderBar onOpenPage={busy ? undefined : onOpenPage}>
        <span className="grow px-2 text-sm font-medium">{identifier}</span>
      </HeaderBar>
      <div className="min-h-0 grow overflow-hidden">
        <div className={DETAIL_GRID}>
          <h1
            data-shortcut="e"
            className="pt-6 pb-3 text-xl font-semibold tracking-tight text-wrap wrap-anywhere"
          >
            {title}
          </h1>
          <dl className="mb-3 grid gap-x-6 self-start border-line pb-3 text-sm @max-4xl:border-b @lg:grid-cols-2 @4xl:row-span-2 @4xl:grid-cols-1 @4xl:pt-6">
            <Property label={t("workItems.field.status")} shortcut="s">
              <span className="flex items-center gap-2 px-2">
                <WorkStatusIcon status={status} />
                {workStatusLabel(status, t)}
              </span>
            </Property>
            <Property label={t("workItems.field.priority")} shortcut="p">
              <span className="flex items-center gap-2 px-2">
                <WorkPriorityIcon priority={priority} />
                {workPriorityLabel(priority, t)}
              </span>
            </Property>
            <Property label={t("workItems.field.assignee")} shortcut="a">
              <span className="flex min-w-0 px-2">
                <WorkAssignees showNames assignees={item.assignees} />
              </span>
            </Property>
            <Property label={t("workItems.field.dueDate")} shortcut="d">
              <span className="px-2 text-muted">
                {dueDate ? <DueCell item={item} /> : t("work.detail.noDate")}
              </span>
            </Property>
          </dl>
          <div className="grid min-w-0 content-start gap-4">
            {description && (
              <p data-shortcut="description" className="line-clamp-12 wrap-anywhere whitespace-pre-wrap">
                {item.descriptionKind === "markdown"
                  ? withoutMarkdown(description)
                  : withMentionNames(description)}
              </p>
            )}
            <p className="text-sm wrap-anywhere text-muted">
              {describeActivity(latestActivity)} · <RelativeTime value={latestActivity.occurredAt} />
            </p>
          </div>
        </div>
      </div>
    </Page>
  );
}
