/*
 * Binds the host's development input calls to one work item. A file that already carries the
 * package's name is what makes `replacesOther` true.
 */
import { DEVELOPMENT_PACKAGE_NAME } from "@corvane/client-sdk/quickCreate/development.ts";
import type { WorkItemFile } from "@corvane/client-sdk/workItems/records.ts";
import type { DevelopmentInputPort } from "@corvane/product-ui/quickCreate/RepositoryButton.tsx";
import { useWorkspaceBridge } from "../data/pageContext.ts";

export function useDevelopmentInput(
  workItemId: string,
  files: readonly WorkItemFile[],
): DevelopmentInputPort {
  const { quickCreate } = useWorkspaceBridge();
  return {
    replacesOther: files.some(({ fileName }) => fileName === DEVELOPMENT_PACKAGE_NAME),
    prepare: () => quickCreate.prepareDevelopmentInput(),
    // The consent arguments are passed on unchanged behind the item's id, which preparing does
    // without.
    upload: (...consent) => quickCreate.uploadDevelopmentInput(workItemId, ...consent),
  };
}
