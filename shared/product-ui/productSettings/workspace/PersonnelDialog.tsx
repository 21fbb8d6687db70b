import type { PersonnelInput } from "@corvane/client-sdk/productSettings/personnel.ts";
import { useState } from "react";
import { Checkbox } from "../../components/forms/Checkbox.tsx";
import type { Choice } from "../../components/forms/choice.tsx";
import { Combobox } from "../../components/forms/Combobox.tsx";
import { Field } from "../../components/forms/Field.tsx";
import { Input, Textarea } from "../../components/forms/Input.tsx";
import { FormDialog } from "../../components/overlays/FormDialog.tsx";
import type { AsyncState } from "../../data/useQuery.ts";
import { useWriteForm } from "../../data/useWriteForm.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { settingsErrors } from "../errors.ts";

interface PersonnelDialogProps {
  readonly title: string;
  readonly initial: PersonnelInput | undefined;
  /** Whom a group may hold; undefined for a position. */
  readonly members: AsyncState<readonly Choice[]> | undefined;
  readonly onSave: (input: PersonnelInput) => Promise<unknown>;
  readonly onClose: () => void;
}

export function PersonnelDialog({ title, initial, members, onSave, onClose }: PersonnelDialogProps) {
  const t = useTranslate();
  const [edits, setEdits] = useState<Partial<PersonnelInput>>({});
  const { name = "", code = "", description = "", enabled = true, memberIds = [] } = { ...initial, ...edits };
  const edit = (change: Partial<PersonnelInput>) => setEdits({ ...edits, ...change });
  const form = useWriteForm(
    () => onSave({ name, code, description, enabled, ...(members && { memberIds }) }),
    {
      errors: settingsErrors,
      invalidates: [["personnel"]],
      onClose,
    },
  );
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
