/*
 * Ties the shared usage page to the current workspace: reports are asked for with its id, and
 * links go through the shell's navigation. The way to the model prices is offered only to roles
 * that may manage the workspace; others get no handler.
 */
import { canManageWorkspace } from "@corvane/client-sdk/identity/workspaceRules.ts";
import { settingsTabRoute } from "@corvane/client-sdk/productSettings/tabs.ts";
import { useLocale } from "@corvane/product-ui/i18n/useTranslate.ts";
import { ProductUsagePage } from "@corvane/product-ui/usage/ProductUsagePage.tsx";
import { useBridge, useWorkspace } from "../data/pageContext.ts";
import { useNavigation } from "../shell/context.ts";

export function UsagePage() {
  const { usage } = useBridge();
  const { id, role } = useWorkspace();
  const { navigate } = useNavigation();
  return (
    <ProductUsagePage
      locale={useLocale()}
      scopeKey={id}
      loadReport={(query) => usage.report(id, query)}
      onOpenBilling={() => void navigate("/billing")}
      onSetPrices={canManageWorkspace(role) ? () => void navigate(settingsTabRoute("ai-models")) : undefined}
    />
  );
}
