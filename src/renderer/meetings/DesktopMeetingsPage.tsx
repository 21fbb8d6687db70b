import { knowledgeDocumentRoute } from "@corvane/client-sdk/knowledge/places.ts";
import { canOpenSettingsTab, settingsTabRoute } from "@corvane/client-sdk/productSettings/tabs.ts";
import { useMemo } from "react";
import { useAccount, useWorkspace } from "../data/pageContext.ts";
import { PageLoading } from "../routes/registry.tsx";
import { useNavigation, useRoute } from "../shell/context.ts";
import { DesktopMeetingContent } from "./DesktopMeetingContent.tsx";
import { useMeetingsHolder } from "./MeetingsProvider.tsx";

export function DesktopMeetingsPage() {
  const { actorId } = useAccount();
  const { id: workspaceId, tenantId, role } = useWorkspace();
  const { query } = useRoute();
  const { navigate, open, openNewTab } = useNavigation();
  const { meetings } = useMeetingsHolder();
  const value = useMemo(
    () =>
      meetings && {
        ...meetings,
        onOpenDocument: (id: string, revision: number, title: string) =>
          void openNewTab(knowledgeDocumentRoute(id, { revision }), title),
        ...(canOpenSettingsTab("ai-models", role) && {
          onConfigure: () => void open(settingsTabRoute("ai-models")),
        }),
      },
    [meetings, role, open, openNewTab],
  );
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
