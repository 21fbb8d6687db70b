import { Button } from "../components/buttons/Button.tsx";
import { cn } from "../components/cn.ts";
import { useTranslate } from "../i18n/useTranslate.ts";
import { useLeaveGuard } from "../shell/tabs/useLeaveGuard.ts";

interface SaveBarProps {
  readonly label: string;
  /** Says at the start of the bar whether there is anything to save. */
  readonly status?: string;
  readonly dirty: boolean;
  readonly busy: boolean;
  readonly invalid: boolean;
  readonly onDiscard: () => void;
}

/** Ends a settings form, and stays in view while there is something to save, which isn't left unasked. */
export function SaveBar({ label, status, dirty, busy, invalid, onDiscard }: SaveBarProps) {
  const t = useTranslate();
  useLeaveGuard(dirty, busy);
  return (
    <div className={cn("-mb-3 flex justify-end gap-2 py-3", dirty && "sticky -bottom-4 bg-surface")}>
      {status && (
        <p role="status" className="mr-auto self-center text-sm text-muted">
          {status}
        </p>
      )}
      {dirty && (
        <Button tone="ghost" disabled={busy} onClick={onDiscard}>
          {t("settings.discard")}
        </Button>
      )}
      <Button type="submit" tone="primary" busy={busy} disabled={invalid}>
        {label}
      </Button>
    </div>
  );
}
