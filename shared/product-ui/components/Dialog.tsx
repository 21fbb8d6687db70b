/*
 * Shows a modal dialog with a title, an optional description, the caller's content and an optional
 * close button in its corner. Whether it is open is the caller's state: Radix reports each wish to
 * close, this becomes `onClose`, and the dialog stays until `open` turns false. The overlay and
 * panel classes are exported, so that another overlay can look the same.
 */
import X from "lucide-react/icons/x";
import * as DialogPrimitive from "radix-ui/dialog";
import type { ReactNode } from "react";
import { Button } from "./Button.tsx";

export const overlayClass = "fixed inset-0 z-50 bg-scrim animate-fade";

/**
 * Sets no maximum width; `widths` adds it. Taking off 3rem leaves 1.5rem free on either side of a
 * narrow screen, and content that is too high scrolls within the panel.
 */
export const dialogClass =
  "fixed top-1/2 left-1/2 z-50 max-h-[calc(100%-3rem)] w-[calc(100%-3rem)] -translate-1/2 overflow-y-auto rounded-xl border border-line bg-raised p-6 shadow-overlay outline-none animate-appear";

const widths = { small: "max-w-96", default: "max-w-120", large: "max-w-180" };

interface DialogProps {
  readonly open: boolean;
  /** Called when the user wants it closed: by Escape, a press beside it or its button. */
  readonly onClose: () => void;
  readonly title: string;
  readonly description?: ReactNode;
  /** Names the button that closes it; without one it has none. */
  readonly closeLabel?: string;
  readonly width?: keyof typeof widths;
  readonly children?: ReactNode;
}

export function Dialog({
  open,
  onClose,
  title,
  description,
  closeLabel,
  width = "default",
  children,
}: DialogProps) {
  // A `next` of true is dropped, and false calls `onClose`. Without a description,
  // aria-describedby is passed as an explicit undefined, which is how Radix learns that none is
  // meant; it would warn in development otherwise. The title's right padding keeps long titles
  // from running under the close button.
  return (
    <DialogPrimitive.Root open={open} onOpenChange={(next) => next || onClose()}>
      <DialogPrimitive.Portal>
        <DialogPrimitive.Overlay data-slot="dialog-overlay" className={overlayClass} />
        <DialogPrimitive.Content
          data-slot="dialog-content"
          className={`${dialogClass} ${widths[width]}`}
          {...(description === undefined ? { "aria-describedby": undefined } : {})}
        >
          <DialogPrimitive.Title className="pr-8 text-lg font-semibold">{title}</DialogPrimitive.Title>
          {description !== undefined && (
            <DialogPrimitive.Description className="mt-1 text-muted">
              {description}
            </DialogPrimitive.Description>
          )}
          {children}
          {closeLabel !== undefined && (
            <DialogPrimitive.Close asChild>
              <Button
                tone="ghost"
                size="compact"
                iconOnly
                aria-label={closeLabel}
                className="absolute top-5 right-5 text-muted"
              >
                <X aria-hidden="true" className="size-4.5" />
              </Button>
            </DialogPrimitive.Close>
          )}
        </DialogPrimitive.Content>
      </DialogPrimitive.Portal>
    </DialogPrimitive.Root>
  );
}

/** The buttons at the end of a dialog or form; the one that goes on stands last. */
export function Actions({
  className = "",
  children,
}: {
  readonly className?: string;
  readonly children: ReactNode;
}) {
  // Wraps in a narrow dialog, so buttons with long labels move to another row.
  return <div className={`mt-6 flex flex-wrap justify-end gap-2.5 ${className}`}>{children}</div>;
}
