/*
 * Describes the organization import for ImportDialog, which runs it in the same way as the member
 * import. It differs in being all or nothing: as long as one row has an error, nothing can be
 * committed.
 */
import {
  IMPORT_MODES,
  type OrganizationImportMode,
  type OrganizationImportRow,
  type OrganizationImportRowResult,
} from "@corvane/client-sdk/memberships/imports.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { useOrganizationMembers } from "../context.ts";
import { ImportDialog } from "./ImportDialog.tsx";
import type { ImportKind } from "./importKind.ts";
import { readWorkbook } from "./readWorkbook.ts";

export function OrganizationImportDialog({ onClose }: { readonly onClose: () => void }) {
  const t = useTranslate();
  const { organizations, organizationImportAction } = useOrganizationMembers();
  const kind: ImportKind<OrganizationImportMode, OrganizationImportRow, OrganizationImportRowResult> = {
    title: t("organizations.import"),
    modes: IMPORT_MODES.map((value) => ({
      value,
      label: t(`organizations.import.mode.${value}`),
    })),
    keyColumn: t("organizations.import.field.name"),
    allowsPartial: false,
    errorPrefix: "organizations.import.error",
    action: organizationImportAction,
    read: (file) => readWorkbook("organizations", file),
    // Runs when the template button is pressed, and takes the organizations from the context as
    // they were at the last render.
    async template() {
      const { organizationSheet, existingOrganizationsSheet } = await import("../workbooks.ts");
      return [organizationSheet(t), existingOrganizationsSheet(t, organizations)];
    },
    // All three columns are shown even when nobody filled them, unlike the member import, which
    // leaves out empty ones.
    columns: (rows) =>
      (["name", "parentName", "description"] as const).map((field) => ({
        id: field,
        header: t(`organizations.import.field.${field}`),
        // Uses || and not ??, so an empty cell shows "-" just like a missing one.
        cell: ({ rowNumber }) => rows.find((row) => row.rowNumber === rowNumber)?.[field] || "-",
      })),
    // The action alone decides the wording; there is no separate skip reason as there is for
    // members.
    outcome: ({ action }) => t(`organizations.import.action.${action}`),
  };
  return <ImportDialog kind={kind} onClose={onClose} />;
}
