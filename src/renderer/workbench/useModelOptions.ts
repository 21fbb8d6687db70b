import { useEffect, useState } from "react";
import { useBridge, useWorkspace } from "../data/pageContext.ts";
import { useWorkbenchInitialization } from "./initialization.ts";
import { observeDesktopWorkbenchModels } from "./models.ts";

/** Read again on every return to the page: other members change the models too. */
export function useModelOptions(visible: boolean) {
  const { modelProviders } = useBridge();
  const { id, slug } = useWorkspace();
  const { models } = useWorkbenchInitialization();
  const [options, setOptions] = useState(() => models.peek() ?? []);
  useEffect(
    () => observeDesktopWorkbenchModels(modelProviders, models, id, slug, setOptions),
    [modelProviders, models, id, slug, visible],
  );
  return options;
}
