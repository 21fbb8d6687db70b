/*
 * Draws the bar at the top of a preview pane: the caller's children come first, and a close button
 * follows them only when `onClose` is given.
 */
import X from "lucide-react/icons/x";
import type { ReactNode } from "react";
import { IconButton } from "../components/buttons/IconButton.tsx";
import { useTranslate } from "../i18n/useTranslate.ts";

export function PaneHeader({
  children,
  onClose,
}: {
  readonly children: ReactNode;
  readonly onClose?: (() => void) | undefined;
}) {
  const t = useTranslate();
  return (
    <header className="flex h-12 shrink-0 items-center gap-1 border-b border-line pr-2 pl-4">
      {children}
      {onClose && <IconButton size="compact" icon={X} label={t("common.close")} onClick={onClose} />}
    </header>
  );
}
