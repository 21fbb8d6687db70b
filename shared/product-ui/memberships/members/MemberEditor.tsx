/*
 * Edits one member's profile, role and place in the organization as a single form. The record is
 * flattened into plain form values, each control is bound to one of them with the matching right,
 * and saving passes them through a shared edit that can load the newest record. The update command
 * then carries the version and values of the record the edit stands on, next to the new values.
 * Failures return to the form as a message, and success closes it.
 */
import { profileGenders } from "@corvane/client-sdk/identity/profile.ts";
import { grantableRoles, memberRights } from "@corvane/client-sdk/memberships/memberRules.ts";
import {
  EDITABLE_ROLES,
  type EditableRole,
  type DirectoryMember,
} from "@corvane/client-sdk/memberships/records.ts";
import { useRef, useState } from "react";
import { Field } from "../../components/forms/Field.tsx";
import { Input } from "../../components/forms/Input.tsx";
import { Select } from "../../components/forms/Select.tsx";
import { useMemberNames } from "../../components/identity/memberDirectory.ts";
import { FormDialog } from "../../components/overlays/FormDialog.tsx";
import { errorMessage } from "../../data/errorMessage.ts";
import { useSharedEdit } from "../../data/useSharedEdit.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { roleLabel } from "../../workspace/roleLabel.ts";
import type { MemberForm } from "../commands.ts";
import { useAction, useNewestMember, useOrganizationMembers, useOrganizationNames } from "../context.ts";
import { memberErrors } from "../errors.ts";
import { MemberPicker, OrganizationPicker, PositionPicker, useRoleChoices } from "../pickers.tsx";

/**
 * Missing values become an empty string, or UNSPECIFIED for the gender. The starting form, the
 * shared edit's comparison and the command's current values all come from here, so an absent value
 * never looks like a change. A member without a supervisor gives an empty string in each of the
 * three.
 */
const formOf = (member: DirectoryMember): MemberForm => ({
  displayName: member.displayName,
  role: member.role as EditableRole,
  organizationId: member.organizationId ?? "",
  directSupervisorActorId: member.directSupervisorActorId ?? "",
  employeeNumber: member.employeeNumber ?? "",
  phoneNumber: member.phoneNumber ?? "",
  gender: member.gender ?? "UNSPECIFIED",
  positionId: member.position?.id ?? "",
});

/** `member` is the record as it was when the dialog opened. */
export function MemberEditor({
  member,
  onClose,
}: {
  readonly member: DirectoryMember;
  readonly onClose: () => void;
}) {
  const t = useTranslate();
  const { viewer, memberAction } = useOrganizationMembers();
  // Computed from the record as opened, so the enabled fields follow that record while the dialog
  // keeps it.
  const rights = memberRights(viewer, member);
  // A viewer who may manage the member picks only from roles they can grant. For others the
  // control is disabled, and the choices come from the fixed list of editable roles.
  const roles = useRoleChoices(rights.manage ? grantableRoles(viewer) : EDITABLE_ROLES);
  // The initializer runs once, so a later change of the member prop doesn't overwrite what was
  // typed.
  const [form, setForm] = useState(() => formOf(member));
  const organizationName = useOrganizationNames();
  const memberName = useMemberNames();
  const { actorId } = member;
  const loadNewest = useNewestMember();
  // Kept for the position label below: the form holds only a position's id, and the name has to
  // come from the loaded record. It is a ref because nothing on screen depends on it by itself.
  const newest = useRef(member);
  const write = useSharedEdit<DirectoryMember, MemberForm>(member, form, {
    fieldsOf: formOf,
    isUnversioned: true,
    // Stores the loaded record before returning it, so the position label already reads from it
    // when the shared edit goes on.
    load: async () => (newest.current = await loadNewest(member)),
    labels: {
      displayName: t("members.field.displayName"),
      role: [t("members.field.role"), (role) => roleLabel(role, t)],
      organizationId: [t("members.field.organizationName"), (id) => organizationName(id) ?? ""],
      positionId: [t("members.position.label"), () => newest.current.position?.name ?? ""],
      directSupervisorActorId: [t("members.supervisor"), (id) => (id ? memberName(id, id) : "")],
      employeeNumber: t("members.field.employeeNumber"),
      phoneNumber: t("members.field.phoneNumber"),
      gender: [t("members.field.gender"), (gender) => t(`settings.profile.gender.${gender}`)],
    },
  });
  // The version and the current values are both taken from standing, so they describe the same
  // record; mixing in the opened member would pair one record's version with another's values. The
  // catch covers the whole write, including the reload, and turns a rejection into an error result
  // whose message the form shows. The dialog then stays open with the input intact.
  const save = useAction(
    () =>
      write((next, standing) =>
        memberAction({
          command: "update-member",
          actorId,
          version: standing.version,
          current: formOf(standing),
          next,
        }),
      ).catch((failure: unknown) => ({
        kind: "error" as const,
        message: errorMessage(failure, memberErrors, t),
      })),
    { inline: true, onSuccess: onClose },
  );
  // Ties a control to one form key, so the name also fixes the type of value the control may hand
  // back. A field without its right is shown disabled and keeps its starting value in the form.
  const bind = <Name extends keyof MemberForm>(name: Name, isAllowed: boolean) => ({
    value: form[name],
    disabled: !isAllowed,
    // Builds on the latest state instead of this render's form, so two changes in quick succession
    // don't undo each other.
    onValueChange: (value: MemberForm[Name]) => setForm((known) => ({ ...known, [name]: value })),
  });
  // Its empty value matches what formOf gives for a missing organization, position or supervisor,
  // so such a member shows this choice as selected.
  const none = [{ value: "", label: t("common.none") }];
  // Only a blank display name blocks submitting here.
  return (
    <FormDialog
      title={t("members.editTitle", { name: member.displayName })}
      busy={save.isPending}
      error={save.error}
      submitDisabled={form.displayName.trim() === ""}
      onSubmit={() => save.submit(undefined)}
      onClose={onClose}
    >
      <div className="grid grid-cols-2 gap-x-4">
        <Field label={t("members.field.displayName")}>
          <Input maxLength={100} {...bind("displayName", rights.rename)} />
        </Field>
        <Field label={t("members.field.role")}>
          <Select choices={roles} {...bind("role", rights.manage)} />
        </Field>
        <Field label={t("members.field.organizationName")}>
          <OrganizationPicker extraChoices={none} {...bind("organizationId", rights.manage)} />
        </Field>
        <Field label={t("members.position.label")}>
          <PositionPicker
            initial={member.position}
            extraChoices={none}
            {...bind("positionId", rights.position)}
          />
        </Field>
        <Field label={t("members.supervisor")}>
          <MemberPicker
            filter={{ supervisorFor: actorId }}
            extraChoices={none}
            {...bind("directSupervisorActorId", rights.manage)}
          />
        </Field>
        <Field label={t("members.field.employeeNumber")}>
          <Input maxLength={64} {...bind("employeeNumber", rights.employeeNumber)} />
        </Field>
        <Field label={t("members.field.phoneNumber")}>
          <Input type="tel" maxLength={32} {...bind("phoneNumber", rights.contact)} />
        </Field>
        <Field label={t("members.field.gender")}>
          <Select
            choices={profileGenders.map((value) => ({ value, label: t(`settings.profile.gender.${value}`) }))}
            {...bind("gender", rights.contact)}
          />
        </Field>
      </div>
    </FormDialog>
  );
}
