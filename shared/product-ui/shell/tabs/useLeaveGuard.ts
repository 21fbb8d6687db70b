import { useConfirm } from "../../components/overlays/useConfirm.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { useTabCloseGuard } from "./documentTab.ts";

/**
 * Asks before unsaved changes are lost with the tab, or by the returned function. `isSaving` lasts until the page shows
 * what was saved. Forms needn't call it: `useSharedEdit`, `FormDialog`, `Sheet` and `SaveBar` do.
 */
export function useLeaveGuard(isDirty: boolean, isSaving = false): (leave: () => void) => Promise<void> {
  const confirmDiscard = useConfirmDiscard();
  useTabCloseGuard(isDirty, (isSlow) => (isDirty && (isSlow || !isSaving) ? confirmDiscard() : undefined));
  return async (leave) => {
    if (!isDirty || (await confirmDiscard())) leave();
  };
}

export function useConfirmDiscard(): () => Promise<boolean> {
  const t = useTranslate();
  const confirm = useConfirm();
  return () =>
    confirm({
      title: t("skills.detail.discardTitle"),
      confirmLabel: t("skills.detail.discard"),
      dangerous: true,
    });
}
