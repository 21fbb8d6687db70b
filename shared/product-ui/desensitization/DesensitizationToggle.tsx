import { desensitizationErrorMessage } from "@corvane/client-sdk/desensitization/errorMessage.ts";
import FileLock from "lucide-react/icons/file-lock";
import { use } from "react";
import { Button } from "../components/buttons/Button.tsx";
import { cn } from "../components/cn.ts";
import { productToast } from "../components/feedback/ProductToaster.tsx";
import { Tooltip } from "../components/overlays/Tooltip.tsx";
import { errorMessage } from "../data/errorMessage.ts";
import { useMutation } from "../data/useMutation.ts";
import { useTranslate } from "../i18n/useTranslate.ts";
import { desensitizationReadinessCode, showDesensitizationActivationWarning } from "./activation.ts";
import { DesensitizationPortContext, useWorkspaceRedaction } from "./port.ts";

interface DesensitizationToggleProps {
  readonly enabled: boolean;
  /** Rejects if redaction can't be switched on here; the reason is then shown. */
  readonly onChange: (enabled: boolean) => Promise<unknown>;
  readonly disabled?: boolean;
  /** In a narrow container only the icon stays. */
  readonly collapsible?: boolean;
}

/** Whether the files sent from one place are redacted first. Absent while the workspace has redaction off. */
export function DesensitizationToggle({
  enabled,
  onChange,
  disabled,
  collapsible,
}: DesensitizationToggleProps) {
  const t = useTranslate();
  const port = use(DesensitizationPortContext);
  const isOffered = useWorkspaceRedaction();
  const change = useMutation(onChange, {
    inlineError: true,
    onError: (error) => void explain(error),
  });

  async function explain(error: unknown): Promise<void> {
    const status = await port?.api.status().catch(() => undefined);
    if (port && status && desensitizationReadinessCode(status)) {
      showDesensitizationActivationWarning(status, t, port.openSettings);
    } else {
      productToast.error(desensitizationErrorMessage(error, t) ?? errorMessage(error, undefined, t));
    }
  }

  // What was switched on before can still be switched off: nothing could be sent otherwise.
  if (!port || !(isOffered || enabled)) return undefined;
  return (
    <Tooltip content={t(`desensitization.file.${enabled ? "switchedOn" : "switchedOff"}`)}>
      <Button
        role="switch"
        tone="ghost"
        size="compact"
        icon={FileLock}
        aria-label={t("desensitization.file.switch")}
        aria-checked={enabled}
        busy={change.isPending}
        disabled={disabled}
        className={cn(
          "px-2 font-normal",
          enabled ? "bg-success-soft text-success-ink hover:bg-success-soft" : "text-muted hover:text-ink",
        )}
        onClick={() => change.mutate(!enabled)}
      >
        <span className={cn(collapsible && "@max-2xl:hidden")}>{t("desensitization.file.switchLabel")}</span>
      </Button>
    </Tooltip>
  );
}
