/*
 * Creates or edits one organization in a form dialog, depending on whether the draft carries an
 * id. Typed values live in local state and are cleaned into one input on each render. On submit a
 * new organization goes straight to organizationAction, while an existing one passes through the
 * shared edit, which hands back the fields to send and the standing record. Both paths end in
 * useAction, which passes on a created id and closes the dialog on success.
 */
import type { Organization, OrganizationInput } from "@corvane/client-sdk/memberships/records.ts";
import { useState } from "react";
import { Field } from "../../components/forms/Field.tsx";
import { Input, Textarea } from "../../components/forms/Input.tsx";
import { FormDialog } from "../../components/overlays/FormDialog.tsx";
import { errorMessage } from "../../data/errorMessage.ts";
import { useSharedEdit } from "../../data/useSharedEdit.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import type { FormActionResult } from "../commands.ts";
import { useAction, useOrganizationMembers, useOrganizationNames } from "../context.ts";
import { organizationErrors } from "../errors.ts";
import { OrganizationPicker } from "../pickers.tsx";

/** An organization to edit, or just the parent of a new one. */
export type OrganizationDraft = Partial<Organization>;

/**
 * Used for the typed values and for stored records alike, so both have the same shape. An empty
 * parentId becomes undefined: `{ name: "A", parentId: "" }` gives name "A", an empty description
 * and no parent.
 */
const fieldsOf = ({ name = "", description = "", parentId }: OrganizationDraft): OrganizationInput => ({
  name,
  description,
  parentId: parentId || undefined,
});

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
  // The draft only seeds these three states on mount. A different draft passed to a mounted dialog
  // would not change the fields.
  const [name, setName] = useState(draft.name ?? "");
  const [description, setDescription] = useState(draft.description ?? "");
  // The picker's empty string stands for the top level here; fieldsOf turns it back into
  // undefined.
  const [parentId, setParentId] = useState(draft.parentId ?? "");
  const { organizationAction, loadOrganizations } = useOrganizationMembers();
  const nameOf = useOrganizationNames();
  const input = fieldsOf({
    name: name.trim(),
    // Requests refuse line breaks in it.
    description: description.replace(/\s+/g, " ").trim(),
    parentId,
  });
  const write = useSharedEdit<OrganizationDraft, OrganizationInput>(draft, input, {
    fieldsOf,
    // Reads the list anew to find the record as it stands now, and falls back to the draft if the
    // organization is no longer in it.
    load: async () => (await loadOrganizations()).find(({ id }) => id === draft.id) ?? draft,
    labels: {
      name: t("common.name"),
      description: t("common.description"),
      parentId: [
        t("organizations.import.field.parentName"),
        (id) => nameOf(id) ?? t("organizations.topLevel"),
      ],
    },
  });

  async function update(organizationId: string): Promise<FormActionResult> {
    try {
      // The await matters: without it a rejected write would skip the catch below and reach the
      // caller as an exception.
      return await write(async (fields, standing) => {
        const command = {
          command: "update",
          organizationId,
          input: fields,
          seen: fieldsOf(standing),
        } as const;
        const result = await organizationAction(command);
        // A conflict arrives as a flag on a normal result. Throwing keeps it from being returned
        // to the shared edit as a finished write.
        if (result.isVersionConflict) throw new Error("VERSION_CONFLICT");
        return result;
      });
    } catch (failure) {
      return { kind: "error", message: errorMessage(failure, organizationErrors, t) };
    }
  }
  // A draft holding only a parentId has no id and so creates. Creation has no earlier record to
  // compare with, so it sends no `seen`.
  const perform = () => (draft.id ? update(draft.id) : organizationAction({ command: "create", input }));
  const save = useAction(perform, {
    inline: true,
    // Results without a created id leave the caller's selection alone.
    onResult: ({ createdOrganizationId }) => createdOrganizationId && onCreated(createdOrganizationId),
    onSuccess: onClose,
  });
  return (
    <FormDialog
      title={t(draft.id ? "organizations.editTitle" : "organizations.create")}
      submitLabel={t(draft.id ? "common.save" : "common.create")}
      submitDisabled={name.trim() === ""}
      busy={save.isPending}
      error={save.error}
      onSubmit={() => save.submit(undefined)}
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
