import { useRef, type FormEvent, type ReactNode } from "react";
import { flushSync } from "react-dom";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { Button } from "../buttons/Button.tsx";
import { keepOpenWhileComposing } from "../forms/composition.ts";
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
import { useConfirm } from "./useConfirm.tsx";

interface FormDialogProps {
  readonly title: string;
  readonly description?: ReactNode;
  readonly size?: DialogContentProps["size"];
  readonly submitLabel?: string;
  readonly submitDisabled?: boolean;
  readonly dangerous?: boolean;
  readonly busy?: boolean;
  readonly error?: string | undefined;
  readonly onSubmit: () => void;
  readonly onClose: () => void;
  readonly children: ReactNode;
}

/** A short edit, open while it is mounted. A click outside does not discard what has been typed, and Escape asks first. */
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
  const confirm = useConfirm();
  /** A name is soon typed again, a longer text isn't. */
  const holdsText = useRef(false);
  function noteText({ target, currentTarget }: FormEvent<HTMLFormElement>) {
    if (target instanceof HTMLTextAreaElement && currentTarget.contains(target))
      holdsText.current = target.value.trim() !== "";
  }
  async function discard() {
    const question = { title: t("skills.detail.discardTitle"), confirmLabel: t("skills.detail.discard") };
    if (await confirm({ ...question, dangerous: true })) onClose();
  }
  return (
    <Dialog open onOpenChange={() => busy || onClose()}>
      <DialogContent
        size={size}
        onInteractOutside={(event) => event.preventDefault()}
        onEscapeKeyDown={(event) => {
          keepOpenWhileComposing(event);
          if (busy || event.defaultPrevented || !holdsText.current) return;
          event.preventDefault();
          void discard();
        }}
      >
        <form
          onInput={noteText}
          className="flex min-h-0 grow flex-col"
          onSubmit={(event) => {
            event.preventDefault();
            // React events cross portals, and this dialog may be rendered inside another form.
            event.stopPropagation();
            if (busy || submitDisabled) return;
            flushSync(onSubmit);
            event.currentTarget.querySelector<HTMLElement>("[aria-invalid=true]")?.focus();
          }}
        >
          <DialogHeader>
            <DialogTitle>{title}</DialogTitle>
            {description && <DialogDescription>{description}</DialogDescription>}
          </DialogHeader>
          <DialogBody>{children}</DialogBody>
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
