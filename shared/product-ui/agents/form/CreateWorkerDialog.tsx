/*
 * Shows the dialog that creates an agent or a digital employee and then adds the skills chosen for
 * it. Draft, permissions and skills are separate states of CreateWorkerDialog, and the chosen
 * skills wait there until submit. Submitting runs create: the worker is saved first, because
 * skills are added to it by its id, then addSkills works through both lists, a toast tells how
 * that went, and the screen moves to the new worker. A skill that fails doesn't undo the worker.
 */
import {
  carryAutomaticOrganization,
  withAutomaticOrganization,
  type PermissionValue,
} from "@corvane/client-sdk/agents/automaticOrganization.ts";
import { areGrantsValid } from "@corvane/client-sdk/agents/grantRows.ts";
import { WORKSPACE_GRANT } from "@corvane/client-sdk/agents/permissions.ts";
import type { SelectableSkill } from "@corvane/client-sdk/agents/ownedSkills.ts";
import type { Agent } from "@corvane/client-sdk/agents/workers.ts";
import Library from "lucide-react/icons/library";
import Upload from "lucide-react/icons/upload";
import { useState } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { cn } from "../../components/cn.ts";
import { productToast } from "../../components/feedback/ProductToaster.tsx";
import { RemovableChip } from "../../components/feedback/RemovableChip.tsx";
import { Combobox } from "../../components/forms/Combobox.tsx";
import { Field } from "../../components/forms/Field.tsx";
import { Input } from "../../components/forms/Input.tsx";
import { Section } from "../../components/layout/Section.tsx";
import { FormDialog } from "../../components/overlays/FormDialog.tsx";
import { useQuery } from "../../data/useQuery.ts";
import { useWriteForm } from "../../data/useWriteForm.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { GrantEditor } from "../../permissions/GrantEditor.tsx";
import type { AgentsApi } from "../api.ts";
import { supervisorChoices } from "../choices.tsx";
import { surfaceOf, useAgentsScreen, useEditorOptions, workerRoute } from "../context.ts";
import { WORKER_ERRORS } from "../errors.ts";
import { withChosenRuntime } from "../runtime/choices.ts";
import { RuntimeFields } from "../runtime/RuntimeFields.tsx";
import { SkillLibraryDialog } from "../skills/SkillLibraryDialog.tsx";
import { addLibrarySkill, uploadSkill, type SkillPackage } from "../skills/skillPackage.ts";
import { SkillPackageDialog } from "../skills/SkillPackageDialog.tsx";
import { agentsWrite } from "../writes.ts";
import { mutationOf, newDraft, type WorkerDraft } from "./draft.ts";
import { AvatarField, bindText, DescriptionFields, GroupField, InstructionsField } from "./fields.tsx";
import { MoreSettings } from "./MoreSettings.tsx";

/**
 * Limits uploaded packages only: at 20 the upload button is disabled, while skills picked from the
 * library neither count nor are stopped.
 */
const MAX_SKILL_DRAFTS = 20;
/** What a new worker gets without a second request. */
const SHARED: PermissionValue = { grants: [WORKSPACE_GRANT] };

interface NewSkills {
  readonly packages: readonly SkillPackage[];
  readonly library: readonly SelectableSkill[];
}

/** Each list stops at its first failure. Resolves to whether every skill was added. */
async function addSkills(
  api: AgentsApi,
  worker: Pick<Agent, "id" | "workerKind">,
  { packages, library }: NewSkills,
): Promise<boolean> {
  // Awaits each item before the next one starts. Of three packages where the second fails, the
  // first stays added and the third is not tried. An empty list counts as success.
  async function addAll<Item>(items: readonly Item[], add: (item: Item) => Promise<unknown>) {
    try {
      for (const item of items) await add(item);
      return true;
    } catch {
      // The error itself is dropped here; the caller learns only that the list is incomplete.
      return false;
    }
  }
  const areUploaded = await addAll(packages, (skill) => uploadSkill(api, worker, skill));
  // The library call has to stand before areUploaded: the other way round, && would skip the
  // library skills whenever an upload had failed.
  return (await addAll(library, (skill) => addLibrarySkill(api, worker, skill))) && areUploaded;
}

function SkillsField({
  skills,
  onChange,
}: {
  readonly skills: NewSkills;
  readonly onChange: (skills: NewSkills) => void;
}) {
  const t = useTranslate();
  // Undefined means that neither dialog is open; one value for both keeps them from being open
  // together.
  const [dialog, setDialog] = useState<"upload" | "library">();
  const { packages, library } = skills;
  // Filters both lists because the chips show them merged. Comparing by identity removes just the
  // clicked skill, even if another has the same name.
  const remove = (skill: object) =>
    onChange({
      packages: packages.filter((each) => each !== skill),
      library: library.filter((each) => each !== skill),
    });
  return (
    <Section title={t("nav.skills")} className="mb-5">
      <div className="flex flex-wrap gap-2">
        {[...packages, ...library].map((skill, index) => (
          <RemovableChip
            key={index}
            removeLabel={t("permissions.remove", { name: skill.name })}
            onRemove={() => remove(skill)}
          >
            <span className="truncate">{skill.name}</span>
          </RemovableChip>
        ))}
        <Button size="compact" icon={Library} onClick={() => setDialog("library")}>
          {t("agents.skills.fromLibrary")}
        </Button>
        <Button
          size="compact"
          icon={Upload}
          disabled={packages.length >= MAX_SKILL_DRAFTS}
          onClick={() => setDialog("upload")}
        >
          {t("agents.skills.upload")}
        </Button>
      </div>
      {dialog === "upload" && (
        <SkillPackageDialog
          onSave={async (skill) => onChange({ library, packages: [...packages, skill] })}
          onClose={() => setDialog(undefined)}
        />
      )}
      {dialog === "library" && (
        <SkillLibraryDialog
          addedIds={library.map(({ id }) => id)}
          onAdd={async (skill) => onChange({ packages, library: [...library, skill] })}
          onClose={() => setDialog(undefined)}
        />
      )}
    </Section>
  );
}

export function CreateWorkerDialog({ onClose }: { readonly onClose: () => void }) {
  const t = useTranslate();
  const { api, kind, navigate } = useAgentsScreen();
  const surface = surfaceOf(kind);
  const isEmployee = kind === "DIGITAL_EMPLOYEE";
  const options = useEditorOptions().data;
  const [draft, setDraft] = useState(() => newDraft(kind));
  // create compares this state with SHARED by reference. While it is still that very object,
  // permissionGrants is undefined; once it has been replaced, the grants are passed on, even if
  // the new object lists the same ones.
  const [permissions, setPermissions] = useState(SHARED);
  const [skills, setSkills] = useState<NewSkills>({ packages: [], library: [] });
  // Set when the name field loses focus, so typing doesn't start a request for each letter.
  const [checkedName, setCheckedName] = useState("");
  const nameCheck = useQuery({
    key: ["employee-name", checkedName],
    load: () => api.checkDigitalEmployeeName(checkedName),
    enabled: isEmployee && checkedName !== "",
  });
  // The answer counts only while the field still holds the name that was asked about. If "Ada" is
  // taken and the user types on to "Ada B", the error goes at once and no longer blocks the
  // button. Having no answer yet doesn't block it either; a WORKER_NAME_CONFLICT on submit has its
  // own message in WORKER_ERRORS.
  const isNameTaken = nameCheck.data?.available === false && checkedName === draft.name.trim();

  function onChange(change: Partial<WorkerDraft>) {
    // Merges into the latest draft, so two changes made in one event both survive.
    setDraft((current) => ({ ...current, ...change }));
    // Tests for the key and not the value, so { organizationId: undefined } updates the
    // permissions too, while a change of the name alone leaves them untouched.
    if ("organizationId" in change)
      setPermissions(withAutomaticOrganization(permissions, change.organizationId));
  }
  const fields = { draft, onChange };

  // If api.create rejects, nothing after it runs and the rejection passes to useWriteForm. Failed
  // skills only make addSkills resolve to false, so they lead to a warning instead of an error,
  // and the new worker is opened in either case.
  async function create() {
    const worker = {
      workerKind: kind,
      id: await api.create(
        mutationOf({
          ...withChosenRuntime(draft, options),
          permissionGrants: permissions === SHARED ? undefined : permissions.grants,
        }),
      ),
    };
    if (await addSkills(api, worker, skills)) productToast.success(t(`${surface}.notice.created`));
    else productToast.warning(t(`${surface}.notice.createdWithSkillWarning`));
    navigate(workerRoute(worker));
  }
  // Only the fallback differs from WORKER_ERRORS, to suit the kind of worker being created; it
  // must follow the spread to take effect.
  const form = useWriteForm(create, {
    ...agentsWrite,
    errors: { ...WORKER_ERRORS, fallback: `${surface}.notice.createFailed` },
    onClose,
  });

  return (
    <FormDialog
      {...form}
      size="large"
      title={t(`${surface}.create.title`)}
      description={t("agents.create.hint")}
      submitLabel={t("common.create")}
      submitDisabled={draft.name.trim() === "" || isNameTaken || !areGrantsValid(permissions.grants)}
    >
      <div className={cn(isEmployee && "grid grid-cols-2 items-start gap-x-4")}>
        <Field
          label={t("common.name")}
          error={isNameTaken ? t("digitalEmployees.notice.nameConflict") : undefined}
        >
          <Input
            maxLength={100}
            {...bindText(fields, "name")}
            onBlur={() => setCheckedName(draft.name.trim())}
          />
        </Field>
        {isEmployee && (
          <Field label={t("digitalEmployees.role")}>
            <Input
              maxLength={100}
              placeholder={t("digitalEmployees.roleHint")}
              {...bindText(fields, "roleTitle")}
            />
          </Field>
        )}
      </div>
      <InstructionsField {...fields} />
      <MoreSettings>
        <AvatarField {...fields} />
        <DescriptionFields {...fields} />
        <div className="grid grid-cols-2 items-start gap-x-4">
          <RuntimeFields {...fields} api={api} options={options} />
          <GroupField {...fields} options={options} />
          {isEmployee && (
            <Field label={t("digitalEmployees.team.supervisor")}>
              <Combobox
                value={draft.supervisorWorkerId ?? ""}
                choices={[
                  { value: "", label: t("digitalEmployees.team.noSupervisor") },
                  ...supervisorChoices(options?.workers),
                ]}
                onValueChange={(id) => onChange({ supervisorWorkerId: id || undefined })}
              />
            </Field>
          )}
        </div>
        <SkillsField skills={skills} onChange={setSkills} />
        <Section title={t("permissions.title")}>
          <GrantEditor
            grants={permissions.grants}
            organizations={options?.organizations}
            onChange={(grants) => setPermissions(carryAutomaticOrganization(permissions, grants))}
          />
        </Section>
      </MoreSettings>
    </FormDialog>
  );
}
