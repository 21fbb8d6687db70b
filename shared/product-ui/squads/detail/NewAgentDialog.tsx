/*
 * Collects the data of a new agent and sends it as a single squad command, together with its
 * responsibility and any uploaded skills. The form parts share one draft and report partial
 * changes to it, while skills and responsibility are kept beside it because they are separate
 * fields of the command. Nothing is sent before submit, so closing the dialog drops everything
 * entered.
 */
import { MAX_SKILL_DRAFTS, type SquadSkillDraft } from "@corvane/client-sdk/squads/commands.ts";
import type { Squad } from "@corvane/client-sdk/squads/records.ts";
import Upload from "lucide-react/icons/upload";
import { useState } from "react";
import { WORKER_ERRORS } from "../../agents/errors.ts";
import { mutationOf, newDraft, type WorkerDraft } from "../../agents/form/draft.ts";
import {
  AvatarField,
  bindText,
  DescriptionFields,
  GroupField,
  InstructionsField,
} from "../../agents/form/fields.tsx";
import { MoreSettings } from "../../agents/form/MoreSettings.tsx";
import { withChosenRuntime } from "../../agents/runtime/choices.ts";
import { RuntimeFields } from "../../agents/runtime/RuntimeFields.tsx";
import { SkillPackageDialog } from "../../agents/skills/SkillPackageDialog.tsx";
import { Button } from "../../components/buttons/Button.tsx";
import { productToast } from "../../components/feedback/ProductToaster.tsx";
import { RemovableChip } from "../../components/feedback/RemovableChip.tsx";
import { Field } from "../../components/forms/Field.tsx";
import { Input } from "../../components/forms/Input.tsx";
import { FormDialog } from "../../components/overlays/FormDialog.tsx";
import { useQuery } from "../../data/useQuery.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { squadErrors, SQUADS, useSquadCommand, useSquads } from "../context.ts";
import { ResponsibilityField } from "./MemberMenu.tsx";

/** Creates an agent straight into the squad. It is shared with the workspace if the squad is. */
export function NewAgentDialog({ squad, onClose }: { readonly squad: Squad; readonly onClose: () => void }) {
  const t = useTranslate();
  const { api, loadAgentEditorOptions } = useSquads();
  // The initial value counts at the first render only, so a later change of the squad's visibility
  // does not alter a draft already open.
  const [draft, setDraft] = useState<WorkerDraft>({ ...newDraft("AGENT"), visibility: squad.visibility });
  const [responsibility, setResponsibility] = useState("");
  // Packages wait here until submit. The upload button is disabled once MAX_SKILL_DRAFTS are held.
  // Chips are removed by position, not by name, so of "a", "b", "b" removing index 1 leaves "a"
  // and the second "b".
  const [skillDrafts, setSkillDrafts] = useState<readonly SquadSkillDraft[]>([]);
  const [isUploading, setUploading] = useState(false);
  // Undefined until loaded. Submitting does not wait for it, so `withChosenRuntime` and the option
  // fields have to accept undefined.
  const options = useQuery({ key: [SQUADS, "agentOptions"], load: loadAgentEditorOptions }).data;
  // These errors replace the default table of `useSquadCommand`, so the squad texts are merged in
  // again. They come last and win where both tables know a code, `fallback` included.
  const creation = useSquadCommand<"CREATE_AGENT">({
    inlineError: true,
    errors: { ...WORKER_ERRORS, ...squadErrors },
    // A failed skill upload still arrives as success, because the agent itself exists by then. The
    // user gets a warning instead of the success text.
    onSuccess({ skillUploadFailed }) {
      if (skillUploadFailed) productToast.warning(t("agents.notice.createdWithSkillWarning"));
      else productToast.success(t("squads.agentCreated"));
      // Closes in both cases: staying open after the warning would invite a second submit, and so
      // a second agent.
      onClose();
    },
  });
  const fields = {
    draft,
    // Merges into the current state, not into the `draft` of this render, so two fields that
    // report a change in the same tick don't overwrite each other.
    onChange: (change: Partial<WorkerDraft>) => setDraft((current) => ({ ...current, ...change })),
  };
  // Runs only with a name that is not blank, since the dialog disables its button for a name of
  // spaces alone. The squad's version goes along, as with the other squad commands.
  function submit() {
    const { id: squadId, version } = squad;
    creation.mutate({
      type: "CREATE_AGENT",
      squadId,
      version,
      input: mutationOf(withChosenRuntime(draft, options)),
      responsibility,
      skillDrafts,
    });
  }
  return (
    <FormDialog
      size="large"
      title={t("squads.createAgent")}
      submitLabel={t("common.create")}
      submitDisabled={draft.name.trim() === ""}
      busy={creation.isPending}
      error={creation.errorText}
      onSubmit={submit}
      onClose={onClose}
    >
      <div className="grid grid-cols-2 items-start gap-x-4">
        <Field label={t("common.name")}>
          <Input maxLength={100} {...bindText(fields, "name")} />
        </Field>
        <ResponsibilityField value={responsibility} onValueChange={setResponsibility} />
      </div>
      <InstructionsField {...fields} />
      <MoreSettings>
        <AvatarField {...fields} />
        <DescriptionFields {...fields} />
        <div className="grid grid-cols-2 items-start gap-x-4">
          <RuntimeFields {...fields} api={api} options={options} />
          <GroupField {...fields} options={options} />
        </div>
        <div className="flex flex-wrap gap-2">
          {skillDrafts.map((skill, index) => (
            <RemovableChip
              key={index}
              removeLabel={t("permissions.remove", { name: skill.name })}
              onRemove={() => setSkillDrafts(skillDrafts.toSpliced(index, 1))}
            >
              <span className="truncate">{skill.name}</span>
            </RemovableChip>
          ))}
          <Button
            size="compact"
            icon={Upload}
            disabled={skillDrafts.length >= MAX_SKILL_DRAFTS}
            onClick={() => setUploading(true)}
          >
            {t("agents.skills.upload")}
          </Button>
        </div>
      </MoreSettings>
      {isUploading && (
        <SkillPackageDialog
          onSave={async (skill) => setSkillDrafts([...skillDrafts, skill])}
          onClose={() => setUploading(false)}
        />
      )}
    </FormDialog>
  );
}
