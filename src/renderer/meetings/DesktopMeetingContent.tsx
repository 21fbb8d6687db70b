/*
 * Supplies the shared meetings page with what the caller's meetings lack: dictation and a
 * knowledge client, both bound to the workspace in the scope. The scope comes from the props and
 * not from the account context, so a window that gets its scope by message can use it too.
 */
import { createKnowledgeCenterClient } from "@corvane/client-sdk/knowledge/client.ts";
import { MeetingsContext, type Meetings } from "@corvane/product-ui/meetings/context.ts";
import { ProductMeetingsPage } from "@corvane/product-ui/meetings/ProductMeetingsPage.tsx";
import { useMemo, type ComponentProps } from "react";
import type { MeetingScope } from "../../shared/meetings/meetingWindow.ts";
import { useBridge } from "../data/pageContext.ts";
import { createDesktopWorkbenchDictationController } from "../workbench/models.ts";

interface DesktopMeetingContentProps extends ComponentProps<typeof ProductMeetingsPage> {
  readonly scope: MeetingScope;
  readonly meetings: Meetings;
}

/** The meeting screens of the main window and of a meeting's own. */
export function DesktopMeetingContent({ scope, meetings, ...page }: DesktopMeetingContentProps) {
  const { modelProviders, knowledgeCenter } = useBridge();
  const { tenantId, workspaceId, actorId } = scope;
  const value = useMemo(
    () => ({
      ...meetings,
      dictation: createDesktopWorkbenchDictationController(modelProviders, workspaceId),
      knowledge: createKnowledgeCenterClient({
        scope: { tenantId, workspaceId, actorId },
        transport: (path, body) => knowledgeCenter.request(workspaceId, path, body),
        // Requests to the knowledge centre work from here, but an upload is refused before it
        // reaches the bridge.
        upload: () => Promise.reject(new Error("MEETING_ACCESS_DENIED")),
      }),
    }),
    [meetings, modelProviders, knowledgeCenter, tenantId, workspaceId, actorId],
  );
  // The key remounts the page when tenant, workspace or member changes, so local state of one
  // scope isn't shown in another.
  return (
    <MeetingsContext value={value}>
      <ProductMeetingsPage key={`${tenantId}:${workspaceId}:${actorId}`} {...page} />
    </MeetingsContext>
  );
}
