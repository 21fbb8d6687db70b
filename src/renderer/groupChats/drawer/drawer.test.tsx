/*
 * Runs the drawer together with its button and the unread counter, as they work side by side in
 * the shell. The fake bridge keeps its rooms in one variable that the list, the open room and
 * marking as read share, so a change shows up in the next read. The tests follow the badge, the
 * order of the list, deleting a history and opening chats by request.
 */
import type { ListedRoom } from "@corvane/client-sdk/groupChats/records.ts";
import { requestProductWorkMessageOpen } from "@corvane/product-ui/workMessages/openRequest.ts";
import { act } from "react";
import { expect, test, vi } from "vitest";
import { testSignedInState } from "../../../shared/testing/authState.ts";
import { fakeBridge } from "../../testing/fakeBridge.ts";
import { screen, show, user, waitFor, within } from "../../testing/page.tsx";
import { fakeShell } from "../../testing/route.tsx";
import { UnreadMessages } from "../UnreadMessages.ts";
import { ChatDrawer } from "./ChatDrawer.tsx";
import { ChatDrawerButton } from "./ChatDrawerButton.tsx";

const account = testSignedInState(["design"]);
const [ROOM, ANSWERS] = ["00000000-0000-4000-8000-000000000001", "00000000-0000-4000-8000-000000000002"];

/**
 * The list knows this room up to message 40, while `load` below returns message 42. The first test
 * depends on that difference.
 */
const room = (change?: Partial<ListedRoom>) => ({
  id: ROOM,
  kind: "GROUP" as const,
  title: "Launch",
  unreadCount: 3,
  latestSequence: 40,
  preference: { muted: false, pinned: false, nickname: "" },
  updatedAt: "2026-05-04T08:00:00Z",
  avatarTargets: [],
  avatarObjectIds: [],
  ...change,
});
/**
 * Updated an hour after the room, so it is expected first in the list.
 */
const conversation = {
  id: ANSWERS,
  title: "Margins",
  target: { workerId: "w" },
  version: 1,
  unreadCount: 2,
  preference: { muted: false },
  updatedAt: "2026-05-04T09:00:00Z",
};

function open() {
  let rooms = [room()];
  // Reading the room takes its 3 unread messages away and brings the list up to message 42. The
  // loaders read `rooms` when they are called, so they return the new state from then on.
  const markRead = vi.fn(async () => {
    rooms = [room({ unreadCount: 0, latestSequence: 42 })];
  });
  const loadRecent = vi.fn(async () => ({
    conversations: [conversation],
    conversationUnreadCount: 2,
    groupRooms: rooms,
  }));
  // The message and the active room are returned only when a room is asked for; a request for the
  // list alone gets no messages.
  const load = vi.fn(async (_workspace: string, _locale: string, roomId?: string) => ({
    rooms,
    directory: [],
    participants: [],
    messages: roomId
      ? [
          {
            id: "m",
            sequence: 42,
            senderType: "SYSTEM" as const,
            content: "Hello",
            createdAt: "2026-05-04T08:00:00Z",
          },
        ]
      : [],
    latestSequence: 42,
    ...(roomId && { activeRoom: rooms[0] }),
  }));
  const { bridge } = fakeBridge({
    assistant: { loadRecent },
    groupChats: { load, markRead },
    directChat: {
      load: () => ({
        agents: [],
        contexts: [],
        sessions: [],
        messages: [],
        latestSequence: 0,
        activeSession: conversation,
      }),
    },
    realtime: { subscribe: async () => {} },
  });
  const shell = fakeShell();
  const page = (
    <>
      <UnreadMessages />
      <ChatDrawerButton />
      <ChatDrawer />
    </>
  );
  // The page sits at the inbox, because the drawer and the badge have to work away from the
  // messages page.
  return { ...shell, markRead, page: shell.at("/inbox", page), options: { bridge, account } };
}

test("conversations with workers count, and a deleted history stays away until something new comes", async () => {
  const { page, options, shell, markRead } = open();
  await show(page, options);
  // 3 unread in the room and 2 in the conversation.
  await waitFor(() => expect(shell.setBadge).toHaveBeenLastCalledWith("groupChat", 5));
  await user.click(screen.getByRole("button", { name: "Messages" }));
  const list = await screen.findByRole("list", { name: "Messages" });
  expect(
    within(list)
      .getAllByRole("listitem")
      .map((row) => row.textContent),
  ).toEqual([expect.stringContaining("Margins"), expect.stringContaining("Launch")]);
  await user.click(within(list).getByRole("button", { name: "More actions Launch" }));
  await user.click(await screen.findByRole("menuitem", { name: "Delete history" }));
  await user.click(await screen.findByRole("button", { name: "Delete" }));
  await waitFor(() => expect(within(list).queryByText("Launch")).toBeNull());
  // The page that was read held a newer message than the list.
  expect(markRead).toHaveBeenCalledWith(expect.any(String), ROOM, 42);
  // The note of what was deleted is itself JSON inside a stored string, so turning the storage
  // into JSON escapes its quotes a second time. It holds 42, not the 40 from the list.
  expect(JSON.stringify(localStorage)).toContain('\\"deletedThrough\\":42');
  // The room's 3 no longer count, which leaves the conversation's 2.
  await waitFor(() => expect(shell.setBadge).toHaveBeenLastCalledWith("groupChat", 2));
});

test("a notice opens its chat in the drawer, whichever kind it is", async () => {
  const { page, options } = open();
  await show(page, options);
  // The request is sent from outside React, so `act` makes sure its updates are applied before the
  // test goes on.
  await act(async () => requestProductWorkMessageOpen({ channel: "DIRECT", roomId: ANSWERS }));
  await screen.findByRole("heading", { name: "Margins" });
  await act(async () => requestProductWorkMessageOpen({ channel: "GROUP", roomId: ROOM }));
  await screen.findByRole("heading", { name: "Launch" });
  // The open room's own 3 unread messages are left out of "elsewhere"; the 2 belong to the
  // conversation.
  await user.click(screen.getByRole("button", { name: "Back, 2 unread elsewhere" }));
  await screen.findByRole("list", { name: "Messages" });
});
