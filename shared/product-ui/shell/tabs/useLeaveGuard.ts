import { useConfirm } from "../../components/overlays/useConfirm.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { useTabCloseGuard } from "./documentTab.ts";

/** Asks before unsaved changes are lost with the tab, or by the returned function. */
export function useLeaveGuard(isDirty: boolean): (leave: () => void) => Promise<void> {
  const confirmDiscard = useConfirmDiscard();
  useTabCloseGuard(isDirty, confirmDiscard);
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
