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
  const { modelProviders } = useBridge();
  const { tenantId, workspaceId, actorId } = scope;
  const value = useMemo(
    () => ({
      ...meetings,
      dictation: createDesktopWorkbenchDictationController(modelProviders, workspaceId),
    }),
    [meetings, modelProviders, workspaceId],
  );
  return (
    <MeetingsContext value={value}>
      <ProductMeetingsPage key={`${tenantId}:${workspaceId}:${actorId}`} {...page} />
    </MeetingsContext>
  );
}
