/*
 * Tests the moments service against a test control plane and network. setUp makes a workspace with
 * one moment, and start builds further services over the same client and identity, which stand for
 * a restarted host or a second desktop. The tests cover the return of work files, notifications,
 * slow origin assertions and a change of workspace; the last one exercises the limits on artwork
 * reads by themselves.
 */
import { createUuidV7 } from "@corvane/client-sdk/validation/uuid.ts";
import type { WorkbenchOutputFile } from "@corvane/client-sdk/workbench/outputs.ts";
import path from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { actAs } from "../../../platform/control-plane/executions/queue.ts";
import { createAccount } from "../../../platform/control-plane/login/accounts.ts";
import { workItemRecords } from "../../../platform/control-plane/workItems/services.ts";
import { joinWorkspace } from "../../../platform/control-plane/workspaces/membership.ts";
import { lost, testDesktops } from "../../main/identity/auth/testing/desktops.ts";
import type { MomentWorkRecord } from "../../main/digitalCompanion/home/momentWork.ts";
import { TodayMomentArtworkReads } from "../../main/todayHome/moments/artworkReads.ts";
import type { MomentNotification, MomentsOptions } from "../../main/todayHome/moments/core.ts";
import { createDesktopTodayMomentsService } from "../../main/todayHome/moments/service.ts";
import type { SignedInState } from "../../shared/identity/authState.ts";
import { temporaryFolder } from "../testing/temporaryFolder.ts";
import { createMomentReceipts } from "./momentReceipts.ts";

/** A desktop whose member has one moment, about a finished work item. */
async function setUp() {
  const { plane, client, network, signedIn } = await testDesktops();
  const identity = await signedIn("lin@example.com");
  const names = { name: "Team", slug: "team", workItemPrefix: "WI" };
  const state = (await identity.createWorkspace(names)) as SignedInState;
  // It is morning there, on whatever computer the test runs.
  plane.sql.run`UPDATE profiles SET device_time_zone = 'UTC'`;
  const { actorId, currentWorkspaceId: id = "" } = state;
  // The given options come last and override the defaults, so a test replaces just the parts it is
  // about.
  const start = (options: Partial<MomentsOptions> = {}) =>
    createDesktopTodayMomentsService({
      client,
      identity,
      baseUrl: plane.baseUrl(),
      fetchImpl: network.fetch,
      ...options,
    });
  const moments = start();
  const records = plane.service(workItemRecords);
  const by = (memberId: string) => actAs(plane, { workspaceId: id, actorId: memberId, locale: "en-US" });
  const colleague = createAccount(plane, "colleague@example.com").id;
  joinWorkspace(plane, id, colleague, "MEMBER");
  // Nobody is told of what they have done themselves.
  records.update(by(colleague), records.create(by(actorId), { title: "Report" }), { status: "DONE" });
  // The refresh has to come first: it makes the moment that the list returns, and whose id setUp
  // hands out as postId.
  await moments.refreshTodayMoments(id, "en-US");
  const { items } = await moments.listTodayMoments(id, { locale: "en-US" });
  return { plane, network, identity, signedIn, state, id, start, moments, postId: items[0]?.id ?? "" };
}

test("files of a moment's work arrive once, though responses get lost and the host ends between them", async () => {
  const { network, identity, state, id, start, moments, postId } = await setUp();
  const { id: actionId } = await moments.createTodayMomentsWorkAction(id, postId, {
    clientRequestId: createUuidV7(),
    prompt: "Sum it up",
    locale: "en-US",
  });
  const { sessionId: loginSessionId } = await identity.localSessionIdentity();
  const { tenantId = "" } = state.workspaces[0] ?? {};
  const scope = { owner: { tenantId, workspaceId: id, actorId: state.actorId }, loginSessionId };
  const files = ["a.md", "b.md"].map((name): WorkbenchOutputFile => ({
    id: name,
    path: name,
    change: "created",
    updatedAt: 1,
  }));
  // A mock, so that the reads of each file can be counted at the end across all restarts.
  const readFile = vi.fn(async (file: WorkbenchOutputFile) => ({
    fileName: path.basename(file.path),
    mediaType: "text/markdown",
    bytes: new TextEncoder().encode(`Text of ${file.path}`),
  }));
  // Replaced further down when the work ends. The services get it through a closure, so those
  // started earlier would see the newer record too.
  let record: MomentWorkRecord = {
    scope,
    postId,
    actionId,
    sessionId: "session-1",
    turnSequence: 2,
    state: "running",
    files: [],
    readFile,
  };
  const folder = await temporaryFolder();
  /** Each is the host after a new start. */
  const restarted = () =>
    start({ receipts: createMomentReceipts(folder), readMomentWorkRecord: async () => record });
  const binding = { origin: "desktop", executionRef: "session-1", turnSequence: 2 };
  // The record is at turn 2, so a binding that names turn 1 must be refused even though its
  // session is right.
  const wrong = { ...binding, turnSequence: 1 };
  await expect(restarted().bindTodayMomentsWorkAction(id, postId, actionId, wrong)).rejects.toThrow(
    "TODAY_MOMENTS_WORK_RECORD_INVALID",
  );
  expect(await restarted().bindTodayMomentsWorkAction(id, postId, actionId, binding)).toMatchObject({
    status: "running",
  });

  // The work has ended: the record goes from running without files to completed with two.
  record = { ...record, state: "completed", completedAt: new Date().toISOString(), files };
  // By default each sync runs on a newly started service, which can know what an earlier one
  // achieved just from the receipts folder and the control plane.
  const sync = (service = restarted()) => service.syncTodayMomentWorkResult(id, postId, actionId);
  const uploads = `/v1/tenants/${tenantId}/workspaces/${id}/files/chat-uploads:authorize`;
  const [first] = files;
  const read = readFile.getMockImplementation();
  // The first read works and the second fails, so this sync breaks off with a.md read and b.md
  // still to come. The one-time implementation calls the usual one itself, which is why that was
  // fetched before.
  readFile.mockImplementationOnce((file) => read?.(file) ?? Promise.reject());
  readFile.mockRejectedValueOnce(new Error("TODAY_MOMENTS_WORK_OUTPUT_CHANGED"));
  await expect(sync()).rejects.toThrow("TODAY_MOMENTS_WORK_OUTPUT_CHANGED");
  const report = `/v1/workspaces/${id}/today/moments/${postId}/work-actions/${actionId}:report`;
  network.next(report, lost);
  // One service for the calls below. The default of sync would start another for each, and two
  // calls at the same time would not meet.
  const service = restarted();
  // Whoever joins one that fails still gets the end reported.
  const joined = await Promise.allSettled([sync(service), sync(service)]);
  expect(joined.map(({ status }) => status)).toEqual(["rejected", "fulfilled"]);
  // With the action already finished, two more calls at once both get the same result and, as the
  // counts below show, cause no further upload or report.
  const [action, again] = await Promise.all([sync(service), sync(service)]);
  expect(action).toMatchObject({
    status: "succeeded",
    files: [{ fileName: "a.md" }, { fileName: "b.md" }],
  });
  expect(again).toEqual(action);
  // Two files make two uploads, in spite of the broken-off sync, the lost response and the
  // repeated calls. a.md was read just once, while b.md needed another read because its first had
  // failed.
  expect(network.count(uploads)).toBe(2);
  expect(readFile.mock.calls.filter(([file]) => file.id === first?.id)).toHaveLength(1);
  // The lost response was to a report that had arrived.
  expect(network.count(report)).toBe(1);

  // After the sign-out even a finished action is no longer handed out, though its receipt is still
  // in the folder.
  await identity.logout();
  await expect(sync()).rejects.toThrow("DESKTOP_AUTH_REQUIRED");
});

test("of two desktops one shows the notice, and only what was shown counts as delivered", async () => {
  const { id, identity, moments, start, plane } = await setUp();
  // Claims end by the clock of the control plane.
  vi.useFakeTimers({ toFake: ["Date"], now: plane.now() });
  onTestFinished(() => void vi.useRealTimers());
  await moments.refreshTodayMoments(id, "en-US");
  const messageId = plane.sql.get`SELECT id FROM today_companion_messages`?.["id"] as string;
  const shown: MomentNotification[] = [];
  // The first show reports that nothing appeared, the second that it did. shift takes them in the
  // order of the calls, whichever desktop makes them.
  const outcomes = [false, true];
  const desktop = (permission = true) =>
    start({
      notifications: {
        permission: async () => permission,
        show: async (notification) => {
          shown.push(notification);
          return outcomes.shift() ?? true;
        },
      },
    });
  // A desktop without permission doesn't get as far as show, so it uses up neither an outcome nor
  // the message.
  await desktop(false).deliverTodayMomentNotification(id, messageId);
  expect(shown).toEqual([]);
  const [one, other] = [desktop(), desktop()];
  await one.deliverTodayMomentNotification(id, messageId);
  await Promise.all([one, other].map((each) => each.deliverTodayMomentNotification(id, messageId)));
  await other.deliverTodayMomentNotification(id, messageId);
  // The first attempt counted as not shown, which left the message open. Of the two desktops that
  // then tried together one showed it, and the call after them added nothing: 1 + 1 = 2.
  expect(shown).toHaveLength(2);
  expect(shown[0]).toMatchObject({ workspaceSlug: "team", messageId });
  // The check handed to show stays live: true while the member is signed in, false once they have
  // signed out.
  expect(await shown[0]?.isCurrent()).toBe(true);
  await identity.logout();
  expect(await shown[0]?.isCurrent()).toBe(false);
});

test("work on a moment is not refused because this computer took long to vouch for it", async () => {
  const { id, start, postId } = await setUp();
  const deadlines: AbortController[] = [];
  const moments = start({
    executionOrigin: {
      async withOriginAssertion(_workspaceId, _intent, consume) {
        // A slow assertion is played by ending every timeout that was started before it. A request
        // whose deadline was already running would be cut off here; one that starts its deadline
        // within consume is not.
        for (const deadline of deadlines) deadline.abort();
        return consume();
      },
    },
  });
  const draft = { type: "CREATE", title: "Send the report", description: "" };
  // The preview comes before the spy is in place, so the replaced timeouts affect the submission
  // and nothing else.
  const { previewDigest } = await moments.previewTodayMomentWorkItemAction(id, postId, draft);
  // These signals never end by themselves; withOriginAssertion above decides when their time is
  // up.
  const timeouts = vi.spyOn(AbortSignal, "timeout").mockImplementation(() => {
    const deadline = new AbortController();
    deadlines.push(deadline);
    return deadline.signal;
  });
  onTestFinished(() => timeouts.mockRestore());
  const submission = { draft, previewDigest, clientRequestId: createUuidV7() };
  expect(await moments.submitTodayMomentWorkItemAction(id, postId, submission)).toMatchObject({
    workItem: { title: "Send the report" },
  });
});

test("what arrives after the user has left the workspace is dropped", async () => {
  const { id, identity, network, moments, postId } = await setUp();
  const evidence = network.hold(`/v1/workspaces/${id}/today/moments/${postId}/evidence`);
  const reading = moments.getTodayMomentEvidence(id, postId);
  // Waiting until the request has arrived puts the change of workspace between the request and its
  // response.
  await evidence.reached;
  // Creating a workspace also makes it the current one, so the response released next belongs to a
  // workspace the user has left.
  await identity.createWorkspace({ name: "Other", slug: "other", workItemPrefix: "OT" });
  evidence.release();
  await expect(reading).rejects.toThrow("WORKBENCH_IDENTITY_CHANGED");
  // A new call for the old workspace is refused as well, with a code of its own.
  await expect(moments.listTodayMoments(id, { locale: "en-US" })).rejects.toThrow(
    "DESKTOP_REPOSITORY_WORKSPACE_SCOPE_DENIED",
  );
});

test("the host holds eight pictures at once, four for each login", () => {
  const reads = new TodayMomentArtworkReads();
  // The owner is the same for all, so the limit of four is seen to go by login and not by member.
  const login = (loginSessionId: string) => ({
    owner: { tenantId: "t", workspaceId: "w", actorId: "a" },
    loginSessionId,
  });
  const [post, media] = [createUuidV7(), createUuidV7()];
  const begin = (scope: string, request = createUuidV7()) => reads.begin(login(scope), post, media, request);
  const busy = expect.objectContaining({
    message: "TODAY_MOMENTS_ARTWORK_READ_BUSY",
    status: 429,
    retryable: true,
  });
  const request = createUuidV7();
  // The id is passed in upper case here and as generated in the next call. Both count as the same
  // request, so the second is refused although places are free.
  const first = begin("one", request.toUpperCase());
  expect(() => begin("one", request)).toThrow(busy);
  // Three more fill the four places of this login, as first holds one.
  for (let count = 1; count < 4; count += 1) begin("one");
  expect(() => begin("one")).toThrow(busy);
  for (let count = 0; count < 4; count += 1) begin("two");
  // 4 + 4 = 8 places are taken, so a third login is refused though it holds none itself.
  expect(() => begin("three")).toThrow(busy);

  // The id is looked up within its login: the same one under another login cancels nothing.
  reads.cancel(login("two"), request);
  expect(first.controller.signal.aborted).toBe(false);
  reads.cancel(login("one"), request);
  expect(first.controller.signal.aborted).toBe(true);
  // One of the eight places is free again after this, and another login can take it, even with the
  // same request id.
  reads.finish(first);
  begin("three", request);
  // All eight places are taken again (3 + 4 + 1), yet the error is about the id, so its form is
  // checked before the limits.
  expect(() => begin("one", "request")).toThrow("TODAY_MOMENTS_ARTWORK_REQUEST_INVALID");
});
