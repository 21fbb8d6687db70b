import { createSerialQueue } from "../../../shared/async/serialQueue.ts";
import { sameLogicalSession, type LogicalSession } from "./records.ts";

/** Where this desktop works: its own choice, which ends with the login that made it. */
export function desktopWorkspace() {
  let selection: (LogicalSession & { readonly workspaceId: string | undefined }) | undefined;
  return {
    desktopWorkspaceId: (session: LogicalSession): string | undefined =>
      selection && sameLogicalSession(selection, session) ? selection.workspaceId : undefined,

    rememberDesktopWorkspaceSelection(
      { actorId, sessionId }: LogicalSession,
      workspaceId: string | undefined,
    ): void {
      selection = { actorId, sessionId, workspaceId };
    },

    /** For writes of the account's choice, one after the other. */
    serializeWorkspaceSelection: createSerialQueue(),
  };
}

export type DesktopWorkspace = ReturnType<typeof desktopWorkspace>;
