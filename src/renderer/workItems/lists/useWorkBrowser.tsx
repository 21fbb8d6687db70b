/*
 * Builds what a work browser needs to read, change and open work items. The page's route holds the
 * list's state: it is parsed on each render, and a change of filter or of the opened item is
 * written back as a new route. Filter choices are loaded on demand through the workspace bridge,
 * which also takes the writes. The role decides whether bulk changes and creating are offered.
 */
import { parseRoute, workspaceHref } from "@corvane/client-sdk/navigation/routes.ts";
import {
  defaultWorkListState,
  workListStateFromParams,
  type WorkListState,
} from "@corvane/client-sdk/workItems/monitorRoute.ts";
import { ActorAvatar } from "@corvane/product-ui/actors/ActorAvatar.tsx";
import { useMemberChoices } from "@corvane/product-ui/components/identity/useMemberChoices.tsx";
import { useMutation } from "@corvane/product-ui/data/useMutation.ts";
import { useQuery } from "@corvane/product-ui/data/useQuery.ts";
import { requestProductQuickCreate } from "@corvane/product-ui/quickActions/quickCreateRequests.ts";
import type { WorkItemChange } from "@corvane/product-ui/workItems/lists/context.ts";
import type { WorkBrowserPorts } from "@corvane/product-ui/workItems/lists/WorkBrowser.tsx";
import { WORK_LISTS, type WorkSource } from "@corvane/product-ui/workItems/lists/workSource.ts";
import type { WorkFilterChoices } from "@corvane/product-ui/workItems/lists/WorkToolbar.tsx";
import { useMemo, useState } from "react";
import { useWorkspace, useWorkspaceBridge } from "../../data/pageContext.ts";
import { useActorSource } from "../../quickCreate/useActorSource.ts";
import { useRouteState, withRouteState } from "../../routes/useRouteState.ts";
import { useNavigation } from "../../shell/context.ts";
import { desktopWorkItemMutationErrorMessage } from "../errorMessages.ts";
import { WorkItemPane } from "./WorkItemPane.tsx";

/**
 * For a role that is not named here, `useWorkBrowser` passes undefined for both `bulk` and
 * `onCreate`.
 */
export const canWriteWork = (role: string): boolean => ["OWNER", "ADMIN", "MEMBER"].includes(role);

/**
 * Pairs a group of the roster with the actor type for its avatar. The order is that of the
 * choices, which come after the members.
 */
const WORKER_TYPES = [
  ["agents", "AGENT"],
  ["digitalEmployees", "DIGITAL_EMPLOYEE"],
  ["squads", "SQUAD"],
] as const;

/** Reads whom and what a list can be filtered by when a menu offers it, or a filter in use is to be named. */
function useFilterChoices(
  { assigneeIds, projectId }: WorkListState,
  hasProjects: boolean,
): WorkFilterChoices {
  const { workItems, projects } = useWorkspaceBridge();
  const [isOffered, setOffered] = useState(false);
  // A route that already filters by assignee needs the names at once, before any menu has been
  // opened.
  const needsAssignees = isOffered || assigneeIds.length > 0;
  const roster = useQuery({
    key: ["workAssignees"],
    load: () => workItems.loadMentionRoster(),
    enabled: needsAssignees,
    staleMs: 30_000,
  });
  const listed = useQuery({
    key: ["projects", "choices"],
    load: () => projects.list(),
    enabled: hasProjects && (isOffered || projectId !== undefined),
  });
  const members = useMemberChoices(needsAssignees);
  const workers = useMemo(
    () =>
      WORKER_TYPES.flatMap(([group, type]) =>
        (roster.data?.[group] ?? []).map(({ id, name }) => ({
          value: id,
          label: name,
          icon: <ActorAvatar actor={{ id, type, name }} />,
        })),
      ),
    [roster.data],
  );
  // `projects` is undefined in a list that belongs to one project, and an empty array while the
  // workspace's projects have not loaded yet.
  return {
    assignees: useMemo(() => [...members, ...workers], [members, workers]),
    projects: hasProjects
      ? (listed.data ?? []).map(({ id, name }) => ({ value: id, label: name }))
      : undefined,
    loading: roster.isFetching || listed.isFetching,
    // Nothing sets this back, so the queries stay enabled for as long as the hook is mounted.
    onOffer: () => setOffered(true),
  };
}

/** Binds a list of work, the workspace's or a project's, to the bridge and to the page's route. */
export function useWorkBrowser(source: WorkSource, projectId?: string): WorkBrowserPorts {
  const { workItems } = useWorkspaceBridge();
  const { slug, role } = useWorkspace();
  const { navigate, openNewTab } = useNavigation();
  const actors = useActorSource();
  const [route, changeRoute] = useRouteState();
  const state = workListStateFromParams(parseRoute(route).searchParams);
  const onStateChange = (change: Partial<WorkListState>) =>
    changeRoute(withRouteState(route, change, defaultWorkListState));
  // Sends the version that the row was listed with, so a change made by somebody else in the
  // meantime can be refused. The bulk update below reads the version anew instead. An item without
  // a version is sent with 0.
  const change = useMutation(
    ({ item, patch }: WorkItemChange) => workItems.update(item.id, item.version ?? 0, patch),
    {
      concurrent: true,
      errors: desktopWorkItemMutationErrorMessage,
      invalidates: [[WORK_LISTS]],
    },
  );
  return {
    source,
    state,
    onStateChange,
    change,
    filters: useFilterChoices(state, projectId === undefined),
    bulk: canWriteWork(role)
      ? {
          // Only the chosen field changes, whatever else has been changed since the list was read.
          update: async (id, patch) => workItems.update(id, (await workItems.get(id)).version, patch),
          addLabel: (id, labelId) => workItems.setLabel(id, labelId, true),
          actors,
          errors: desktopWorkItemMutationErrorMessage,
        }
      : undefined,
    onCreate: canWriteWork(role)
      ? (status) => requestProductQuickCreate({ projectId, status, ...(status && { mode: "manual" }) })
      : undefined,
    onNavigate: (href) => void navigate(href),
    onOpenNewTab: (href) => void openNewTab(href),
    // Opening a related item replaces `workItem` in the route, and closing the pane clears it.
    // `returnHref` is the same route without the item, so deleting leads back to the list as it
    // was filtered.
    renderQuickDetail: (workItemId) => (
      <WorkItemPane
        workItemId={workItemId}
        returnHref={workspaceHref(slug, withRouteState(route, { workItem: undefined }))}
        onOpenRelated={(workItem) => onStateChange({ workItem })}
        onClose={() => onStateChange({ workItem: undefined })}
      />
    ),
  };
}
