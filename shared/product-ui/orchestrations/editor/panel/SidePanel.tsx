/*
 * Lays out a side panel whose width can be dragged or set by keys and is remembered in
 * localStorage. Both ways of resizing end in the setter of usePanelWidth, which keeps the width
 * between the limits. In windows up to 1100 pixels wide the style sheet overrides the width and
 * hides the handle.
 */
import { useState, type KeyboardEvent, type PointerEvent, type ReactNode } from "react";
import { useTranslate } from "../../../i18n/useTranslate.ts";

const WIDTH_KEY = "cvn.orchestration.panelWidth";
const MINIMUM = 320;
const MAXIMUM = 560;
const STEP = 8;

/**
 * Rounds first, then limits: 371.6 gives 372, 600 gives 560 and 100 gives 320.
 */
const within = (width: number) => Math.max(MINIMUM, Math.min(MAXIMUM, Math.round(width)));

function usePanelWidth() {
  const [width, setWidth] = useState(() => {
    // A missing entry or text that isn't a number gives NaN and, like zero or less, leads to 372.
    // A stored 900 comes back as 560.
    const stored = Number(localStorage.getItem(WIDTH_KEY) ?? Number.NaN);
    return Number.isFinite(stored) && stored > 0 ? within(stored) : 372;
  });
  return [
    width,
    (next: number) => {
      setWidth(within(next));
      localStorage.setItem(WIDTH_KEY, String(within(next)));
    },
  ] as const;
}

/** Stands beside the canvas, never over it. */
export function SidePanel({ label, children }: { readonly label: string; readonly children: ReactNode }) {
  const t = useTranslate();
  const [width, setWidth] = usePanelWidth();
  const resizeByKey = (event: KeyboardEvent) => {
    const widths: Readonly<Record<string, number>> = {
      Home: MINIMUM,
      End: MAXIMUM,
      // The panel grows to the left.
      ArrowLeft: width + STEP,
      ArrowRight: width - STEP,
    };
    // Other keys keep their usual effect. A step past a limit is harmless: ArrowLeft at 560 asks
    // for 568 and stays at 560.
    const next = widths[event.key];
    if (next === undefined) return;
    event.preventDefault();
    event.stopPropagation();
    setWidth(next);
  };
  const resize = (event: PointerEvent) => {
    // The pointer is captured on press, so mere hovering changes nothing, and a drag goes on when
    // the pointer leaves the narrow handle.
    if (event.currentTarget.hasPointerCapture(event.pointerId)) {
      // The width is the distance from the pointer to the panel's right edge: with the edge at
      // 1400 and the pointer at 1000 it becomes 400.
      const { right } = event.currentTarget.parentElement?.getBoundingClientRect() ?? { right: 0 };
      setWidth(right - event.clientX);
    }
  };
  return (
    <aside
      aria-label={label}
      className="relative flex min-h-0 shrink-0 flex-col border-l border-line bg-surface max-[1100px]:w-80!"
      style={{ width }}
    >
      <div
        role="separator"
        tabIndex={0}
        aria-label={t("orchestration.panel.resize")}
        aria-orientation="vertical"
        aria-valuemin={MINIMUM}
        aria-valuemax={MAXIMUM}
        aria-valuenow={width}
        className="absolute inset-y-0 -left-1 z-10 w-2 cursor-col-resize hover:bg-accent/20 focus-visible:bg-accent/30 focus-visible:outline-none max-[1100px]:hidden"
        onKeyDown={resizeByKey}
        onPointerDown={({ currentTarget, pointerId }) => currentTarget.setPointerCapture(pointerId)}
        onPointerMove={resize}
      />
      {children}
    </aside>
  );
}

export const PanelHeader = ({ title, actions }: { readonly title: string; readonly actions?: ReactNode }) => (
  <header className="flex h-12 shrink-0 items-center gap-2 border-b border-line pr-2 pl-4">
    <h2 className="grow truncate font-semibold">{title}</h2>
    {actions}
  </header>
);
