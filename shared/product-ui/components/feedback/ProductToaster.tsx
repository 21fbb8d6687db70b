import CircleAlert from "lucide-react/icons/circle-alert";
import CircleCheck from "lucide-react/icons/circle-check";
import Info from "lucide-react/icons/info";
import TriangleAlert from "lucide-react/icons/triangle-alert";
import type { CSSProperties } from "react";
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

interface ProductToasterProps {
  readonly position?: ToasterProps["position"];
  /** Toasts sent to this toaster come to no other. */
  readonly id?: string;
}

/** Where toasts appear. Each page has one. */
export function ProductToaster({ position = "top-right", id }: ProductToasterProps) {
  const t = useTranslate();
  // Clear of the tab bar, of the page's actions and of panels that float in the corner.
  const offset = { top: 56, right: 24 + useToastInset() };
  return (
    <Toaster
      position={position}
      offset={offset}
      icons={icons}
      containerAriaLabel={t("common.notifications")}
      style={style}
      toastOptions={{
        closeButtonAriaLabel: t("common.close"),
        classNames: { toast: TOAST_CLASSES, description: "text-muted!" },
      }}
      {...(id === undefined ? {} : { id })}
    />
  );
}
