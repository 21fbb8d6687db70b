import { cellReference } from "../documents/spreadsheet/references.ts";
import type { Cell, Sheet } from "../documents/spreadsheet/sheet.ts";
import { openWorkbook } from "../documents/spreadsheet/workbook.ts";
import { failureCode } from "../errors/failures.ts";
import { toPlainText } from "../validation/values.ts";
import {
  ImportFileError,
  MAX_IMPORT_ROWS,
  MEMBER_IMPORT_FIELDS,
  ORGANIZATION_IMPORT_FIELDS,
  RULE_IMPORT_FIELDS,
  type ImportRow,
  type ImportWorkbook,
} from "./imports.ts";

const MAX_FILE_BYTES = 5 * 1024 * 1024;
/** A title or a few notes may stand above the header. */
const MAX_HEADER_POSITION = 10;

interface Layout<Field extends string, Key extends Field> {
  readonly fields: Readonly<Record<Field, number>>;
  /** The column that a sheet must have. */
  readonly key: Key;
  /** Besides the field's own name: the template's headers in every language, and common others. */
  readonly headers: Readonly<Record<Field, string>>;
}

const MEMBERS = {
  fields: MEMBER_IMPORT_FIELDS,
  key: "email",
  headers: {
    email: "邮箱|邮箱地址|电子邮箱|电子邮件|Email address|メールアドレス|メール|이메일",
    displayName: "姓名|Name|Full name|氏名|名前|이름",
    loginAccount: "登录账号|Sign-in name|Username|アカウント名|ログインアカウント|로그인 계정",
    role: "角色|ロール|역할",
    organizationName: "组织|部门|Organization|Department|組織|조직",
    positionCode: "岗位编码|役職コード|직책 코드",
    positionName: "岗位|岗位名称|职位|Position|Job title|役職|직책",
    directSupervisorEmail:
      "直属上级邮箱|Supervisor's email|Supervisor email|上司のメールアドレス|직속 상사 이메일",
    employeeNumber: "工号|员工编号|Employee ID|社員番号|사번",
    phoneNumber: "手机号|手机|手机号码|电话|Phone|Mobile|電話番号|携帯電話|전화번호|휴대폰",
    gender: "性别|性別|성별",
  },
} as const;

const ORGANIZATIONS = {
  fields: ORGANIZATION_IMPORT_FIELDS,
  key: "name",
  headers: {
    name: "组织名称|名称|部门名称|Organization name|組織名|조직 이름",
    parentName: "上级组织|上级部门|Parent organization|Parent|上位組織|상위 조직",
    description: "描述|说明|説明|설명",
  },
} as const;

const RULES = {
  fields: RULE_IMPORT_FIELDS,
  key: "pattern",
  headers: {
    pattern: "要查找的内容|关键词|What to find|Keyword|探す内容|キーワード|찾을 문구|키워드",
    name: "名称|名前|이름",
    kind: "查找|Find|検索方法|찾을 내용",
    type: "内容类型|Kind of content|内容の種類|내용 유형",
    strategy: "方式|Method|方法|방법",
    replacement: "替换为|Replace with|置き換え後|바꿀 문구",
    enabled: "启用|On|有効|사용",
  },
} as const;

const headerKey = (text: string) => text.toLowerCase().replace(/[^\p{L}\p{N}]/gu, "");

/**
 * As the sheet shows it, such as 00123, but whole and without separators of thousands. A line break within a cell
 * becomes a space: fields are single lines.
 */
const cellText = ({ value, exact = value, isNumber }: Cell) =>
  toPlainText(isNumber ? exact.replace(/(?<=\d),(?=\d{3})/g, "") : exact)
    .replace(/[\t\r\n]+/g, " ")
    .trim();

async function firstUsedSheet(file: File): Promise<Sheet> {
  for await (const sheet of (await openWorkbook(new Uint8Array(await file.arrayBuffer()))).sheets()) {
    if (sheet.cells.values().some((row) => row.values().some(({ value }) => value.trim() !== "")))
      return sheet;
  }
  throw new ImportFileError("NO_ROWS");
}

function readRows<Field extends string, Key extends Field>(
  sheet: Sheet,
  { fields, key, headers }: Layout<Field, Key>,
) {
  const fieldsByHeader = new Map(
    (Object.keys(fields) as Field[]).flatMap((field) =>
      [field, ...headers[field].split("|")].map((text) => [headerKey(text), field] as const),
    ),
  );
  const sheetRows = [...sheet.cells].toSorted(([one], [other]) => one - other);
  const candidates = sheetRows.slice(0, MAX_HEADER_POSITION).map(([, cells]) => {
    const columns = new Map<Field, number>();
    for (const [column, { value }] of cells) {
      const field = fieldsByHeader.get(headerKey(value));
      if (field && !columns.has(field)) columns.set(field, column);
    }
    return columns;
  });
  const headerIndex = candidates.findIndex((columns) => columns.has(key));
  const columns = candidates[headerIndex];
  if (!columns) throw new ImportFileError("HEADER_MISSING");

  const rows: ImportRow<Field, Key>[] = [];
  for (const [rowNumber, cells] of sheetRows.slice(headerIndex + 1)) {
    const filled: Record<string, string> = {};
    for (const [field, column] of columns) {
      const cell = cells.get(column);
      const text = cell ? cellText(cell) : "";
      if (text.length > fields[field])
        throw new ImportFileError("CELL_TOO_LONG", cellReference({ row: rowNumber, column }));
      if (text) filled[field] = text;
    }
    if (Object.keys(filled).length > 0)
      rows.push({ rowNumber, [key]: "", ...filled } as ImportRow<Field, Key>);
  }
  if (rows.length > MAX_IMPORT_ROWS) throw new ImportFileError("TOO_MANY_ROWS");
  // Importing only what fitted would lose the rest without a word.
  if (sheet.isTruncated) throw new ImportFileError("FILE_TOO_LARGE");
  if (rows.length === 0) throw new ImportFileError("NO_ROWS");
  return rows;
}

async function digestOf(text: string): Promise<string> {
  // Absent in a page without a secure origin.
  const subtle = crypto.subtle as typeof crypto.subtle | undefined;
  if (subtle) {
    const digest = new Uint8Array(await subtle.digest("SHA-256", new TextEncoder().encode(text)));
    return Array.from(digest, (byte) => byte.toString(16).padStart(2, "0")).join("");
  }
  let hash = 0x811c9dc5;
  for (let index = 0; index < text.length; index += 1)
    hash = Math.imul(hash ^ text.charCodeAt(index), 0x01000193);
  return `fnv1a-${(hash >>> 0).toString(16).padStart(8, "0")}`;
}

async function readWorkbook<Field extends string, Key extends Field>(
  file: File,
  layout: Layout<Field, Key>,
): Promise<ImportWorkbook<ImportRow<Field, Key>>> {
  if (!/\.xlsx$/i.test(file.name)) throw new ImportFileError("FILE_TYPE");
  if (file.size > MAX_FILE_BYTES) throw new ImportFileError("FILE_TOO_LARGE");
  try {
    const rows = readRows(await firstUsedSheet(file), layout);
    const blank = Object.fromEntries(
      ["rowNumber", ...Object.keys(layout.fields)].map((field) => [field, ""]),
    );
    return { rows, sourceDigest: await digestOf(JSON.stringify(rows.map((row) => ({ ...blank, ...row })))) };
  } catch (failure) {
    if (failure instanceof ImportFileError) throw failure;
    throw new ImportFileError(
      failureCode(failure)?.endsWith("TOO_LARGE") ? "FILE_TOO_LARGE" : "INVALID_WORKBOOK",
    );
  }
}

export const readMemberWorkbook = (file: File) => readWorkbook(file, MEMBERS);
export const readOrganizationWorkbook = (file: File) => readWorkbook(file, ORGANIZATIONS);
export const readRuleWorkbook = (file: File) => readWorkbook(file, RULES);
