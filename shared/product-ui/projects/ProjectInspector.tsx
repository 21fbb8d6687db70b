/*
 * Draws the panel of a project's properties, description and resources. It keeps no state of its
 * own: picking a status, priority or owner calls onChange with that one field, while sharing and a
 * missing description ask the parent to open a dialog. The progress is not read from the project
 * but counted from its work source.
 */
import type { DesktopProject, ProjectUpdateInput } from "@corvane/client-sdk/projects/records.ts";
import CircleUser from "lucide-react/icons/circle-user";
import Globe from "lucide-react/icons/globe";
import Lock from "lucide-react/icons/lock";
import type { ReactNode } from "react";
import { Combobox } from "../components/forms/Combobox.tsx";
import { useMemberChoices } from "../components/identity/useMemberChoices.tsx";
import { PlainText } from "../components/text/LiteralText.tsx";
import { useFormat, useTranslate } from "../i18n/useTranslate.ts";
import { FieldButton, FieldPicker, WorkPriorityPicker } from "../workItems/fields/pickers.tsx";
import { sumCounts, useWorkSummary, type WorkSource } from "../workItems/lists/workSource.ts";
import {
  ProjectInspectorSection,
  ProjectProgressCell,
  projectSharingSummary,
  ProjectStatusBadge,
} from "./parts.tsx";

/**
 * ARCHIVED is left out because the page archives through an action that asks first. An archived
 * project still shows its status here, as the trigger draws the badge from the project and not
 * from these choices.
 */
const OPEN_STATUSES = ["PLANNED", "ACTIVE", "COMPLETED"] as const;

const Property = ({ label, children }: { readonly label: string; readonly children: ReactNode }) => (
  <div className="flex h-8 items-center">
    <dt className="w-20 shrink-0 truncate text-muted">{label}</dt>
    <dd className="-mr-2 min-w-0 grow">{children}</dd>
  </div>
);

interface ProjectInspectorProps {
  /**
   * May already contain changes that are still being saved, as the detail page lays them over the
   * stored project.
   */
  readonly project: DesktopProject;
  readonly work: WorkSource;
  /**
   * False disables the fields but keeps their values readable.
   */
  readonly editable: boolean;
  readonly onChange: (change: Partial<ProjectUpdateInput>) => void;
  /**
   * Names two of the page's dialogs; the one for resources is opened from within the resources
   * element instead.
   */
  readonly onEdit: (dialog: "texts" | "sharing") => void;
  /**
   * Passed in finished, so that adding and removing stay out of this panel.
   */
  readonly resources: ReactNode;
}

export function ProjectInspector({
  project,
  work,
  editable,
  onChange,
  onEdit,
  resources,
}: ProjectInspectorProps) {
  const t = useTranslate();
  const format = useFormat();
  const members = useMemberChoices();
  // Asked with an empty filter, so the list's own filters are not passed along. It is undefined as
  // long as there is no summary, which the progress below tells apart from zero.
  const counts = useWorkSummary(work, {}).data?.statusCounts;
  // The choice for having no owner. The picker works with strings, so the empty one stands in here
  // and is turned into undefined before it reaches onChange.
  const nobody = {
    value: "",
    label: t("workItems.field.unassigned"),
    icon: <CircleUser aria-hidden="true" strokeWidth={1.25} className="size-5 text-edge" />,
  };
  return (
    <aside
      aria-label={t("projects.detail.inspector")}
      className="w-68 shrink-0 overflow-y-auto rounded-tl-lg border-t border-l border-line"
    >
      <ProjectInspectorSection defaultOpen label={t("projects.detail.properties")}>
        <dl>
          <Property label={t("common.status")}>
            <Combobox<string>
              aria-label={t("common.status")}
              disabled={!editable}
              choices={OPEN_STATUSES.map((value) => ({ value, label: t(`projects.status.${value}`) }))}
              value={project.status}
              onValueChange={(status) => status !== project.status && onChange({ status })}
              trigger={
                <FieldButton>
                  <ProjectStatusBadge status={project.status} />
                </FieldButton>
              }
            />
          </Property>
          <Property label={t("workItems.field.priority")}>
            <WorkPriorityPicker
              disabled={!editable}
              value={project.priority}
              onValueChange={(priority) => onChange({ priority })}
            />
          </Property>
          <Property label={t("projects.owner")}>
            <FieldPicker
              name={t("projects.owner")}
              disabled={!editable}
              choices={[nobody, ...members]}
              value={project.assigneeId ?? ""}
              fallback={{ ...nobody, label: project.assigneeName ?? nobody.label }}
              onValueChange={(id) => onChange({ assigneeId: id || undefined })}
            />
          </Property>
          <Property label={t("projects.visibilityLabel")}>
            <FieldButton
              icon={project.visibility === "TENANT" ? Globe : Lock}
              disabled={!editable}
              className="*:first:text-muted"
              onClick={() => onEdit("sharing")}
            >
              <span className="truncate">{projectSharingSummary(project, t)}</span>
            </FieldButton>
          </Property>
          <Property label={t("projects.progress")}>
            <div className="px-2">
              <ProjectProgressCell
                project={{
                  workItemCount: counts && sumCounts(counts),
                  completedWorkItemCount: counts && (counts["DONE"] ?? 0),
                }}
              />
            </div>
          </Property>
          <Property label={t("common.createdAt")}>
            <span className="px-2">{format.date(project.createdAt)}</span>
          </Property>
        </dl>
      </ProjectInspectorSection>
      <ProjectInspectorSection defaultOpen label={t("projects.detail.descriptionSection")}>
        {project.description.trim() ? (
          <PlainText text={project.description} />
        ) : (
          <FieldButton disabled={!editable} className="-ml-2 text-muted" onClick={() => onEdit("texts")}>
            {t(editable ? "projects.detail.addDescription" : "common.none")}
          </FieldButton>
        )}
      </ProjectInspectorSection>
      <ProjectInspectorSection defaultOpen label={t("projects.resources.title")}>
        {resources}
      </ProjectInspectorSection>
    </aside>
  );
}
