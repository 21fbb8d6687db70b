/*
 * Draws the heading row of a panel: the title, a notice with a retry button after a failed load,
 * and the panel's own controls at the right end.
 */
import type { ReactNode } from "react";
import { TextButton } from "../../components/buttons/TextButton.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";

interface PanelHeadingProps {
  /**
   * The enclosing section names this id in aria-labelledby, so the two strings must stay equal.
   */
  readonly id: string;
  readonly title: string;
  /** Its last load failed; what is shown below is older. */
  readonly onRetry?: (() => void) | undefined;
  /** There is nothing older either. */
  readonly isMissing?: boolean;
  /** At the right end. */
  readonly children?: ReactNode;
}

/**
 * onRetry doubles as the sign of failure: without it there is no notice and isMissing has no
 * effect.
 */
export function PanelHeading({ id, title, onRetry, isMissing = false, children }: PanelHeadingProps) {
  const t = useTranslate();
  return (
    <div className="flex min-h-8 items-center gap-3">
      <h2 id={id} className="shrink-0 font-semibold">
        {title}
      </h2>
      {onRetry && (
        <span role="status" className="text-sm text-warning-ink">
          {t(isMissing ? "todayHome.waiting.outOfReach" : "todayHome.waiting.failed")} ·{" "}
          <TextButton className="font-normal" onClick={onRetry}>
            {t("common.retry")}
          </TextButton>
        </span>
      )}
      <div className="ml-auto flex items-center gap-3">{children}</div>
    </div>
  );
}
