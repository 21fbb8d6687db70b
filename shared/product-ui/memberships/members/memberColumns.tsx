/*
 * Defines how a directory member appears in table columns, as a record keyed by column id from
 * which tables pick. The optional ids are one constant list, and the type made from it forces the
 * record to cover them. Names of organizations and supervisors are looked up by id through hooks,
 * so the columns have to be built inside a component or another hook.
 */
import type { DirectoryMember } from "@corvane/client-sdk/memberships/records.ts";
import { type ReactNode } from "react";
import { Badge } from "../../components/feedback/Badge.tsx";
import { ProductMemberAvatar } from "../../components/identity/ProductMemberAvatar.tsx";
import { useMemberNames } from "../../components/identity/memberDirectory.ts";
import { type Column } from "../../components/lists/DataTable.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { useOrganizationMembers, useOrganizationNames } from "../context.ts";
import { roleLabel } from "../../workspace/roleLabel.ts";

/**
 * Name and email are absent, as they are not optional. The constant assertion keeps the literal
 * strings for the union type; an id added here without a column below fails to type-check.
 */
export const OPTIONAL_COLUMNS = [
  "role",
  "organization",
  "position",
  "supervisor",
  "employeeNumber",
  "phoneNumber",
  "gender",
] as const;
export type OptionalColumn = (typeof OPTIONAL_COLUMNS)[number];

/**
 * Owners and admins stand out in the accent tone; other roles are neutral.
 */
export function RoleBadge({ role }: { readonly role: string }) {
  const t = useTranslate();
  return (
    <Badge tone={role === "OWNER" || role === "ADMIN" ? "accent" : "neutral"}>{roleLabel(role, t)}</Badge>
  );
}

export function useMemberColumns(): Record<"name" | "email" | OptionalColumn, Column<DirectoryMember>> {
  const t = useTranslate();
  const { viewer } = useOrganizationMembers();
  const organizationName = useOrganizationNames();
  const nameOf = useMemberNames();
  // Builds a column that shows a dash for missing values. The dash comes from CSS matching an
  // element without content, so a cell has to return nothing, not a blank element, for it to
  // appear.
  const column = (
    id: string,
    header: string,
    width: number,
    cell: (member: DirectoryMember) => ReactNode,
  ) => ({
    id,
    header,
    width,
    cell,
    className: "empty:text-muted empty:after:content-['—']",
  });
  // The email column overrides the shared class and so has no dash. An unspecified gender yields
  // false, which React renders as nothing, so it looks the same as a missing one. The name cell
  // marks the viewer's own row by actor id.
  return {
    name: column(
      "name",
      t("members.field.displayName"),
      176,
      ({ actorId, displayName, avatarPreset, gender }) => (
        <span className="flex items-center gap-2">
          <ProductMemberAvatar size="small" label={displayName} {...{ actorId, avatarPreset, gender }} />
          <span className="truncate font-medium">{displayName}</span>
          {actorId === viewer.actorId && <Badge>{t("members.you")}</Badge>}
        </span>
      ),
    ),
    email: {
      ...column("email", t("members.field.email"), 160, ({ email }) => email),
      className: "text-muted",
    },
    role: column("role", t("members.field.role"), 100, ({ role }) => <RoleBadge role={role} />),
    organization: column("organization", t("members.field.organizationName"), 120, (member) =>
      organizationName(member.organizationId),
    ),
    position: {
      ...column("position", t("members.position.label"), 160, ({ position }) => position?.name),
      secondary: true,
    },
    supervisor: column("supervisor", t("members.supervisor"), 180, (member) =>
      nameOf(member.directSupervisorActorId),
    ),
    employeeNumber: column(
      "employeeNumber",
      t("members.field.employeeNumber"),
      140,
      (member) => member.employeeNumber,
    ),
    phoneNumber: column("phoneNumber", t("members.field.phoneNumber"), 180, (member) => member.phoneNumber),
    gender: column(
      "gender",
      t("members.field.gender"),
      120,
      ({ gender }) => gender && gender !== "UNSPECIFIED" && t(`settings.profile.gender.${gender}`),
    ),
  };
}
