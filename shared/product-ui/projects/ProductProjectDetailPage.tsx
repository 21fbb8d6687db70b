/*
 * Puts one project on screen: a header with its actions, a browser for its work items, a panel of
 * properties beside it, and the dialogs that edit it. The project arrives as a prop and is not
 * copied into state. Changes leave through the mutations, and saving or restoring invalidates the
 * PROJECTS queries so that fresh props can follow. The state kept here is which dialog is open and
 * whether the reader chose to show the properties. What may be done follows from the project's
 * allowed actions together with its archived status.
 */
import { projectDeleteErrorKey, projectUpdateErrorKey } from "@corvane/client-sdk/projects/errorKeys.ts";
import type {
  DesktopProject,
  DesktopProjectResource,
  ProjectResourceInput,
  ProjectUpdateInput,
} from "@corvane/client-sdk/projects/records.ts";
import Archive from "lucide-react/icons/archive";
import ArchiveRestore from "lucide-react/icons/archive-restore";
import PanelRight from "lucide-react/icons/panel-right";
import Pencil from "lucide-react/icons/pencil";
import Trash2 from "lucide-react/icons/trash-2";
import { useState } from "react";
import { Button } from "../components/buttons/Button.tsx";
import { IconButton } from "../components/buttons/IconButton.tsx";
import { ErrorState, LoadingState } from "../components/feedback/AsyncView.tsx";
import { productToast } from "../components/feedback/ProductToaster.tsx";
import { Page, PageBody, PageHeader } from "../components/layout/Page.tsx";
import { useOwnWidth } from "../components/layout/useOwnWidth.ts";
import { ActionMenu } from "../components/overlays/ActionMenu.tsx";
import { DropdownMenuItem } from "../components/overlays/DropdownMenu.tsx";
import { useConfirm, useConfirmDeletion } from "../components/overlays/useConfirm.tsx";
import { useMutation } from "../data/useMutation.ts";
import { useTranslate } from "../i18n/useTranslate.ts";
import { PinButton } from "../navigation/PinButton.tsx";
import { NewTaskButton, WorkBrowser, type WorkBrowserPorts } from "../workItems/lists/WorkBrowser.tsx";
import {
  EditProjectDialog,
  PROJECTS,
  ProjectSharingDialog,
  type LoadOrganizations,
  type UpdateProject,
} from "./dialogs.tsx";
import { ProjectStatusBadge } from "./parts.tsx";
import { ProjectInspector } from "./ProjectInspector.tsx";
import { AddResourceDialog, ProjectResources } from "./ProjectResources.tsx";

/** A narrower page shows the properties only when asked, as the tasks' titles need the room. */
const WIDTH_FOR_PROPERTIES = 840;

/**
 * Takes no project, so the header has to make do with the general title, but the way back works
 * already.
 */
export function ProductProjectDetailLoading({ onBack }: { readonly onBack: () => void }) {
  const t = useTranslate();
  return (
    <Page>
      <PageHeader title={t("nav.projects")} onBack={onBack} />
      <PageBody>
        <LoadingState />
      </PageBody>
    </Page>
  );
}

interface DetailErrorProps {
  readonly message: string;
  readonly onRetry?: (() => void) | undefined;
  readonly onBack: () => void;
}

/**
 * Brings its own page and header, as it takes the place of the whole work browser, whose header
 * would otherwise carry the back button. Without onRetry the error state gets undefined for it.
 */
export function ProductProjectDetailError({ message, onRetry, onBack }: DetailErrorProps) {
  const t = useTranslate();
  return (
    <Page>
      <PageHeader title={t("nav.projects")} onBack={onBack} />
      <ErrorState message={message} onRetry={onRetry} />
    </Page>
  );
}

interface ProductProjectDetailPageProps {
  readonly project: DesktopProject;
  readonly resources: readonly DesktopProjectResource[];
  /** A failed reload replaces the page, but not an open dialog with what was typed into it. */
  readonly error: DetailErrorProps | undefined;
  /**
   * Spread into the work browser; its source also feeds the progress in the properties, and its
   * open work item decides whether those count as shown.
   */
  readonly work: WorkBrowserPorts;
  readonly loadSharingOrganizations: LoadOrganizations;
  /**
   * Serves both the single-field changes made in the properties and the dialogs for texts and
   * sharing.
   */
  readonly onUpdate: UpdateProject;
  readonly onUnarchive: () => Promise<unknown>;
  readonly onDelete: () => Promise<unknown>;
  readonly onAddResource: (input: ProjectResourceInput) => Promise<unknown>;
  readonly onRemoveResource: (resourceId: string) => Promise<unknown>;
  readonly onBack: () => void;
}

export function ProductProjectDetailPage(props: ProductProjectDetailPageProps) {
  const { project, work, onUpdate, onBack } = props;
  const { id, name, allowedActions } = project;
  const t = useTranslate();
  const confirm = useConfirm();
  const confirmDeletion = useConfirmDeletion();
  // One value for all three dialogs, so two can never be open together; undefined means none.
  const [dialog, setDialog] = useState<"texts" | "sharing" | "resource">();
  const { element, width } = useOwnWidth();
  // Stays undefined until the header button is pressed. From then on the reader's choice counts
  // and the width no longer does.
  const [chosen, setInspecting] = useState<boolean>();
  // With no choice made, a page 900 wide shows the properties and one 800 wide does not. A chosen
  // false survives on the wide page, because ?? gives way only to null and undefined.
  const inspecting = chosen ?? width >= WIDTH_FOR_PROPERTIES;
  const isArchived = project.status === "ARCHIVED";
  // An archived project is read-only even for someone who may update it; what UPDATE still grants
  // then is the restore button.
  const editable = allowedActions.includes("UPDATE") && !isArchived;

  // Shared by updating and restoring, so both report success and failure in the same words and
  // refresh the same queries.
  const saving = {
    inlineError: true,
    successMessage: t("projects.detail.saved"),
    invalidates: [[PROJECTS]] as const,
    onError: (error: unknown) => void productToast.error(t(projectUpdateErrorKey(error))),
  };
  // Sends just the changed fields, along with the version of the project as last passed in. Being
  // concurrent, it may have several changes pending, which the inspector below lays over the
  // project.
  const update = useMutation((change: Partial<ProjectUpdateInput>) => onUpdate(change, project.version), {
    ...saving,
    concurrent: true,
  });
  const restore = useMutation(props.onUnarchive, saving);
  const remove = useMutation(props.onDelete, {
    inlineError: true,
    successMessage: t("projects.detail.deleted"),
    onError: (error) => void productToast.error(t(projectDeleteErrorKey(error))),
  });
  // Archiving is an ordinary status change through the update mutation, whereas restoring has a
  // callback of its own.
  async function confirmArchive(): Promise<void> {
    const confirmed = await confirm({
      title: t("projects.detail.archiveTitle", { name }),
      description: t("projects.detail.archivedHint"),
      confirmLabel: t("projects.detail.archive"),
    });
    if (confirmed) update.mutate({ status: "ARCHIVED" });
  }
  async function confirmDelete(): Promise<void> {
    const confirmed = await confirmDeletion(t("projects.detail.deleteTitle", { name }));
    if (confirmed) remove.mutate();
  }

  // Handed to the header button and to the browser alike. In the browser it has to come after the
  // spread of work, or the unrestricted work.onCreate would win.
  const onCreate = allowedActions.includes("CREATE_WORK_ITEM") ? work.onCreate : undefined;
  // An open work item takes precedence: the button then reads as not pressed, even if the
  // properties are otherwise wanted.
  const showsInspector = inspecting && !work.state.workItem;
  // A function rather than an element, because the total comes from the browser and may still be
  // undefined.
  const header = (total: number | undefined) => (
    <PageHeader
      title={name}
      count={total}
      meta={<ProjectStatusBadge status={project.status} />}
      description={isArchived && t("projects.detail.archivedHint")}
      onBack={onBack}
      actions={
        <>
          <PinButton type="PROJECT" id={id} />
          <IconButton
            icon={PanelRight}
            label={t("projects.detail.inspector")}
            aria-pressed={showsInspector}
            onClick={() => {
              // Negates what is shown, not what was chosen. With a work item open on a wide page,
              // inspecting is true but showsInspector is false, so one press asks for the
              // properties instead of hiding them.
              setInspecting(!showsInspector);
              if (work.state.workItem) work.onStateChange({ workItem: undefined });
            }}
          />
          {(editable || allowedActions.includes("DELETE")) && (
            <ActionMenu size="default" busy={remove.isPending}>
              {editable && (
                <>
                  <DropdownMenuItem icon={Pencil} onSelect={() => setDialog("texts")}>
                    {t("projects.detail.edit")}
                  </DropdownMenuItem>
                  <DropdownMenuItem icon={Archive} onSelect={() => void confirmArchive()}>
                    {t("projects.detail.archive")}
                  </DropdownMenuItem>
                </>
              )}
              <DropdownMenuItem
                dangerous
                icon={Trash2}
                disabled={!allowedActions.includes("DELETE")}
                onSelect={() => void confirmDelete()}
              >
                {t("common.delete")}
              </DropdownMenuItem>
            </ActionMenu>
          )}
          {isArchived && allowedActions.includes("UPDATE") && (
            <Button
              tone="primary"
              icon={ArchiveRestore}
              busy={restore.isPending}
              onClick={() => restore.mutate()}
            >
              {t("projects.detail.restore")}
            </Button>
          )}
          <NewTaskButton onCreate={onCreate} />
        </>
      }
    />
  );
  // Pending changes are laid over a copy in order, so a pick shows before the reload and the later
  // one wins: PLANNED followed by ACTIVE reads ACTIVE. The empty first argument keeps the project
  // prop itself unchanged.
  const inspector = (
    <ProjectInspector
      project={Object.assign({}, project, ...update.pendingInputs) as DesktopProject}
      work={work.source}
      editable={editable}
      onChange={update.mutate}
      onEdit={setDialog}
      resources={
        <ProjectResources
          resources={props.resources}
          editable={editable}
          onAdd={() => setDialog("resource")}
          onRemove={props.onRemoveResource}
        />
      }
    />
  );
  // The dialogs get the project as passed in, without the pending changes laid over it for the
  // inspector.
  const editing = { project, onUpdate, onClose: () => setDialog(undefined) };
  // The dialogs stand outside the choice between error and browser, which is what keeps them
  // mounted through a failed reload. The measured element wraps both branches too, so the width
  // does not depend on which one is drawn.
  return (
    <div ref={element} className="h-full">
      {props.error ? (
        <ProductProjectDetailError {...props.error} />
      ) : (
        <WorkBrowser
          {...work}
          onCreate={onCreate}
          header={header}
          emptyTitle={t("projects.detail.emptyWorkTitle")}
          aside={inspecting && inspector}
        />
      )}
      {dialog === "texts" && <EditProjectDialog {...editing} />}
      {dialog === "sharing" && (
        <ProjectSharingDialog {...editing} loadOrganizations={props.loadSharingOrganizations} />
      )}
      {dialog === "resource" && <AddResourceDialog onAdd={props.onAddResource} onClose={editing.onClose} />}
    </div>
  );
}
