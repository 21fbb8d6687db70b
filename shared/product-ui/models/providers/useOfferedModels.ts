import { useEffect, useEffectEvent, useState } from "react";
import type { ModelProviderActionResult } from "../records.ts";

const TYPING_PAUSE_MS = 500;

/**
 * What a provider offers to a form's key, loaded once the form is complete and typing pauses. `key` is what the list
 * depends on; without one nothing is loaded.
 */
export function useOfferedModels(key: string | undefined, load: () => Promise<ModelProviderActionResult>) {
  const [loaded, setLoaded] = useState<{
    readonly key: string;
    readonly result: ModelProviderActionResult;
  }>();
  const loadLatest = useEffectEvent(load);
  useEffect(() => {
    if (key === undefined) return undefined;
    let isCurrent = true;
    const timer = setTimeout(() => {
      void loadLatest().then((result) => isCurrent && setLoaded({ key, result }));
    }, TYPING_PAUSE_MS);
    return () => {
      isCurrent = false;
      clearTimeout(timer);
    };
  }, [key]);
  const result = loaded?.key === key ? loaded?.result : undefined;
  return {
    isLoading: key !== undefined && !result,
    models: result?.models ?? [],
    failure: result?.kind === "error" ? result : undefined,
  };
}
