/*
 * Loads what the settings of the unified to-dos need and hands it to the shared panel. The
 * overview and the available models are asked for together, under a key that is new for each
 * mount. Until there is data, an empty panel with the same title shows the state of the loading.
 */
import { availableWorkbenchModelOptions } from "@corvane/client-sdk/modelProviders/options.ts";
import { useQuery } from "@corvane/product-ui/data/useQuery.ts";
import { UnifiedTodoSettingsPanel } from "@corvane/product-ui/externalTodos/settings/UnifiedTodoSettingsPanel.tsx";
import { useTranslate } from "@corvane/product-ui/i18n/useTranslate.ts";
import {
  ProductSettingsPanel,
  SettingsLoadState,
} from "@corvane/product-ui/productSettings/ProductSettingsPanel.tsx";
import { useState } from "react";
import { useWorkspaceBridge } from "../data/pageContext.ts";

export function UnifiedTodoSettingsSection() {
  const t = useTranslate();
  const { productSettings, modelProviders, quickCreate } = useWorkspaceBridge();
  // The panel keeps its own copy, so each visit begins with what is stored by then.
  const [openedAt] = useState(Date.now);
  const loaded = useQuery({
    key: ["unifiedTodos", "overview", openedAt],
    async load() {
      // `allSettled` keeps the two apart. Without the overview there is nothing to edit, so its
      // failure fails the query; without the providers the panel still opens, only with no models
      // to choose from.
      const [overview, providers] = await Promise.allSettled([
        productSettings.getUnifiedTodoOverview(),
        modelProviders.available(),
      ]);
      if (overview.status === "rejected") throw overview.reason;
      const options = providers.status === "fulfilled" ? availableWorkbenchModelOptions(providers.value) : [];
      return { overview: overview.value, modelOptions: options };
    },
  });
  if (loaded.data)
    return (
      <UnifiedTodoSettingsPanel
        {...loaded.data}
        api={productSettings}
        loadAgents={quickCreate.loadActorPage}
      />
    );
  return (
    <ProductSettingsPanel title={t("settings.unifiedTodos.title")}>
      <SettingsLoadState query={loaded}>{() => undefined}</SettingsLoadState>
    </ProductSettingsPanel>
  );
}
