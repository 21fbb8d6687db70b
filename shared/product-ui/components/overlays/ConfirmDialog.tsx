/*
 * Puts a question over the page and reports the answer through callbacks. The caller owns the open
 * state: nothing here closes the dialog by itself, it goes once the caller passes `open` as false.
 * Escape and the cancel button arrive through `onOpenChange`, while the confirming buttons call
 * out directly, so the dialog can stay up to show a running action or its error.
 */
import * as AlertDialog from "radix-ui/alert-dialog";
import type { ComponentProps, ReactNode } from "react";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { Actions } from "../buttons/Actions.tsx";
import { Button } from "../buttons/Button.tsx";
import { cn } from "../cn.ts";
import { FormError } from "../forms/FormError.tsx";
import { dialogOverlayClass, dialogSurfaceClass } from "./Dialog.tsx";
import { useReturnFocus } from "./useReturnFocus.ts";
import { TabOverlay } from "./TabOverlay.tsx";

export interface ConfirmTexts {
  /** Names what is affected: "Delete “Weekly report”?" */
  readonly title: string;
  /**
   * Line breaks in a text are kept. Without a description the element is still rendered, but
   * hidden as it is empty.
   */
  readonly description?: ReactNode;
  readonly confirmLabel?: string;
  readonly cancelLabel?: string;
  /** The action takes something away. */
  readonly dangerous?: boolean;
  /** Confirms as well, but with more than most will want. */
  readonly dangerousChoice?: { readonly label: string; readonly onChoose: () => void };
}

interface ConfirmDialogProps extends ConfirmTexts {
  readonly open: boolean;
  /**
   * While true, neither Escape nor the cancel button reaches `onCancel`, so an action under way
   * isn't reported as cancelled.
   */
  readonly busy?: boolean;
  readonly error?: string | undefined;
  readonly onConfirm: () => void;
  readonly onCancel: () => void;
}

function Surface({ className, ...props }: ComponentProps<typeof AlertDialog.Content>) {
  // The hook is called in a component of its own, so that it belongs to the content inside the
  // portal and not to a dialog that is rendered closed.
  return (
    <AlertDialog.Content
      data-slot="alert-dialog-content"
      onCloseAutoFocus={useReturnFocus()}
      className={cn(dialogSurfaceClass, "max-w-104 overflow-y-auto px-6 py-5", className)}
      {...props}
    />
  );
}

/** Asks before something irreversible. Only its buttons and Escape close it. See also `useConfirm`. */
export function ConfirmDialog({
  open,
  title,
  description,
  confirmLabel,
  cancelLabel,
  dangerous = false,
  dangerousChoice,
  busy = false,
  error,
  onConfirm,
  onCancel,
}: ConfirmDialogProps) {
  const t = useTranslate();
  // A request to close comes as `next` being false. The confirming buttons are not
  // `AlertDialog.Action`, as that would also ask to close, and so call `onCancel` after a
  // confirmation.
  return (
    <AlertDialog.Root open={open} onOpenChange={(next) => next || busy || onCancel()}>
      <TabOverlay>
        <AlertDialog.Portal>
          <AlertDialog.Overlay data-slot="alert-dialog-overlay" className={dialogOverlayClass} />
          <Surface className={cn(dangerousChoice && "max-w-120")}>
            <AlertDialog.Title className="text-lg font-semibold">{title}</AlertDialog.Title>
            <AlertDialog.Description asChild>
              <div className="mt-2 whitespace-pre-line text-muted empty:hidden">{description}</div>
            </AlertDialog.Description>
            <FormError text={error} className="mt-3" />
            <Actions>
              <AlertDialog.Cancel asChild>
                <Button disabled={busy}>{cancelLabel ?? t("common.cancel")}</Button>
              </AlertDialog.Cancel>
              {dangerousChoice && (
                <Button
                  tone="danger"
                  disabled={busy}
                  onClick={() => {
                    // The choice comes first, so that `onConfirm` can read what it recorded, in a
                    // ref for example. State set here is not yet visible to the `onConfirm` of
                    // this render.
                    dangerousChoice.onChoose();
                    onConfirm();
                  }}
                >
                  {dangerousChoice.label}
                </Button>
              )}
              <Button tone={dangerous ? "danger" : "primary"} busy={busy} onClick={onConfirm}>
                {confirmLabel ?? t("common.confirm")}
              </Button>
            </Actions>
          </Surface>
        </AlertDialog.Portal>
      </TabOverlay>
    </AlertDialog.Root>
  );
}
