/** A room with 50,000 messages against one with 100: opening it, and reading back through it. */
import { createControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import type { ListedRoom } from "@corvane/client-sdk/groupChats/records.ts";
import { loadGroupChatWorkspaceWithClient } from "@corvane/client-sdk/groupChats/workspaceView.ts";
import { startControlPlane } from "../platform/control-plane/controlPlane.ts";
import { storeMessage } from "../platform/control-plane/groupChats/messages.ts";
import { actAs } from "../platform/control-plane/executions/queue.ts";
import { createAccount } from "../platform/control-plane/login/accounts.ts";
import { openLoginSession } from "../platform/control-plane/login/sessions.ts";
import { joinWorkspace } from "../platform/control-plane/workspaces/membership.ts";
import { median, report } from "./report.ts";

const ROUNDS = 100;
/**
 * The smaller size is also the number of messages that every opened page must have, as the check
 * in roomWith demands.
 */
const [SMALL, LARGE] = [100, 50_000];

const plane = await startControlPlane({});
const client = createControlPlaneClient({ baseUrl: plane.baseUrl(), surface: "bench" });
const signIn = (name: string) => openLoginSession(plane, createAccount(plane, `${name}@example.com`).id);
/**
 * One writes all the messages and the other opens the rooms, so what is measured is a reader's
 * view of somebody else's messages.
 */
const [writer, reader] = [signIn("writer"), signIn("reader")];

/** Each in a workspace of its own, since the list of rooms belongs to what opens. */
async function roomWith(size: number) {
  // The size is part of the name and the slug, which keeps the two workspaces apart.
  const names = { name: `Team ${size}`, slug: `team-${size}`, workItemPrefix: "TEAM", avatar: null };
  const { id: workspaceId, tenantId } = await client.createWorkspaceV1(names, writer.accessToken);
  joinWorkspace(plane, workspaceId, reader.actorId, "MEMBER");
  const room: ListedRoom = await client.createGroupChatV1(
    tenantId,
    workspaceId,
    {
      title: "Release",
      description: "",
      visibility: "PRIVATE",
      invocationPolicy: "EXPLICIT_MENTION",
      kind: "GROUP",
      participants: [{ id: reader.actorId, type: "MEMBER" }],
    },
    writer.accessToken,
  );
  const caller = actAs(plane, { actorId: writer.actorId, workspaceId, locale: "en-US" });
  // One transaction around all messages, so that filling the large room takes a single commit
  // instead of 50,000.
  plane.transaction(() => {
    for (let index = 0; index < size; index += 1) {
      // The sentence is repeated one to five times in turn, so messages of different lengths are
      // spread evenly over the room and both rooms have the same mix.
      const content = `Message ${index} says what there is to say. `.repeat(1 + (index % 5));
      storeMessage(plane, caller, room.id, {
        clientMessageId: String(index),
        content,
        fileIds: [],
        orchestrationInputs: {},
      });
    }
  });
  const path = [tenantId, workspaceId] as const;
  const { accessToken: bearer, actorId } = reader;
  // Measures one load as the reader. The setup above runs once per room, and the returned function
  // can then be called as often as needed, with a sequence number to read further back.
  return async (beforeSequence?: number) => {
    const start = performance.now();
    const view = await loadGroupChatWorkspaceWithClient(client, {
      tenantId,
      workspaceId,
      bearer,
      actorId,
      roomId: room.id,
      beforeSequence,
      loadParticipants: (id) => client.listGroupChatParticipantsV1(...path, id, bearer),
    });
    // Times can only be compared if both rooms deliver equally much. A shorter page would be
    // quicker to load and would make its room look better than it is.
    if (view.messages.length !== SMALL) throw new Error("The page is not full.");
    return performance.now() - start;
  };
}

const [openSmall, openLarge] = [await roomWith(SMALL), await roomWith(LARGE)];
const [small, large, scrolled]: [number[], number[], number[]] = [[], [], []];
for (let round = 0; round < ROUNDS; round += 1) {
  // In turns, so that whatever else the machine does slows all.
  small.push(await openSmall());
  large.push(await openLarge());
  // Starts in the middle and goes back one page per round: 25,000, 24,900 and so on down to
  // 15,100. No position is asked for twice, and enough messages remain before each for a full
  // page.
  scrolled.push(await openLarge(LARGE / 2 - round * SMALL));
}
// Both figures for the large room are divided by the same median, that of opening the small one.
for (const [what, times] of [
  ["opening", large],
  ["scrolling back in", scrolled],
] as const)
  report(
    `${what} a room with 50,000 messages, against one with 100`,
    median(times) / median(small),
    "times",
    1.5,
  );

// Closed only after the last report, since every load above goes through it.
await plane.close();
