/*
 * Edits an existing squad against a version that others may be changing at the same time. The
 * draft starts from the squad; its fields go through `useSharedEdit`, which calls `save` with the
 * fields and the squad to write against, and `useWriteForm` wraps that write for the dialog. The
 * team itself is not edited here, apart from who leads it.
 */
import type { Squad, SquadEditorOptions } from "@corvane/client-sdk/squads/records.ts";
import { useState } from "react";
import { Combobox } from "../../components/forms/Combobox.tsx";
import { Field } from "../../components/forms/Field.tsx";
import { FormDialog } from "../../components/overlays/FormDialog.tsx";
import { useSharedEdit } from "../../data/useSharedEdit.ts";
import { useWriteForm } from "../../data/useWriteForm.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { squadErrors, SQUADS, useSquads } from "../context.ts";
import { workerChoices } from "./choices.tsx";
import { draftOf, SquadFields, squadInput, type SquadDraft } from "./SquadFields.tsx";

interface EditSquadDialogProps {
  readonly squad: Squad;
  readonly options: SquadEditorOptions;
  readonly onClose: () => void;
}

export function EditSquadDialog({ squad, options, onClose }: EditSquadDialogProps) {
  const t = useTranslate();
  const { api } = useSquads();
  const [draft, setDraft] = useState(() => draftOf(squad));
  // The avatar is kept out of the shared edit, since `draftOf` never yields one to compare with.
  // `save` puts it back from this render's draft.
  const { avatar, ...edited } = draft;
  // Labels name the fields, and the functions turn stored values into readable text, with an empty
  // string for an unknown id. The leader's function reads `workers`, which is declared further
  // down, so it must not run before that declaration has been reached.
  const write = useSharedEdit<Squad, Omit<SquadDraft, "avatar">>(squad, edited, {
    fieldsOf: draftOf,
    reloads: [[SQUADS]],
    labels: {
      name: t("common.name"),
      description: t("common.description"),
      instructions: t("squads.instructions"),
      leaderId: [t("squads.leader"), (id) => workers.get(id)?.name ?? ""],
      routingStrategy: [t("squads.routing"), (strategy) => t(`squads.routing.${strategy}`)],
      organizationId: [
        t("squads.organization"),
        (id) => options.organizations.find((each) => each.id === id)?.name ?? "",
      ],
    },
  });
  // Version and visibility come from the squad passed in, not from the `squad` prop, so the write
  // matches the state it was prepared for. Visibility is sent back unchanged because the form has
  // no field for it.
  const save = (fields: Omit<SquadDraft, "avatar">, { version, visibility }: Squad) =>
    api.execute({
      type: "UPDATE",
      squadId: squad.id,
      version,
      input: squadInput({ ...fields, ...(avatar && { avatar }) }, visibility),
    });
  const form = useWriteForm(() => write(save), {
    invalidates: [[SQUADS]],
    errors: squadErrors,
    successMessage: t("squads.saved"),
    onClose,
  });
  const change = (fields: Partial<SquadDraft>) => setDraft((known) => ({ ...known, ...fields }));
  // Members that somebody else added may lead too.
  const workers = new Map(
    [...squad.members.map((member) => ({ ...member, id: member.workerId })), ...options.agents].map(
      (worker) => [worker.id, worker],
    ),
  );
  // Duplicates collapse by id: an agent that is both a member and in `options.agents` keeps its
  // early place but takes the data from `options.agents`.
  return (
    <FormDialog {...form} size="large" title={t("squads.edit")} submitDisabled={draft.name.trim() === ""}>
      <SquadFields squad={squad} draft={draft} organizations={options.organizations} onChange={change}>
        <Field label={t("squads.leader")}>
          <Combobox
            value={draft.leaderId}
            onValueChange={(leaderId) => change({ leaderId })}
            choices={workerChoices([...workers.values()], t)}
          />
        </Field>
      </SquadFields>
    </FormDialog>
  );
}
