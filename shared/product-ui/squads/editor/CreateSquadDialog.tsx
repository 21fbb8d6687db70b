/*
 * Collects everything a new squad needs and sends it as one `CREATE` command. The text fields,
 * leader and organization live in `draft`, while agent members, human members and permission
 * grants have their own state beside it. Changes to the draft pass through `change`, which also
 * keeps the grants in step with the chosen organization. The generated leader comes back the same
 * way as a picked one, as a `leaderId` change. On success the dialog closes and the new squad is
 * opened.
 */
import {
  carryAutomaticOrganization,
  withAutomaticOrganization,
  type PermissionValue,
} from "@corvane/client-sdk/agents/automaticOrganization.ts";
import { areGrantsValid } from "@corvane/client-sdk/agents/grantRows.ts";
import { WORKSPACE_GRANT } from "@corvane/client-sdk/agents/permissions.ts";
import { useState } from "react";
import { TextButton } from "../../components/buttons/TextButton.tsx";
import { AsyncView } from "../../components/feedback/AsyncView.tsx";
import { Combobox } from "../../components/forms/Combobox.tsx";
import { Field } from "../../components/forms/Field.tsx";
import { useMemberChoices } from "../../components/identity/useMemberChoices.tsx";
import { Section } from "../../components/layout/Section.tsx";
import { FormDialog } from "../../components/overlays/FormDialog.tsx";
import { useQuery } from "../../data/useQuery.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { GrantEditor } from "../../permissions/GrantEditor.tsx";
import { SQUADS, useSquadCommand, useSquads } from "../context.ts";
import { workerChoices } from "./choices.tsx";
import { LeaderDialog } from "./LeaderDialog.tsx";
import { draftOf, SquadFields, squadInput, type SquadDraft } from "./SquadFields.tsx";

export function CreateSquadDialog({ onClose }: { readonly onClose: () => void }) {
  const t = useTranslate();
  const { api, openSquad } = useSquads();
  // Loads the agents, organizations and model providers the form offers. The fields are rendered
  // from the loaded result, while the draft lives outside it and exists from the first render.
  const options = useQuery({ key: [SQUADS, "options"], load: () => api.load() });
  const people = useMemberChoices();
  const [draft, setDraft] = useState(() => draftOf());
  // The raw selection of agents, which may still contain the current leader. Use `memberIds` for
  // showing or sending it.
  const [chosenIds, setChosenIds] = useState<readonly string[]>([]);
  const [humanMemberIds, setHumanMemberIds] = useState<readonly string[]>([]);
  // A new squad starts with the workspace grant, so the grant editor is not empty at first.
  const [permissions, setPermissions] = useState<PermissionValue>({ grants: [WORKSPACE_GRANT] });
  const [isGenerating, setGenerating] = useState(false);
  // Failures are shown in the dialog through `creation.errorText`, so the entered values stay
  // available for another try.
  const creation = useSquadCommand<"CREATE">({
    inlineError: true,
    successMessage: t("squads.created"),
    // The command's result is the id of the new squad, which is what `openSquad` takes.
    onSuccess(id) {
      onClose();
      openSquad(id);
    },
  });
  // The leader must not be listed as a member too. With a and b chosen and a made leader, this
  // gives just b; if the leader then becomes c before the agent picker reports a new selection, a
  // is back, because `chosenIds` was left alone.
  const memberIds = chosenIds.filter((id) => id !== draft.leaderId);
  // A leader alone is not a team: at least one further agent or person is needed. With a leader
  // and that same agent as the sole choice, `memberIds` is empty, the sum is 0 and submitting
  // stays disabled.
  const hasTeam = draft.leaderId !== "" && memberIds.length + humanMemberIds.length > 0;

  // An empty `organizationId` means "none" and is a real change, so the test is against
  // `undefined` and not for truthiness. The grants must follow that change as well, with the empty
  // string turned into `undefined` for the helper. A change without the key, such as a new name,
  // leaves the grants untouched.
  function change(fields: Partial<SquadDraft>) {
    setDraft((known) => ({ ...known, ...fields }));
    if (fields.organizationId !== undefined)
      setPermissions(withAutomaticOrganization(permissions, fields.organizationId || undefined));
  }
  // New squads are created as `PRIVATE`; the form offers no choice of visibility. Grants are added
  // here because `squadInput` knows just the draft.
  function submit() {
    const input = { ...squadInput(draft, "PRIVATE"), permissionGrants: permissions.grants };
    creation.mutate({ type: "CREATE", input, memberIds, humanMemberIds });
  }
  // Submitting needs a name that is not blank, a team and valid grants. Edits in the grant editor
  // go through `carryAutomaticOrganization` with the previous value, so that the link between
  // grants and organization is not lost by storing the bare rows.
  return (
    <FormDialog
      size="large"
      title={t("squads.create")}
      description={t("squads.teamHint")}
      submitLabel={t("common.create")}
      submitDisabled={draft.name.trim() === "" || !hasTeam || !areGrantsValid(permissions.grants)}
      busy={creation.isPending}
      error={creation.errorText}
      onSubmit={submit}
      onClose={onClose}
    >
      <AsyncView query={options} errors={{ fallback: "squads.route.loadFailed" }}>
        {({ agents, organizations, modelProviders }) => (
          <>
            <SquadFields draft={draft} organizations={organizations} onChange={change}>
              <Field
                label={t("squads.leader")}
                aside={
                  <TextButton onClick={() => setGenerating(true)}>{t("squads.generateLeader")}</TextButton>
                }
              >
                <Combobox
                  value={draft.leaderId}
                  onValueChange={(leaderId) => change({ leaderId })}
                  choices={workerChoices(agents, t)}
                  emptyText={t("agents.empty")}
                />
              </Field>
              <div className="grid grid-cols-2 gap-x-4">
                <Field label={t("squads.agentMembers")}>
                  <Combobox
                    multiple
                    value={memberIds}
                    onValueChange={setChosenIds}
                    choices={workerChoices(agents, t).filter(({ value }) => value !== draft.leaderId)}
                  />
                </Field>
                <Field label={t("squads.humanMembers")}>
                  <Combobox
                    multiple
                    value={humanMemberIds}
                    onValueChange={setHumanMemberIds}
                    choices={people}
                  />
                </Field>
              </div>
            </SquadFields>
            <Section title={t("permissions.title")} description={t("squads.permissionsHint")}>
              <GrantEditor
                grants={permissions.grants}
                organizations={organizations}
                onChange={(grants) => setPermissions(carryAutomaticOrganization(permissions, grants))}
              />
            </Section>
            {isGenerating && (
              <LeaderDialog
                modelProviders={modelProviders}
                memberIds={memberIds}
                onCreated={(leaderId) => change({ leaderId })}
                onClose={() => setGenerating(false)}
              />
            )}
          </>
        )}
      </AsyncView>
    </FormDialog>
  );
}
