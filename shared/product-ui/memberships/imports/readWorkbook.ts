/*
 * Hands a file to a new worker, waits for its single answer, and returns the workbook or throws
 * the reader's error.
 */
import { ImportFileError } from "@corvane/client-sdk/memberships/imports.ts";
import type { WorkbookReaders } from "./workbook.worker.ts";

/**
 * Derived from the worker's own readers, so a changed reader shows up as a type error on this
 * side.
 */
type Workbooks = { [Kind in keyof WorkbookReaders]: Awaited<ReturnType<WorkbookReaders[Kind]>> };

/** Reads an import workbook in a worker of its own: a thousand rows would freeze the page noticeably. */
export async function readWorkbook<Kind extends keyof Workbooks>(
  kind: Kind,
  file: File,
): Promise<Workbooks[Kind]> {
  const worker = new Worker(new URL("./workbook.worker.ts", import.meta.url), { type: "module" });
  try {
    const { data } = await new Promise<
      MessageEvent<{ workbook: Workbooks[Kind] } | Pick<ImportFileError, "code" | "cell">>
    >((resolve, reject) => {
      worker.addEventListener("message", resolve);
      worker.addEventListener("error", reject);
      worker.postMessage({ kind, file });
    });
    // The worker sends only the code and the cell, so the error is built anew here; ImportDialog
    // recognizes it by instanceof.
    if ("code" in data) throw new ImportFileError(data.code, data.cell);
    return data.workbook;
  } finally {
    // Runs after failures as well, so no worker outlives its one file.
    worker.terminate();
  }
}
