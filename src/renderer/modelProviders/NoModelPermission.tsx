/*
 * Shows a locked empty state with translated texts in place of model settings that the viewer's
 * role may not manage.
 */
import { EmptyState } from "@corvane/product-ui/components/feedback/EmptyState.tsx";
import { useTranslate } from "@corvane/product-ui/i18n/useTranslate.ts";
import Lock from "lucide-react/icons/lock";

export function NoModelPermission() {
  const t = useTranslate();
  return (
    <EmptyState
      icon={Lock}
      title={t("desktop.models.noPermission")}
      description={t("desktop.models.noPermissionDescription")}
    />
  );
}
