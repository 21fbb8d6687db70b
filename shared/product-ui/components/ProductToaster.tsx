/*
 * Sets up sonner's toaster with the product's icons, classes and a translated label, and passes on
 * sonner's `toast` under another name. The two meet inside sonner: a call to `productToast` adds
 * to a store that a mounted `ProductToaster` draws from, so nothing shows while none is mounted.
 */
import { createTranslator, type Locale } from "@corvane/localization";
import CircleAlert from "lucide-react/icons/circle-alert";
import CircleCheck from "lucide-react/icons/circle-check";
import Info from "lucide-react/icons/info";
import TriangleAlert from "lucide-react/icons/triangle-alert";
import { Toaster, type ToasterProps } from "sonner";
import { Spinner } from "./Spinner.tsx";

/** Tells the user in passing what happened: `productToast.success("…")`. */
export { toast as productToast } from "sonner";

/**
 * The keys are sonner's toast types. The elements are made once, when the module loads, and shared
 * by all toasts.
 */
const icons = {
  success: <CircleCheck aria-hidden="true" className="size-4.5 text-success-ink" />,
  info: <Info aria-hidden="true" className="size-4.5 text-accent-ink" />,
  warning: <TriangleAlert aria-hidden="true" className="size-4.5 text-warning-ink" />,
  error: <CircleAlert aria-hidden="true" className="size-4.5 text-danger-ink" />,
  loading: <Spinner className="size-4.5 text-muted" />,
};

/**
 * With `unstyled` set below, sonner's default look is off and these classes replace it. Sonner
 * itself sets `--width`, and `empty:hidden` removes the icon's box when there is nothing in it.
 */
const classNames = {
  toast:
    "flex w-(--width) items-start gap-3 rounded-lg border border-line bg-raised px-4 py-3 text-ink shadow-overlay",
  icon: "mt-0.5 shrink-0 empty:hidden",
  content: "min-w-0 flex-1",
  title: "font-medium",
  description: "mt-0.5 text-sm text-muted",
  actionButton: "shrink-0 rounded-sm font-medium text-accent-ink hover:underline",
  cancelButton: "shrink-0 rounded-sm text-muted hover:underline",
};

interface ProductToasterProps {
  readonly locale: Locale;
  readonly position?: ToasterProps["position"];
  /** Toasts sent to this toaster come to no other. */
  readonly id?: string;
}

/** Where toasts appear. Each page has one. */
export function ProductToaster({ locale, position = "top-right", id }: ProductToasterProps) {
  // `id` is left out when undefined, instead of being passed as a prop without a value.
  return (
    <Toaster
      position={position}
      icons={icons}
      containerAriaLabel={createTranslator(locale)("common.notifications")}
      toastOptions={{ unstyled: true, classNames }}
      {...(id === undefined ? {} : { id })}
    />
  );
}
