/*
 * Puts a form into a dialog and takes it through editing, saving and failing. The parent shows it
 * by mounting it and removes it in answer to `onClose`. `useTypedTexts` supplies the props for the
 * form element and the `close` that Escape and the corner button go through. During a save `busy`
 * stops closing and submitting, and choices in the body are held.
 */
import type { KeyboardEvent, ReactNode, SyntheticEvent } from "react";
import { flushSync } from "react-dom";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { Button } from "../buttons/Button.tsx";
import { SavingContext } from "../forms/Input.tsx";
import { FormError } from "../forms/FormError.tsx";
import {
  Dialog,
  DialogBody,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
  type DialogContentProps,
} from "./Dialog.tsx";
import { useTypedTexts } from "./useTypedTexts.ts";

interface FormDialogProps {
  readonly title: string;
  readonly description?: ReactNode;
  readonly size?: DialogContentProps["size"];
  readonly submitLabel?: string;
  readonly submitDisabled?: boolean;
  readonly dangerous?: boolean;
  readonly busy?: boolean;
  readonly error?: string | undefined;
  /**
   * Called synchronously. Errors that it puts into state right away are drawn before the focus is
   * moved, later ones are not looked for.
   */
  readonly onSubmit: () => void;
  readonly onClose: () => void;
  readonly children: ReactNode;
}

/**
 * Controls that change by a click or key. Text fields aren't among them, they learn of the save
 * from `SavingContext`.
 */
const CHOICES =
  "[role=switch], [role=checkbox], [role=radio], [role=combobox], [role=option], input:is([type=checkbox], [type=radio], [type=range])";

/**
 * Runs in the capture phase, so a control's own handlers never see the event. `closest` also finds
 * the control from a part of it, such as the thumb within a switch.
 */
function hold(event: SyntheticEvent): void {
  if (!(event.target instanceof Element && event.target.closest(CHOICES))) return;
  event.preventDefault();
  event.stopPropagation();
}

/** What is chosen during a save would be lost with the form, as what is typed. */
const HELD = {
  onClickCapture: hold,
  onPointerDownCapture: hold,
  // Tab changes no choice, so the focus can still move on during a save.
  onKeyDownCapture(event: KeyboardEvent) {
    if (event.key !== "Tab") hold(event);
  },
};

/**
 * A short edit, open while it is mounted. A click outside does not discard what has been typed, and what else closes it
 * or its page asks first.
 */
export function FormDialog({
  title,
  description,
  size,
  submitLabel,
  submitDisabled = false,
  dangerous = false,
  busy = false,
  error,
  onSubmit,
  onClose,
  children,
}: FormDialogProps) {
  const t = useTranslate();
  const { area, close } = useTypedTexts({ isForm: true, isSaving: busy, onClose });
  // `open` is fixed, so a request to close has no effect until the parent unmounts the dialog.
  return (
    <Dialog open onOpenChange={() => busy || void close()}>
      <DialogContent size={size} onInteractOutside={(event) => event.preventDefault()}>
        <form
          {...area}
          className="flex min-h-0 grow flex-col"
          onSubmit={(event) => {
            event.preventDefault();
            // React events cross portals, and this dialog may be rendered inside another form.
            event.stopPropagation();
            // A form can be submitted by Enter as well as by its button, so the state is checked
            // here too.
            if (busy || submitDisabled) return;
            // Draws at once what `onSubmit` has set. Otherwise the query below would still see the
            // fields without their `aria-invalid`.
            flushSync(onSubmit);
            event.currentTarget.querySelector<HTMLElement>("[aria-invalid=true]")?.focus();
          }}
        >
          <DialogHeader>
            <DialogTitle>{title}</DialogTitle>
            {description && <DialogDescription>{description}</DialogDescription>}
          </DialogHeader>
          <DialogBody {...(busy && HELD)}>
            <SavingContext value={busy}>{children}</SavingContext>
          </DialogBody>
          <FormError text={error} className="px-6 pt-1" />
          <DialogFooter>
            <Button disabled={busy} onClick={onClose}>
              {t("common.cancel")}
            </Button>
            <Button
              type="submit"
              tone={dangerous ? "danger" : "primary"}
              busy={busy}
              disabled={submitDisabled}
            >
              {submitLabel ?? t("common.save")}
            </Button>
          </DialogFooter>
        </form>
      </DialogContent>
    </Dialog>
  );
}
