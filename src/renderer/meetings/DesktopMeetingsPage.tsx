/*
 * Shows the meetings page from the recording client that the provider holds, completed with what
 * depends on this page. The shared meetings object is copied and given wiki saving, model and
 * speech settings and, for roles that may write work, task creation. The selected meeting lives in
 * the route's query, so selecting navigates and the new route decides what is shown.
 */
import type { Meetings } from "@corvane/product-ui/meetings/context.ts";
import { useMemo } from "react";
import { useAccount, useBridge, useWorkspace } from "../data/pageContext.ts";
import { useConfigureModels } from "../modelProviders/useConfigureModels.ts";
import { PageLoading } from "../routes/registry.tsx";
import { useNavigation, useRoute } from "../shell/context.ts";
import { canWriteWork } from "../workItems/lists/useWorkBrowser.tsx";
import { DesktopMeetingContent } from "./DesktopMeetingContent.tsx";
import { useMeetingsHolder } from "./MeetingsProvider.tsx";
import { wikiNoteSave } from "../personalWiki/wikiDestinations.ts";
import { useMinutesTasks } from "./useMinutesTasks.ts";

export function DesktopMeetingsPage() {
  const { personalWiki } = useBridge();
  const { actorId } = useAccount();
  const { id: workspaceId, tenantId, role } = useWorkspace();
  const { query } = useRoute();
  const { navigate, openNewTab } = useNavigation();
  const onConfigureModels = useConfigureModels();
  const onConfigureSpeech = useConfigureModels("SPEECH");
  const { meetings } = useMeetingsHolder();
  const onCreateTask = useMinutesTasks();
  // The spread makes a new object, so the one in the provider stays unchanged for its other
  // readers. When canWriteWork gives false, spreading it adds nothing and onCreateTask is absent
  // altogether.
  const value = useMemo(
    (): Meetings | undefined =>
      meetings && {
        ...meetings,
        wikiSave: wikiNoteSave(personalWiki, workspaceId, openNewTab),
        ...(canWriteWork(role) && { onCreateTask }),
        onConfigure: { model: onConfigureModels, speech: onConfigureSpeech },
      },
    [
      meetings,
      personalWiki,
      workspaceId,
      role,
      onConfigureModels,
      onConfigureSpeech,
      openNewTab,
      onCreateTask,
    ],
  );
  // Undefined until DesktopMeetingCapture has called provide, so a page that opens earlier waits
  // here.
  if (!value) return <PageLoading />;
  return (
    <DesktopMeetingContent
      scope={{ tenantId, workspaceId, actorId }}
      meetings={value}
      meetingId={query.get("meeting") ?? undefined}
      onSelect={(id) =>
        void navigate(id === undefined ? "/meetings" : `/meetings?meeting=${encodeURIComponent(id)}`)
      }
    />
  );
}
