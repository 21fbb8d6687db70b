import * as z from "zod/mini";
import type { Schema } from "../validation/parse.ts";
import { compact, integer, line, list, mapped } from "../validation/schemas.ts";
import {
  importFilters,
  importPageSizes,
  MAX_IMPORT_ROWS,
  MEMBER_IMPORT_FIELDS,
  MEMBER_IMPORT_MODES,
  ORGANIZATION_IMPORT_FIELDS,
  IMPORT_MODES,
  type MemberImportInput,
  type OrganizationImportInput,
} from "./imports.ts";

export const importRowNumber = z.lazy(() => integer(1, 1_048_576));

function inputShape(modes: readonly string[], fields: Readonly<Record<string, number>>, key: string) {
  const cells = Object.entries(fields).map(([name, max]) => [
    name,
    name === key ? line(max, 0) : z.optional(mapped(line(max, 0), (text) => text || undefined)),
  ]);
  const row = z.strictObject({ rowNumber: importRowNumber, ...(Object.fromEntries(cells) as object) });
  return {
    mode: z.enum(modes),
    rows: list(compact(row), MAX_IMPORT_ROWS, 1),
    sourceDigest: line(128),
    previewQuery: z.optional(
      z.strictObject({
        page: integer(1, 2 ** 31 - 1),
        pageSize: z.literal(importPageSizes),
        filter: z.enum(["AUTO", ...importFilters]),
      }),
    ),
  };
}

export const memberImportSchema = z.lazy(() =>
  z.object(inputShape(MEMBER_IMPORT_MODES, MEMBER_IMPORT_FIELDS, "email")),
) as unknown as Schema<MemberImportInput>;

export const organizationImportSchema = z.lazy(() =>
  z.object(inputShape(IMPORT_MODES, ORGANIZATION_IMPORT_FIELDS, "name")),
) as unknown as Schema<OrganizationImportInput>;
