import { subscribeOrchestrationAccessRefresh } from "@corvane/client-sdk/orchestrations/accessRefresh.ts";
import { retainOrchestrationClipboardScope } from "@corvane/client-sdk/orchestrations/clipboard/scope.ts";
import { createElement, useEffect, type ReactNode } from "react";
import { useWorkspace, useWorkspaceBridge } from "../data/pageContext.ts";
import { useShell } from "../shell/context.ts";
import { EntryInputDialog } from "./runs/EntryInputDialog.tsx";
import { useClipboardScope } from "./clipboard/scope.ts";

/** For as long as the workspace is open. */
export function OrchestrationServices(): ReactNode {
  /** What was copied keeps its secrets until the account or the workspace is left. */
  const scope = useClipboardScope();
  useEffect(() => retainOrchestrationClipboardScope(scope), [scope]);

  const { loadWorkspaceAccess } = useWorkspaceBridge().orchestrations;
  const { role } = useWorkspace();
  const { setAccess } = useShell();
  useEffect(
    () =>
      subscribeOrchestrationAccessRefresh(window, loadWorkspaceAccess, (canAccess) =>
        setAccess("orchestrations", canAccess),
      ),
    [loadWorkspaceAccess, setAccess, role],
  );
  return createElement(EntryInputDialog);
}
