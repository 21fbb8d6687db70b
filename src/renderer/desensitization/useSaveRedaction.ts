/*
 * Sends the redaction choice for a context id as a saveContext governance request bound to one
 * workspace. The hook takes the bridge and workspace from the page and memoizes the switch, so
 * callers keep the same function until either of them changes.
 */
import { askGovernance } from "@corvane/client-sdk/desensitization/governanceCalls.ts";
import { useMemo } from "react";
import type { DesktopBridgeApi } from "../../bridge/api.ts";
import { useBridge, useWorkspace } from "../data/pageContext.ts";

/** Switches redaction for one conversation, draft or work item. Rejects unless this computer can redact. */
export const redactionSwitch =
  ({ governance }: DesktopBridgeApi["productSettings"]["desensitization"], workspaceId: string) =>
  (contextId: string, enabled: boolean) =>
    askGovernance((request) => governance(workspaceId, request), "saveContext", {
      context: { contextId, enabled },
    });

export function useSaveRedaction() {
  const { desensitization } = useBridge().productSettings;
  const { id } = useWorkspace();
  return useMemo(() => redactionSwitch(desensitization, id), [desensitization, id]);
}
