/*
 * Checks that member and organization sheets survive being written to a workbook and read back,
 * and pins the code with which each kind of bad file is refused. Most files are built in memory by
 * the small helpers at the top and passed to the readers as File objects. One test reads a
 * workbook from disk and another builds its own with ExcelJS, so the member reader also meets
 * cells that the text writer didn't produce.
 */
import { readFileSync } from "node:fs";
import { writeTextWorkbook, type TextSheet } from "@corvane/client-sdk/documents/spreadsheet/writer.ts";
import { importedGender, importedRole } from "@corvane/client-sdk/memberships/imports.ts";
import {
  readMemberWorkbook,
  readOrganizationWorkbook,
} from "@corvane/client-sdk/memberships/importWorkbook.ts";
import type { DirectoryMember } from "@corvane/client-sdk/memberships/records.ts";
import { writeZip } from "@corvane/client-sdk/zip/writer.ts";
import { createTranslator } from "@corvane/localization";
import ExcelJS from "exceljs";
import { expect, test } from "vitest";
import { memberSheet, organizationSheet } from "./workbooks.ts";

/**
 * The default name ends in .xlsx because the extension matters: the same kind of bytes named a.csv
 * is expected to fail with FILE_TYPE.
 */
const asFile = (bytes: Uint8Array<ArrayBuffer>, name = "a.xlsx") => new File([bytes], name);
const fileOf = async (...sheets: TextSheet[]) => asFile(await writeTextWorkbook(sheets));
/**
 * One column is enough here: every string becomes a row of its own under the given header.
 */
const sheetOf = (header: string, rows: readonly string[]): TextSheet => ({
  name: "A",
  columns: [{ header, width: 9 }],
  rows: rows.map((text) => [text]),
});

/**
 * Chosen to break careless handling: the name starts with "=" and holds quotes and angle brackets,
 * and the employee number has leading zeros that a numeric cell would lose.
 */
const lin: DirectoryMember = {
  actorId: "1",
  displayName: '=HYPERLINK("http://x","<林>")',
  email: "lin@example.com",
  role: "MEMBER",
  gender: "FEMALE",
  employeeNumber: "007",
  phoneNumber: "+86 139",
  organizationId: "o",
  directSupervisorActorId: "2",
  position: { id: "p", name: "工程师", code: "ENG", enabled: true },
  account: { actorId: "1", loginAccount: "lin", hasPassword: true, isManaged: true },
  personalAssistantEnabled: false,
  version: 1,
};

test.each(["zh-CN", "en-US", "ja-JP", "ko-KR"] as const)(
  "what is written in %s can be imported",
  async (locale) => {
    const t = createTranslator(locale);
    // The supervisor, actor "2", isn't among the exported members, so the address can come only
    // from the fourth argument.
    const sheet = memberSheet(
      t,
      [lin],
      [{ id: "o", name: "R&D", description: "", version: 1 }],
      [{ ...lin, actorId: "2", email: "wu@example.com" }],
    );
    const [row] = (await readMemberWorkbook(await fileOf(sheet))).rows;
    // Role and gender are written as labels in the tested language, so they are mapped back to
    // their codes before comparing.
    expect({
      ...row,
      role: importedRole(row?.role ?? ""),
      gender: importedGender(row?.gender ?? ""),
    }).toEqual({
      rowNumber: 2,
      email: lin.email,
      displayName: lin.displayName,
      loginAccount: "lin",
      role: "MEMBER",
      organizationName: "R&D",
      positionCode: "ENG",
      positionName: "工程师",
      directSupervisorEmail: "wu@example.com",
      employeeNumber: "007",
      phoneNumber: "+86 139",
      gender: "FEMALE",
    });
    // The organization sheet has headers but no rows, so one is put in for the reader to return.
    const organizations = await readOrganizationWorkbook(
      await fileOf({ ...organizationSheet(t), rows: [["a", "b", "c"]] }),
    );
    expect(organizations.rows).toEqual([{ rowNumber: 2, name: "a", parentName: "b", description: "c" }]);
  },
);

test("an exported cell that begins with = is text to other programs", async () => {
  const bytes = await writeTextWorkbook([memberSheet(createTranslator("en-US"), [lin], [])]);
  const cell = (await new ExcelJS.Workbook().xlsx.load(bytes.buffer)).worksheets[0]?.getCell("B2");
  // A string cell with the text format "@" keeps the name from being taken for a formula, which
  // its leading "=" would otherwise suggest.
  expect([cell?.type, cell?.text, cell?.numFmt]).toEqual([ExcelJS.ValueType.String, lin.displayName, "@"]);
});

test("a workbook saved by LibreOffice keeps its row numbers, below a title and across gaps", async () => {
  const { rows } = await readMemberWorkbook(
    asFile(readFileSync(`${import.meta.dirname}/testing/libreoffice.xlsx`)),
  );
  // Row numbers are those of the sheet, not positions in the result, so the two members are 3 and
  // 5 rather than 1 and 2.
  expect(rows).toEqual([
    {
      rowNumber: 3,
      employeeNumber: "1001",
      displayName: "李雷",
      email: "li.lei@example.com",
      phoneNumber: "13800138000",
      organizationName: "研发 & 测试",
    },
    { rowNumber: 5, employeeNumber: "1002", displayName: "韩 梅梅", email: "" },
  ]);
});

test("numbers are read as their cells show them, and results that a program didn't store are calculated", async () => {
  const workbook = new ExcelJS.Workbook();
  const sheet = workbook.addWorksheet("A");
  sheet.addRows([
    ["Name", "Employee number", "Phone number", "Email"],
    ["lin", 123, 13800138000],
  ]);
  sheet.getCell("B2").numFmt = "00000";
  // Shown as 13,800,138,000, yet expected back without separators, whereas the zeros that "00000"
  // adds to 123 are kept as 00123.
  sheet.getCell("C2").numFmt = "#,##0";
  sheet.getCell("D2").value = { formula: 'A2&"@example.com"' };
  const { rows } = await readMemberWorkbook(asFile(new Uint8Array(await workbook.xlsx.writeBuffer())));
  expect(rows).toEqual([
    {
      rowNumber: 2,
      displayName: "lin",
      employeeNumber: "00123",
      phoneNumber: "13800138000",
      email: "lin@example.com",
    },
  ]);
});

test("lists from elsewhere may shorten the gender", () => {
  expect(["M", "f", "남", "여"].map(importedGender)).toEqual(["MALE", "FEMALE", "MALE", "FEMALE"]);
});

/**
 * The index makes each address different, so duplicates play no part in the row limit case.
 */
const addresses = (length: number) => Array.from({ length }, (_, at) => `${at}@example.com`);

// The nine and the six million zero bytes aren't workbooks either, so their codes show that type
// and size are judged before the content. NO_ROWS needs a known header: there the Email column
// exists but its one cell is blank.
test.each<[string, () => File | Promise<File>]>([
  ["FILE_TYPE", () => asFile(new Uint8Array(9), "a.csv")],
  ["FILE_TOO_LARGE", () => asFile(new Uint8Array(6_000_000))],
  [
    "INVALID_WORKBOOK",
    async () => asFile((await writeTextWorkbook([sheetOf("Email", ["a"])])).slice(0, 900)),
  ],
  [
    "INVALID_WORKBOOK",
    async () => asFile(await writeZip([{ name: "xl/workbook.xml", content: new Uint8Array(17_000_000) }])),
  ],
  ["HEADER_MISSING", () => fileOf(sheetOf("Salary", ["1"]))],
  ["NO_ROWS", () => fileOf(sheetOf("", []), sheetOf("Email", [" "]))],
  ["TOO_MANY_ROWS", () => fileOf(sheetOf("Email", addresses(2001)))],
  ["CELL_TOO_LONG", () => fileOf(sheetOf("Email", ["a".repeat(321)]))],
])("a bad workbook fails with %s", async (code, make) => {
  // The file is awaited before the reader is called, so an error while building it fails the test
  // instead of passing for the expected code.
  await expect(readMemberWorkbook(await make())).rejects.toThrow(code);
});
