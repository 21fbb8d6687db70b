/*
 * Plans an import of organizations row by row, checks the plan as a whole, and writes it if the
 * step isn't a preview and no row has an error. Names, compared through nameKey, decide whether a
 * row creates, updates or skips an organization. Ids are settled before the planning, so parents
 * can be resolved and cycles found while nothing is stored yet, and the writes use the same ids.
 */
import type {
  OrganizationImportInput,
  OrganizationImportPreview,
  OrganizationImportRowResult,
} from "@corvane/client-sdk/memberships/imports.ts";
import { hasCycleFrom } from "@corvane/client-sdk/memberships/organizationTree.ts";
import { newId } from "../ids.ts";
import {
  countActions,
  repeatedAmong,
  toImportPreview,
  type ImportStep,
} from "../memberships/importPreview.ts";
import type { ControlPlane } from "../module.ts";
import type { WorkspaceScope } from "../storage/records.ts";
import { listOrganizations, MAX_ORGANIZATIONS, nameKey, organizationTable } from "./organizationStore.ts";

/** A parent may be named before its own row. In an update, an empty cell keeps what is stored. */
export function importOrganizations(
  plane: ControlPlane,
  scope: WorkspaceScope,
  input: OrganizationImportInput,
  step: ImportStep,
): OrganizationImportPreview {
  const stored = listOrganizations(plane, scope);
  const existing = new Map(stored.map((organization) => [nameKey(organization.name), organization]));
  const ids = new Map(input.rows.map(({ name }) => [nameKey(name), newId()]));
  // Must follow the line above: a stored organization's id replaces the new one drawn for its row.
  for (const [key, { id }] of existing) ids.set(key, id);
  const isRepeated = repeatedAmong(input.rows.map(({ name }) => nameKey(name)));

  const planned = input.rows.map((row) => {
    const current = existing.get(nameKey(row.name));
    // A named parent that is neither stored nor in the file gives undefined here, which is
    // reported below as PARENT_NOT_FOUND.
    const parentId = row.parentName ? ids.get(nameKey(row.parentName)) : current?.parentId;
    const description = row.description ?? current?.description ?? "";
    const isChange = parentId !== current?.parentId || description !== current?.description;
    // In the other modes a row with a known name is skipped, as is one that changes nothing.
    const action = current ? (input.mode === "UPSERT_BY_NAME" && isChange ? "UPDATE" : "SKIP") : "CREATE";
    return { row, id: ids.get(nameKey(row.name)) ?? "", parentId, description, action } as const;
  });
  // The tree as it would be after the import: planned rows come later and so replace stored
  // parents. If the file puts A under B and B under A, both rows report a cycle, though the stored
  // tree has none.
  const parents = new Map(
    [...stored, ...planned.filter(({ action }) => action !== "SKIP")].map(({ id, parentId }) => [
      id,
      parentId,
    ]),
  );

  // Grows with each row that creates. With room for one more, the first new row passes and the
  // second gets LIMIT_REACHED.
  let total = stored.length;
  const results = planned.map(({ row, id, parentId, action }): OrganizationImportRowResult => {
    if (action === "CREATE") total += 1;
    const checks = {
      NAME_INVALID: row.name === "" || row.name.length > 160,
      NAME_DUPLICATE: isRepeated(nameKey(row.name)),
      PARENT_NOT_FOUND: row.parentName && !parentId,
      PARENT_CYCLE: action !== "SKIP" && hasCycleFrom(id, (each) => parents.get(each)),
      LIMIT_REACHED: action === "CREATE" && total > MAX_ORGANIZATIONS,
    };
    const errors = Object.entries(checks).flatMap(([name, isInvalid]) =>
      isInvalid ? `ORGANIZATION_IMPORT_${name}` : [],
    );
    const { rowNumber, name, parentName = "" } = row;
    return {
      rowNumber,
      name,
      parentName,
      action,
      status: errors.length > 0 ? "ERROR" : "VALID",
      errors,
      ...(action !== "CREATE" && { organizationId: id }),
    };
  });
  const summarize = (rows: readonly OrganizationImportRowResult[]) => ({
    ...toImportPreview(input, rows),
    createRows: countActions(rows, "CREATE"),
  });
  // A single faulty row stops the whole import, and the answer is then the same as for a preview.
  if (step === "preview" || results.some(({ status }) => status === "ERROR")) return summarize(results);

  // Rows are written in file order, so a child may be stored before its parent, under the parent
  // id settled above.
  for (const { row, id, parentId = null, description, action } of planned) {
    if (action === "CREATE")
      organizationTable.create(
        plane,
        scope,
        "OrganizationCreated",
        { name: row.name, description, parentId },
        id,
      );
    if (action === "UPDATE")
      organizationTable.update(
        plane,
        scope,
        { id, tag: null, eventType: "OrganizationChanged" },
        { description, parentId },
      );
  }
  // Results were mapped from planned, so the same index means the same row. Skipped rows are
  // reported as COMMITTED too.
  return summarize(
    results.map((result, index) => ({
      ...result,
      status: "COMMITTED",
      organizationId: planned[index]?.id,
      parentId: planned[index]?.parentId,
    })),
  );
}
