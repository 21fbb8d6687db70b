/*
 * Builds the modal dialog and the parts it is laid out from. `DialogContent` draws the scrim and
 * the surface in a portal, and the surface is a column: header and footer keep their height while
 * the body between them shrinks and scrolls. The class strings for scrim and surface are exported
 * so that other kinds of dialog look the same.
 */
import X from "lucide-react/icons/x";
import * as DialogPrimitive from "radix-ui/dialog";
import type { ComponentProps } from "react";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { Button } from "../buttons/Button.tsx";
import { cn } from "../cn.ts";
import { keepOpenWhileComposing } from "../forms/composition.ts";
import { useReturnFocus } from "./useReturnFocus.ts";
import { TabOverlay } from "./TabOverlay.tsx";

export const Dialog = DialogPrimitive.Root;

export const dialogOverlayClass = "fixed inset-0 z-50 bg-scrim animate-fade";

/**
 * `inset-0` with `m-auto` and a fitted height centres the surface. Taking 3rem off both measures
 * leaves at least 1.5rem free on each side.
 */
export const dialogSurfaceClass =
  "fixed inset-0 z-50 m-auto flex h-fit max-h-[calc(100%-3rem)] w-[calc(100%-3rem)] flex-col rounded-xl border border-line bg-raised shadow-overlay outline-none animate-appear";

/**
 * Upper limits, as the width itself comes from `dialogSurfaceClass`. `full` sets no limit, so it
 * takes the window's width less 3rem.
 */
const sizes = {
  small: "max-w-104",
  default: "max-w-130",
  large: "max-w-180",
  wide: "max-w-250",
  full: "h-full",
};

export interface DialogContentProps extends ComponentProps<typeof DialogPrimitive.Content> {
  readonly size?: keyof typeof sizes;
  readonly closeLabel?: string;
}

/** Mounted only while the dialog is open. */
function Surface({
  size = "default",
  closeLabel,
  className,
  onInteractOutside,
  children,
  ...rest
}: DialogContentProps) {
  const t = useTranslate();
  // `rest` is spread last, so a caller's `onEscapeKeyDown` or `onCloseAutoFocus` replaces the one
  // here. `onInteractOutside` is taken out beforehand, so that the caller's runs in addition.
  return (
    <DialogPrimitive.Content
      data-slot="dialog-content"
      onEscapeKeyDown={keepOpenWhileComposing}
      onCloseAutoFocus={useReturnFocus()}
      onInteractOutside={(event) => {
        // Toasts are drawn outside of the dialog, so pressing one would count as a click outside
        // and close it.
        if ((event.target as Element).closest("[data-sonner-toaster]")) event.preventDefault();
        onInteractOutside?.(event);
      }}
      className={cn(dialogSurfaceClass, sizes[size], className)}
      {...rest}
    >
      {children}
      <DialogPrimitive.Close asChild>
        <Button
          iconOnly
          icon={X}
          tone="ghost"
          size="compact"
          aria-label={closeLabel ?? t("common.close")}
          className="absolute top-4.5 right-4 text-muted hover:text-ink"
        />
      </DialogPrimitive.Close>
    </DialogPrimitive.Content>
  );
}

/** Holds a `DialogHeader`, a scrolling `DialogBody` and a `DialogFooter`. */
export function DialogContent(props: DialogContentProps) {
  return (
    <TabOverlay>
      <DialogPrimitive.Portal>
        <DialogPrimitive.Overlay data-slot="dialog-overlay" className={dialogOverlayClass} />
        <Surface {...props} />
      </DialogPrimitive.Portal>
    </TabOverlay>
  );
}

/**
 * The wide right padding keeps a long title clear of the close button, which is positioned over
 * this corner.
 */
export const DialogHeader = ({ className, ...rest }: ComponentProps<"div">) => (
  <div
    data-slot="dialog-header"
    className={cn("grid shrink-0 gap-1 pt-5 pr-14 pb-3 pl-6", className)}
    {...rest}
  />
);

export const DialogTitle = ({ className, ...rest }: DialogPrimitive.DialogTitleProps) => (
  <DialogPrimitive.Title className={cn("text-lg font-semibold", className)} {...rest} />
);

export const DialogDescription = ({ className, ...rest }: DialogPrimitive.DialogDescriptionProps) => (
  <DialogPrimitive.Description className={cn("text-muted", className)} {...rest} />
);

/**
 * Without `min-h-0` a flex child doesn't shrink below its content, and the dialog would overflow
 * instead of this part scrolling. With no footer `div` after it, the body adds the bottom padding
 * itself.
 */
export const DialogBody = ({ className, ...rest }: ComponentProps<"div">) => (
  <div
    data-slot="dialog-body"
    className={cn("min-h-0 grow overflow-y-auto px-6 py-1 last-of-type:pb-6", className)}
    {...rest}
  />
);

/** The confirming button stands last. */
export const DialogFooter = ({ className, ...rest }: ComponentProps<"div">) => (
  <div
    data-slot="dialog-footer"
    className={cn("flex shrink-0 flex-wrap items-center justify-end gap-2 px-6 pt-3 pb-5", className)}
    {...rest}
  />
);
