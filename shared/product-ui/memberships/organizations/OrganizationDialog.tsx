import type { Organization } from "@corvane/client-sdk/memberships/records.ts";
import { useState } from "react";
import { Field } from "../../components/forms/Field.tsx";
import { Input, Textarea } from "../../components/forms/Input.tsx";
import { FormDialog } from "../../components/overlays/FormDialog.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { useAction, useOrganizationMembers } from "../context.ts";
import { OrganizationPicker } from "../pickers.tsx";

/** An organization to edit, or just the parent of a new one. */
export type OrganizationDraft = Partial<Organization>;

export function OrganizationDialog({
  draft,
  onCreated,
  onClose,
}: {
  readonly draft: OrganizationDraft;
  readonly onCreated: (organizationId: string) => void;
  readonly onClose: () => void;
}) {
  const t = useTranslate();
  const [name, setName] = useState(draft.name ?? "");
  const [description, setDescription] = useState(draft.description ?? "");
  const [parentId, setParentId] = useState(draft.parentId ?? "");
  const save = useAction(useOrganizationMembers().organizationAction, {
    inline: true,
    onResult: ({ createdOrganizationId }) => createdOrganizationId && onCreated(createdOrganizationId),
    onSuccess: onClose,
  });
  const input = { name, description: description.replace(/\s+/g, " "), parentId: parentId || undefined };
  return (
    <FormDialog
      title={t(draft.id ? "organizations.editTitle" : "organizations.create")}
      submitLabel={t(draft.id ? "common.save" : "common.create")}
      submitDisabled={name.trim() === ""}
      busy={save.isPending}
      error={save.error}
      onSubmit={() =>
        save.submit(
          draft.id ? { command: "update", organizationId: draft.id, input } : { command: "create", input },
        )
      }
      onClose={onClose}
    >
      <Field label={t("common.name")}>
        <Input maxLength={160} value={name} onValueChange={setName} />
      </Field>
      <Field label={t("organizations.import.field.parentName")}>
        <OrganizationPicker
          excludeId={draft.id}
          extraChoices={[{ value: "", label: t("organizations.topLevel") }]}
          value={parentId}
          onValueChange={setParentId}
        />
      </Field>
      <Field label={t("common.description")}>
        <Textarea maxLength={2000} value={description} onValueChange={setDescription} />
      </Field>
    </FormDialog>
  );
}
