import { failureCode } from "@corvane/client-sdk/errors/failures.ts";
import { documentExtension } from "@corvane/client-sdk/files/documentPreview.ts";
import { workbookFromRows } from "@corvane/office/make/workbook.ts";
import { runOfficeJob } from "@corvane/office/officeJobs.ts";
import { decimalsField } from "../../tools/documents/decimalsField.ts";
import { rowsField } from "./csv.ts";
import { filePage, pathField, readInRoot, writeInRoot } from "./root.ts";
import { pageField, servedTool } from "./servedTool.ts";

const unreadable = (path: string) => (): never => {
  throw new Error(`${path} is damaged, encrypted or too large.`);
};

const readTool = (name: string, extensions: readonly string[]) =>
  servedTool({
    name,
    description: `Reads the text of a ${extensions.join(", ")} file.`,
    fields: { path: pathField, page: pageField },
    async run({ path, page }, signal) {
      const extension = documentExtension(path);
      if (!extensions.includes(extension)) throw new Error(`This tool reads only ${extensions.join(", ")}.`);
      const text = await runOfficeJob("text", [await readInRoot(path), extension], signal).catch(
        unreadable(path),
      );
      return (await filePage(path, text, page)) || "The document has no text.";
    },
  });

export const pdfTools = [readTool("read_pdf", [".pdf"])];
export const powerpointTools = [readTool("read_presentation", [".pptx"])];
export const officeTools = [readTool("read_document", [".docx", ".xlsx", ".pptx", ".pdf"])];

/** A new workbook has one sheet, so it must not take the place of several. */
async function requireNoOtherSheets(path: string, signal: AbortSignal): Promise<void> {
  const old = await readInRoot(path).catch((failure: unknown) => {
    if (failureCode(failure) !== "ENOENT") throw failure;
  });
  const sheets = old?.length ? await runOfficeJob("filledSheets", [old], signal).catch(unreadable(path)) : [];
  if (sheets.length > 1)
    throw new Error(
      `${path} has several sheets, of which all but one would be lost: ${sheets.join(", ")}. Take another name, or change it with another tool.`,
    );
}

export const excelTools = [
  readTool("read_workbook", [".xlsx"]),
  servedTool({
    name: "write_workbook",
    description: "Creates or replaces an .xlsx workbook with one sheet. Numbers and formulas become such.",
    writes: true,
    fields: { path: pathField, rows: rowsField, decimals: decimalsField },
    async run({ path, rows, decimals }, signal) {
      await requireNoOtherSheets(path, signal);
      const { bytes, remark } = await workbookFromRows(rows, decimals);
      return (await writeInRoot(path, bytes)) + remark;
    },
  }),
];
