/*
 * Builds the port through which shared redaction components reach the desktop bridge and the
 * settings page, and puts it in context for its children. The port is rebuilt when the bridge
 * group, workspace or navigation function changes.
 */
import { settingsTabRoute } from "@corvane/client-sdk/productSettings/tabs.ts";
import {
  DesensitizationPortContext,
  type DesensitizationPort,
} from "@corvane/product-ui/desensitization/port.ts";
import { useMemo, type ReactNode } from "react";
import { bindWorkspace, useBridge, useWorkspace } from "../data/pageContext.ts";
import { useNavigation } from "../shell/context.ts";

/** Lets every place that sends files offer their redaction. */
export function DesensitizationProvider({ children }: { readonly children: ReactNode }) {
  const { productSettings } = useBridge();
  const { id } = useWorkspace();
  const { navigate } = useNavigation();
  const port = useMemo((): DesensitizationPort => {
    // Taken from the unbound group, since binding would pass the workspace id ahead of the
    // listener.
    const { onStatusChanged, onFileJobsChanged } = productSettings.desensitization;
    // Binding reaches two levels down, so starting from `productSettings` makes `desensitization`
    // the group and its requests the bound methods.
    const { desensitization: api } = bindWorkspace(productSettings as never, id) as unknown as {
      desensitization: DesensitizationPort["api"];
    };
    const openSettings = () => void navigate(settingsTabRoute("desensitization"));
    return { api, onStatusChanged, onFileJobsChanged, openSettings };
  }, [productSettings, id, navigate]);
  return <DesensitizationPortContext value={port}>{children}</DesensitizationPortContext>;
}
