import { isLoopback } from "@corvane/client-sdk/validation/values.ts";
import { useQuery } from "@corvane/product-ui/data/useQuery.ts";
import { useBridge, useWorkspace } from "../data/pageContext.ts";
import { useShell } from "../shell/context.ts";

/**
 * Whether the workspace has a cloud sandbox. A local platform has one only for workspaces that were made on its own
 * computer: to the others the choice is shown as refused, with this reason.
 */
export function useCloudSandbox(): { readonly isAvailable: boolean; readonly isRefused: boolean } {
  const { workbench } = useBridge();
  const { id, role } = useWorkspace();
  const apiUrl = URL.parse(useShell().applicationInfo?.apiUrl ?? "");
  const { data } = useQuery({
    key: ["workbench", "cloudSandboxAvailable"],
    load: () => workbench.cloudSandboxAvailable(id),
  });
  return {
    isAvailable: data === true,
    isRefused: data === false && role !== "VIEWER" && apiUrl !== null && isLoopback(apiUrl),
  };
}
