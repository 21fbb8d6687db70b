/*
 * Checks the control plane's preview of an organization or member import. The two schemas share
 * their basic row and preview fields, and parseImportPreview applies the one it is given. It then
 * compares the answer with the request, as a well-formed preview may still belong to another
 * source, mode or page. One failed check rejects the whole preview.
 */
import {
  MEMBER_IMPORT_INVITATION_DELIVERY_STATUSES,
  importFilterCounts,
  importFilters,
  importPageSizes,
  IMPORT_STATUSES,
  matchesImportFilter,
  MAX_IMPORT_ROWS,
  MEMBER_IMPORT_FIELDS,
  MEMBER_IMPORT_ACTIONS,
  IMPORT_ACTIONS,
  resolveImportFilter,
  skipReasons,
  type ImportInput,
  type ImportPreview,
  type ImportPreviewQuery,
} from "@corvane/client-sdk/memberships/imports.ts";
import { importRowNumber } from "@corvane/client-sdk/memberships/importSchemas.ts";
import { parse, type Schema } from "@corvane/client-sdk/validation/parse.ts";
import {
  boundedString,
  compact,
  emptyAsAbsent,
  integer,
  line,
  list,
  normalizedUuid,
} from "@corvane/client-sdk/validation/schemas.ts";
import * as z from "zod/mini";
import { MEMBERSHIP_INVALID, positionSchema, requireValid, secretText } from "./fields.ts";

const rowCount = () => integer(0, MAX_IMPORT_ROWS);
const optionalId = () => emptyAsAbsent(normalizedUuid);
const cell = (name: keyof typeof MEMBER_IMPORT_FIELDS) => line(MEMBER_IMPORT_FIELDS[name], 0);

/**
 * A function, like previewFields, so that the shared fields are built inside z.lazy, when a schema
 * is first used.
 */
const rowFields = () => ({
  rowNumber: importRowNumber,
  status: z.enum(IMPORT_STATUSES),
  errors: list(boundedString(120), 10),
});

const previewFields = () => ({
  mode: z.string(),
  totalRows: rowCount(),
  validRows: rowCount(),
  errorRows: rowCount(),
  updateRows: rowCount(),
  skipRows: rowCount(),
  sourceDigest: line(128),
  paging: emptyAsAbsent(
    z.strictObject({
      page: integer(1, MAX_IMPORT_ROWS),
      pageSize: z.literal(importPageSizes),
      total: rowCount(),
      filter: z.enum(importFilters),
    }),
  ),
});

export const organizationPreviewSchema = z.lazy(() => {
  const row = z.strictObject({
    ...rowFields(),
    name: line(500, 0),
    parentName: line(500, 0),
    action: z.enum(IMPORT_ACTIONS),
    organizationId: optionalId(),
    parentId: optionalId(),
  });
  return compact(
    z.strictObject({ ...previewFields(), createRows: rowCount(), rows: list(compact(row), MAX_IMPORT_ROWS) }),
  );
});

/**
 * An absent skip reason or delivery status reads as "NONE", and createdRows may be missing. The
 * objects are strict, however, so an unknown key in a row rejects the preview.
 */
export const memberPreviewSchema = z.lazy(() => {
  const row = z.strictObject({
    ...rowFields(),
    email: cell("email"),
    employeeNumber: cell("employeeNumber"),
    phoneNumber: cell("phoneNumber"),
    displayName: cell("displayName"),
    role: cell("role"),
    organizationName: cell("organizationName"),
    directSupervisorEmail: cell("directSupervisorEmail"),
    action: z.enum(MEMBER_IMPORT_ACTIONS),
    position: emptyAsAbsent(positionSchema),
    skipReason: z._default(z.enum(skipReasons), "NONE"),
    invitationDeliveryStatus: z._default(z.enum(MEMBER_IMPORT_INVITATION_DELIVERY_STATUSES), "NONE"),
    actorId: optionalId(),
    invitationId: optionalId(),
    organizationId: optionalId(),
    directSupervisorActorId: optionalId(),
    invitationToken: emptyAsAbsent(secretText),
  });
  return compact(
    z.strictObject({
      ...previewFields(),
      inviteRows: rowCount(),
      createdRows: z.optional(rowCount()),
      rows: list(compact(row), MAX_IMPORT_ROWS),
    }),
  );
});

/** Whether rows, counts and paging agree with each other and with the requested page. */
function isConsistentlyPaged(preview: ImportPreview, query: ImportPreviewQuery | undefined): boolean {
  // An answer without paging fits only a request that did not ask for a page.
  if (!preview.paging) return !query;
  const { page, pageSize, total, filter } = preview.paging;
  // An empty result still has one page, so page 1 is valid when the total is 0.
  const pages = Math.max(1, Math.ceil(total / pageSize));
  // Were the page size 20 and the total 45, there would be 3 pages, and page 3 would have to hold
  // min(20, 45 - 40) = 5 rows. The total must equal the count for the filter, and each row must
  // match that filter. A request for page 9 has to be answered with page 3, the last one. Without
  // a query, the preview is only compared with itself.
  return (
    page <= pages &&
    total === importFilterCounts(preview)[filter] &&
    preview.rows.length === Math.min(pageSize, total - (page - 1) * pageSize) &&
    preview.rows.every((row) => matchesImportFilter(row, filter)) &&
    (!query ||
      (pageSize === query.pageSize &&
        filter === resolveImportFilter(query.filter, preview.errorRows) &&
        page === Math.min(query.page, pages)))
  );
}

export function parseImportPreview<Preview extends ImportPreview>(
  schema: Schema<Preview>,
  response: unknown,
  { mode, sourceDigest, previewQuery }: ImportInput<string, unknown>,
): Preview {
  const preview = parse(schema, response, MEMBERSHIP_INVALID);
  // The digest ties the preview to the source that was submitted, and the mode to the way it was
  // to be imported.
  requireValid(
    preview.mode === mode &&
      preview.sourceDigest === sourceDigest &&
      isConsistentlyPaged(preview, previewQuery),
  );
  return preview;
}
