import { useConfirm } from "../../components/overlays/useConfirm.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { useTabCloseGuard } from "./documentTab.ts";

/** Asks before a key or link that nobody can show again goes with its page. */
export function useShownOnce(isShown = true): void {
  const t = useTranslate();
  const confirm = useConfirm();
  const ask = () =>
    confirm({
      title: t("common.shownOnce.title"),
      description: t("common.shownOnce.description"),
      confirmLabel: t("work.attachments.leave.confirm"),
      dangerous: true,
    });
  useTabCloseGuard(isShown, ask, { question: "shownOnce" });
}
