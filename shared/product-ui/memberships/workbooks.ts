/*
 * Turns directory records into text sheets and hands finished workbooks to the browser as
 * downloads. Member rows replace ids with what a person can read and edit, such as names, codes
 * and email addresses, using lookup maps built once per sheet. The organization sheet with headers
 * alone is also the base for the list of existing organizations, so both share their columns.
 */
import {
  XLSX_MEDIA_TYPE,
  writeTextWorkbook,
  type TextSheet,
} from "@corvane/client-sdk/documents/spreadsheet/writer.ts";
import { MEMBER_IMPORT_FIELDS, type MemberImportField } from "@corvane/client-sdk/memberships/imports.ts";
import type {
  DirectoryMember,
  Organization,
  WorkspaceMember,
} from "@corvane/client-sdk/memberships/records.ts";
import type { Translate } from "@corvane/localization";
import { roleLabel } from "../workspace/roleLabel.ts";
import { downloadBlob } from "../components/files/downloadBlob.ts";

/** The workbooks that the screens write. An export can be edited and imported again. */

export function memberSheet(
  t: Translate,
  members: readonly DirectoryMember[],
  organizations: readonly Organization[],
  referenceMembers: readonly WorkspaceMember[] = members,
): TextSheet {
  // Headers and cells are both mapped from this one array, which keeps them aligned; its key order
  // is the column order.
  const fields = Object.keys(MEMBER_IMPORT_FIELDS) as MemberImportField[];
  const emails = new Map(referenceMembers.map(({ actorId, email }) => [actorId, email]));
  const names = new Map(organizations.map(({ id, name }) => [id, name]));
  // Spreading the member also brings in properties that aren't columns, such as version; they
  // vanish when the rows pick cells by field. A login account equal to the email is left blank,
  // and so is a supervisor whose id isn't in the map.
  const cellsOf = ({
    account,
    gender,
    position,
    ...member
  }: DirectoryMember): Partial<Record<MemberImportField, string>> => ({
    ...member,
    loginAccount: account?.loginAccount === member.email ? "" : account?.loginAccount,
    role: roleLabel(member.role, t),
    organizationName: names.get(member.organizationId ?? ""),
    positionCode: position?.code,
    positionName: position?.name,
    directSupervisorEmail: emails.get(member.directSupervisorActorId ?? ""),
    gender: gender === "MALE" || gender === "FEMALE" ? t(`settings.profile.gender.${gender}`) : "",
  });
  // The pattern ignores case, so directSupervisorEmail gets the wide column as well as email.
  return {
    name: t("nav.members"),
    columns: fields.map((field) => ({
      header: t(`members.field.${field}`),
      width: /email/i.test(field) ? 30 : 18,
    })),
    rows: members.map(cellsOf).map((cells) => fields.map((field) => cells[field] ?? "")),
  };
}

export const organizationSheet = (t: Translate): TextSheet => ({
  name: t("nav.organizations"),
  columns: [
    { header: t("organizations.import.field.name"), width: 28 },
    { header: t("organizations.import.field.parentName"), width: 28 },
    { header: t("organizations.import.field.description"), width: 48 },
  ],
  rows: [],
});

export function existingOrganizationsSheet(t: Translate, organizations: readonly Organization[]): TextSheet {
  const names = new Map(organizations.map(({ id, name }) => [id, name]));
  // An organization without a parent, or whose parent isn't in the list, gets a blank parent cell.
  const rows = organizations.map(({ name, parentId = "", description }) => [
    name,
    names.get(parentId) ?? "",
    description,
  ]);
  // The spread comes first so that name and rows replace those of the base sheet. An empty list
  // still gives one row, which says so.
  return {
    ...organizationSheet(t),
    name: t("organizations.import.existing"),
    rows: rows.length > 0 ? rows : [[t("organizations.import.existingEmpty"), "", ""]],
  };
}

export async function downloadWorkbook(fileName: string, sheets: readonly TextSheet[]): Promise<void> {
  downloadBlob(fileName, new Blob([await writeTextWorkbook(sheets)], { type: XLSX_MEDIA_TYPE }));
}
