/*
 * Shows a failed start with its error code and a button to try again. The text is the same for
 * every code; the code is printed beneath it, and retrying is left to the caller.
 */
import { createTranslator, type Locale } from "@corvane/localization";
import { Alert } from "../components/feedback/Alert.tsx";
import { Button } from "../components/buttons/Button.tsx";
import { StartLayout } from "./StartLayout.tsx";

export interface FailurePageProps {
  readonly locale: Locale;
  readonly code: string;
  readonly onRetry: () => void;
}

export function FailurePage({ locale, code, onRetry }: FailurePageProps) {
  // Built from the `locale` prop, not from the `useTranslate` hook that the squad forms use.
  const t = createTranslator(locale);
  return (
    <StartLayout>
      <div className="mt-5">
        <Alert title={t("desktop.start.failed")}>
          <p className="mt-1">{t("desktop.start.failed.unknown")}</p>
          <p className="mt-2 text-xs text-muted">{t("common.errorCode", { code })}</p>
        </Alert>
      </div>
      <Button tone="primary" className="mt-5" onClick={onRetry}>
        {t("common.retry")}
      </Button>
    </StartLayout>
  );
}
