/*
 * Runs inside the worker: picks the reader for the requested kind, and posts back either the
 * workbook or the code and cell of the failure.
 */
import type { ImportFileError } from "@corvane/client-sdk/memberships/imports.ts";
import {
  readMemberWorkbook,
  readOrganizationWorkbook,
  readRuleWorkbook,
} from "@corvane/client-sdk/memberships/importWorkbook.ts";

const readers = {
  members: readMemberWorkbook,
  organizations: readOrganizationWorkbook,
  rules: readRuleWorkbook,
};
export type WorkbookReaders = typeof readers;

addEventListener("message", ({ data }: MessageEvent<{ kind: keyof WorkbookReaders; file: File }>) => {
  // The failure is sent as plain fields because an error's class and its extra properties don't
  // survive being posted.
  readers[data.kind](data.file).then(
    (workbook) => postMessage({ workbook }),
    ({ code, cell }: ImportFileError) => postMessage({ code, cell }),
  );
});
