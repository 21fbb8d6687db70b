import { Separator } from "react-resizable-panels";
import { useTranslate } from "../../i18n/useTranslate.ts";

const RANGE = ["aria-valuemin", "aria-valuenow", "aria-valuemax"];

/** The library measures to a trillionth of a percent, and screen readers say all of it. */
function roundValues(separator: HTMLElement | null) {
  if (!separator) return undefined;
  const round = () => {
    for (const name of RANGE) {
      const value = separator.getAttribute(name) ?? "";
      if (value.includes(".")) separator.setAttribute(name, String(Math.round(Number(value))));
    }
  };
  const observer = new MutationObserver(round);
  observer.observe(separator, { attributeFilter: RANGE });
  round();
  return () => observer.disconnect();
}

/** The line between two panels, which the pointer drags and the arrow keys move. */
export function ResizeHandle() {
  const t = useTranslate();
  return (
    <Separator
      elementRef={roundValues}
      aria-label={t("common.resizePanels")}
      className="relative w-px bg-line transition-colors outline-none before:absolute before:inset-y-0 before:-inset-x-px before:z-10 focus-visible:before:bg-accent-ink data-[separator=active]:bg-accent-ink data-[separator=hover]:bg-edge"
    />
  );
}
