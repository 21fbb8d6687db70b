/*
 * Form for creating or editing one position or group. Only the fields the user has touched are
 * kept in state and laid over the entry the page passes in, so untouched fields follow a reload.
 * On submit, the shared edit settles which fields and which newest entry to save against, and
 * `onSave` sends them. A group has a member picker as well; a position has neither the picker nor
 * member ids in what it sends.
 */
import type { PersonnelEntry, PersonnelInput } from "@corvane/client-sdk/productSettings/personnel.ts";
import { useState } from "react";
import { Checkbox } from "../../components/forms/Checkbox.tsx";
import type { Choice } from "../../components/forms/choice.tsx";
import { Combobox } from "../../components/forms/Combobox.tsx";
import { Field } from "../../components/forms/Field.tsx";
import { Input, Textarea } from "../../components/forms/Input.tsx";
import { FormDialog } from "../../components/overlays/FormDialog.tsx";
import type { AsyncState } from "../../data/useQuery.ts";
import { useSharedEdit } from "../../data/useSharedEdit.ts";
import { useWriteForm } from "../../data/useWriteForm.ts";
import { useFormat, useTranslate } from "../../i18n/useTranslate.ts";
import { settingsErrors } from "../errors.ts";

/**
 * First part of the key under which the page caches its lists, `["personnel", kind, view]`. It has
 * to stay equal to that, or the list wouldn't reload after a save or a conflict.
 */
const PERSONNEL = [["personnel"]] as const;

/**
 * Brings an entry, or nothing at all, to a full set of form values. A new one starts out enabled
 * with empty texts, and an entry without `memberIds` gets an empty list.
 */
const fieldsOf = (entry: PersonnelInput | undefined) => ({
  name: entry?.name ?? "",
  code: entry?.code ?? "",
  description: entry?.description ?? "",
  enabled: entry?.enabled ?? true,
  memberIds: entry?.memberIds ?? [],
});

interface PersonnelDialogProps {
  readonly title: string;
  /** As the page has it now. Absent for a new one. */
  readonly entry: PersonnelEntry | undefined;
  /** Whom a group may hold; undefined for a position. */
  readonly members: AsyncState<readonly Choice[]> | undefined;
  /**
   * `newest` is undefined for a new entry; the page picks between create and update by it.
   */
  readonly onSave: (input: PersonnelInput, newest: PersonnelEntry | undefined) => Promise<unknown>;
  readonly onClose: () => void;
}

export function PersonnelDialog({ title, entry, members, onSave, onClose }: PersonnelDialogProps) {
  const t = useTranslate();
  const format = useFormat();
  const [edits, setEdits] = useState<Partial<PersonnelInput>>({});
  // Edits win over the entry. With code "buy" in the entry and `{ code: "buyer" }` in the edits
  // the form shows "buyer", while the description still comes from the entry even if that changes
  // meanwhile.
  const edited = { ...fieldsOf(entry), ...edits };
  const { name, code, description, enabled, memberIds } = edited;
  const edit = (change: Partial<PersonnelInput>) => setEdits({ ...edits, ...change });
  const write = useSharedEdit(entry, edited, {
    fieldsOf,
    reloads: PERSONNEL,
    labels: {
      name: t("common.name"),
      code: t("settings.personnel.code"),
      description: t("common.description"),
      enabled: t("settings.personnel.enabled"),
      memberIds: [
        t("nav.members"),
        (ids) =>
          format.list(ids.flatMap((id) => members?.data?.find(({ value }) => value === id)?.label ?? [])),
      ],
    },
  });
  const form = useWriteForm(
    () =>
      write((fields, newest) => {
        // `fieldsOf` gives a position an empty member list too, so the ids are split off here and
        // put back only for a group.
        const { memberIds: ids, ...texts } = fields;
        return onSave({ ...texts, ...(members && { memberIds: ids }) }, newest);
      }),
    {
      errors: settingsErrors,
      invalidates: PERSONNEL,
      onClose,
    },
  );
  // Name and code must hold more than spaces.
  return (
    <FormDialog {...form} title={title} submitDisabled={name.trim() === "" || code.trim() === ""}>
      <Field label={t("common.name")}>
        <Input maxLength={100} value={name} onValueChange={(value) => edit({ name: value })} />
      </Field>
      <Field label={t("settings.personnel.code")} description={t("settings.personnel.codeHint")}>
        <Input
          maxLength={64}
          spellCheck={false}
          value={code}
          onValueChange={(value) => edit({ code: value })}
        />
      </Field>
      <Field label={t("common.description")}>
        <Textarea
          rows={2}
          maxLength={500}
          value={description}
          onValueChange={(value) => edit({ description: value })}
        />
      </Field>
      {members && (
        <Field
          label={t("nav.members")}
          error={members.error === undefined ? undefined : t("desktop.settings.unavailable")}
        >
          <Combobox
            multiple
            choices={members.data ?? []}
            loading={members.isPending}
            value={memberIds}
            onValueChange={(value) => edit({ memberIds: value })}
          />
        </Field>
      )}
      <Checkbox checked={enabled} onCheckedChange={(value) => edit({ enabled: value })}>
        {t("settings.personnel.enabled")}
      </Checkbox>
    </FormDialog>
  );
}
