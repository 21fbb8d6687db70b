import { fireEvent } from "@testing-library/react";
import { expect, test } from "vitest";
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

/** What the model is given of a room's messages, the first 20 of which are read. */
async function sumUp(
  all: readonly ChatMessage[],
  summarizeUnread: (locale: string, messages: readonly { content: string }[]) => Promise<string>,
) {
  // Pages hold the 30 messages just before the given sequence. The first load names none, and
  // Infinity then yields the newest page.
  const timeline = new ChatTimeline(async (before = Infinity) => {
    const older = all.filter(({ sequence }) => sequence < before);
    return {
      view: {},
      messages: older.slice(-30),
      hasMoreBefore: older.length > 30,
      latestSequence: all.length,
      // The server counts no further.
      unread: { firstSequence: 21, count: Math.min(all.length - 20, 1000) },
    };
  });
  await timeline.open();
  await show(
    <RoomsScreenProvider value={{ api: { summarizeUnread } } as unknown as RoomsScreen}>
      <UnreadSummary timeline={timeline as unknown as RoomTimeline} />
    </RoomsScreenProvider>,
  );
  fireEvent.click(button("Sum up") as Element);
  return (await screen.findByRole("dialog")).textContent;
}

// Parts are separate paragraphs, whose text runs together in textContent. Of 250 messages, 21 to
// 250 are unread and make parts of 100, 100 and 30. Of 1,320, 1,300 are unread, but only the last
// 1,000 are read, from 321 on, so the note has to own up to the other 300.
test.each([
  { count: 250, summary: /^21–120121–220221–250$/ },
  { count: 1320, summary: /^321–420.*1221–13201,000 of 1,300 messages; the rest is missing here$/ },
])(
  "of $count messages, all that are unread are summed up, or the reader learns how many aren't",
  async ({ count, summary }) => {
    const all = Array.from({ length: count }, (_, index) => messageOf(index + 1));
    const ends = async (_locale: string, messages: readonly { content: string }[]) =>
      [messages[0], messages.at(-1)].map((message) => message?.content.replace("Message ", "")).join("–");
    expect(await sumUp(all, ends)).toMatch(summary);
  },
);

test("a summary is made with what a message replies to, and whose words it forwards", async () => {
  // With the first 20 read, just the messages 21 and 22 reach the model. They lie at the indexes
  // 20 and 21.
  const all = Array.from({ length: 22 }, (_, index) => messageOf(index + 1));
  const quoted = { ...messageOf(3), senderName: "Ben", attachmentNames: [] };
  all[20] = { ...messageOf(21), quoted } as ChatMessage;
  all[21] = { ...messageOf(22), forwardedFrom: "Maya" };
  const texts = async (_locale: string, messages: readonly { content: string }[]) =>
    `Read: ${messages.map(({ content }) => content.replaceAll("\n", " ")).join("; ")}`;
  expect(await sumUp(all, texts)).toBe("Read: > Ben: Message 3 Message 21; Forwarded from Maya Message 22");
});
