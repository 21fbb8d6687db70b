/*
 * Draws the bar's back button on the left, the open and close buttons on the right, and whatever
 * it is given in between.
 */
import ArrowLeft from "lucide-react/icons/arrow-left";
import Maximize from "lucide-react/icons/maximize-2";
import X from "lucide-react/icons/x";
import type { ReactNode } from "react";
import { IconButton } from "../../components/buttons/IconButton.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";

/**
 * A callback that is missing or undefined also removes its button.
 */
export interface FrameActions {
  readonly onBack?: (() => void) | undefined;
  readonly onOpenPage?: (() => void) | undefined;
  readonly onClose?: (() => void) | undefined;
}

/** The bar that the detail has in every state. */
export function HeaderBar({
  onBack,
  onOpenPage,
  onClose,
  children,
}: FrameActions & { readonly children?: ReactNode }) {
  const t = useTranslate();
  // Without children an empty block grows to keep the right-hand buttons at the edge; children
  // that are given have to grow by themselves.
  return (
    <div className="flex h-12 shrink-0 items-center gap-1 border-b border-line px-3">
      {onBack && <IconButton icon={ArrowLeft} label={t("common.back")} onClick={onBack} />}
      {children ?? <div className="grow" />}
      {onOpenPage && <IconButton icon={Maximize} label={t("work.detail.openPage")} onClick={onOpenPage} />}
      {onClose && <IconButton icon={X} label={t("common.close")} onClick={onClose} />}
    </div>
  );
}
