/*
 * Renders the labs settings tab as a titled panel holding nothing but a translated status message
 * with an icon, so it loads no data and keeps no state.
 */
import { EmptyState } from "@corvane/product-ui/components/feedback/EmptyState.tsx";
import { useTranslate } from "@corvane/product-ui/i18n/useTranslate.ts";
import { ProductSettingsPanel } from "@corvane/product-ui/productSettings/ProductSettingsPanel.tsx";
import FlaskConical from "lucide-react/icons/flask-conical";

export function LabsSection() {
  const t = useTranslate();
  return (
    <ProductSettingsPanel title={t("settings.labs")}>
      <EmptyState
        role="status"
        icon={FlaskConical}
        title={t("settings.labs.description")}
        className="grow-0"
      />
    </ProductSettingsPanel>
  );
}
