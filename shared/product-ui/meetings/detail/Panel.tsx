/*
 * Gives a panel its title bar, close button and keyboard focus handling. Whether it is open is up
 * to the caller: the panel only calls onClose and reacts to the open value it is given.
 */
import X from "lucide-react/icons/x";
import { useEffect, useRef, type ReactNode } from "react";
import { IconButton } from "../../components/buttons/IconButton.tsx";
import { cn } from "../../components/cn.ts";
import { isComposing } from "../../components/forms/composition.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";

interface PanelProps {
  readonly title: string;
  /**
   * Left out by callers that mount the panel only when needed. With false the panel is hidden, but
   * its children keep their state.
   */
  readonly open?: boolean;
  readonly onClose: () => void;
  readonly children: ReactNode;
}

/** Covers the minutes. Escape closes it and returns the focus. */
export function Panel({ title, open = true, onClose, children }: PanelProps) {
  const t = useTranslate();
  const root = useRef<HTMLElement>(null);
  useEffect(() => {
    if (!open) return;
    // Must be read before the focus moves, or the panel would remember its own field.
    const opener = document.activeElement as HTMLElement | null;
    const panel = root.current;
    // The first text field gets the focus, else the section itself, which tabIndex -1 makes
    // focusable.
    (panel?.querySelector<HTMLElement>("textarea, input") ?? panel)?.focus();
    // Focus goes back only if it is still in the panel or has fallen to the body; a reader who has
    // moved on is not pulled back.
    return () => {
      if (panel?.contains(document.activeElement) || document.activeElement === document.body)
        opener?.focus();
    };
  }, [open]);
  return (
    <section
      ref={root}
      tabIndex={-1}
      aria-label={title}
      hidden={!open}
      className={cn("absolute inset-0 z-10 flex-col bg-surface outline-none", open && "flex")}
      onKeyDown={(event) => {
        // During text composition Escape belongs to the input method. Otherwise it is stopped
        // here, so that handlers further out do not close something as well.
        if (event.key !== "Escape" || isComposing(event)) return;
        event.stopPropagation();
        onClose();
      }}
    >
      <header className="flex shrink-0 items-center gap-2 px-5 py-3">
        <h2 className="min-w-0 grow truncate font-semibold">{title}</h2>
        <IconButton icon={X} label={t("common.close")} onClick={onClose} />
      </header>
      {children}
    </section>
  );
}
