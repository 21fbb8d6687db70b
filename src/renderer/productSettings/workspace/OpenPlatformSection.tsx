/*
 * Shows the shared open platform page for the current workspace, sending each of its calls through
 * the bridge with the workspace id added.
 */
import {
  ProductOpenPlatformPage,
  type OpenPlatformTransport,
} from "@corvane/product-ui/productSettings/tokens/ProductOpenPlatformPage.tsx";
import { useBridge, useWorkspace } from "../../data/pageContext.ts";

export function DesktopOpenPlatformPanel() {
  const { productSettings } = useBridge();
  const { id } = useWorkspace();
  const transport = ((call) => productSettings.openPlatform(id, call)) as OpenPlatformTransport;
  return <ProductOpenPlatformPage transport={transport} workspaceId={id} />;
}
