/*
 * Runs one text, with secrets in its first part and harmless code in its second, through the
 * functions that build prompts, quotations and notifications from earlier words. The table gives
 * them a common shape, text in and composed text out, so a single parametrised test covers them.
 * The result must have lost the secrets, kept the code, and still pass the credential check that
 * would otherwise hold the message back.
 */
import { withQuotation } from "@corvane/assistant-runtime/channels/text.ts";
import { createPartnerRuntimeContext } from "@corvane/client-sdk/digitalCompanion/partnerContext.ts";
import { workMessageWorkbenchPrompt } from "@corvane/client-sdk/groupChats/workbenchPrompts.ts";
import { containsCredentialLikeText } from "@corvane/client-sdk/text/redaction.ts";
import { currentMomentInstruction } from "@corvane/client-sdk/todayHome/turnInstructions.ts";
import { expect, test } from "vitest";
import { fitNotificationText } from "../../../shared/notifications/types.ts";

/**
 * The mission is a label for a password with no value behind it, so whatever a composer places
 * next could be mistaken for that value.
 */
const profile = { name: "Kit", mission: "口令：", avatar: "fox", personality: "calm" } as const;

/** Each puts what others have said, or what was said before, into something that is refused with a secret in it. */
const composers: Record<string, (text: string) => string> = {
  // The text goes in as both sides of one earlier exchange, once bare and once behind a line of
  // the answer.
  companion: (text) =>
    createPartnerRuntimeContext(profile as never, {
      memories: [],
      transcript: [{ said: text, answered: `It says:\n${text}` }],
      prompt: "What is it?",
      now: new Date(),
    }),
  room: (text) => {
    const sender = { senderId: "ann", senderType: "MEMBER", senderName: "Ann" } as const;
    const message = { ...sender, id: "1", createdAt: "2026-12-31T09:00:00Z", content: text, attachments: [] };
    const parts = { id: "3", count: 1, attached: new Set<string>(), quoted: { ...message, id: "2" } };
    return workMessageWorkbenchPrompt("What is it?", [message], parts);
  },
  phone: (text) => withQuotation("What is it?", text),
  "home page": (text) =>
    currentMomentInstruction({ currentMoment: { title: text, parts: [{ text }] } } as never),
  notification: (text) => fitNotificationText(text, 1000),
};

test.each(Object.keys(composers))("%s: no text that is added keeps a message from being sent", (name) => {
  const compose = composers[name]!;
  // Both uses of `token` look like a credential being assigned, but neither holds one. The pattern
  // below needs both to survive, in this order.
  const code = "options.token = process.env.DOOR;\nlogin(\n  token: string,\n)";
  const secrets = "WiFi password: Sunny42!\nnext line\ncurl -u ann:Sunny42 https://x\n";
  const text = `${secrets}${code}`;
  const composed = compose(text);
  expect(composed).toMatch(/process\.env\.DOOR;.*token: string,/s);
  expect(composed).toContain("next line");
  // The password and the curl login share this word, so one check covers both.
  expect(composed).not.toContain("Sunny");
  // However long a text is, its cut may fall into an expression.
  for (let length = 0; length < code.length; length += 1)
    expect(containsCredentialLikeText(compose("- ".repeat(2000 - length) + text))).toBe(false);
});
