/*
 * Runs the desktop's knowledge service against a test control plane, mostly through the same
 * client that pages use. `start` sets up a workspace and a service for its first member, with
 * every request of the service passing through the spy `sent`. Tests replace that spy's behaviour
 * once to lose a response, or change `login.sessionId` to let somebody else sign in during a call.
 * Files pass through two steps, an upload that yields a source and an import that yields a
 * document.
 */
import { randomBytes } from "node:crypto";
import { mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import type { LoginSession } from "@corvane/client-sdk/controlPlane/operations/login.ts";
import { createKnowledgeCenterClient } from "@corvane/client-sdk/knowledge/client.ts";
import { PERSONAL_LIBRARY, type KnowledgeSourceRecord } from "@corvane/client-sdk/knowledge/records.ts";
import { knowledgeCenterResource } from "@corvane/client-sdk/knowledge/resources.ts";
import { expect, onTestFinished, test, vi } from "vitest";
import { startTestWorkspace } from "../../../platform/control-plane/testing/controlPlane.ts";
import type { DesktopAuthState } from "../../shared/identity/authState.ts";
import { knowledgeBrowserBridge } from "./browserBridge.ts";
import type { KnowledgeCapture } from "./capture/jobs.ts";
import { DesktopKnowledgeCenterService } from "./service.ts";

// Each row holds a resource and its normal form, or `undefined` where it must be refused. A
// leading slash is dropped and a query is encoded anew. The refused ones include parent folders
// written plainly, encoded once as `%2e` or nested as `%252f`, as well as whole addresses,
// fragments and control characters.
test.each([
  ["/lifecycle/a-1?locale=zh-CN", "lifecycle/a-1?locale=zh-CN"],
  ["/api/admin/libraries/x/folders", "api/admin/libraries/x/folders"],
  ["search?query=供应商 付款", `search?${new URLSearchParams({ query: "供应商 付款" }).toString()}`],
  ...[
    "",
    "..",
    "../members",
    "a/../../members",
    "a/%2e%2E/b",
    "a/.%2e/b",
    "a%2f..%2fb",
    "a%252f..",
    "a\\..\\b",
    "a//b",
    "//evil.example/a",
    "https://evil.example/a",
    "https:/a",
    "a/b#c",
    "a%0Ab",
    "a%00",
    "a b",
  ].map((resource) => [resource, undefined]),
] as [string, string | undefined][])("the resource %j", (resource, path_) => {
  if (path_ === undefined) expect(() => knowledgeCenterResource(resource)).toThrow("invalidInput");
  else expect(knowledgeCenterResource(resource)).toBe(path_);
});

/** The token is another one with each call, as if it had just been renewed. */
const RENEWAL = /~\d+$/;

/**
 * Only the ticket test passes a capture; the others never reach one.
 */
async function start(capture?: Pick<KnowledgeCapture, "request" | "close">) {
  const { plane, scope, addMember } = await startTestWorkspace();
  const sent = vi.fn((url: string | URL | Request, init?: RequestInit) => {
    const headers = new Headers(init?.headers);
    const bearer = headers.get("Authorization");
    // Takes the suffix off again, `token~3` becoming `token`, because the control plane knows only
    // the token it issued.
    if (bearer !== null) headers.set("Authorization", bearer.replace(RENEWAL, ""));
    return fetch(url, { ...init, headers });
  });

  function desktopOf({ actorId, accessToken, tenantId, workspaceId }: typeof scope) {
    // Copied at each `requireSession`, so a test that changes `sessionId` here changes the login
    // from the next call on.
    const login = { actorId, sessionId: "login-1" };
    // Makes each bearer differ within one login. A service that told logins apart by their tokens
    // would deny access throughout these tests.
    let renewals = 0;
    const workspaces = [{ id: workspaceId, tenantId }];
    const service = new DesktopKnowledgeCenterService(
      plane.baseUrl(),
      {
        status: async () => ({ authenticated: true, actorId, workspaces }) as unknown as DesktopAuthState,
        requireSession: async () =>
          ({ ...login, accessToken: `${accessToken}~${(renewals += 1)}` }) as LoginSession,
      },
      plane.now,
      capture as KnowledgeCapture,
      sent,
    );
    const { api } = createKnowledgeCenterClient({
      scope: { actorId, tenantId, workspaceId },
      transport: (resource, body) => service.request(workspaceId, resource, body),
      // The tests call the service's upload methods directly, so an upload through the client
      // would be a mistake.
      upload: () => Promise.reject(new Error("unused")),
    });
    // Imports the uploaded source into the personal library and returns the new document's id,
    // which the other calls of the client need.
    const take = async (upload: Promise<unknown>) => {
      const { sourceId } = (await upload) as KnowledgeSourceRecord;
      const target = { libraryId: PERSONAL_LIBRARY, folderId: null, maintenance: false, submit: false };
      const { saved } = await api.importKnowledgeSources({ ...target, items: [{ sourceId }] });
      return saved[0]?.documentId ?? "";
    };
    return { service, api, login, take, workspaceId };
  }
  return { plane, scope, addMember, desktopOf, sent, desktop: desktopOf(scope) };
}

const opening = { locale: "en-US", theme: "light" } as const;

test("a film goes from the disk to the library, and plays from any point until somebody else signs in", async () => {
  const { desktop, sent } = await start();
  const { service, api, login, take, workspaceId } = desktop;
  const folder = await mkdtemp(path.join(tmpdir(), "corvane-knowledge-"));
  onTestFinished(() => rm(folder, { recursive: true, force: true }));
  const film = path.join(folder, "片.MP4");
  // Ten bytes whose values are their own offsets, so a returned range can be read off directly.
  await writeFile(film, "0123456789");
  const upload = (name: string, source = film) =>
    service.uploadNativeMedia(workspaceId, PERSONAL_LIBRARY, false, name, source);
  // The given name has to be that of the file at the path.
  await expect(upload("other.mp4")).rejects.toThrow("invalidInput");
  // A relative path is refused, even with the right name.
  await expect(upload("片.MP4", "片.MP4")).rejects.toThrow("invalidInput");
  const id = await take(upload("片.MP4"));

  const { frameUrl = "", provider } = await api.openKnowledgeDocument(id, opening);
  // The page gets a local address instead of the control plane's.
  expect([provider, frameUrl]).toEqual(["media", expect.stringMatching(/^cvn-file:\/\/knowledge-image\//)]);
  const play = async (range?: string, method = "GET") => {
    const response = await service.streamImage(
      new Request(frameUrl, { method, ...(range && { headers: { Range: range } }) }),
    );
    return [response.status, response.headers.get("Content-Range"), await response.text()];
  };
  // Offset 7 to the end of ten bytes is 7 to 9, three bytes.
  expect(await play("bytes=7-")).toEqual([206, "bytes 7-9/10", "789"]);
  // A suffix range counts from the end: the last two bytes are 8 and 9.
  expect(await play("bytes=-2")).toEqual([206, "bytes 8-9/10", "89"]);
  expect(await play(undefined, "HEAD")).toEqual([200, null, ""]);
  // The last offset is 9, so 10 lies just past the end. The answer still tells the length.
  expect(await play("bytes=10-")).toEqual([416, "bytes */10", ""]);
  // Forgets the requests made so far, so that the check below concerns the list of ranges alone.
  sent.mockClear();
  // Refused on the host without asking the control plane, hence no `Content-Range` with the
  // length.
  expect(await play("bytes=0-1,4-5")).toEqual([416, null, ""]);
  expect(sent).not.toHaveBeenCalled();
  // The address was remembered with the first login's access, so playing fails with an error
  // rather than a 404.
  login.sessionId = "login-2";
  await expect(play()).rejects.toThrow("accessDenied");
});

test("an agent's search is answered, but not to somebody who has signed in meanwhile", async () => {
  const { desktop, sent } = await start();
  const { service, login, workspaceId } = desktop;
  const search = (query = "tea") => service.invoke(workspaceId, login.actorId, "search_documents", { query });
  expect(await search()).toMatchObject({ total: 0 });
  expect(await search("")).toMatchObject({ total: 0 });
  // Kept so that the replacement below can still send the request for real.
  const send = sent.getMockImplementation();
  // The login changes after the request was built but before its answer arrives. The control plane
  // still accepts the token, so the refusal has to come from the check after the wait.
  sent.mockImplementationOnce(async (...request) => {
    login.sessionId = "login-2";
    return send?.(...request) as Promise<Response>;
  });
  await expect(search()).rejects.toThrow("accessDenied");
});

test("a library that is made again after a lost response is the one that is there already", async () => {
  const { desktop, sent } = await start();
  const { api } = desktop;
  const library = { name: "Travel", description: "", readerIds: [], editorIds: [], reviewerIds: [] };
  const create = () => api.createKnowledgeLibrary({ ...library, visibility: "workspace" });
  const send = sent.getMockImplementation();
  // Reads the whole response before failing: the library has been made by then, and only the
  // answer is lost.
  sent.mockImplementationOnce(async (...request) => {
    await (await send?.(...request))?.text();
    throw new TypeError("terminated");
  });
  await expect(create()).rejects.toThrow("terminated");
  // The name is taken by now, yet the repeated call succeeds, because it is recognised as the one
  // whose answer was lost.
  expect(await create()).toMatchObject({ name: "Travel" });
  // That answer has arrived, so the same call now counts as a new library and meets the name.
  await expect(create()).rejects.toThrow("libraryNameTaken");
});

test("a film arrives as it is, however many buffers it takes", async () => {
  const { desktop } = await start();
  const folder = await mkdtemp(path.join(tmpdir(), "corvane-knowledge-"));
  onTestFinished(() => rm(folder, { recursive: true, force: true }));
  // An odd length leaves the last buffer partly filled, and random content shows buffers that were
  // swapped, repeated or cut short, which uniform bytes would hide.
  const content = randomBytes(6_000_001);
  await writeFile(path.join(folder, "a.mp4"), content);
  const { service, take, api, workspaceId } = desktop;
  const source = path.join(folder, "a.mp4");
  const id = await take(service.uploadNativeMedia(workspaceId, PERSONAL_LIBRARY, false, "a.mp4", source));
  const { bytes } = await api.downloadKnowledgeDocument(id, undefined);
  // Compares to a single number, so a mismatch doesn't print millions of bytes.
  expect(Buffer.compare(bytes, content)).toBe(0);
});

test("a download has the file's name, and a failed one the server's code", async () => {
  const { desktop } = await start();
  const { service, api, take, workspaceId } = desktop;
  // Mixes one-byte and multi-byte characters, so a detour through a wrong text encoding would
  // change the content.
  const bytes = Buffer.from("Tea & 茶");
  const id = await take(service.upload(workspaceId, PERSONAL_LIBRARY, false, "计划.md", bytes));
  expect(await api.downloadKnowledgeDocument(id, undefined)).toEqual({
    bytes: new Uint8Array(bytes),
    filename: "计划.md",
  });
  // The document was imported once and has no second version.
  await expect(api.downloadKnowledgeDocument(id, 2)).rejects.toThrow("notFound");
  // The text alone has 1,048,576 characters, and the JSON around it makes the body longer still.
  await expect(service.request(workspaceId, "documents", { text: "x".repeat(2 ** 20) })).rejects.toThrow(
    "invalidInput",
  );
  // The signed-in account has no workspace with this id.
  await expect(service.request("other", "bootstrap")).rejects.toThrow("accessDenied");
});

test("a page of the web application acts with a ticket of its own, once, and for the member who got it", async () => {
  // Stands in for the capture jobs: bytes for an artifact, a running status for anything else.
  const answers = vi.fn(async (resource: string) =>
    resource.endsWith("/artifact") ? new Uint8Array([1, 2]) : { state: "RUNNING" },
  );
  const { addMember, desktopOf, desktop } = await start({ request: answers, close: () => undefined });
  const { workspaceId, api } = desktop;
  const privacy = { status: async () => ({ stage: "ready" }) } as unknown as Parameters<
    typeof knowledgeBrowserBridge
  >[1];
  const origin = "https://app.example.com";
  const handle = knowledgeBrowserBridge(desktop.service, privacy);
  // Issues a new ticket for each call, since one is good for a single use. `from` is the origin
  // that the page really has.
  const ask = async (
    operation: "capture" | "status" | "upload" | "jobs",
    payload: unknown,
    from = origin,
  ) => {
    const { ticket } = await api.issueKnowledgeTicket({ origin, operation });
    return handle({ workspaceId, ticket, operation, payload }, from);
  };

  // Bytes cross the bridge as base64 text: the two bytes 1 and 2 become `AQI=`.
  expect(await ask("capture", { resource: "sources/web-captures/0a-1/artifact" })).toEqual({ bytes: "AQI=" });
  // The bridge passes on only the resources of web-capture jobs. Refused here are the
  // authorisation of a capture, an id with capital letters and a resource outside captures.
  for (const resource of ["sources/local-capture/authorize", "sources/web-captures/ABC", "bootstrap"])
    await expect(ask("capture", { resource })).rejects.toThrow("sourceBridgeDenied");
  await expect(ask("capture", {}, "https://evil.example")).rejects.toThrow("sourceBridgeDenied");
  // The ticket was issued for `origin`, so a page from elsewhere can't use it.
  await expect(ask("status", {}, "https://evil.example")).rejects.toThrow("accessDenied");
  expect(await ask("jobs", null)).toEqual([]);
  const file = { filename: "a.txt", bytes: "SGk=", libraryId: PERSONAL_LIBRARY, maintenance: false };
  // Four base64 characters with one padding sign hold two bytes, which gives the size.
  expect(await ask("upload", file)).toMatchObject({ fileName: "a.txt", byteSize: 2 });
  // Without its padding the text is refused rather than repaired.
  await expect(ask("upload", { ...file, bytes: "SGk" })).rejects.toThrow("invalidInput");

  // Issued outside `ask`, so that the same ticket can be presented twice.
  const { ticket } = await api.issueKnowledgeTicket({ origin, operation: "status" });
  const use = (on = handle) => on({ workspaceId, ticket, operation: "status" }, origin);
  expect(await use()).toEqual({ stage: "ready" });
  await expect(use()).rejects.toThrow("accessDenied");
  const colleague = desktopOf(addMember("MEMBER"));
  const stolen = await api.issueKnowledgeTicket({ origin, operation: "status" });
  // Workspace, origin and operation all fit and the ticket is unused; only the member is another
  // one.
  await expect(
    knowledgeBrowserBridge(colleague.service, privacy)(
      { workspaceId, ticket: stolen.ticket, operation: "status" },
      origin,
    ),
  ).rejects.toThrow("accessDenied");
});
