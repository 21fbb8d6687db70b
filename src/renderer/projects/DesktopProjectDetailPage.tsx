/*
 * Shows one project with its resources and work items, and sends the edits made there to the
 * bridge. The page takes the project id from the route and mounts ProjectDetail, which loads
 * project and resources under one query and reloads them on work or project changes. An update or
 * unarchive returns the saved project, which replaces the copy in the query. That copy matters for
 * the next write, because unarchive and delete send its version along.
 */
import { workspaceHref } from "@corvane/client-sdk/navigation/routes.ts";
import type { DesktopProject } from "@corvane/client-sdk/projects/records.ts";
import { projectIdFromRoute } from "@corvane/client-sdk/projects/routes.ts";
import { errorMessage } from "@corvane/product-ui/data/errorMessage.ts";
import { useQuery } from "@corvane/product-ui/data/useQuery.ts";
import { useTranslate } from "@corvane/product-ui/i18n/useTranslate.ts";
import { PROJECTS } from "@corvane/product-ui/projects/dialogs.tsx";
import {
  ProductProjectDetailError,
  ProductProjectDetailLoading,
  ProductProjectDetailPage,
} from "@corvane/product-ui/projects/ProductProjectDetailPage.tsx";
import { useWorkspace, useWorkspaceBridge } from "../data/pageContext.ts";
import { useNavigation, useRoute, useTabTitle } from "../shell/context.ts";
import { useWorkBrowser } from "../workItems/lists/useWorkBrowser.tsx";
import { useWorkChanges } from "../workItems/useWorkChanges.ts";

const LOAD_ERRORS = {
  WORK_PROJECT_NOT_FOUND: "projects.errors.notFound",
  fallback: "projects.detail.loadFailed",
} as const;

function ProjectDetail({ projectId, onBack }: { readonly projectId: string; readonly onBack: () => void }) {
  const t = useTranslate();
  const { projects, memberships } = useWorkspaceBridge();
  const onChanged = useWorkChanges({
    onFirstConnection: true,
    // Project events count here too, because the detail query and the work list share this one
    // signal.
    alsoOn: ({ aggregateType }) => aggregateType === "project",
  });
  const work = useWorkBrowser(
    { key: projectId, loadPage: (query) => projects.workPage(projectId, query), onChanged },
    projectId,
  );
  const detail = useQuery({
    key: [PROJECTS, "detail", projectId],
    async load() {
      // Both calls must succeed, so the data holds project and resources together or is missing
      // altogether.
      const [project, resources] = await Promise.all([
        projects.get(projectId),
        projects.listResources(projectId),
      ]);
      return { project, resources };
    },
    invalidateOn: [onChanged],
  });
  useTabTitle(detail.data?.project.name);

  const error =
    detail.error === undefined
      ? undefined
      : { message: errorMessage(detail.error, LOAD_ERRORS, t), onRetry: detail.refetch, onBack };
  // Only a page without data gives way to the error or loading screen. If data is there when an
  // error comes, the page stays and receives the error as a prop.
  if (!detail.data) {
    if (error) return <ProductProjectDetailError {...error} />;
    return <ProductProjectDetailLoading onBack={onBack} />;
  }
  const { project, resources } = detail.data;
  // The saved record is the project alone, so the resources of this render are carried over.
  const show = (saved: DesktopProject) => detail.setData({ project: saved, resources });
  return (
    <ProductProjectDetailPage
      {...{ project, resources, error, work, onBack }}
      loadSharingOrganizations={async () => (await memberships.loadOrganizationSnapshot()).organizations}
      onUpdate={async (change, expectedVersion) => {
        // The change is laid over the loaded project and all six fields go out. With { name:
        // "Budget" } on a project described as "Theirs", the input has both values.
        const { name, description, status, priority, visibility, assigneeId } = { ...project, ...change };
        // Taken from the change alone, so an edit that doesn't touch sharing sends no such key. An
        // empty list is truthy and is still sent.
        const { sharingTargets } = change;
        // An empty or missing assignee has to be sent as an explicit clearAssignee.
        const owner = assigneeId ? { assigneeId, clearAssignee: false } : { clearAssignee: true };
        const input = {
          name,
          description,
          status,
          priority,
          visibility,
          ...owner,
          ...(sharingTargets && { sharingTargets }),
        };
        show(await projects.update(projectId, expectedVersion, input));
      }}
      onUnarchive={async () => show(await projects.unarchive(projectId, project.version))}
      onDelete={() => projects.delete(projectId, project.version).then(onBack)}
      onAddResource={(input) => projects.addResource(projectId, input)}
      onRemoveResource={(resourceId) => projects.removeResource(projectId, resourceId)}
    />
  );
}

export function DesktopProjectDetailPage() {
  const t = useTranslate();
  const { slug } = useWorkspace();
  const { navigate } = useNavigation();
  const projectId = projectIdFromRoute(useRoute().route);
  const onBack = () => void navigate(workspaceHref(slug, "/projects"));
  // No onRetry here, since without an id there is nothing to load.
  if (!projectId)
    return <ProductProjectDetailError message={t("projects.detail.loadFailed")} onBack={onBack} />;
  // The key remounts the component for another project, so no state of the previous one is carried
  // over.
  return <ProjectDetail key={projectId} projectId={projectId} onBack={onBack} />;
}
