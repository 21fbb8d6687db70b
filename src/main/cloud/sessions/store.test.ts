/*
 * Runs the cloud-synced session store against a test control plane, with simulated desktops that
 * share one account and an in-memory disk each. Each test gets its own workspace and conversation
 * id from startAccount, acts through a desktop's store, and checks the cloud through a separate
 * client that the desktops' network overrides don't touch. Saves reach the cloud in the
 * background, so a test polls or calls uploadAll before it relies on an upload. Outages, delays
 * and races are staged by replacing a desktop's network function while the test runs.
 */
import { randomUUID } from "node:crypto";
import { setTimeout as delay } from "node:timers/promises";
import { createCloudWorkbenchSessionClient } from "@corvane/client-sdk/cloud/sessionClient.ts";
import { CLOUD_ASSISTANT_ORIGIN } from "@corvane/client-sdk/cloud/sessionRecords.ts";
import type { StructuredHistoryEntry } from "@corvane/client-sdk/workbench/history.ts";
import type { StoredWorkbenchSession } from "@corvane/client-sdk/workbench/sessions.ts";
import { expect, onTestFinished, test, vi } from "vitest";
import { startTestWorkspace } from "../../../../platform/control-plane/testing/controlPlane.ts";
import { runWithWorkbenchAccess } from "../../identity/ownerAccess.ts";
import type { WorkbenchSessionStore } from "../../workbench/sessionStore.ts";
import { CloudSyncedWorkbenchSessionStore } from "./store.ts";

/**
 * Spelled out rather than imported from ownership.ts, so a change to the value of WRITE_CONFLICT
 * there makes these tests fail.
 */
const CONFLICT = "WORKBENCH_CLOUD_SESSION_WRITE_CONFLICT";
/**
 * Where a claimed conversation goes on. Its path differs from the "/tasks/a" of session(), so an
 * assertion on directory tells a claimed copy from the first desktop's own.
 */
const FOLDER = {
  path: "/tasks/b",
  bookmark: "b",
  binding: "conversation",
  executionLocation: "cloud",
} as const;

/**
 * Stands between a desktop and the cloud. The request reads "METHOD url", and send performs the
 * real fetch, so an override can fail before it, wait, or lose the response after the cloud has
 * handled the request.
 */
type Network = (request: string, send: () => Promise<Response>) => Promise<Response>;

/**
 * Odd sequences become user messages and even ones status entries, which keep their words in
 * message instead of text. Message 1201 is therefore a user message, and message 2 a status.
 */
const message = (sequence: number, text = `message ${sequence}`): StructuredHistoryEntry =>
  sequence % 2
    ? { sequence, at: sequence, kind: "user-message", text }
    : { sequence, at: sequence, kind: "status", message: text };

/**
 * Sets up one account, its first desktop and the helpers. The id is shared by session(), inCloud
 * and writeFromPhone, so they all refer to the same conversation unless a test passes another id.
 */
async function startAccount() {
  const { plane, scope, addMember } = await startTestWorkspace();
  const id = randomUUID();

  /** `disk` outlives a restart. */
  function startDesktop({ accessToken, ...owner } = scope, disk = new Map<string, StoredWorkbenchSession>()) {
    // Keeps the very objects it is given, without copying. Tests compare store results with disk
    // entries and also write to the map directly, past the store under test.
    const local: WorkbenchSessionStore = {
      load: async (sessionId) => disk.get(sessionId) ?? null,
      save: async (session) => void disk.set(session.id, session),
      delete: async (sessionId) => void disk.delete(sessionId),
      // Given ids, changedSince is ignored; otherwise a session that changed exactly at
      // changedSince is included, and the default of 0 lets all of these sessions through.
      list: async (_workspaceId, _owner, { changedSince = 0, ids } = {}) =>
        [...disk.values()].filter((each) => (ids ? ids.includes(each.id) : each.updatedAt >= changedSince)),
      listWorkbenchPage: async (_workspaceId, page, pageSize, _owner, ids) => {
        const all = [...disk.values()].filter(({ id: each }) => ids?.includes(each) ?? true);
        // A page past the end falls back to the last one: 2 sessions at 2 a page make 1 page, so
        // asking for page 2 shows page 1. The inner maximum keeps an empty list on page 1 instead
        // of a negative slice. The page in the result stays the one asked for.
        const shown = Math.min(page, Math.max(1, Math.ceil(all.length / pageSize)));
        return {
          items: all.slice((shown - 1) * pageSize, shown * pageSize),
          total: all.length,
          page,
          pageSize,
        };
      },
    };
    const desktop = {
      disk,
      network: ((_, send) => send()) as Network,
      onError: vi.fn<(error: unknown) => void>(),
      onOwnershipLost: vi.fn<(sessionId: string) => void>(),
      onRenamed: vi.fn(async () => undefined),
      onDeleted: vi.fn(async () => undefined),
    };
    const baseUrl = plane.baseUrl();
    // Looks up desktop.network at each request, so an override set in the middle of a test also
    // applies to uploads and retries that start later.
    const client = createCloudWorkbenchSessionClient(baseUrl, (url, init) =>
      desktop.network(`${init?.method} ${url as string}`, () => fetch(url, init)),
    );
    // The spread hands over the callback mocks as they are now. Unlike network, replacing one of
    // them on the desktop later would not reach the store.
    const synced = new CloudSyncedWorkbenchSessionStore(local, {
      ...desktop,
      client,
      resolve: async () => ({ ...owner, accessToken }),
      delays: { uploadMs: 1, retryMs: 10, confirmMs: 1000 },
    });
    // Runs each store call within the owner's access context. The target, not the proxy, is passed
    // as this, since #private members can't be reached through a proxy. Every name yields a
    // function, even then, so the proxy itself must not be awaited or returned directly from an
    // async function.
    const store = new Proxy(synced, {
      get:
        (target, name) =>
        (...values: unknown[]) =>
          runWithWorkbenchAccess({ owner, loginSessionId: "login" }, () =>
            Reflect.apply(Reflect.get(target, name), target, values),
          ),
    });
    // Extends the same object instead of copying it: the client's closure reads network from this
    // one, and on a copy a test's override would have no effect.
    return Object.assign(desktop, { baseUrl, store, list: () => store.list(scope.workspaceId) });
  }

  const { accessToken, ...ownerScope } = scope;
  // The baseline conversation: finished, version 2000, two entries. Tests pass a higher updatedAt
  // for a later save, and every omitted field falls back to these values, including the id.
  const session = (fields: Partial<StoredWorkbenchSession> = {}): StoredWorkbenchSession => ({
    schemaVersion: 2,
    protocolSource: "acp",
    id,
    ownerScope,
    workspaceId: scope.workspaceId,
    mcpServerIds: [],
    executionLocation: "cloud",
    directory: "/tasks/a",
    directoryBookmark: "a",
    directoryBinding: "conversation",
    approvalPolicy: "on-request",
    prompt: "Plan the offsite",
    state: "completed",
    createdAt: 1000,
    updatedAt: 2000,
    history: [message(1), message(2)],
    ...fields,
  });
  const observer = createCloudWorkbenchSessionClient(plane.baseUrl());
  const inCloud = () => observer.get(scope.tenantId, scope.workspaceId, id, accessToken);
  // Has another origin than a desktop's record, which matters because SessionOwnership.isOwn
  // compares versions only for records whose origin is DESKTOP.
  const writeFromPhone = () =>
    observer.upsert(scope.tenantId, scope.workspaceId, id, accessToken, {
      origin: CLOUD_ASSISTANT_ORIGIN,
      title: "Assistant",
      prompt: "Assistant",
      state: "completed",
      createdAt: 1000,
      updatedAt: 2000,
      transcript: [{ sequence: 1, at: 1, role: "USER", text: "Hi" }],
    });
  // Retries on any failure, so the 404 before the first upload counts as not there yet. With
  // fields that an earlier upload already matches it would return at once, so tests wait for
  // something that the new save changes.
  const uploaded = (fields: object) => vi.waitFor(async () => expect(await inCloud()).toMatchObject(fields));
  const first = startDesktop();
  // The delete may fail without failing the test, as when the test has left the network answering
  // every DELETE with 503.
  onTestFinished(() => first.store.delete(id).catch(() => undefined));
  return { id, scope, addMember, startDesktop, first, session, inCloud, uploaded, writeFromPhone };
}

test("a second desktop lists, searches, pages and renames a long conversation; another member sees nothing", async () => {
  const { id, scope, first, startDesktop, addMember, session, uploaded, inCloud } = await startAccount();
  const history = Array.from({ length: 2500 }, (_, index) => message(index + 1));
  // Index 1200 holds sequence 1201, the number that the searches must report. The capital in
  // Lighthouse checks that case doesn't matter.
  history[1200] = message(1201, "cvn-workbench-context:v1: Book the Lighthouse hotel");
  const sessionContext = {
    projectPath: null,
    executionLocation: "cloud",
    mode: "PLAN",
    dedicated: false,
  } as const;
  await first.store.save(session({ history, sessionContext }));
  // A local conversation must stay off the other desktop. toMatchObject also compares the lengths
  // of arrays, so a second entry in the list below would fail.
  await first.store.save(session({ id: randomUUID(), executionLocation: "local" }));
  await uploaded({ updatedAt: 2000 });

  const { store, list } = startDesktop();
  expect(await list()).toMatchObject([{ id, remoteRecord: true, title: "Plan the offsite", mode: "PLAN" }]);
  const found = [{ match: "content", sequence: 1201 }];
  expect(await store.search(scope.workspaceId, "lighthouse")).toMatchObject(found);
  // One of the words stands in the title.
  expect(await store.search(scope.workspaceId, "offsite lighthouse")).toMatchObject(found);
  const far = startDesktop();
  // Each request takes 1600 ms, longer than any of the delays given to the store, and the search
  // must still bring the match.
  far.network = (_, send) => delay(1600).then(send);
  expect(await far.store.search(scope.workspaceId, "lighthouse")).toMatchObject(found);
  // Two entries before sequence 11 are 9 and 10, which stand at indexes 8 and 9.
  expect(await store.historyPage(id, { limit: 2, beforeSequence: 11 })).toMatchObject({
    entries: history.slice(8, 10),
    total: 2500,
    hasMoreBefore: true,
  });
  expect((await store.load(id))?.history).toEqual(history);

  const [summary] = (await list()) as [StoredWorkbenchSession];
  // Saves what the list returned, not a loaded conversation. The new title must leave the
  // transcript whole: 2501 entries, one more than the history that was saved.
  await store.save({ ...summary, title: "Offsite" });
  expect(await inCloud()).toMatchObject({ title: "Offsite", transcript: { length: 2501 } });

  // Even an administrator of the same workspace gets an empty list and null, not an error.
  const colleague = startDesktop(addMember("ADMIN"));
  expect([await colleague.list(), await colleague.store.load(id)]).toEqual([[], null]);
});

test("a page of the cloud's history shows what a squad does in a turn that began before it", async () => {
  const { id, first, startDesktop, session, uploaded } = await startAccount();
  const actor = { id: randomUUID(), name: "Launch squad", type: "SQUAD" } as const;
  const history: StructuredHistoryEntry[] = [
    message(1),
    message(3, "Prepare the launch"),
    { sequence: 4, at: 4, kind: "thought", text: "Who does what?", actor },
    { sequence: 5, at: 5, kind: "user-message", text: "Hurry", messageId: "workbench:steer:1" },
    message(6),
  ];
  await first.store.save(session({ history }));
  await uploaded({ updatedAt: 2000 });
  const page = await startDesktop().store.historyPage(id, { limit: 1, includeNavigation: true });
  // The page holds only sequence 6. The context reaches back to message 3, which opened the turn,
  // and includes the squad's thought 4. Message 5 was sent into the running turn, so it neither
  // starts a new one nor appears in the context.
  expect([page.entries, page.squadContext]).toEqual([history.slice(4), history.slice(1, 3)]);
});

test("a takeover refuses the first desktop's stale upload, and the first takes the conversation back", async () => {
  const { id, scope, first, startDesktop, session, uploaded, inCloud } = await startAccount();
  await first.store.save(session({ state: "running" }));
  await uploaded({ state: "running" });
  const second = startDesktop();
  const [remote] = (await second.list()) as [StoredWorkbenchSession];
  const claimed = await second.store.claimRemoteSession(remote, FOLDER);
  expect(claimed).toMatchObject({ state: "starting", directory: "/tasks/b", history: session().history });
  // The claimed copy must lose this mark: isLocalAuthoritative answers false for a local record
  // that carries it.
  expect(claimed).not.toHaveProperty("remoteRecord");
  const continued = [...claimed.history, message(3, "from the second")];
  await second.store.save({ ...claimed, state: "completed", history: continued });
  await uploaded({ state: "completed" });

  // This save succeeds, because the refusal comes only with the background upload. Once the loss
  // is known, the next save is rejected at once.
  await first.store.save(session({ updatedAt: 3000, history: [message(1, "stale")] }));
  await vi.waitFor(() => expect(first.onOwnershipLost).toHaveBeenCalledExactlyOnceWith(id));
  await expect(first.store.save(session())).rejects.toThrow(CONFLICT);
  const projected = (await first.store.load(id)) as StoredWorkbenchSession;
  // After the loss the first desktop shows the cloud's history, with the entry from the second,
  // and not the stale text it saved last.
  expect(projected).toMatchObject({ remoteRecord: true, history: continued });
  expect((await first.store.listWorkbenchPage(scope.workspaceId, 1, 10)).items).toMatchObject([
    { id, remoteRecord: true, state: "completed" },
  ]);

  const back = await first.store.claimRemoteSession(projected, FOLDER);
  // Taking the conversation back must invalidate the second desktop's claim, although that desktop
  // was never told.
  await expect(second.store.verifySessionOwnership(claimed)).rejects.toThrow(CONFLICT);
  // No turn followed this claim, so releasing it ends the reserved state as failed in the cloud
  // instead of leaving it at starting.
  await first.store.releaseCloudSessionReservation(back);
  expect((await inCloud()).state).toBe("failed");
  expect(await first.list()).toEqual([first.disk.get(id)]);
});

test("the archive lists this computer's conversations beside those of others, and whatever is gone", async () => {
  const { id, scope, first, startDesktop, session, uploaded } = await startAccount();
  await first.store.save(session());
  await uploaded({ updatedAt: 2000 });
  const second = startDesktop();
  const own = [randomUUID(), randomUUID()];
  for (const each of own) second.disk.set(each, session({ id: each, executionLocation: "local" }));
  const archive = async (ids: string[], page: number) => {
    const { items, total } = await second.store.listWorkbenchPage(scope.workspaceId, page, 2, undefined, ids);
    return [items.map((each) => each.id), total];
  };
  // Local conversations come first, then those found only in the cloud. The random id exists
  // nowhere and isn't counted, so the total is 3 and page 2 holds the one from the cloud.
  expect(await archive([id, randomUUID(), ...own], 1)).toEqual([own, 3]);
  expect(await archive([id, randomUUID(), ...own], 2)).toEqual([[id], 3]);
  expect(await archive([randomUUID(), ...own], 2)).toEqual([own, 2]);
  second.network = () => Promise.reject(new Error("offline"));
  // Offline, the archive falls back to what is on disk: no error, and the total shrinks to 2.
  expect(await archive([id, ...own], 1)).toEqual([own, 2]);
});

test("what was saved during an upload is in the cloud before this desktop is left", async () => {
  const { first, session, inCloud } = await startAccount();
  const { promise: isSent, resolve: send } = Promise.withResolvers<void>();
  // Signals before the request goes out, so the second save falls while the first upload is under
  // way, with one entry and state running.
  first.network = async (request, next) => {
    if (request.startsWith("PUT")) send();
    return next();
  };
  await first.store.save(session({ history: [message(1)], state: "running" }));
  await isSent;
  await first.store.save(session({ updatedAt: 3000 }));
  // Must cover both the upload under way and the save made during it; waiting for the first alone
  // would leave the cloud at running.
  await first.store.uploadAll();
  expect(await inCloud()).toMatchObject({
    state: "completed",
    transcript: [{ sequence: 1 }, { sequence: 2 }],
  });
});

test("what the agent has delivered is among the outputs on a second desktop, also once that goes on", async () => {
  const { id, first, startDesktop, session, uploaded } = await startAccount();
  const delivery = (sequence: number): StructuredHistoryEntry => {
    const file = { id: randomUUID(), name: "report.md", mediaType: "text/markdown", size: 5 };
    const sourceSha256 = String(sequence).repeat(64);
    const attachments = [{ ...file, path: `deliveries/${sequence}/report.md`, sourceSha256 }];
    return { sequence, at: sequence, kind: "agent-message", text: "Done.", attachments };
  };
  const newest = delivery(4);
  await first.store.save(session({ history: [message(1), delivery(2), message(3), newest] }));
  await uploaded({ updatedAt: 2000 });

  const { store, list } = startDesktop();
  const [remote] = (await list()) as [StoredWorkbenchSession];
  // The check on kind narrows the union type, as only some entries have attachments. The empty
  // object keeps the destructuring from failing, and fileId would then be undefined.
  const { id: fileId } = (newest.kind === "agent-message" && newest.attachments?.[0]) || {};
  // Only the file of the last delivery, sequence 4, is expected, not that of sequence 2. Its path
  // is built from the attachment's id instead of its deliveries path.
  const files = [{ path: `.corvane-orchestration/attachments/${fileId}/report.md`, change: "generated" }];
  expect(await store.loadOutputs(id)).toMatchObject({ files });
  expect(await store.claimRemoteSession(remote, FOLDER)).toMatchObject({ outputs: { files } });
});

test("a rename elsewhere reaches the desktop that runs the conversation, and a delete removes it there", async () => {
  const { id, first, startDesktop, session, uploaded, inCloud } = await startAccount();
  await first.store.save(session({ state: "running" }));
  await uploaded({ state: "running" });
  const second = startDesktop();
  const [remote] = (await second.list()) as [StoredWorkbenchSession];
  await second.store.save({ ...remote, title: "Offsite" });

  // This save knows nothing of the rename. The upload must carry the new answer and keep the title
  // from elsewhere, and the other desktop's write must not count as a takeover.
  await first.store.save(session({ updatedAt: 3000, history: [message(1, "the answer")] }));
  await uploaded({ updatedAt: 3000, title: "Offsite", transcript: [{ text: "the answer" }] });
  expect(await first.list()).toMatchObject([{ directory: "/tasks/a", title: "Offsite" }]);
  expect(first.onRenamed).toHaveBeenCalledWith(id, "Offsite");
  await first.store.save(session({ updatedAt: 4000, title: "Offsite in May" }));
  await uploaded({ updatedAt: 4000, title: "Offsite in May" });
  expect(first.onOwnershipLost).not.toHaveBeenCalled();

  await second.store.delete(id);
  // The desktop learns of the delete through this list, so the callback is expected only after it.
  await first.list();
  expect(first.onDeleted).toHaveBeenCalledWith(id);
  await expect(inCloud()).rejects.toThrow("404");
});

test("a list that was read before a takeover doesn't end the turn that goes on with a phone's conversation", async () => {
  const { first, inCloud, uploaded, writeFromPhone } = await startAccount();
  await writeFromPhone();
  const [remote] = (await first.list()) as [StoredWorkbenchSession];
  const claimed = await first.store.claimRemoteSession(remote, FOLDER);
  await first.store.save({ ...claimed, state: "running" });
  await uploaded({ state: "running" });
  // The list as last read stands in for one that doesn't come.
  first.network = (request, send) =>
    request.endsWith(":query") ? Promise.reject(new TypeError("fetch failed")) : send();
  // The list as last read still holds the phone's record from before the claim. The local copy
  // must win, or the running turn would be taken for lost.
  expect(await first.list()).toMatchObject([{ directory: "/tasks/b", state: "running" }]);
  await first.store.save({ ...claimed, state: "completed", updatedAt: claimed.updatedAt + 1 });
  await first.store.uploadAll();
  expect((await inCloud()).state).toBe("completed");
  expect(first.onOwnershipLost).not.toHaveBeenCalled();
});

test("a claim reads again after one conflict, and gives up after two", async () => {
  const { id, first, startDesktop, session, uploaded } = await startAccount();
  await first.store.save(session());
  await uploaded({ updatedAt: 2000 });
  const second = startDesktop();
  const [remote] = (await second.list()) as [StoredWorkbenchSession];
  // The first desktop slips in one write before each of the next three PUTs. The claim on FOLDER
  // meets 2001 and 2002 and gives up; the last one meets 2003, finds none left on its second try
  // and succeeds. The claim for a local folder is rejected without using any up.
  const versions = [2001, 2002, 2003];
  second.network = async (request, send) => {
    const updatedAt = request.startsWith("PUT") && versions.shift();
    // Waits until the first desktop's version is in the cloud, so the PUT that follows is certain
    // to be outdated.
    if (updatedAt) await first.store.save(session({ updatedAt })).then(() => uploaded({ updatedAt }));
    return send();
  };
  await expect(
    second.store.claimRemoteSession(remote, { ...FOLDER, executionLocation: "local" }),
  ).rejects.toThrow("WORKBENCH_REMOTE_RECORD_READ_ONLY");
  await expect(second.store.claimRemoteSession(remote, FOLDER)).rejects.toThrow("REQUEST_FAILED:409");
  // A failed claim must leave no local copy behind, which could later pass for this desktop's own.
  expect(second.disk.has(id)).toBe(false);
  expect((await second.store.claimRemoteSession(remote, FOLDER)).state).toBe("starting");
});

test("the upload catches up after an outage that swallowed a response, and after a restart", async () => {
  const { first, startDesktop, scope, session, uploaded } = await startAccount();
  await first.store.save(session());
  await uploaded({ updatedAt: 2000 });
  first.network = async (request, send) => {
    // The cloud handles the PUT before the error is thrown, so it may hold version 3000 while this
    // desktop has 2000 as the last one confirmed. That must not look like another host's write.
    const response = await send();
    if (request.startsWith("PUT")) throw new TypeError("fetch failed");
    return response;
  };
  await first.store.save(session({ updatedAt: 3000 }));
  await vi.waitFor(() => expect(first.onError).toHaveBeenCalled());
  expect(await first.list()).toMatchObject([{ directory: "/tasks/a" }]);
  first.network = () => Promise.reject(new TypeError("fetch failed"));
  await first.store.save(session({ updatedAt: 4000, history: [message(1, "edited")] }));
  expect(await first.list()).toMatchObject([{ updatedAt: 4000 }]);
  // No save follows, so version 4000 can only arrive through the store's own retries.
  first.network = (_, send) => send();
  await uploaded({ updatedAt: 4000, transcript: [{ text: "edited" }] });
  expect(first.onOwnershipLost).not.toHaveBeenCalled();

  // The title differs but the version is the one in the cloud, 4000. A new start has a new
  // uploaderId, so equal versions are what lets provesOwn accept the copy on disk.
  const disk = new Map([[session().id, session({ updatedAt: 4000, title: "Saved before the quit" })]]);
  await startDesktop(scope, disk).list();
  await uploaded({ title: "Saved before the quit" });
  expect(await startDesktop(scope, disk).list()).toEqual([...disk.values()]);
});

test("what another desktop has done since a crash outlives two starts of this one", async () => {
  const { id, first, startDesktop, scope, session, inCloud, uploaded } = await startAccount();
  await first.store.save(session({ state: "running" }));
  await uploaded({ updatedAt: 2000 });
  const second = startDesktop();
  const [remote] = await second.list();
  const claimed = await second.store.claimRemoteSession(remote!, FOLDER);
  const history = [message(1), message(2), message(3, "Theirs")];
  await second.store.save({ ...claimed, history, state: "completed", updatedAt: claimed.updatedAt + 1 });
  await uploaded({ state: "completed" });

  const restarted = startDesktop(scope, first.disk);
  const cutOff = (await restarted.store.load(id))!;
  // Version claimed + 1000 is later than the second desktop's claimed + 1, so by time alone the
  // cut-off copy would win.
  await restarted.store.save({ ...cutOff, state: "failed", updatedAt: claimed.updatedAt + 1000 });
  // The state is kept, but the version must go back to 2000. Otherwise isOwn on the next start
  // would find the cloud's claimed + 1 below the local claimed + 1000 and take the other desktop's
  // record for its own.
  await vi.waitFor(() => expect(first.disk.get(id)).toMatchObject({ state: "failed", updatedAt: 2000 }));
  const again = startDesktop(scope, first.disk);
  // Its own copy is offered for upload first, and refused.
  await vi.waitFor(async () =>
    expect(await again.list()).toMatchObject([{ remoteRecord: true, state: "completed" }]),
  );
  await again.store.uploadAll();
  expect((await inCloud()).transcript.at(-1)?.text).toBe("Theirs");
});

test("a list of recent conversations shows those of other devices, and takes none of this one for theirs", async () => {
  const { id, first, startDesktop, scope, session, uploaded } = await startAccount();
  await first.store.save(session());
  await uploaded({ updatedAt: 2000 });
  const recent = { changedSince: 3000 };
  // The disk's own list leaves this conversation out, as 2000 is below 3000. It must still come
  // back as the local record and not as a remote one.
  expect(await first.store.list(scope.workspaceId, undefined, recent)).toEqual([first.disk.get(id)]);
  expect(await startDesktop().store.list(scope.workspaceId, undefined, recent)).toMatchObject([
    { id, remoteRecord: true },
  ]);
});

test("a new computer lists all conversations of the cloud, and each once", async () => {
  const { scope, first, startDesktop, session } = await startAccount();
  const cloud = createCloudWorkbenchSessionClient(first.baseUrl);
  // Passes expectedUpdatedAt only when it replaces a record: the update of the oldest one below
  // names the version 2000 it was created with.
  const write = (id: string, updatedAt: number, expectedUpdatedAt?: number) =>
    cloud.upsert(scope.tenantId, scope.workspaceId, id, scope.accessToken, {
      origin: "DESKTOP",
      title: "Report",
      prompt: "Report",
      state: "completed",
      createdAt: 1000,
      updatedAt,
      expectedUpdatedAt,
      transcript: [],
    });
  const ids = Array.from({ length: 130 }, () => randomUUID());
  for (const [index, id] of ids.entries()) await write(id, 2000 + index);
  const [oldest = "", next = ""] = ids;
  const second = startDesktop();
  const listed = async () => (await second.list()).map((each) => each.id).toSorted();
  // Comparing sorted ids disregards order but still catches a conversation that is missing or
  // listed twice.
  expect(await listed()).toEqual(ids.toSorted());
  // One goes on elsewhere, and one here.
  await write(oldest, 5000, 2000);
  // Now on disk at version 6000 and in the cloud at 2001, it must still be listed once.
  second.disk.set(next, session({ id: next, updatedAt: 6000 }));
  expect(await listed()).toEqual(ids.toSorted());
  const [third = ""] = ids.slice(2);
  const remote = (await second.list()).find((each) => each.id === third);
  // The condition is there for the type; if the conversation were missing, the assertion on its
  // title would fail.
  if (remote) await second.store.save({ ...remote, title: "Offsite" });
  expect((await second.list()).find((each) => each.id === third)?.title).toBe("Offsite");
  await cloud.delete(scope.tenantId, scope.workspaceId, oldest, scope.accessToken);
  expect(await listed()).toEqual(ids.slice(1).toSorted());
});

test("a second message before the first upload reserves the conversation", async () => {
  const { first, session, inCloud } = await startAccount();
  await first.store.save(session());
  // Called without waiting for the first upload, so the reservation has to work whether or not the
  // cloud knows the conversation yet. The version it returns must be the one in the cloud.
  const reserved = await first.store.verifySessionOwnership(session());
  expect(await inCloud()).toMatchObject({ state: "starting", updatedAt: reserved.updatedAt });
  await first.store.save({ ...reserved, state: "running" });
  // The turn has been saved as running since the reservation, so this release must change nothing,
  // unlike the release of an unused claim.
  await first.store.releaseCloudSessionReservation(reserved);
  expect((await inCloud()).state).not.toBe("failed");
});

test("a delete during an upload stays deleted, also for a desktop that still has a copy", async () => {
  const { id, first, scope, startDesktop, session, inCloud } = await startAccount();
  const [started, mayArrive] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()];
  first.network = async (request, send) => {
    if (!request.startsWith("PUT")) return send();
    started.resolve();
    return mayArrive.promise.then(send);
  };
  await first.store.save(session());
  await started.promise;
  // Not awaited yet: the upload is still held back, and a delete that waits for it would never
  // finish before mayArrive is resolved.
  const deleted = first.store.delete(id);
  mayArrive.resolve();
  await deleted;
  await expect(first.store.save(session())).rejects.toThrow("WORKBENCH_SESSION_NOT_FOUND");

  // This desktop still has the copy on disk. It must lose the conversation instead of uploading it
  // again, so the cloud keeps answering 404.
  const other = startDesktop(scope, new Map([[id, session()]]));
  await other.list();
  await vi.waitFor(() => expect(other.onOwnershipLost).toHaveBeenCalled());
  await expect(inCloud()).rejects.toThrow("CLOUD_WORKBENCH_REQUEST_FAILED:404");
  expect(first.disk.size).toBe(0);
});

test("a delete that the cloud doesn't confirm keeps the conversation and its pending upload", async () => {
  const { id, first, session, uploaded } = await startAccount();
  // Answers in the cloud's place, so the DELETE never arrives and the record there is untouched.
  first.network = async (request, send) =>
    request.startsWith("DELETE") ? new Response(null, { status: 503 }) : send();
  await first.store.save(session());
  await expect(first.store.delete(id)).rejects.toThrow("CLOUD_WORKBENCH_REQUEST_FAILED:503");
  // The failed delete must not have cancelled the upload of the earlier save.
  await uploaded({ updatedAt: 2000 });
  expect(first.disk.has(id)).toBe(true);
});

test("a list that waits for the cloud doesn't show what was deleted meanwhile", async () => {
  const { id, first, session } = await startAccount();
  await first.store.save(session({ executionLocation: "local" }));
  const [asked, mayAnswer] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()];
  first.network = async (_, send) => {
    asked.resolve();
    return mayAnswer.promise.then(send);
  };
  const listed = first.list();
  await asked.promise;
  // Finishes while every request is held back, so deleting a local conversation must not wait for
  // the cloud, or the test would hang here.
  await first.store.delete(id);
  mayAnswer.resolve();
  expect(await listed).toEqual([]);

  const anew = session({ executionLocation: "local" });
  await expect(first.store.save(anew)).rejects.toThrow("WORKBENCH_SESSION_NOT_FOUND");
  // Until this call the deleted id is refused, even for a newly built session; afterwards it can
  // be saved and listed like a new one.
  first.store.allowAgain(id);
  await first.store.save(anew);
  expect(await first.list()).toMatchObject([{ id }]);
});
