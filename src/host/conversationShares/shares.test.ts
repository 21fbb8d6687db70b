/*
 * Runs the desktop's sharing service against a control plane started for each test, and looks at
 * the result as a visitor would, by fetching the public links. `start` wires the service to fake
 * identity and attachment ports, and a test can replace any port. The `state` it returns is what
 * the fake identity reports, so changing it in the middle of a test signs the member out or moves
 * them to another workspace.
 */
import type { LoginSession } from "@corvane/client-sdk/controlPlane/operations/login.ts";
import type { ConversationShareSnapshot } from "@corvane/client-sdk/sharing/types.ts";
import { CONVERSATION_SHARE_MAX_FILES } from "@corvane/client-sdk/sharing/types.ts";
import { expect, test, vi } from "vitest";
import { storeFile } from "../../../platform/control-plane/files/fileStore.ts";
import { startTestWorkspace } from "../../../platform/control-plane/testing/controlPlane.ts";
import { joinWorkspace } from "../../../platform/control-plane/workspaces/membership.ts";
import {
  DesktopConversationShares,
  type ConversationSharePorts,
} from "../../main/conversationShares/service.ts";
import type { SignedInState } from "../../shared/identity/authState.ts";
import { temporaryFolder } from "../testing/temporaryFolder.ts";
import { openSharedSessions } from "./sharedSessions.ts";

const attachment = { name: "报告.txt", mediaType: "text/plain", size: 5 };
/**
 * By default there is one attachment for each id; passing both lists lets a test make them
 * disagree. The texts hold markup, a script and a javascript link, which must not survive on the
 * page, and tabs, which become a table.
 */
const snapshot = (
  attachmentIds: string[] = [],
  attachments = attachmentIds.map(() => attachment),
): ConversationShareSnapshot => ({
  title: "<b>Plan</b>",
  locale: "en-US",
  messages: [
    {
      role: "assistant",
      text: "**Done** <script>x</script> [a](javascript:alert(1))",
      attachments,
      attachmentIds,
    },
    { role: "user", text: "<i>Ann</i>\t1\nBob\t2", attachments: [], attachmentIds: [] },
  ],
});

/**
 * Created now, so after the record of shared sessions was begun: without an entry there, such a
 * conversation counts as unshared.
 */
const local = (id: string) => ({ id, createdAt: Date.now(), isLocal: true });

/**
 * The given ports are spread last, so they win over the defaults.
 */
async function start(ports: Partial<ConversationSharePorts> = {}) {
  const started = await startTestWorkspace();
  const { plane, client, scope } = started;
  const state = {
    authenticated: true,
    actorId: scope.actorId,
    currentWorkspaceId: scope.workspaceId,
    workspaces: [{ id: scope.workspaceId, tenantId: scope.tenantId }],
  };
  const openUrl = vi.fn(async () => {});
  const shares = new DesktopConversationShares({
    client,
    openUrl,
    baseUrl: plane.baseUrl(),
    appUrl: plane.baseUrl(),
    identity: {
      // A copy each time, so that a state the service already holds does not change with the
      // test's object. Otherwise a change of workspace could not be noticed by comparing.
      status: async () => ({ ...state }) as unknown as SignedInState,
      requireSession: async () => ({ ...scope, sessionId: "login" }) as unknown as LoginSession,
    },
    requireSession: async () => {},
    sharedSessions: openSharedSessions(await temporaryFolder()),
    // The blob has the five bytes that `attachment` declares as its size.
    readShareAttachment: async () => ({
      ...attachment,
      blob: new Blob(["hello"]),
      sha256: async () => "",
      withAccess: (operation) => operation(),
    }),
    ...ports,
  });
  return { ...started, shares, state, openUrl };
}

test("a share and its file are public until their author revokes it", async () => {
  const { shares, client, addMember } = await start();
  const share = await shares.create("local:s", snapshot(["local-id"]));
  const url = shares.url(share.id);
  const page = await (await fetch(url)).text();
  expect(page).toContain("<strong>Done</strong>");
  // The user's tab-separated lines come out as table cells, with their markup escaped.
  expect(page).toContain("<td>&lt;i&gt;Ann&lt;/i&gt;</td><td>1</td>");
  expect(page).not.toMatch(/<script|<b>|javascript:|local-id/);
  // In the page's HTML the ampersand of the link is written `&amp;`, so it is turned back before
  // the address is used.
  const fileUrl = new URL(/href="(\/share\/file[^"]+)/.exec(page)?.[1]?.replace("&amp;", "&") ?? "", url);
  expect(await (await fetch(fileUrl)).text()).toBe("hello");
  expect([await shares.list("local:s"), await shares.list("local:other")]).toEqual([[share], []]);

  // Even an administrator of the workspace sees no shares of another author, and revoking one
  // fails as if it did not exist.
  const { tenantId, workspaceId, accessToken } = addMember("ADMIN");
  expect(await client.listConversationSharesV1(tenantId, workspaceId, "local:s", accessToken)).toEqual({
    items: [],
  });
  await expect(
    client.revokeConversationShareV1(tenantId, workspaceId, share.id, accessToken),
  ).rejects.toThrow("CONVERSATION_SHARE_NOT_FOUND");
  await shares.revoke(share.id);
  expect([(await fetch(url)).status, (await fetch(fileUrl)).status]).toEqual([404, 404]);
});

test("a link is closed while its author's account is disabled, and ends with their membership", async () => {
  const { shares, plane, scope } = await start();
  const author = scope.actorId;
  const { id } = await shares.create("local:s", snapshot(["local-id"]));
  const statuses = async () =>
    Promise.all(
      [shares.url(id), `${plane.baseUrl()}/share/file?shareid=${id}&file=0.0`].map(
        async (url) => (await fetch(url)).status,
      ),
    );
  // Written straight to the database, behind the service's back: the links must follow the
  // account's state at each request, so enabling it opens them again.
  const setDisabled = (disabled: 0 | 1) =>
    plane.sql.run`UPDATE accounts SET disabled = ${disabled} WHERE id = ${author}`;
  setDisabled(1);
  expect(await statuses()).toEqual([404, 404]);
  setDisabled(0);
  expect(await statuses()).toEqual([200, 200]);
  plane.sql.run`DELETE FROM memberships WHERE actor_id = ${author}`;
  // Joining again does not bring the links back, which shows that leaving ended them and did not
  // merely hide them.
  joinWorkspace(plane, scope.workspaceId, author, "MEMBER");
  expect(await statuses()).toEqual([404, 404]);
});

test("the links of a deleted conversation end with it", async () => {
  const { shares } = await start();
  const [ended, kept] = [await shares.create("local:s", snapshot()), await shares.create("s2", snapshot())];
  // The conversation is named `s` here, while its share was made for `local:s`: for a local
  // conversation the prefix is added on the way. `other` has no shares and must not disturb the
  // rest.
  await shares.endAll(["s", "other"].map(local));
  const statuses = [ended, kept].map(async ({ id }) => (await fetch(shares.url(id))).status);
  expect(await Promise.all(statuses)).toEqual([404, 200]);
});

test("out of the platform's reach, only local conversations without links can be deleted", async () => {
  const { shares, state } = await start();
  await shares.create("local:shared", snapshot());
  // From here on the platform cannot be asked, so only the local record can tell whether a
  // conversation may have links.
  state.authenticated = false;
  await shares.endAll([local("other")]);
  // Older than the record itself, so the lack of an entry proves nothing and it may have been
  // shared.
  const fromBefore = { ...local("old"), createdAt: 1 };
  for (const session of [local("shared"), fromBefore, { ...local("cloud"), isLocal: false }])
    await expect(shares.endAll([session])).rejects.toThrow("CONVERSATION_SHARES_NOT_ENDED");
});

test("a cloud conversation shares only stored files that its author may read", async () => {
  const { shares, plane, scope, addMember } = await start();
  // Stores a file that belongs to the given member, so that the test can offer both the author's
  // own and a colleague's.
  const store = (owner: typeof scope) =>
    storeFile(
      plane,
      owner,
      { type: "ACTOR", id: owner.actorId },
      { fileName: "a", mediaType: "text/plain", content: Buffer.from("hello") },
    );
  const { id } = await shares.create("cloud", snapshot([(await store(scope)).id]));
  expect(await (await fetch(`${plane.baseUrl()}/share/file?shareid=${id}&file=0.0`)).text()).toBe("hello");
  // The colleague's file exists, but the author gets the same answer as for a missing one.
  await expect(shares.create("cloud", snapshot([(await store(addMember("MEMBER"))).id]))).rejects.toThrow(
    "FILE_NOT_FOUND",
  );
});

test("refuses too many files, misplaced ones, another workspace's, and a changed identity", async () => {
  const readShareAttachment = vi.fn<NonNullable<ConversationSharePorts["readShareAttachment"]>>();
  const { shares, scope, state } = await start({ readShareAttachment });
  // One file more than the limit.
  await expect(
    shares.create("local:s", snapshot(Array.from({ length: CONVERSATION_SHARE_MAX_FILES + 1 }, String))),
  ).rejects.toThrow("TOO_MANY_FILES");
  await expect(shares.create("local:s", snapshot(["a"], []))).rejects.toThrow("FILE_INVALID");
  // Both refusals above come from the snapshot alone, before any attachment is read.
  expect(readShareAttachment).not.toHaveBeenCalled();
  const reference = { sourceFileId: "f", tenantId: scope.tenantId, workspaceId: scope.workspaceId, size: 5 };
  readShareAttachment.mockResolvedValueOnce({ ...reference, workspaceId: "other" });
  await expect(shares.create("local:s", snapshot(["a"]))).rejects.toThrow("FILE_UNAVAILABLE");
  // The workspace changes while the attachment is being read. The reference itself is in order, so
  // only a second look at the identity can refuse this.
  readShareAttachment.mockImplementationOnce(async () => ((state.currentWorkspaceId = "other"), reference));
  await expect(shares.create("local:s", snapshot(["a"]))).rejects.toThrow("WORKBENCH_IDENTITY_CHANGED");
});

test("opens only canonical share links", async () => {
  const { shares, openUrl } = await start();
  // No share has this id: opening checks the form of a link, not whether it leads anywhere.
  const url = shares.url("a".repeat(43));
  // Each of the first four differs from the good link in one way: an added parameter, a fragment,
  // a missing last character, another host.
  for (const link of [
    `${url}&x=1`,
    `${url}#x`,
    url.slice(0, -1),
    url.replace("127.0.0.1", "evil.test"),
    "nonsense",
  ]) {
    await expect(shares.open(link)).rejects.toThrow("CONVERSATION_SHARE_INVALID");
  }
  await shares.open(url);
  // Exactly one call, so none of the refused links reached the browser.
  expect(openUrl.mock.calls).toEqual([[url]]);
});
