/*
 * Works out which available models have no price and passes their display names to the shared
 * notice, together with the way to set prices. The query covers the whole workspace and its key
 * leaves the worker out. The choice for one worker is made afterwards, on each render.
 */
import type { Agent } from "@corvane/client-sdk/agents/workers.ts";
import { availableWorkbenchModelOptions } from "@corvane/client-sdk/modelProviders/options.ts";
import { isPriced } from "@corvane/client-sdk/modelProviders/pricing.ts";
import { ownValue } from "@corvane/client-sdk/validation/values.ts";
import { useQuery } from "@corvane/product-ui/data/useQuery.ts";
import { useTranslate } from "@corvane/product-ui/i18n/useTranslate.ts";
import { UnpricedModels } from "@corvane/product-ui/usage/UnpricedModels.tsx";
import { useWorkspace, useWorkspaceBridge } from "../data/pageContext.ts";
import { onWorkspaceEvents } from "../realtime/invalidation.ts";
import { useConfigureModels } from "./useConfigureModels.ts";

interface UncountedModelsProps {
  /** Whose limit it is; otherwise anybody's with any model. */
  readonly worker?: Pick<Agent, "model">;
}

/** Stands by a limit in money, and says which models it can't count. */
export function UncountedModels({ worker }: UncountedModelsProps) {
  const t = useTranslate();
  const { modelProviders } = useWorkspaceBridge();
  const { id: workspaceId } = useWorkspace();
  const onSetPrices = useConfigureModels();
  // While loading, or after a failed load with no earlier data, the list is empty and no model is
  // named.
  const { data: unpriced = [] } = useQuery({
    key: ["modelProviders", "unpriced"],
    invalidateOn: [onWorkspaceEvents(workspaceId, ["model_provider"])],
    async load() {
      const [providers, prices] = await Promise.all([modelProviders.available(), modelProviders.prices()]);
      // A provider missing from the price table is read as an empty table, so the lookup of its
      // models doesn't fail.
      return availableWorkbenchModelOptions(providers).filter(
        ({ provider, model }) => !isPriced(ownValue(prices[provider] ?? {}, model)),
      );
    },
  });
  // Without a worker all unpriced models count. A worker with model "m" keeps the options whose
  // model is "m", and a worker with no model of its own keeps the default option, since that is
  // the one it would use.
  const models = unpriced.filter(
    ({ model, isDefault }) => !worker || (worker.model ? model === worker.model : isDefault),
  );
  return (
    <UnpricedModels models={models.map(({ displayName }) => displayName)} onSetPrices={onSetPrices}>
      {(names) => t("usage.uncounted", { models: names })}
    </UnpricedModels>
  );
}
