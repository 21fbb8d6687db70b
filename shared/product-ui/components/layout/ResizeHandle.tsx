import { Separator } from "react-resizable-panels";
import { useTranslate } from "../../i18n/useTranslate.ts";

/** The line between two panels, which the pointer drags and the arrow keys move. */
export function ResizeHandle() {
  const t = useTranslate();
  return (
    <Separator
      aria-label={t("common.resizePanels")}
      className="relative w-px bg-line transition-colors outline-none before:absolute before:inset-y-0 before:-inset-x-px before:z-10 focus-visible:before:bg-accent-ink data-[separator=active]:bg-accent-ink data-[separator=hover]:bg-edge"
    />
  );
}
