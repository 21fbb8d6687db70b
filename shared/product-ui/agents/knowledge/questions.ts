/*
 * Turns an uploaded workbook into a list of questions, and finished questions into a Markdown
 * export. Sheet name and row number travel with each question, so an exported result can be traced
 * back to its row. Refusals are errors whose message is a code.
 */
import type { KnowledgeRetrievalResult } from "@corvane/client-sdk/agents/knowledge.ts";

const MAX_QUESTIONS = 200;
const MAX_WORKBOOK_BYTES = 10 * 1024 * 1024;
const HEADER = /^(?:questions?|query|问题|質問|질문)$/i;
const YES = /^(?:y|yes|true|1|是|はい|예)$/i;
const NO = /^(?:n|no|false|0|否|いいえ|아니요)$/i;

export interface RetrievalQuestion {
  readonly sheetName: string;
  readonly rowNumber: number;
  readonly text: string;
  readonly expectedAnswerable?: boolean;
}

/** Column A of every sheet holds the questions, and column B may say whether an answer is expected. */
export async function readQuestionWorkbook(file: File): Promise<RetrievalQuestion[]> {
  // Name and size are checked before the content is loaded into memory.
  if (!/\.xlsx$/i.test(file.name) || file.size > MAX_WORKBOOK_BYTES) throw new Error("INVALID_WORKBOOK");
  const questions: RetrievalQuestion[] = [];
  try {
    const { openWorkbook } = await import("@corvane/client-sdk/documents/spreadsheet/workbook.ts");
    const workbook = await openWorkbook(new Uint8Array(await file.arrayBuffer()));
    for await (const { name: sheetName, cells } of workbook.sheets()) {
      for (const [rowNumber, row] of cells) {
        const [text = "", flag = ""] = [1, 2].map((column) => row.get(column)?.value.trim());
        // A header word is skipped only in row 1; the same word further down counts as a question.
        if (text === "" || (rowNumber === 1 && HEADER.test(text))) continue;
        // A flag such as "maybe" matches neither pattern, and the property is then left out
        // instead of being set to false.
        questions.push({
          sheetName,
          rowNumber,
          text,
          ...((YES.test(flag) || NO.test(flag)) && { expectedAnswerable: YES.test(flag) }),
        });
      }
    }
  } catch (cause) {
    throw new Error("INVALID_WORKBOOK", { cause });
  }
  // These checks stand after the try block, as its catch would turn their codes into
  // INVALID_WORKBOOK.
  if (questions.length === 0) throw new Error("NO_QUESTIONS");
  if (questions.length > MAX_QUESTIONS) throw new Error("TOO_MANY_QUESTIONS");
  return questions;
}

export interface BatchResult extends RetrievalQuestion {
  readonly status: "WAITING" | "RUNNING" | "SUCCEEDED" | "FAILED";
  readonly result?: KnowledgeRetrievalResult;
}

/** The answered questions as Markdown, each a block of JSON. */
export function exportBatch(title: string, workbook: string, results: readonly BatchResult[]): string {
  // Entries without a result yield no block, whatever their status, and JSON.stringify drops an
  // undefined expected_answerable.
  const blocks = results.flatMap(({ sheetName, rowNumber, expectedAnswerable, result }) => {
    const entry = {
      workbook,
      worksheet: sheetName,
      row_number: rowNumber,
      expected_answerable: expectedAnswerable,
      retrieval: result,
    };
    return result ? [`\`\`\`json\n${JSON.stringify(entry, undefined, 2)}\n\`\`\``] : [];
  });
  return [`# ${title}`, "", "## JSON", "", blocks.join("\n\n"), ""].join("\n");
}
