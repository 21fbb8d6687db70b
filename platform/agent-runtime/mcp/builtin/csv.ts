import { decodeText } from "@corvane/client-sdk/text/encoding.ts";
import { parseCsv } from "@corvane/office/csv.ts";
import * as z from "zod/mini";
import { newText } from "../../tools/files/storedText.ts";
import { count, list, optional } from "../../tools/input.ts";
import { noteReadPart, pathField, readInRoot, writeInRoot } from "./root.ts";
import { MAX_RESULT_LENGTH, servedTool } from "./servedTool.ts";

const DEFAULT_ROWS = 200;
const NOTE_LENGTH = 1_000;

const cellOf = (value: string) => (/[",\r\n]/.test(value) ? `"${value.replaceAll('"', '""')}"` : value);

export const rowsField = list(z.array(z.string()), "The rows, the header first.");

/** How many of its rows an agent gets to see. */
function seenCount(result: { readonly rows: readonly string[][] }): number {
  const { length } = JSON.stringify(result);
  if (length <= MAX_RESULT_LENGTH) return result.rows.length;
  // A note takes the place of the rest.
  let room = MAX_RESULT_LENGTH - NOTE_LENGTH - (length - JSON.stringify(result.rows).length);
  const cutRow = result.rows.findIndex((row) => (room -= JSON.stringify(row).length + 1) < 0);
  return Math.max(1, cutRow);
}

export const csvTools = [
  servedTool({
    name: "read_csv",
    description: "Reads the header and a range of rows of a comma-separated file.",
    fields: {
      path: pathField,
      from: optional(count("The first row after the header, from 1.")),
      limit: optional(count(`How many rows; ${DEFAULT_ROWS} by default.`)),
    },
    async run({ path, from = 1, limit = DEFAULT_ROWS }) {
      const [header = [], ...rows] = parseCsv(decodeText(await readInRoot(path)));
      const end = from - 1 + limit;
      const result = {
        // A flow that goes through the rows knows by it that they aren't all.
        ...(end < rows.length && { hasMore: true }),
        header,
        rowCount: rows.length,
        rows: rows.slice(from - 1, end),
      };
      const to = from + seenCount(result);
      await noteReadPart(path, { from, to: to > rows.length ? Infinity : to });
      return result;
    },
  }),
  servedTool({
    name: "write_csv",
    description:
      "Creates or replaces a comma-separated file. One with other letters than ASCII begins with a byte order mark, which Excel needs: programs read it with the encoding utf-8-sig.",
    writes: true,
    fields: { path: pathField, rows: rowsField },
    run: ({ path, rows }) =>
      writeInRoot(path, newText(path, rows.map((row) => `${row.map(cellOf).join(",")}\r\n`).join(""))),
  }),
];
