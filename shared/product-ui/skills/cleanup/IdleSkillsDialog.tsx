/*
 * Lists the idle skills of one snapshot page in a dialog. It keeps no paging state: page, size and
 * total are read from the snapshot, and a change goes out through `onLoad`, to come back as a new
 * snapshot. The owner also says whether loading or closing is under way.
 */
import {
  SKILL_CLEANUP_PAGE_SIZES,
  type SkillCleanupSnapshot,
} from "@corvane/client-sdk/skills/pageModels.ts";
import { useRef } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { Alert } from "../../components/feedback/Alert.tsx";
import { NumberedPagination, type Paging } from "../../components/lists/NumberedPagination.tsx";
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogHeader,
  DialogTitle,
} from "../../components/overlays/Dialog.tsx";
import { useFormat, useTranslate } from "../../i18n/useTranslate.ts";

interface IdleSkillsDialogProps {
  /**
   * While undefined there are no rows, no empty text and no pagination, though the failure alert
   * can still show.
   */
  readonly snapshot: SkillCleanupSnapshot | undefined;
  readonly isLoading: boolean;
  readonly isClosing: boolean;
  /**
   * The alert stands above the rows and doesn't replace them, so a page loaded earlier stays
   * readable after a failure.
   */
  readonly hasFailed: boolean;
  /** Without paging it loads the current page again. */
  readonly onLoad: (paging?: Paging) => void;
  /**
   * The dialog is open for as long as it is mounted, so the owner has to stop rendering it here.
   */
  readonly onClose: () => void;
}

export function IdleSkillsDialog({
  snapshot,
  isLoading,
  isClosing,
  hasFailed,
  onLoad,
  onClose,
}: IdleSkillsDialogProps) {
  const t = useTranslate();
  const format = useFormat();
  // The list scrolls inside its own box, so the pagination needs this element to get back to the
  // top.
  const scroller = useRef<HTMLDivElement>(null);
  // A running local task is known for the snapshot as a whole, not for each skill, so all rows
  // show the same status.
  const status = t(
    snapshot?.localTaskActive
      ? "desktop.skills.cleanup.protection.TASK"
      : "desktop.skills.cleanup.checkOnClose",
  );
  // Retry wraps `onLoad` so that the click event isn't taken for paging. A row without
  // `lastUsedAt` shows `observedAt` instead, under a label that says so. The empty text needs a
  // count of exactly 0, which keeps it away before the first snapshot.
  return (
    <Dialog open onOpenChange={onClose}>
      <DialogContent>
        <DialogHeader>
          <DialogTitle>{t("desktop.skills.cleanup.detailsTitle")}</DialogTitle>
          <DialogDescription>{t("desktop.skills.cleanup.scope")}</DialogDescription>
        </DialogHeader>
        <div
          ref={scroller}
          tabIndex={0}
          aria-busy={isLoading}
          className="max-h-96 min-h-0 overflow-y-auto px-6 pb-3"
        >
          {hasFailed && (
            <Alert
              action={
                <Button size="compact" onClick={() => onLoad()}>
                  {t("common.retry")}
                </Button>
              }
            >
              {t("desktop.skills.cleanup.failed")}
            </Alert>
          )}
          <ul className="divide-y divide-line">
            {snapshot?.items.map(({ id, name, observedAt, lastUsedAt }) => (
              <li key={id} className="py-2">
                <p className="truncate font-medium">{name}</p>
                <p className="text-sm text-muted">
                  {t(
                    lastUsedAt ? "desktop.skills.cleanup.lastUsed" : "desktop.skills.cleanup.observedSince",
                    {
                      time: format.dateTime(lastUsedAt ?? observedAt),
                    },
                  )}
                </p>
                <p className="text-sm text-muted">{status}</p>
              </li>
            ))}
          </ul>
          {snapshot?.idleCount === 0 && (
            <p className="py-6 text-center text-muted">{t("desktop.skills.cleanup.empty")}</p>
          )}
        </div>
        {snapshot && (
          <NumberedPagination
            className="px-6 pb-5"
            page={snapshot.page}
            pageSize={snapshot.pageSize}
            pageSizes={SKILL_CLEANUP_PAGE_SIZES}
            total={snapshot.idleCount}
            disabled={isLoading || isClosing}
            onChange={onLoad}
            onScrollToTop={() => scroller.current?.scrollTo({ top: 0 })}
          />
        )}
      </DialogContent>
    </Dialog>
  );
}
