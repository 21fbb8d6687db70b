/*
 * Checks how a message row reacts to clicks while messages are being selected, and when the label
 * of a message's time includes the year.
 */
import { createTranslator } from "@corvane/localization";
import { expect, test, vi } from "vitest";
import { screen, show, user } from "../../../../src/renderer/testing/page.tsx";
import { ChatScopeProvider, type ChatMessage, type ChatScope } from "../types.ts";
import { MessageRow } from "./MessageRow.tsx";
import { messageTimeLabel } from "./timeLabel.ts";

test("while messages are being selected, a click anywhere on one selects it, once", async () => {
  const message: ChatMessage = {
    id: "1",
    senderId: "ben",
    senderType: "MEMBER",
    senderName: "Ben",
    content: "Hello",
    sequence: 1,
    createdAt: "2026-05-04T08:00:00Z",
    attachments: [],
    mentions: [],
  };
  const onToggle = vi.fn<(message: ChatMessage) => void>();
  await show(
    <ChatScopeProvider value={{ viewerId: "ann" } as ChatScope}>
      <MessageRow
        selected
        message={message}
        continues={false}
        active={false}
        quoted={undefined}
        commands={{}}
        onToggle={onToggle}
        onOpenQuoted={vi.fn()}
      />
    </ChatScopeProvider>,
  );
  // Clicks the text and not the checkbox. One call shows that the click isn't counted by both the
  // row and its checkbox.
  await user.click(screen.getByText("Hello"));
  expect(onToggle).toHaveBeenCalledOnce();
  // Still checked, since the mock doesn't change the selected prop.
  await user.click(screen.getByRole("checkbox", { name: /^Unselect Ben's message/, checked: true }));
  expect(onToggle).toHaveBeenCalledTimes(2);
});

test.each([
  ["2025-05-05T08:00", "May 5, 8:00 AM"],
  ["2025-05-04T08:00", "May 4, 2025, 8:00 AM"],
])("a message of %s has a label that tells its year if need be", (value, label) => {
  // Now is fixed at noon on May 4, 2026. May 5, 2025 is less than a year back and needs no year;
  // May 4, 2025 at 8:00 is just over one.
  const t = createTranslator("en-US");
  expect(messageTimeLabel(value, "en-US", t, new Date("2026-05-04T12:00"))).toBe(label);
});
