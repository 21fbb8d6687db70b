/*
 * Runs several complete desktop workbenches against one test control plane and checks where a
 * message ends up when two of them go on with the same conversation. Every desktop has its own
 * client, sync store and disk map, and shares just the session id and the account. A desktop can
 * hold back one upload, which lets a test place a takeover between sending a message and its
 * arrival. The results are read from the cloud's transcript and from the sender's own workbench.
 */
import { randomUUID } from "node:crypto";
import { createCloudWorkbenchSessionClient } from "@corvane/client-sdk/cloud/sessionClient.ts";
import { createUuidV7 } from "@corvane/client-sdk/validation/uuid.ts";
import type { StoredWorkbenchSession } from "@corvane/client-sdk/workbench/sessions.ts";
import { expect, test, vi } from "vitest";
import { startTestWorkspace } from "../../../../platform/control-plane/testing/controlPlane.ts";
import { runWithWorkbenchAccess } from "../../identity/ownerAccess.ts";
import { DesktopWorkbench } from "../../workbench/desktopWorkbench.ts";
import type { WorkbenchRequest } from "../../workbench/ports.ts";
import { createFakeRuntime } from "../../workbench/testing/fakeRuntime.ts";
import { createMemoryStore } from "../../workbench/testing/workbench.ts";
import { CloudSyncedWorkbenchSessionStore } from "./store.ts";

const CONFLICT = "WORKBENCH_CLOUD_SESSION_WRITE_CONFLICT";

/** A conversation in the cloud that the first of an account's desktops has begun. Each has a whole workbench. */
async function startConversation() {
  const { plane, scope } = await startTestWorkspace();
  // The token is kept out of the owner, which is also used as the identity in the workbench
  // access.
  const { accessToken, ...owner } = scope;
  const id = randomUUID();

  /** `disk` outlives a restart. */
  function startDesktop(disk = new Map<string, StoredWorkbenchSession>(), confirmMs = 10_000) {
    const runtime = createFakeRuntime();
    // Links `holdBack` to the client's fetch below. An empty text means that nothing is to be
    // held.
    const held = { text: "", isReached: () => {}, until: Promise.resolve<Response | void>(undefined) };
    const client = createCloudWorkbenchSessionClient(plane.baseUrl(), async (url, init) => {
      // Stringifying a body that is already a string escapes its quotes, so this finds plain texts
      // such as "Go on" but not ones with quotation marks.
      if (held.text && init?.method === "PUT" && JSON.stringify(init.body).includes(held.text)) {
        // Cleared before waiting, so that a retry with the same text passes.
        held.text = "";
        held.isReached();
        const answer = await held.until;
        // A given answer takes the place of the request, which then doesn't reach the cloud.
        // Without one, the upload goes out late but unchanged.
        if (answer) return answer;
      }
      return fetch(url, init);
    });
    const store = new CloudSyncedWorkbenchSessionStore(createMemoryStore(disk).store, {
      client,
      resolve: async () => ({ ...owner, accessToken }),
      // Refers to the workbench created further down, which exists by the time a session can be
      // lost.
      onOwnershipLost: (sessionId) => workbench.detachCloudSession(sessionId),
      delays: { uploadMs: 100, retryMs: 100, confirmMs },
    });
    const directories = {
      authorizeDirectory: async (path: string) => path,
      approve() {},
      async forgetProject() {},
    };
    const workbench = new DesktopWorkbench(runtime.cli, directories, store);
    // Both the workbench and the store read the owner from the surrounding access, so calls have
    // to be wrapped in it.
    const as = <Result>(action: () => Result) =>
      runWithWorkbenchAccess({ owner, loginSessionId: "login" }, action);
    return {
      ...runtime,
      disk,
      session: () => as(() => workbench.getSession(id)),
      uploadAll: () => store.uploadAll(),
      has: async (messageId: string) =>
        (await as(() => workbench.receivedMessages(owner.workspaceId, [id], [messageId]))).length > 0,
      // Continues the shared conversation by default; `request` comes last and can override any
      // field.
      send: (prompt: string, request: Partial<WorkbenchRequest> = {}) =>
        as(() =>
          workbench.createSession({
            workspaceId: owner.workspaceId,
            directory: "/work",
            directoryBookmark: "grant",
            directoryBinding: "conversation",
            executionLocation: "cloud",
            resumeSessionId: id,
            prompt,
            userText: prompt,
            ...request,
          }),
        ),
      /** Keeps what holds this text from the cloud once. Resolves when it is on its way, with what lets it go on or answers it. */
      async holdBack(text: string): Promise<(answer?: Response | Promise<never>) => void> {
        const [reached, released] = [Promise.withResolvers<void>(), Promise.withResolvers<Response | void>()];
        // Runs before the first await, so calling `holdBack` without awaiting it is enough to
        // catch a message sent right after. Awaiting it before sending would wait forever.
        Object.assign(held, { text, isReached: reached.resolve, until: released.promise });
        await reached.promise;
        return released.resolve;
      },
    };
  }
  // Has a client of its own, so its reads pass no desktop's held fetch.
  const observer = createCloudWorkbenchSessionClient(plane.baseUrl());
  const inCloud = async () => {
    const { transcript } = await observer.get(scope.tenantId, scope.workspaceId, id, accessToken);
    return transcript.filter(({ role }) => role === "USER").map(({ text }) => text);
  };
  const first = startDesktop();
  // Overrides the default resumption, because the session doesn't exist yet, and fixes its id so
  // that the other desktops can name it.
  await first.send("Hello", { resumeSessionId: undefined, sessionId: id });
  const turn = await first.prompts.next();
  await vi.waitFor(async () => expect(await inCloud()).toEqual(["Hello"]));
  const endTurn = async () => {
    turn.end();
    await vi.waitFor(async () => expect((await first.session()).state).toBe("completed"));
    // Sends the final state now, so that no delayed upload of the first turn interferes with what
    // a test does next.
    await first.uploadAll();
  };
  return { first, endTurn, startDesktop, inCloud };
}

test.each(["continues", "continues after a restart", "steers"])(
  "a message that %s a conversation which another desktop has just taken over stays with its sender",
  async (how) => {
    const { first, endTurn, startDesktop, inCloud } = await startConversation();
    // Steering needs a turn that is still running.
    if (how !== "steers") await endTurn();
    // The same disk with a new store: what was saved survives, while the ownership state held in
    // memory is gone.
    const sender = how === "continues after a restart" ? startDesktop(first.disk) : first;
    const clientMessageId = createUuidV7();
    const onItsWay = sender.holdBack("From the first");
    const sent = sender.send("From the first", {
      clientMessageId,
      ...(how === "steers" && { delivery: "steer" }),
    });
    // Attached before the upload is let go, so that the rejection finds a handler when it comes.
    const refused = expect(sent).rejects.toThrow(CONFLICT);
    const letGo = await onItsWay;
    // Starts with an empty disk, and its write reaches the cloud while the first message is still
    // held.
    await startDesktop().send("From the second");
    letGo();
    await refused;
    expect([await sender.has(clientMessageId), await inCloud()]).toEqual([
      false,
      ["Hello", "From the second"],
    ]);
    // The refused message left no trace, so the same client message id can be used again. It now
    // follows what the second desktop wrote.
    await sender.send("From the first", { clientMessageId });
    expect(await inCloud()).toEqual(["Hello", "From the second", "From the first"]);
  },
);

// The answers are functions so that the rejected promise isn't created before something handles
// it.
test.each([
  ["fails", () => new Response("{}", { status: 503 })],
  ["is cut off", () => Promise.reject(new TypeError("fetch failed"))],
  ["takes long", undefined],
])("a message whose upload %s is taken, and reaches the cloud once", async (_, answer) => {
  const { first, endTurn, startDesktop, inCloud } = await startConversation();
  await endTurn();
  // For the slow case the confirm wait shrinks to 10 ms, so `send` returns while the upload is
  // still held.
  const sender = startDesktop(first.disk, answer ? undefined : 10);
  const onItsWay = sender.holdBack("Go on");
  const sent = sender.send("Go on");
  const letGo = await onItsWay;
  if (answer) letGo(answer());
  expect(await sent).toMatchObject({ state: "running" });
  // Releases the slow upload. In the other two cases the promise is already settled and this does
  // nothing; there the retry delivers the message.
  letGo();
  // Comparing the whole list also shows that the retry adds no second copy.
  await vi.waitFor(async () => expect(await inCloud()).toEqual(["Hello", "Go on"]));
});

test("a message that was refused as its sender quit is known to be nowhere after the restart", async () => {
  const { first, endTurn, startDesktop, inCloud } = await startConversation();
  await endTurn();
  const clientMessageId = createUuidV7();
  const onItsWay = first.holdBack("Mine");
  const refused = expect(first.send("Mine", { clientMessageId })).rejects.toThrow(CONFLICT);
  const letGo = await onItsWay;
  // Copies the disk while the message is stored but not yet refused, as if the app had quit at
  // that moment. Later changes by the first desktop don't reach this map.
  const disk = new Map(first.disk);
  await startDesktop().send("Theirs");
  letGo();
  await refused;
  // The restarted desktop has just the copied disk and the cloud to go by, and must still not
  // claim the message.
  expect(await startDesktop(disk).has(clientMessageId)).toBe(false);
  expect(await inCloud()).toEqual(["Hello", "Theirs"]);
});

test("a message that the cloud took before the takeover is there for both desktops", async () => {
  const { first, endTurn, startDesktop, inCloud } = await startConversation();
  await endTurn();
  const clientMessageId = createUuidV7();
  // Awaited without holding anything back, so the upload comes before the second desktop's turn.
  await first.send("From the first", { clientMessageId });
  const second = startDesktop();
  await second.send("From the second");
  expect(await inCloud()).toEqual(["Hello", "From the first", "From the second"]);
  expect(await first.has(clientMessageId)).toBe(true);
});

test("what another desktop has done stays, though this one's turn ended later, out of the cloud's reach", async () => {
  // The first turn is deliberately left running while the second desktop writes.
  const { first, startDesktop, inCloud } = await startConversation();
  await startDesktop().send("From the second");
  // The default keeps the destructuring from failing on an empty map, and the check below then
  // reports it.
  const [[id, copy] = []] = first.disk;
  if (!id || !copy) throw new Error("Nothing is stored");
  // As a quit without a network leaves it.
  const disk = new Map([[id, { ...copy, state: "failed" as const, updatedAt: Date.now() + 1000 }]]);
  const restarted = startDesktop(disk);
  // The local copy is dated a second ahead, yet its later time must not let it replace the second
  // desktop's message.
  await expect(restarted.send("Go on")).rejects.toThrow(CONFLICT);
  expect(await inCloud()).toEqual(["Hello", "From the second"]);
  // The refusal made this desktop give way, so the same text now continues from the cloud's state.
  await restarted.send("Go on");
  expect(await inCloud()).toEqual(["Hello", "From the second", "Go on"]);
});
