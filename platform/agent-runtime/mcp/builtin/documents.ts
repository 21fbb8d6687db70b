import { extname } from "node:path";
import { workbookFromRows } from "@corvane/office/make/workbook.ts";
import { runOfficeJob } from "@corvane/office/officeJobs.ts";
import { decimalsField } from "../../tools/documents/decimalsField.ts";
import { rowsField } from "./csv.ts";
import { pathField, readInRoot, writeInRoot } from "./root.ts";
import { pageField, pageOf, servedTool } from "./servedTool.ts";

const readTool = (name: string, extensions: readonly string[]) =>
  servedTool({
    name,
    description: `Reads the text of a ${extensions.join(", ")} file.`,
    fields: { path: pathField, page: pageField },
    async run({ path, page }, signal) {
      const extension = extname(path).toLowerCase();
      if (!extensions.includes(extension)) throw new Error(`This tool reads only ${extensions.join(", ")}.`);
      const text = await runOfficeJob("text", [await readInRoot(path), extension], signal).catch(() => {
        throw new Error(`${path} is damaged, encrypted or too large.`);
      });
      return pageOf(text, page) || "The document has no text.";
    },
  });

export const pdfTools = [readTool("read_pdf", [".pdf"])];
export const powerpointTools = [readTool("read_presentation", [".pptx"])];
export const officeTools = [readTool("read_document", [".docx", ".xlsx", ".pptx", ".pdf"])];

export const excelTools = [
  readTool("read_workbook", [".xlsx"]),
  servedTool({
    name: "write_workbook",
    description: "Creates or replaces an .xlsx workbook with one sheet. Numbers and formulas become such.",
    writes: true,
    fields: { path: pathField, rows: rowsField, decimals: decimalsField },
    async run({ path, rows, decimals }) {
      const { bytes, remark } = await workbookFromRows(rows, decimals);
      return (await writeInRoot(path, bytes)) + remark;
    },
  }),
];
