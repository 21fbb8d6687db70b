/*
 * Narrows what callers may pass to a toast and builds one ready-made kind. One list of option
 * names yields both the type and the runtime filter, so the two can't drift apart. The action
 * toast goes straight to `productToast` without that filter.
 */
import type { ExternalToast } from "sonner";
import { productToast } from "./ProductToaster.tsx";

const TOAST_OPTIONS = [
  "dismissible",
  "description",
  "id",
  "duration",
  "position",
  "toasterId",
  "action",
  "cancel",
] as const;

export type ProductToastOptions = Pick<ExternalToast, (typeof TOAST_OPTIONS)[number]>;

/**
 * Copies only the listed options that are set: `{ id: "a", duration: undefined, className: "x" }`
 * gives `{ id: "a" }`. Without the undefined keys, spreading the result can't blank out a default.
 */
export function pickToastOptions(options: ExternalToast | undefined): ProductToastOptions | undefined {
  if (!options) return undefined;
  return Object.fromEntries(
    TOAST_OPTIONS.filter((name) => options[name] !== undefined).map((name) => [name, options[name]]),
  );
}

interface ActionToastOptions {
  /**
   * Also the stem of the preview's class: `invite` gives `invite__preview`, so pass a single class
   * name.
   */
  readonly className: string;
  readonly titleClassName?: string;
  readonly toasterId?: string;
  /** Milliseconds, where the usual few seconds are too short. */
  readonly duration?: number;
}

/** An information toast with a three-line preview and one button. */
export function showActionToast(
  title: string,
  description: string,
  action: { readonly label: string; readonly onClick: () => void },
  { className, titleClassName, toasterId, duration }: ActionToastOptions,
): string | number {
  return productToast.info(title, {
    action,
    className,
    classNames: { content: "min-w-0 flex-1", actionButton: "shrink-0", title: titleClassName },
    description: (
      <span className={`${className}__preview line-clamp-3 wrap-anywhere whitespace-pre-wrap`}>
        {description}
      </span>
    ),
    toasterId,
    ...(duration !== undefined && { duration }),
  });
}
