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
  const whole = read(300, "Taxi");
  expect(whole).toMatchObject({ isPartial: false });
  expect(whole.context).toContain("Taxi 300");
  expect(read(300, "Taxi".repeat(100))).toMatchObject({ isPartial: true });
  expect(workflowContextText(expenses(1, "Taxi"), { items: [], hasMore: true })).toMatchObject({
    isPartial: true,
  });
});
