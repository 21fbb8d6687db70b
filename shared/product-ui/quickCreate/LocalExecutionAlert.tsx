/*
 * Shows the message about local execution as a warning, with a button only where a repair is
 * given.
 */
import { Button } from "../components/buttons/Button.tsx";
import { Alert } from "../components/feedback/Alert.tsx";
import { useTranslate } from "../i18n/useTranslate.ts";

export interface LocalExecution {
  /**
   * ProductQuickCreateDialog shows the alert for "unavailable" only; "checking" appears there as a
   * status text, and both keep an agent from being started locally.
   */
  readonly state: "checking" | "available" | "unavailable";
  /**
   * Shown on the repair button, so it has no effect without a repair.
   */
  readonly busy: boolean;
  readonly message: string;
  readonly repair?: (() => void) | undefined;
}

/** Why agents can't run on this computer, with the repair if there is one. */
export function LocalExecutionAlert({
  localExecution: { message, repair, busy },
  className = "",
}: {
  readonly localExecution: LocalExecution;
  readonly className?: string;
}) {
  const t = useTranslate();
  return (
    <Alert
      tone="warning"
      className={className}
      action={
        repair && (
          <Button size="compact" busy={busy} onClick={repair}>
            {t("work.execution.identity.repair")}
          </Button>
        )
      }
    >
      {message}
    </Alert>
  );
}
