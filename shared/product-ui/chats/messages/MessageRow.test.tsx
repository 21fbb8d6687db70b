import { expect, test, vi } from "vitest";
import { screen, show, user } from "../../../../src/renderer/testing/page.tsx";
import { ChatScopeProvider, type ChatMessage, type ChatScope } from "../types.ts";
import { MessageRow } from "./MessageRow.tsx";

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
  await user.click(screen.getByText("Hello"));
  expect(onToggle).toHaveBeenCalledOnce();
  await user.click(screen.getByRole("checkbox", { name: /^Unselect Ben's message/, checked: true }));
  expect(onToggle).toHaveBeenCalledTimes(2);
});
