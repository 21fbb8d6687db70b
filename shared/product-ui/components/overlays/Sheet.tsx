/*
 * Shows a dialog as a full-height panel at the right edge. Closing by Escape, the corner button or
 * a click outside goes through the `close` of `useTypedTexts`. Apart from that, the panel notes
 * for itself whether anything was entered, and from then on ignores clicks outside.
 */
import { useRef, type FormEvent, type ReactNode } from "react";
import { cn } from "../cn.ts";
import { SavingContext } from "../forms/Input.tsx";
import {
  Dialog,
  DialogBody,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from "./Dialog.tsx";
import { useTypedTexts } from "./useTypedTexts.ts";

/**
 * Upper limits: in a narrow window the surface's own width still leaves 3rem of the page free on
 * the left.
 */
const widths = { default: "max-w-120", large: "max-w-180", wide: "max-w-250" };

interface SheetProps {
  /**
   * True by default, so a sheet can also be shown just by mounting it.
   */
  readonly open?: boolean;
  readonly title: ReactNode;
  readonly description?: ReactNode;
  readonly size?: keyof typeof widths;
  readonly footer?: ReactNode;
  /** Its fields are to be saved, so what is typed there isn't dropped unasked. */
  readonly isForm?: boolean;
  readonly bodyClassName?: string;
  readonly onClose: () => void;
  readonly children: ReactNode;
}

/**
 * Typing in a search field only filters, so there is nothing to lose by closing.
 */
const isSearch = ({ target }: FormEvent) => target instanceof HTMLInputElement && target.type === "search";

/**
 * A panel over the window's right side, for details and edits too long for a dialog. A click outside does not
 * discard what has been typed.
 */
export function Sheet({
  open = true,
  title,
  description,
  size = "default",
  footer,
  isForm = false,
  bodyClassName,
  onClose,
  children,
}: SheetProps) {
  const { area, close } = useTypedTexts({ isForm, isSaving: false, onClose });
  // A ref, as it is read when a click comes and changes nothing on screen. It stays true even if
  // the text is deleted again, until the sheet unmounts.
  const wasEdited = useRef(false);
  return (
    <Dialog open={open} onOpenChange={() => void close()}>
      <DialogContent
        data-variant="sheet"
        data-form={isForm || undefined}
        onInput={(event) => {
          wasEdited.current ||= !isSearch(event);
        }}
        onInteractOutside={(event) => wasEdited.current && event.preventDefault()}
        className={cn(
          "mr-0 h-full max-h-none rounded-none border-y-0 border-r-0 animate-slide-in",
          widths[size],
        )}
      >
        <DialogHeader className="border-b border-line pb-4">
          <DialogTitle>{title}</DialogTitle>
          {description && <DialogDescription>{description}</DialogDescription>}
        </DialogHeader>
        <DialogBody {...area} className={cn("py-5", bodyClassName)}>
          <SavingContext value={isForm ? false : undefined}>{children}</SavingContext>
        </DialogBody>
        {footer && <DialogFooter className="border-t border-line py-3">{footer}</DialogFooter>}
      </DialogContent>
    </Dialog>
  );
}
