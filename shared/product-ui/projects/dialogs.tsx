/*
 * Provides the dialogs that create a project, edit its texts and change who it is shared with.
 * Each dialog keeps its form values in local state and writes them through a callback from its
 * props, wrapped by useWriteForm, which is told to invalidate the projects queries. The two
 * dialogs for an existing project share one hook that passes on a version along with the fields,
 * so that an update can be tied to the state it was based on. The text fields and the sharing
 * field are controlled: they show what the dialog holds and report changes back to it.
 */
import type { Organization } from "@corvane/client-sdk/memberships/records.ts";
import { projectCreateErrorKey, projectUpdateErrorKey } from "@corvane/client-sdk/projects/errorKeys.ts";
import {
  NEW_PROJECT_STATUSES,
  PROJECT_VISIBILITIES,
  type DesktopProject,
  type ProjectCreateInput,
  type ProjectUpdateInput,
} from "@corvane/client-sdk/projects/records.ts";
import type { ProjectSharingTarget } from "@corvane/client-sdk/projects/sharing.ts";
import { trimText } from "@corvane/client-sdk/text/trimText.ts";
import { use, useState } from "react";
import { Checkbox } from "../components/forms/Checkbox.tsx";
import { Combobox } from "../components/forms/Combobox.tsx";
import { Field } from "../components/forms/Field.tsx";
import { Input, Textarea } from "../components/forms/Input.tsx";
import { RadioGroup } from "../components/forms/RadioGroup.tsx";
import { Select } from "../components/forms/Select.tsx";
import { WorkspaceMemberNamesProvider } from "../components/identity/memberDirectory.ts";
import { useMemberChoices } from "../components/identity/useMemberChoices.tsx";
import { FormDialog } from "../components/overlays/FormDialog.tsx";
import { useSharedEdit, type FieldLabels } from "../data/useSharedEdit.ts";
import { useQuery } from "../data/useQuery.ts";
import { useWriteForm } from "../data/useWriteForm.ts";
import { useTranslate } from "../i18n/useTranslate.ts";

/**
 * First part of the query keys for project data. The dialogs invalidate `[PROJECTS]`, and the
 * organization choices are stored under the same prefix.
 */
export const PROJECTS = "projects";

export type LoadOrganizations = () => Promise<readonly Organization[]>;

/** Changes these fields of the shown project, provided that it still has this version. */
export type UpdateProject = (
  change: Partial<ProjectUpdateInput>,
  expectedVersion: number,
) => Promise<unknown>;

interface Texts {
  readonly name: string;
  readonly description: string;
}

/**
 * Takes a draft or a whole project and picks just these two fields. EditProjectDialog relies on
 * this: the same function gives its start values, its edited values and its fieldsOf, so both
 * sides are trimmed alike.
 */
const trimmed = ({ name, description }: Texts): Texts => ({
  name: name.trim(),
  description: trimText(description),
});

function TextFields(props: {
  readonly value: Texts;
  readonly onChange: (texts: Texts) => void;
  /** Marked where they are blank. */
  readonly required: readonly (keyof Texts)[];
}) {
  const { value, onChange, required } = props;
  const t = useTranslate();
  // Only fields named in `required` can show an error, and a name of nothing but spaces counts as
  // blank. An empty list therefore turns the marks off, which the create dialog uses until the
  // first submit.
  const error = (field: keyof Texts) =>
    required.includes(field) && value[field].trim() === "" ? t("projects.validation.required") : undefined;
  return (
    <>
      <Field label={t("common.name")} error={error("name")}>
        <Input maxLength={200} value={value.name} onValueChange={(name) => onChange({ ...value, name })} />
      </Field>
      <Field label={t("common.description")} error={error("description")}>
        <Textarea
          rows={4}
          maxLength={2000}
          value={value.description}
          onValueChange={(description) => onChange({ ...value, description })}
        />
      </Field>
    </>
  );
}

/**
 * Offers members and organizations in one combobox whose values are bare ids, and turns the ids
 * back into typed targets with toTarget. The checkbox below is a single switch for all chosen
 * organizations and is absent when there are none.
 */
function SharingTargetsField(props: {
  readonly targets: readonly ProjectSharingTarget[];
  readonly onChange: (targets: ProjectSharingTarget[]) => void;
  readonly loadOrganizations: LoadOrganizations;
  readonly description?: string;
}) {
  const { targets, onChange } = props;
  const t = useTranslate();
  const members = useMemberChoices().map((choice) => ({ ...choice, group: t("actorPicker.type.MEMBER") }));
  // The list is empty until the organizations have loaded. Targets chosen before keep their type
  // even then, because toTarget looks among them first.
  const { data: organizations = [] } = useQuery({
    key: [PROJECTS, "organizations"],
    load: props.loadOrganizations,
  });
  const chosenOrganizations = targets.filter(({ type }) => type === "ORGANIZATION");
  // With no organization chosen, every() gives true, so the first one picked includes its
  // descendants. If one chosen organization includes them and another doesn't, the box is
  // unchecked, and checking it sets both.
  const includeDescendants = chosenOrganizations.every((target) => target.includeDescendants);
  // A target that is already chosen is reused as it is, so its own includeDescendants survives
  // when another entry is added or removed. A new id is an organization if the loaded list has it
  // and otherwise a member, as the combobox offers no third kind.
  const toTarget = (id: string): ProjectSharingTarget =>
    targets.find((target) => target.id === id) ??
    (organizations.some((each) => each.id === id)
      ? { type: "ORGANIZATION", id, includeDescendants }
      : { type: "MEMBER", id });
  return (
    <>
      <Field label={t("projects.sharing.targets")} description={props.description}>
        <Combobox
          multiple
          placeholder={t("common.none")}
          choices={[
            ...organizations.map(({ id, name }) => ({
              value: id,
              label: name,
              group: t("actorPicker.organizations"),
            })),
            ...members,
          ]}
          value={targets.map(({ id }) => id)}
          onValueChange={(ids) => onChange(ids.map(toTarget))}
        />
      </Field>
      {chosenOrganizations.length > 0 && (
        <Checkbox
          checked={includeDescendants}
          onCheckedChange={(checked) =>
            onChange(
              targets.map((each) =>
                each.type === "ORGANIZATION" ? { ...each, includeDescendants: checked } : each,
              ),
            )
          }
        >
          {t("projects.sharing.descendants")}
        </Checkbox>
      )}
    </>
  );
}

/**
 * The new project is sent as PRIVATE, with the targets picked here as the way to share it; the
 * visibility itself can only be changed afterwards, in ProjectSharingDialog.
 */
export function CreateProjectDialog(props: {
  readonly onCreate: (input: ProjectCreateInput) => Promise<unknown>;
  readonly loadOrganizations: LoadOrganizations;
  readonly onClose: () => void;
}) {
  const t = useTranslate();
  const members = useMemberChoices();
  const [texts, setTexts] = useState<Texts>({ name: "", description: "" });
  const [status, setStatus] = useState<string>("ACTIVE");
  // The viewer is the owner to begin with. useState takes this value on the first render only;
  // without a viewer id the owner is "" and must be picked before the form can be sent.
  const [assigneeId, setAssigneeId] = useState(use(WorkspaceMemberNamesProvider).viewerActorId ?? "");
  const [sharingTargets, setSharingTargets] = useState<ProjectSharingTarget[]>([]);
  // Set by the first submit and not reset, so from then on the error marks follow the typing: they
  // go when a field is filled and return when it is emptied.
  const [submitted, setSubmitted] = useState(false);
  // Used for checking and sending, while the inputs keep the raw texts. Trimming those would
  // swallow the space typed between two words.
  const { name, description } = trimmed(texts);
  const form = useWriteForm(
    () => props.onCreate({ name, description, status, assigneeId, visibility: "PRIVATE", sharingTargets }),
    {
      invalidates: [[PROJECTS]],
      errors: (failure) => t(projectCreateErrorKey(failure)),
      onClose: props.onClose,
    },
  );
  return (
    <FormDialog
      {...form}
      title={t("projects.new")}
      submitLabel={t("common.create")}
      onSubmit={() => {
        // Comes before the check, so that a submit that stops there still shows which fields are
        // missing.
        setSubmitted(true);
        // This handler stands after `{...form}` and so replaces the form's own onSubmit, which is
        // called only once name, description and owner are all there.
        if (name && description && assigneeId) form.onSubmit();
      }}
    >
      <TextFields value={texts} onChange={setTexts} required={submitted ? ["name", "description"] : []} />
      <div className="grid grid-cols-2 gap-3">
        <Field
          label={t("projects.owner")}
          error={submitted && !assigneeId ? t("projects.validation.required") : undefined}
        >
          <Combobox choices={members} value={assigneeId} onValueChange={setAssigneeId} />
        </Field>
        <Field label={t("common.status")}>
          <Select<string>
            value={status}
            choices={NEW_PROJECT_STATUSES.map((value) => ({ value, label: t(`projects.status.${value}`) }))}
            onValueChange={setStatus}
          />
        </Field>
      </div>
      <SharingTargetsField
        targets={sharingTargets}
        onChange={setSharingTargets}
        loadOrganizations={props.loadOrganizations}
        description={t("projects.sharing.privateHint")}
      />
    </FormDialog>
  );
}

interface EditDialogProps {
  readonly project: DesktopProject;
  readonly onUpdate: UpdateProject;
  readonly onClose: () => void;
}

/**
 * The write path of both edit dialogs. `edited` holds the values in the form and `fieldsOf` reads
 * the same fields from a project; the shared type parameter keeps the two in step. The write then
 * gives back fields and a project, whose version goes to onUpdate as the expected one.
 */
function useProjectEdit<Fields extends Partial<ProjectUpdateInput>>(
  { project, onUpdate, onClose }: EditDialogProps,
  edited: Fields,
  fieldsOf: (project: DesktopProject) => Fields,
  labels: FieldLabels<Fields>,
  successMessage?: string,
) {
  const write = useSharedEdit(project, edited, { fieldsOf, labels, reloads: [[PROJECTS]] });
  return useWriteForm(() => write((fields, { version }) => onUpdate(fields, version)), {
    invalidates: [[PROJECTS]],
    errors: (failure, t) => t(projectUpdateErrorKey(failure)),
    successMessage,
    onClose,
  });
}

export function EditProjectDialog(props: EditDialogProps) {
  const t = useTranslate();
  // The project is read on the first render only, so a newer one arriving through the props
  // doesn't overwrite what is being typed.
  const [texts, setTexts] = useState(() => trimmed(props.project));
  const edited = trimmed(texts);
  const form = useProjectEdit(
    props,
    edited,
    trimmed,
    { name: t("common.name"), description: t("common.description") },
    t("projects.detail.saved"),
  );
  // A blank name disables the submit and is marked at once, whereas the description may be
  // emptied.
  return (
    <FormDialog {...form} title={t("projects.detail.edit")} submitDisabled={edited.name === ""}>
      <TextFields value={texts} onChange={setTexts} required={["name"]} />
    </FormDialog>
  );
}

/**
 * Choosing TENANT hides the targets field but keeps the chosen targets in state and among the
 * edited fields, so going back to PRIVATE shows them again.
 */
export function ProjectSharingDialog(
  props: EditDialogProps & { readonly loadOrganizations: LoadOrganizations },
) {
  const t = useTranslate();
  const [visibility, setVisibility] = useState(props.project.visibility);
  const [sharingTargets, setSharingTargets] = useState(props.project.sharingTargets);
  // A label can be a pair of a name and a function that words the value. Targets are worded by
  // their number, so three of them read "3"; a visibility other than TENANT is worded as PRIVATE.
  const form = useProjectEdit(
    props,
    { visibility, sharingTargets },
    (project) => ({ visibility: project.visibility, sharingTargets: project.sharingTargets }),
    {
      visibility: [
        t("projects.visibilityLabel"),
        (value) => t(`projects.sharing.${value === "TENANT" ? "TENANT" : "PRIVATE"}`),
      ],
      sharingTargets: [t("projects.sharing.PRIVATE"), (targets) => String(targets.length)],
    },
  );
  return (
    <FormDialog {...form} title={t("projects.visibilityLabel")}>
      <RadioGroup<string>
        aria-label={t("projects.visibilityLabel")}
        className="mb-4"
        value={visibility}
        choices={PROJECT_VISIBILITIES.map((value) => ({
          value,
          label: t(`projects.sharing.${value}`),
          description: t(value === "TENANT" ? "projects.sharing.tenantHint" : "projects.sharing.privateHint"),
        }))}
        onValueChange={setVisibility}
      />
      {visibility === "PRIVATE" && (
        <SharingTargetsField
          targets={sharingTargets}
          onChange={setSharingTargets}
          loadOrganizations={props.loadOrganizations}
        />
      )}
    </FormDialog>
  );
}
