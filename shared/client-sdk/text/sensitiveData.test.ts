import { expect, test } from "vitest";
import { withoutSensitiveData } from "./sensitiveData.ts";

test.each([
  ["5×10⁶ cells，2½ h", "5×10⁶ cells，2½ h"],
  ["5×10⁶ cells，2½ h：ann@example.com, 13812345678", "5×10⁶ cells，2½ h：[…], […]"],
  // Numbers may be written with wide digits, too.
  ["１３８１２３４５６７８", "[…]"],
])("only sensitive data is masked: %s", (text, expected) => {
  expect(withoutSensitiveData(text, "[…]")).toBe(expected);
});
