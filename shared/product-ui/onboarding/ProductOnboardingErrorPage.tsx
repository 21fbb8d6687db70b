/*
 * Shows `error` as an alert in the start layout, with a retry button and whatever other actions
 * the caller passes as children.
 */
import type { Translate } from "@corvane/localization";
import type { ReactNode } from "react";
import { Alert } from "../components/feedback/Alert.tsx";
import { Button } from "../components/buttons/Button.tsx";
import { StartLayout } from "../start/StartLayout.tsx";

interface ProductOnboardingErrorPageProps {
  readonly error: string;
  /**
   * Trying again is wholly up to the caller. This page keeps no pending state, so it looks the
   * same until the caller renders something else.
   */
  readonly onRetry: () => void;
  readonly translate: Translate;
  /** Other ways out. */
  readonly children?: ReactNode;
}

export function ProductOnboardingErrorPage({
  error,
  onRetry,
  translate: t,
  children,
}: ProductOnboardingErrorPageProps) {
  return (
    <StartLayout>
      <div className="mt-5">
        <Alert title={error} />
      </div>
      <div className="mt-5 flex flex-wrap gap-3">
        <Button tone="primary" onClick={onRetry}>
          {t("common.retry")}
        </Button>
        {children}
      </div>
    </StartLayout>
  );
}
