import type { DevelopmentInputPort } from "@corvane/product-ui/quickCreate/RepositoryButton.tsx";
import { useWorkspaceBridge } from "../data/pageContext.ts";

export function useDevelopmentInput(workItemId: string): DevelopmentInputPort {
  const { quickCreate } = useWorkspaceBridge();
  return {
    prepare: () => quickCreate.prepareDevelopmentInput(),
    upload: (...consent) => quickCreate.uploadDevelopmentInput(workItemId, ...consent),
  };
}
