import {
  availableWorkbenchModelOptions,
  type WorkbenchModelOption,
} from "@corvane/client-sdk/modelProviders/options.ts";
import { useReconnections } from "@corvane/product-ui/data/reconnection.ts";
import { useEffect, useState } from "react";
import { useBridge, useWorkspace } from "../data/pageContext.ts";
import { useWorkbenchInitialization, type WorkbenchInitialization } from "./initialization.ts";
import { observeDesktopWorkbenchModels } from "./models.ts";

/** Read again on every return to the page: other members change the models too. */
export const useModelOptions = (visible: boolean) =>
  useObservedModels(useWorkbenchInitialization().models, visible);

/** For a window without the workbench, which keeps a cache of its own. */
export function useObservedModels(models: WorkbenchInitialization["models"], visible = true) {
  const { modelProviders } = useBridge();
  const { id, slug } = useWorkspace();
  const [options, setOptions] = useState(() => models.peek() ?? []);
  const reconnections = useReconnections();
  useEffect(
    () => observeDesktopWorkbenchModels(modelProviders, models, id, slug, setOptions),
    [modelProviders, models, id, slug, visible, reconnections],
  );
  return options;
}

/** What the composer has to know beside the options that it shows. */
export const useModelKnowledge = (options: readonly WorkbenchModelOption[]) =>
  useKnowledgeOf(useWorkbenchInitialization().models, options);

/** For a window without the workbench. */
export function useKnowledgeOf(
  models: WorkbenchInitialization["models"],
  options: readonly WorkbenchModelOption[],
) {
  const { modelProviders } = useBridge();
  const { id } = useWorkspace();
  const known = models.peek();
  return {
    // Another part of the window may have read them first.
    knowsModels: known !== undefined && (options.length > 0 || known.length === 0),
    loadModels: () =>
      models.load(async () => availableWorkbenchModelOptions(await modelProviders.available(id))),
  };
}
