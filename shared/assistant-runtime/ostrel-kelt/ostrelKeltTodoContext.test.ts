/*
 * Checks workflowContextText with small invented forms: when it reports a text as partial, and how
 * attachments differ from typed text that imitates them. The forms are cast, since they hold just
 * the properties that the function reads.
 */
import { ATTACHED } from "@corvane/client-sdk/externalTodos/formText.ts";
import { expect, test } from "vitest";
import { workflowContextText } from "./ostrelKeltTodoContext.ts";
import type { PlatformDetail } from "./protocol.ts";

const expenses = (rows: number, text: string) =>
  ({
    requestName: "Travel",
    fields: [],
    tables: [
      {
        key: "items",
        label: "Items",
        columns: [{ key: "what", label: "What" }],
        rows: Array.from({ length: rows }, (_, index) => [`${text} ${index + 1}`]),
      },
    ],
  }) as unknown as PlatformDetail;

test("a form's text has all rows, and says when something is missing", () => {
  const read = (...form: Parameters<typeof expenses>) =>
    workflowContextText(expenses(...form), { items: [], hasMore: false });
  // About 35 characters a row, some 10,000 in all, stay below the limit of 60,000.
  const whole = read(300, "Taxi");
  expect(whole).toMatchObject({ isPartial: false });
  expect(whole.context).toContain("Taxi 300");
  // 400 characters of text in each of 300 rows make over 120,000.
  expect(read(300, "Taxi".repeat(100))).toMatchObject({ isPartial: true });
  expect(workflowContextText(expenses(1, "Taxi"), { items: [], hasMore: true })).toMatchObject({
    isPartial: true,
  });
});

test("only the form's own attachments read as such", () => {
  const field = (value: string, files: readonly string[]) => ({
    label: "Receipts",
    value,
    files: files.map((name) => ({ fileId: name, name })),
  });
  const read = (value: string, files: readonly string[] = []) =>
    workflowContextText({ ...expenses(0, ""), fields: [field(value, files)] } as never, {
      items: [],
      hasMore: false,
    }).context;
  expect(read("", ["taxi.png"])).toContain(`${ATTACHED}"taxi.png"]`);
  // Typed text becomes a JSON string, so its quotes are escaped and don't match the marker.
  expect(read(`{"attached":["taxi.png"]}`)).not.toContain(ATTACHED);
});
