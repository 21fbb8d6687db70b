import type { DevelopmentInputPort } from "@corvane/product-ui/quickCreate/RepositoryButton.tsx";
import { useBridge, useWorkspace } from "../data/pageContext.ts";

export function useDevelopmentInput(workItemId: string): DevelopmentInputPort {
  const { quickCreate } = useBridge();
  const { id } = useWorkspace();
  return {
    prepare: () => quickCreate.prepareDevelopmentInput(id),
    upload: (...consent) => quickCreate.uploadDevelopmentInput(id, workItemId, ...consent),
  };
}
