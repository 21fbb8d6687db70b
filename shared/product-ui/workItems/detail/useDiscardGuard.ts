import { useConfirm } from "../../components/overlays/useConfirm.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { useTabCloseGuard } from "../../shell/tabs/documentTab.ts";

/** Asks before the tab leaves text behind that is not saved. */
export function useDiscardGuard(dirty: boolean): void {
  const t = useTranslate();
  const confirm = useConfirm();
  useTabCloseGuard(dirty, () =>
    confirm({ title: t("work.detail.discardTitle"), confirmLabel: t("work.detail.discard"), dangerous: true }),
  );
}
