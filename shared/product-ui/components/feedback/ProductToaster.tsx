import CircleAlert from "lucide-react/icons/circle-alert";
import CircleCheck from "lucide-react/icons/circle-check";
import Info from "lucide-react/icons/info";
import TriangleAlert from "lucide-react/icons/triangle-alert";
import { useState, type CSSProperties, type PointerEvent } from "react";
import { Toaster, type ToasterProps } from "sonner";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { Spinner } from "./Spinner.tsx";
import { useToastInset } from "./toastInset.ts";

/** Shows a transient notification: `productToast.success("…")`. */
export { toast as productToast } from "sonner";

const icons = {
  success: <CircleCheck aria-hidden="true" className="size-4.5 text-success-ink" />,
  info: <Info aria-hidden="true" className="size-4.5 text-accent-ink" />,
  warning: <TriangleAlert aria-hidden="true" className="size-4.5 text-warning-ink" />,
  error: <CircleAlert aria-hidden="true" className="size-4.5 text-danger-ink" />,
  loading: <Spinner className="size-4.5 text-muted" />,
};

const style = {
  "--normal-bg": "var(--color-raised)",
  "--normal-text": "var(--color-ink)",
  "--normal-border": "var(--color-line)",
  "--border-radius": "var(--radius-lg)",
  fontFamily: "inherit",
  // An open dialog disables the pointer for the rest of the page.
  pointerEvents: "auto",
} as CSSProperties;

/**
 * A confirmation lets the pointer through. It often appears under a resting pointer, which would keep it
 * there for good, over the control that was just used. Problems and toasts with buttons wait to be read.
 */
const TOAST_CLASSES =
  "shadow-overlay! [&:not([data-type=error],[data-type=warning],:has(a,button))]:pointer-events-none";

const MOVABLE_CLASSES = "shadow-overlay! cursor-grab active:cursor-grabbing";

interface ProductToasterProps {
  readonly position?: ToasterProps["position"];
  /** Toasts sent to this toaster come to no other. */
  readonly id?: string;
  /** The user can drag its toasts out of the way, as lasting ones need. They begin below the others. */
  readonly movable?: boolean;
}

const TOP = 56;
/** The height of a toast and the gap below it. */
const ONE_TOAST = 68;
/** Of a moved toast, so much stays in the window. */
const VISIBLE = 80;

const clamp = (value: number, limit: number) => Math.max(0, Math.min(value, limit - VISIBLE));

/** Where the user has dragged the toasts, from the window's top right. */
function useDragged(start: { readonly top: number; readonly right: number }) {
  const [moved, setMoved] = useState({ x: 0, y: 0 });
  const offset = {
    top: clamp(start.top + moved.y, window.innerHeight),
    right: clamp(start.right - moved.x, window.innerWidth),
  };
  function onPointerDown(event: PointerEvent): void {
    const target = event.target as Element;
    if (event.button !== 0 || target.closest("a,button") || !target.closest("[data-sonner-toast]")) return;
    event.preventDefault();
    const drag = new AbortController();
    const { signal } = drag;
    const onMove = ({ clientX, clientY }: globalThis.PointerEvent) =>
      setMoved({ x: moved.x + clientX - event.clientX, y: moved.y + clientY - event.clientY });
    window.addEventListener("pointermove", onMove, { signal });
    for (const end of ["pointerup", "pointercancel"]) {
      window.addEventListener(end, () => drag.abort(), { signal });
    }
  }
  return { offset, onPointerDown };
}

/** Where toasts appear. Each page has one. */
export function ProductToaster({ position = "top-right", id, movable = false }: ProductToasterProps) {
  const t = useTranslate();
  // Clear of the tab bar, of the page's actions and of panels that float in the corner.
  const start = { top: movable ? TOP + ONE_TOAST : TOP, right: 24 + useToastInset() };
  const { offset, onPointerDown } = useDragged(start);
  const toaster = (
    <Toaster
      position={position}
      // Left out, each rendering computes all styles to learn it.
      dir="ltr"
      offset={movable ? offset : start}
      icons={icons}
      containerAriaLabel={t("common.notifications")}
      style={style}
      toastOptions={{
        closeButtonAriaLabel: t("common.close"),
        classNames: { toast: movable ? MOVABLE_CLASSES : TOAST_CLASSES, description: "text-muted!" },
      }}
      {...(id === undefined ? {} : { id })}
      {...(movable && { swipeDirections: [] })}
    />
  );
  return movable ? (
    <div className="contents" onPointerDown={onPointerDown}>
      {toaster}
    </div>
  ) : (
    toaster
  );
}
