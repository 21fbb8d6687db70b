/*
 * Works out which cleanup reminders apply and draws them as one card. `cleanupSections` turns a
 * snapshot into two counts, where 0 leaves a section out, and the card takes those counts as
 * props. It holds no state: loading, closing and what the buttons do belong to its owner.
 */
import {
  RECOMMENDED_ENABLED_SKILLS,
  type SkillCleanupSnapshot,
} from "@corvane/client-sdk/skills/pageModels.ts";
import X from "lucide-react/icons/x";
import type { ReactNode } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { IconButton } from "../../components/buttons/IconButton.tsx";
import { useFormat, useTranslate } from "../../i18n/useTranslate.ts";

/** How many skills each section speaks of; none where it doesn't apply. */
export const cleanupSections = (snapshot: SkillCleanupSnapshot | undefined) => ({
  idleCount: snapshot && !snapshot.localTaskActive ? snapshot.idleCount : 0,
  enabledCount: snapshot && snapshot.enabledCount > RECOMMENDED_ENABLED_SKILLS ? snapshot.enabledCount : 0,
});

/**
 * The counts are typed by what `cleanupSections` returns, so a section added there has to be
 * passed here too. A count of 0 covers a missing snapshot, a running local task for the idle
 * skills, and an enabled count that is no higher than the recommended one. The card doesn't hide
 * itself when both are 0; its heading and dismiss buttons would remain.
 */
export interface CleanupNoticeProps extends ReturnType<typeof cleanupSections> {
  /**
   * Blocks only the button that closes idle skills, since its count may be about to change.
   */
  readonly isLoading: boolean;
  /**
   * Blocks that button and both ways to dismiss, so the card stays until closing is over. Details
   * and manage remain usable.
   */
  readonly isClosing: boolean;
  readonly onDetails: () => void;
  readonly onCloseIdle: () => void;
  readonly onManage: () => void;
  /**
   * Shared by the cross in the heading and the button at the bottom.
   */
  readonly onDismiss: () => void;
}

const NoticeSection = (props: {
  readonly title: string;
  readonly caption: string;
  readonly children: ReactNode;
}) => (
  <section>
    <p>{props.title}</p>
    <p className="text-sm text-muted">{props.caption}</p>
    <div className="mt-2 flex flex-wrap gap-2">{props.children}</div>
  </section>
);

/** The content of the reminder's toast. */
export function CleanupNotice({
  idleCount,
  enabledCount,
  isLoading,
  isClosing,
  onDetails,
  onCloseIdle,
  onManage,
  onDismiss,
}: CleanupNoticeProps) {
  const t = useTranslate();
  const format = useFormat();
  return (
    <div className="flex w-89 flex-col gap-3 rounded-lg border border-line bg-raised p-4 text-ink">
      <div className="-my-1 -mr-1 flex items-center justify-between">
        <h2 className="font-semibold">{t("desktop.skills.cleanup.title")}</h2>
        <IconButton
          size="compact"
          icon={X}
          label={t("common.close")}
          disabled={isClosing}
          onClick={onDismiss}
        />
      </div>
      {idleCount > 0 && (
        <NoticeSection
          title={t("desktop.skills.cleanup.idleTitle", { count: format.number(idleCount) })}
          caption={t("desktop.skills.cleanup.scope")}
        >
          <Button size="compact" onClick={onDetails}>
            {t("desktop.skills.cleanup.details")}
          </Button>
          <Button size="compact" tone="primary" disabled={isClosing || isLoading} onClick={onCloseIdle}>
            {t(isClosing ? "desktop.skills.cleanup.closing" : "desktop.skills.cleanup.closeIdle")}
          </Button>
        </NoticeSection>
      )}
      {enabledCount > 0 && (
        <NoticeSection
          title={t("desktop.skills.cleanup.limitTitle", { count: format.number(enabledCount) })}
          caption={t("desktop.skills.cleanup.limitHint")}
        >
          <Button size="compact" tone="primary" onClick={onManage}>
            {t("desktop.skills.cleanup.manage")}
          </Button>
        </NoticeSection>
      )}
      <Button
        size="compact"
        tone="ghost"
        className="-mt-2 -mr-1 -mb-1 self-end"
        disabled={isClosing}
        onClick={onDismiss}
      >
        {t("desktop.skills.cleanup.later")}
      </Button>
    </div>
  );
}
