import CloudOff from "lucide-react/icons/cloud-off";
import { useSaidText } from "../components/feedback/useSaidText.ts";
import { Tooltip } from "../components/overlays/Tooltip.tsx";
import { useTranslate } from "../i18n/useTranslate.ts";

/** Stands among the tools of the primary navigation while the platform is out of reach. */
export function OfflineNotice({ outdated }: { readonly outdated: boolean }) {
  const t = useTranslate();
  const reason = t(outdated ? "api.problem.CONTROL_PLANE_OUTDATED" : "desktop.shell.offlineDescription");
  useSaidText(reason);
  return (
    <Tooltip content={reason} side="right">
      <div
        role="note"
        // oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex -- The hint must open from the keyboard, too.
        tabIndex={0}
        className="flex w-full shrink-0 flex-col items-center gap-0.5 rounded-md py-1 text-warning-ink"
      >
        <CloudOff aria-hidden="true" className="size-4.5" />
        <span className="text-xs leading-4">{t("desktop.shell.offline")}</span>
        <span className="sr-only">{reason}</span>
      </div>
    </Tooltip>
  );
}
