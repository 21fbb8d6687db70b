/*
 * Describes the member import for ImportDialog, which then runs it: how to read a file, build the
 * template, submit the rows and word the outcome. The cells of the review come from the workbook
 * and not from the results, which are matched to it by row number. Rows with errors don't hold up
 * the others here.
 */
import {
  importedGender,
  importedRole,
  MEMBER_IMPORT_MODES,
  type MemberImportField,
  type MemberImportMode,
  type MemberImportRow,
  type MemberImportRowResult,
} from "@corvane/client-sdk/memberships/imports.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { useOrganizationMembers } from "../context.ts";
import { roleLabel } from "../../workspace/roleLabel.ts";
import { ImportDialog } from "./ImportDialog.tsx";
import type { ImportKind } from "./importKind.ts";
import { readWorkbook } from "./readWorkbook.ts";

/**
 * The order of the keys is also the order of the columns, because the columns are made from
 * Object.keys of this record.
 */
const WIDTHS: Readonly<Record<MemberImportField, number>> = {
  email: 200,
  displayName: 120,
  loginAccount: 130,
  role: 90,
  organizationName: 130,
  positionCode: 120,
  positionName: 130,
  directSupervisorEmail: 200,
  employeeNumber: 130,
  phoneNumber: 130,
  gender: 90,
};

export function MemberImportDialog({ onClose }: { readonly onClose: () => void }) {
  const t = useTranslate();
  const { organizations, memberImportAction } = useOrganizationMembers();
  // Shows a recognized gender or role in the user's language and anything else as typed, so a
  // value that wasn't understood can be found again in the sheet. Empty or missing text becomes
  // "-".
  function cellText(field: MemberImportField, text = "") {
    const gender = field === "gender" && importedGender(text);
    if (gender)
      return t(
        gender === "UNSPECIFIED" ? "members.import.gender.unspecified" : `settings.profile.gender.${gender}`,
      );
    const role = field === "role" && importedRole(text);
    return role ? roleLabel(role, t) : text || "-";
  }
  const kind: ImportKind<MemberImportMode, MemberImportRow, MemberImportRowResult> = {
    title: t("members.import"),
    modes: MEMBER_IMPORT_MODES.map((value) => ({ value, label: t(`members.import.mode.${value}`) })),
    keyColumn: t("members.field.email"),
    allowsPartial: true,
    errorPrefix: "members.import.error",
    action: memberImportAction,
    read: (file) => readWorkbook("members", file),
    async template() {
      const { memberSheet, existingOrganizationsSheet } = await import("../workbooks.ts");
      // The second sheet lists the existing organizations next to the sheet to fill in.
      return [memberSheet(t, [], []), existingOrganizationsSheet(t, organizations)];
    },
    // As the sheet has them: a result doesn't repeat every cell. Columns that nobody filled are left out.
    columns: (rows) =>
      (Object.keys(WIDTHS) as MemberImportField[])
        .filter((field) => field === "email" || rows.some((row) => row[field]))
        .map((field) => ({
          id: field,
          header: t(`members.field.${field}`),
          width: WIDTHS[field],
          // Looks the row up by its number because the results are filtered and paged: the first
          // result on the error tab may well be row 12 of the sheet.
          cell: ({ rowNumber }) => cellText(field, rows.find((row) => row.rowNumber === rowNumber)?.[field]),
        })),
    // A reason other than NONE says more than the action does, so it takes the action's place.
    outcome: ({ action, skipReason }) =>
      t(skipReason === "NONE" ? `members.import.action.${action}` : `members.import.skip.${skipReason}`),
  };
  return <ImportDialog kind={kind} onClose={onClose} />;
}
