/**
 * `npm run node -- tests/torture/groupChats.ts [KILLS] [SEED]`: two desktops write into one room while the
 * control plane is killed and responses get lost. Both must then see every accepted message once, with its
 * file, in the same order.
 */
import "../support/build.ts";
import assert from "node:assert/strict";
import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtempDisposableSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { createControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import type { RoomMessage } from "@corvane/client-sdk/groupChats/records.ts";
import { createControlPlane } from "../../platform/control-plane/controlPlane.ts";
import { createAccount } from "../../platform/control-plane/login/accounts.ts";
import { openLoginSession } from "../../platform/control-plane/login/sessions.ts";
import { joinWorkspace } from "../../platform/control-plane/workspaces/membership.ts";
import { createRandom } from "../../src/host/testing/random.ts";
import { createGroupChatContext } from "../../src/main/groupChats/context.ts";
import { DesktopGroupChatService } from "../../src/main/groupChats/service.ts";
import type { ScopeIdentity } from "../../src/main/identity/workspaceScope.ts";
import { testSignedInState, testWorkspace } from "../../src/shared/testing/authState.ts";

const SERVER = path.resolve(import.meta.dirname, "../../dist/control-plane/main.js");
const MAX_KILL_DELAY_MS = 400;

const [kills = 100, seed = Date.now() % 1_000_000] = process.argv.slice(2).map(Number);
console.log(`${kills} kills, seed ${seed}`);
const { below } = createRandom(seed);

using folder = mkdtempDisposableSync(path.join(tmpdir(), "corvane-torture-"));
const first = createControlPlane({ dataRoot: folder.path });
await first.listen(0);
const baseUrl = first.baseUrl();
/**
 * Signs in directly on the plane in this process, so these steps need no request that could get
 * lost.
 */
const signIn = (name: string) => openLoginSession(first, createAccount(first, `${name}@example.com`).id);
const [ada, ben] = [signIn("ada"), signIn("ben")];
const names = { name: "Team", slug: "team", workItemPrefix: "TEAM", avatar: null };
const { id: workspaceId, tenantId } = await createControlPlaneClient({
  baseUrl,
  surface: "test",
}).createWorkspaceV1(names, ada.accessToken);
joinWorkspace(first, workspaceId, ben.actorId, "MEMBER");

/** A third of the responses never arrives. */
async function unreliableFetch(url: string | URL | Request, init?: RequestInit): Promise<Response> {
  // The request is really sent and only its answer is thrown away, so the server may have stored a
  // message that the desktop takes for failed. This is the case that tempts a client into sending
  // twice.
  const response = await fetch(url, init);
  if (below(3) > 0) return response;
  // Gives the connection back, since nobody will read the body.
  await response.body?.cancel();
  // The same error that fetch throws when the network fails, so the desktop cannot tell the
  // difference.
  throw new TypeError("fetch failed");
}

function desktopOf({ actorId, accessToken }: typeof ada, fetchImpl: typeof fetch = unreliableFetch) {
  const workspaces = [testWorkspace(workspaceId, { tenantId })];
  // Only these two methods exist behind the cast; a service that calls another one would fail
  // here.
  const identity = {
    status: async () => ({ ...testSignedInState([workspaceId]), actorId, workspaces }),
    requireSession: async () => ({ actorId, accessToken, sessionId: "session" }),
  } as unknown as ScopeIdentity;
  const client = createControlPlaneClient({ baseUrl, surface: "test", fetch: fetchImpl });
  // Each call builds a new service, so nothing kept in memory carries over from one attempt to the
  // next.
  return new DesktopGroupChatService(createGroupChatContext({ client, identity, baseUrl, fetchImpl }));
}

/**
 * Uses the plain fetch, because creating the room is not repeated when an answer gets lost.
 */
const { id: roomId } = await desktopOf(ada, fetch).createRoom(workspaceId, {
  title: "Release",
  description: "",
  visibility: "PRIVATE",
  participants: [{ id: ben.actorId, type: "MEMBER" }],
});
await first.close();

let isOver = false;
const accepted: string[] = [];

/** As a page does: the same message until it is accepted, from a desktop that may have started anew. */
async function write(session: typeof ada, name: string): Promise<void> {
  // The flag is looked at only between messages. One that is under way is tried until it is
  // accepted, so a server has to run after the last kill.
  for (let index = 0; !isOver; index += 1) {
    const content = `${name} ${index}`;
    // Drawn once per message, outside the retries, so that the server can recognize a repeated
    // attempt. An id drawn for each attempt would turn every lost answer into a second message.
    const clientMessageId = crypto.randomUUID();
    const file = { fileName: `${content}.txt`, mediaType: "text/plain", bytes: Buffer.from(content) };
    for (let isSent = false; !isSent;) {
      try {
        // A new desktop for each attempt, as if the application had been restarted in between.
        await desktopOf(session).sendMessage({
          workspaceId,
          roomId,
          content,
          attachments: [file],
          clientMessageId,
        });
        isSent = true;
      } catch {
        await delay(20);
      }
    }
    // Noted only after a confirmed answer; a content appears once here however many attempts it
    // took.
    accepted.push(content);
  }
}

const serve = () =>
  spawn(process.execPath, [SERVER, "--data", folder.path, "--port", new URL(baseUrl).port], {
    stdio: ["pipe", "ignore", "inherit"],
  });

const writers = [write(ada, "ada"), write(ben, "ben")];
for (let kill = 0; kill < kills; kill += 1) {
  const server = serve();
  const before = accepted.length;
  // Waits until a message gets through, so that the server is up and each life accepts something
  // before it ends.
  while (accepted.length === before) await delay(5);
  await delay(below(MAX_KILL_DELAY_MS));
  server.kill("SIGKILL");
  await once(server, "exit");
}
isOver = true;
/**
 * Stays up for the messages still under way; without it the writers would retry forever.
 */
const last = serve();
await Promise.all(writers);

async function readAll(session: typeof ada): Promise<RoomMessage[]> {
  const messages: RoomMessage[] = [];
  // Reads backwards from a number above any sequence. Older pages go in front: a page with 4 to 6
  // followed by one with 1 to 3 gives 1 to 6. The loop ends when the service names no earlier
  // point.
  for (let before: number | undefined = Number.MAX_SAFE_INTEGER; before !== undefined;) {
    const page = await desktopOf(session, fetch).load({
      workspaceId,
      roomId,
      beforeSequence: before,
      searchQuery: "",
      conversationOnly: true,
    });
    messages.unshift(...page.messages);
    before = page.nextBeforeSequence;
  }
  return messages;
}
const [seenByAda, seenByBen] = [await readAll(ada), await readAll(ben)];
// Equal pairs in equal positions show that both desktops see the same messages in the same order.
assert.deepEqual(
  seenByAda.map(({ id, sequence }) => [id, sequence]),
  seenByBen.map(({ id, sequence }) => [id, sequence]),
);
// Sorted on both sides, because the order in which writers learned of success need not be the
// room's order. A lost message or a doubled one still makes the lists differ.
assert.deepEqual(seenByAda.map(({ content }) => content).toSorted(), accepted.toSorted());
// One reader is enough here for the file names, which follow from the content; the ids were
// already compared.
for (const { content, attachments, sequence } of seenByBen)
  assert.deepEqual([attachments.map(({ fileName }) => fileName), sequence > 0], [[`${content}.txt`], true]);
last.kill();
// The server must have let go of the folder before it is deleted at the end.
await once(last, "exit");
console.log(`${accepted.length} messages, each once and with its file, in one order`);
