import { expect, test } from "vitest";
import { workbenchFollowupPrompt } from "./followupPrompt.ts";

test("what stands behind a long pasted text counts when a message is decided on, and a part is called one", () => {
  const prompt = `Look at this:\n${"pasted ".repeat(5000)}\nStop, that is the wrong customer.`;
  const asked = workbenchFollowupPrompt({ prompt, objective: "Sum up", history: [], locale: "en-US" });
  expect(asked).toMatch(/Look at this.*8,000 of 35,\d+ characters.*Stop, that is the wrong customer/);
});
