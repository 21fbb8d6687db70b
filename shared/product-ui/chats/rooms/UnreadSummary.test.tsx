import { fireEvent } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import { button, screen, show } from "../../../../src/renderer/testing/page.tsx";
import { ChatTimeline } from "../timeline/chatTimeline.ts";
import type { ChatMessage } from "../types.ts";
import { RoomsScreenProvider, type RoomsScreen } from "./screen.ts";
import type { RoomTimeline } from "./useRoomTimeline.ts";
import { UnreadSummary } from "./UnreadSummary.tsx";

const messageOf = (sequence: number) =>
  ({
    id: `m${sequence}`,
    sequence,
    senderType: "MEMBER",
    content: `Message ${sequence}`,
    mentions: [],
    attachments: [],
  }) as unknown as ChatMessage;

test.each([
  { count: 250, summary: /^21–120121–220221–250$/ },
  { count: 1320, summary: /^321–420.*1221–13201,000 of 1,300 messages; the rest is missing here$/ },
])(
  "of $count messages, all that are unread are summed up, or the reader learns how many aren't",
  async (room) => {
    const { count, summary } = room;
    const all = Array.from({ length: count }, (_, index) => messageOf(index + 1));
    const timeline = new ChatTimeline(async (before = Infinity) => {
      const older = all.filter(({ sequence }) => sequence < before);
      return {
        view: {},
        messages: older.slice(-30),
        hasMoreBefore: older.length > 30,
        latestSequence: count,
        // The server counts no further.
        unread: { firstSequence: 21, count: Math.min(count - 20, 1000) },
      };
    });
    await timeline.open();
    const summarizeUnread = vi.fn(async (_locale: string, messages: readonly { content: string }[]) =>
      [messages[0], messages.at(-1)].map((message) => message?.content.replace("Message ", "")).join("–"),
    );
    await show(
      <RoomsScreenProvider value={{ api: { summarizeUnread } } as unknown as RoomsScreen}>
        <UnreadSummary timeline={timeline as unknown as RoomTimeline} />
      </RoomsScreenProvider>,
    );
    fireEvent.click(button("Sum up") as Element);
    expect((await screen.findByRole("dialog")).textContent).toMatch(summary);
  },
);
