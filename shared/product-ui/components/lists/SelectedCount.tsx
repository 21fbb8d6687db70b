import { useTranslate } from "../../i18n/useTranslate.ts";

/** Stands before the actions on a table's selected rows. */
export function SelectedCount({ count }: { readonly count: number }) {
  const t = useTranslate();
  return <span className="text-sm text-muted">{t("common.selectedCount", { count })}</span>;
}
