import { expect, test } from "vitest";
import { formAmount } from "./formText.ts";

test.each([
  [[["报销金额", "5000"]], "5000"],
  [
    [
      ["Claimed amount", "5000"],
      ["Total", "5000"],
      ["Days", "3"],
    ],
    "5000",
  ],
  [
    [
      ["申请金额", "5000"],
      ["核定金额", "3000"],
    ],
    "申请金额 5000, 核定金额 3000",
  ],
  [
    [
      ["Amount", "5000"],
      ["Total", "approved"],
    ],
    undefined,
  ],
])("the question about %j names %s", (fields, amount) => {
  expect(formAmount(fields.map(([label = "", value = ""]) => ({ type: "NUMBER", label, value })))).toBe(
    amount,
  );
});
