/*
 * Shows the progress of file redaction for the active route, taking its requests from the port in
 * context and rendering nothing without one.
 */
import { ProductFileDesensitizationProgress } from "@corvane/product-ui/desensitization/panel/ProductFileDesensitizationProgress.tsx";
import { DesensitizationPortContext } from "@corvane/product-ui/desensitization/port.ts";
import { use } from "react";
import { useShellState } from "../shell/context.ts";

export function FileJobsButton() {
  const port = use(DesensitizationPortContext);
  const { activeRoute = "" } = useShellState();
  return port && <ProductFileDesensitizationProgress port={port} resultScope={activeRoute} />;
}
