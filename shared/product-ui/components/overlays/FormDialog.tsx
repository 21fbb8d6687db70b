import { useState, type ReactNode } from "react";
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

/** Notes what each longer text was before it is first changed. A name is soon typed again, a longer text isn't. */
function noteTexts(form: HTMLFormElement | null, texts: Map<HTMLTextAreaElement, string>) {
  const note = ({ target }: Event) => {
    if (target instanceof HTMLTextAreaElement && !texts.has(target)) texts.set(target, target.value);
  };
  form?.addEventListener("beforeinput", note);
  return () => form?.removeEventListener("beforeinput", note);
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
  const [texts] = useState(() => new Map<HTMLTextAreaElement, string>());
  const holdsText = () => [...texts].some(([{ value }, before]) => value.trim() !== "" && value !== before);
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
          if (busy || event.defaultPrevented || !holdsText()) return;
          event.preventDefault();
          void discard();
        }}
      >
        <form
          ref={(form) => noteTexts(form, texts)}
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
