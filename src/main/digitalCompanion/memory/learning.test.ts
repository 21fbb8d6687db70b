import { expect, test } from "vitest";
import { lessonIn } from "./learning.ts";

const RATE = "Our hourly rate is 95 euros now.";
const WISH = "Remember that our hourly rate is 95 euros.";

test.each([
  { text: RATE, learned: RATE },
  { text: RATE, messageId: "phone-1", learned: "" },
  { text: WISH, messageId: "phone-1", learned: WISH },
  { text: WISH, messageId: "automation-run:1", learned: "" },
])("of “$text” from $messageId, “$learned” is learned", ({ text, messageId, learned }) => {
  const message = {
    kind: "user-message",
    sequence: 1,
    at: 0,
    text,
    ...(messageId && { messageId }),
  } as const;
  expect(lessonIn(message, false)).toBe(learned);
});
