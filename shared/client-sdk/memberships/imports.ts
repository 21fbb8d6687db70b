import { isOneOf } from "../validation/values.ts";
import type { MemberPosition } from "./records.ts";

/** Bulk imports of members and organizations. The schemas are in `importSchemas.ts`. */

export const MAX_IMPORT_ROWS = 2000;

export const IMPORT_MODES = ["CREATE_ONLY", "UPSERT_BY_NAME"] as const;
export const MEMBER_IMPORT_MODES = ["INVITE_ONLY", "UPSERT_BY_EMAIL", "INVITE_WITH_ACCOUNT"] as const;
export const IMPORT_ACTIONS = ["CREATE", "UPDATE", "SKIP"] as const;
export const MEMBER_IMPORT_ACTIONS = [
  "CREATE_MEMBER",
  "INVITE",
  "UPDATE_MEMBER",
  "UPDATE_INVITATION",
  "SKIP",
] as const;
export const IMPORT_STATUSES = ["VALID", "ERROR", "COMMITTED"] as const;
export const MEMBER_IMPORT_INVITATION_DELIVERY_STATUSES = ["NONE", "PENDING", "SENT", "FAILED"] as const;
export const skipReasons = ["NONE", "MEMBER_EXISTS", "INVITATION_PENDING", "NO_CHANGES"] as const;
export const importFilters = ["ALL", "VALID", "ERROR", "SKIP"] as const;
export const importPageSizes = [10, 20, 50, 100] as const;

export type OrganizationImportMode = (typeof IMPORT_MODES)[number];
export type MemberImportMode = (typeof MEMBER_IMPORT_MODES)[number];
export type ImportFilter = (typeof importFilters)[number];
export type DeliveryStatus = (typeof MEMBER_IMPORT_INVITATION_DELIVERY_STATUSES)[number];

/** The columns of each kind with their maximum lengths. */
export const ORGANIZATION_IMPORT_FIELDS = { name: 500, parentName: 500, description: 2000 } as const;
export const MEMBER_IMPORT_FIELDS = {
  email: 320,
  displayName: 160,
  loginAccount: 64,
  role: 32,
  organizationName: 120,
  positionCode: 64,
  positionName: 100,
  directSupervisorEmail: 320,
  employeeNumber: 64,
  phoneNumber: 32,
  gender: 64,
} as const;

/** Redaction rules come from the same kind of workbook. */
export const RULE_IMPORT_FIELDS = {
  pattern: 2000,
  name: 100,
  kind: 40,
  type: 40,
  strategy: 40,
  replacement: 200,
  enabled: 20,
} as const;

export type RuleImportField = keyof typeof RULE_IMPORT_FIELDS;
export type OrganizationImportField = keyof typeof ORGANIZATION_IMPORT_FIELDS;
export type MemberImportField = keyof typeof MEMBER_IMPORT_FIELDS;

/** `rowNumber` is the row of the sheet. The key column may be empty; other empty cells are left out. */
export type ImportRow<Field extends string, Key extends Field> = { readonly rowNumber: number } & {
  readonly [Name in Key]: string;
} & { readonly [Name in Exclude<Field, Key>]?: string };

export type OrganizationImportRow = ImportRow<OrganizationImportField, "name">;
export type RuleImportRow = ImportRow<RuleImportField, "pattern">;
export type MemberImportRow = ImportRow<MemberImportField, "email">;

export interface ImportPreviewQuery {
  readonly page: number;
  readonly pageSize: number;
  /** "AUTO" shows the errors if there are any, else all rows. */
  readonly filter: ImportFilter | "AUTO";
}

export interface ImportInput<Mode, Row> {
  readonly mode: Mode;
  readonly rows: readonly Row[];
  readonly sourceDigest: string;
  readonly previewQuery?: ImportPreviewQuery | undefined;
}

export type OrganizationImportInput = ImportInput<OrganizationImportMode, OrganizationImportRow>;
export type MemberImportInput = ImportInput<MemberImportMode, MemberImportRow>;

export interface ImportRowResult<Action extends string = string> {
  readonly rowNumber: number;
  readonly action: Action;
  readonly status: (typeof IMPORT_STATUSES)[number];
  /** Error codes. */
  readonly errors: readonly string[];
}

export interface OrganizationImportRowResult extends ImportRowResult<(typeof IMPORT_ACTIONS)[number]> {
  readonly name: string;
  readonly parentName: string;
  readonly organizationId?: string | undefined;
  readonly parentId?: string | undefined;
}

export interface MemberImportRowResult extends ImportRowResult<(typeof MEMBER_IMPORT_ACTIONS)[number]> {
  readonly email: string;
  readonly employeeNumber: string;
  readonly phoneNumber: string;
  readonly displayName: string;
  readonly role: string;
  readonly organizationName: string;
  readonly directSupervisorEmail: string;
  readonly position?: MemberPosition | undefined;
  readonly skipReason: (typeof skipReasons)[number];
  readonly invitationDeliveryStatus: DeliveryStatus;
  readonly actorId?: string | undefined;
  readonly invitationId?: string | undefined;
  readonly organizationId?: string | undefined;
  readonly directSupervisorActorId?: string | undefined;
  readonly invitationToken?: string | undefined;
}

export interface ImportPreviewPaging {
  readonly page: number;
  readonly pageSize: number;
  readonly total: number;
  readonly filter: ImportFilter;
}

/** The counts cover all rows; `rows` holds one page of them when there is `paging`. */
export interface ImportPreview<Row extends ImportRowResult = ImportRowResult> {
  readonly mode: string;
  readonly totalRows: number;
  /** Includes the skipped ones. */
  readonly validRows: number;
  readonly errorRows: number;
  readonly updateRows: number;
  readonly skipRows: number;
  readonly sourceDigest: string;
  readonly rows: readonly Row[];
  readonly paging?: ImportPreviewPaging | undefined;
}

export interface OrganizationImportPreview extends ImportPreview<OrganizationImportRowResult> {
  readonly createRows: number;
}

export interface MemberImportPreview extends ImportPreview<MemberImportRowResult> {
  readonly inviteRows: number;
  readonly createdRows?: number | undefined;
}

export function matchesImportFilter({ status, action }: ImportRowResult, filter: ImportFilter): boolean {
  if (filter === "ALL") return true;
  if (status === "ERROR") return filter === "ERROR";
  return filter === (action === "SKIP" ? "SKIP" : "VALID");
}

export const resolveImportFilter = (filter: ImportPreviewQuery["filter"], errorRows: number): ImportFilter =>
  filter !== "AUTO" ? filter : errorRows > 0 ? "ERROR" : "ALL";

/** How many rows a commit would import. */
export const importReadyCount = ({ validRows, skipRows }: ImportPreview): number => validRows - skipRows;

export const importFilterCounts = (preview: ImportPreview): Record<ImportFilter, number> => ({
  ALL: preview.totalRows,
  VALID: importReadyCount(preview),
  ERROR: preview.errorRows,
  SKIP: preview.skipRows,
});

export function readImportPreviewQuery(fields: {
  readonly page?: unknown;
  readonly pageSize?: unknown;
  readonly filter?: unknown;
}): ImportPreviewQuery {
  const [page, pageSize, filter] = [
    Number(fields.page ?? 1),
    Number(fields.pageSize ?? 10),
    fields.filter ?? "AUTO",
  ];
  const isPage = Number.isSafeInteger(page) && page >= 1 && page < 2 ** 31;
  if (
    !isPage ||
    !importPageSizes.some((size) => size === pageSize) ||
    !isOneOf(filter, ["AUTO", ...importFilters])
  ) {
    throw new Error("IMPORT_PREVIEW_QUERY_INVALID");
  }
  return { page, pageSize, filter };
}

const byWord = <Value extends string>(words: Record<Value, string>) => {
  const table = new Map(
    (Object.keys(words) as Value[]).flatMap((value) =>
      [value, ...words[value].split("|")].map((word) => [word, value] as const),
    ),
  );
  return (text: string): Value | undefined => table.get(text.trim().toUpperCase());
};

/** What a cell says, in any of the product's languages. */
export const importedGender = byWord({
  MALE: "M|男|男性|남|남성|남자",
  FEMALE: "F|女|女性|여|여성|여자",
  UNSPECIFIED: "NOT SPECIFIED|未设置|未指定|未設定|미설정|지정되지 않음",
});

export const importedRole = byWord({
  OWNER: "所有者|オーナー|소유자",
  ADMIN: "ADMINISTRATOR|管理员|管理者|관리자",
  MEMBER: "成员|メンバー|멤버|구성원",
  VIEWER: "访客|查看者|閲覧者|뷰어",
});

export interface ImportWorkbook<Row> {
  readonly rows: readonly Row[];
  readonly sourceDigest: string;
}

type ImportFileCode =
  | "FILE_TYPE"
  | "FILE_TOO_LARGE"
  | "INVALID_WORKBOOK"
  | "NO_ROWS"
  | "TOO_MANY_ROWS"
  | "HEADER_MISSING"
  | "CELL_TOO_LONG";

export class ImportFileError extends Error {
  readonly code: ImportFileCode;
  /** Such as "C7". */
  readonly cell: string;

  constructor(code: ImportFileCode, cell = "") {
    super(code);
    this.code = code;
    this.cell = cell;
  }
}
