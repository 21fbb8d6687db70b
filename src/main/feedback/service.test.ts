/*
 * Runs the feedback service against a test control plane with a real client and database. Each
 * test calls start for a fresh workspace and builds services from it with serviceFor. Failures are
 * brought about by replacing the fetch function or single client methods, and the outcome is
 * checked through the service's answers or directly in the plane's tables.
 */
import type { ProductFeedbackInput } from "@corvane/client-sdk/feedback/feedback.ts";
import { expect, test } from "vitest";
import { replyToFeedback } from "../../../platform/control-plane/feedback/support.ts";
import { startTestWorkspace } from "../../../platform/control-plane/testing/controlPlane.ts";
import { DesktopFeedbackService, type FeedbackServiceOptions } from "./service.ts";

/**
 * The media type is left empty, so the types the tests expect, such as text/markdown for notes.md,
 * have to come from the file name. The content defaults to the name, which makes "a.png" a file of
 * 5 bytes.
 */
const file = (fileName: string, text = fileName) => ({
  fileName,
  mediaType: "",
  bytes: new TextEncoder().encode(text),
});

/**
 * The spaces around the title and the query and fragment of the path are there to be removed: the
 * first test expects "Export stalls" and "/projects".
 */
const input = (change?: Partial<ProductFeedbackInput>): ProductFeedbackInput => ({
  category: "BUG",
  title: " Export stalls ",
  message: "First line\n\tsecond line",
  currentPath: "/projects?name=private#top",
  clientType: "DESKTOP",
  clientVersion: "1.0.0",
  systemVersion: "macos 15",
  attachments: [],
  ...change,
});

async function start() {
  const { plane, client, scope, addMember } = await startTestWorkspace();
  // Without arguments the service acts for the workspace's first account. The stub reports the
  // role OWNER for whoever is passed in, so it is the bearer that tells the plane who is asking.
  // The change is spread last and can replace any option.
  const serviceFor = ({ tenantId, accessToken: bearer } = scope, change?: Partial<FeedbackServiceOptions>) =>
    new DesktopFeedbackService({
      client,
      baseUrl: plane.baseUrl(),
      fetchImpl: fetch,
      identity: { authorizeWorkspace: async () => ({ tenantId, bearer, role: "OWNER" }) },
      ...change,
    });
  // Files that were authorised but not committed are left out.
  const storedFiles = () =>
    plane.sql.all`SELECT file_name FROM files WHERE committed = 1`.map((row) => row["file_name"]);
  return { plane, client, scope, id: scope.workspaceId, addMember, serviceFor, storedFiles };
}

test("a viewer sends feedback with a file, reads the reply, comments and closes it; nobody else sees it", async () => {
  const { plane, id, addMember, serviceFor } = await start();
  const service = serviceFor(addMember("VIEWER"));
  const { id: feedbackId } = await service.submit(id, input({ attachments: [file("run.log")] }));
  expect(plane.sql.get`SELECT environment ->> 'currentPath' AS path FROM feedback`?.["path"]).toBe(
    "/projects",
  );
  expect(await service.context(id)).toMatchObject({ workspaceName: "team", submitterName: "viewer-2" });

  replyToFeedback(plane, feedbackId, "Fixed in 1.1", "RESOLVED");
  expect(await service.history(id, 1, 10)).toMatchObject({
    hasUnreadReply: true,
    items: [
      {
        title: "Export stalls",
        status: "RESOLVED",
        reply: "Fixed in 1.1",
        attachments: [{ mediaType: "text/plain" }],
      },
    ],
  });
  await service.markReplyRead(id, feedbackId);
  expect((await service.history(id, 1, 10)).hasUnreadReply).toBe(false);

  // Blank text is accepted here because a file comes with it.
  const { comments } = await service.comment(id, feedbackId, "  ", [file("notes.md", "# Steps")]);
  const fileId = comments[0]?.attachments[0]?.id ?? "";
  expect(await service.attachment(id, feedbackId, fileId)).toEqual({
    ...file("notes.md", "# Steps"),
    mediaType: "text/markdown",
  });
  // The same user owns both items, but the file hangs on the first one, so asking for it through
  // the second must fail.
  const other = await service.submit(id, input());
  await expect(service.attachment(id, other.id, fileId)).rejects.toThrow(
    "DESKTOP_FEEDBACK_ATTACHMENT_NOT_FOUND",
  );

  expect((await service.close(id, feedbackId)).status).toBe("CLOSED");
  await expect(service.comment(id, feedbackId, "More", [])).rejects.toMatchObject({
    code: "FEEDBACK_CLOSED",
  });
  // This is another member of the same workspace, for whom the item is neither listed nor
  // readable.
  expect((await serviceFor().history(id, 1, 10)).total).toBe(0);
  await expect(serviceFor().detail(id, feedbackId)).rejects.toMatchObject({ code: "FEEDBACK_NOT_FOUND" });
});

test("a failed upload stops the others and leaves no file behind", async () => {
  const { scope, id, serviceFor, storedFiles } = await start();
  let puts = 0;
  // Only the file bodies go through this function. The first two are stored, the third gets a 507
  // and the fourth must never be sent, hence a count of 3 and no files left.
  const fetchImpl: typeof fetch = async (...request) =>
    ++puts === 3 ? new Response(null, { status: 507 }) : fetch(...request);
  const attachments = ["a.png", "b.png", "c.png", "d.png"].map((name) => file(name));
  await expect(serviceFor(scope, { fetchImpl }).submit(id, input({ attachments }))).rejects.toThrow(
    "DESKTOP_FEEDBACK_ATTACHMENT_UPLOAD_FAILED",
  );
  expect([puts, storedFiles()]).toEqual([3, []]);
});

test("what was taken keeps its files when the response gets lost, and comes in once when it is sent again", async () => {
  const { client, scope, id, serviceFor, storedFiles } = await start();
  let isLost = true;
  // The request reaches the plane and takes effect before the error is thrown, unlike a request
  // that never arrived.
  const losing =
    <Request extends unknown[], Result>(send: (...request: Request) => Promise<Result>) =>
    async (...request: Request) => {
      const result = await send(...request);
      if (isLost) throw new Error("CONTROL_PLANE_UNREACHABLE");
      return result;
    };
  // The client's own keys don't help: each attempt uploads its files anew.
  const service = serviceFor(scope, {
    client: {
      ...client,
      submitProductFeedbackV1: losing(client.submitProductFeedbackV1),
      commentProductFeedbackV1: losing(client.commentProductFeedbackV1),
    },
  });
  // Both attempts carry the same request id, since the closure passes it in. The first must fail
  // for its caller although the plane has recorded it.
  async function sendTwice<Result>(send: () => Promise<Result>): Promise<Result> {
    isLost = true;
    await expect(send()).rejects.toThrow("CONTROL_PLANE_UNREACHABLE");
    isLost = false;
    return send();
  }
  const [first, second] = [crypto.randomUUID(), crypto.randomUUID()];
  const { id: feedbackId } = await sendTwice(() =>
    service.submit(id, input({ attachments: [file("a.png")] }), first),
  );
  const { comments } = await sendTwice(() =>
    service.comment(id, feedbackId, "More", [file("b.png")], second),
  );
  expect(comments).toMatchObject([{ content: "More", attachments: [{ fileName: "b.png" }] }]);
  expect((await service.history(id, 1, 10)).total).toBe(1);
  // Each file was uploaded by both attempts, and the failed attempt also tried to delete its own,
  // yet each name is stored exactly once.
  expect(storedFiles()).toEqual(["a.png", "b.png"]);
  // The same text under a new request id counts as a second comment.
  expect((await service.comment(id, feedbackId, "More", [], crypto.randomUUID())).comments).toHaveLength(2);
});

test("a download must come from the control plane and match its record", async () => {
  const { client, scope, id, serviceFor } = await start();
  const { id: feedbackId } = await serviceFor().submit(id, input({ attachments: [file("a.png")] }));
  const fileId = (await serviceFor().detail(id, feedbackId)).attachments[0]?.id ?? "";
  const download = (change: Partial<FeedbackServiceOptions>) =>
    serviceFor(scope, change).attachment(id, feedbackId, fileId);
  const getFileContentV1 = async () => ({ contentUri: "https://elsewhere.invalid/v1/files/downloads/a" });
  await expect(download({ client: { ...client, getFileContentV1 } })).rejects.toThrow("DOWNLOAD_URI_INVALID");
  // A Response built from a string declares no content length, so a wrong length shows only once
  // the body has been read. "cut" has 3 bytes where the record says 5.
  const answering = (body: string, type: string) =>
    download({ fetchImpl: async () => new Response(body, { headers: { "content-type": type } }) });
  await expect(answering("a.png", "text/html")).rejects.toThrow("DESKTOP_FEEDBACK_ATTACHMENT_INVALID");
  await expect(answering("cut", "image/png")).rejects.toThrow("DESKTOP_FEEDBACK_ATTACHMENT_INVALID");
  // Case and parameters of the content type don't matter: this header is read as image/png.
  expect((await answering("a.png", "Image/PNG; charset=x")).bytes).toHaveLength(5);
});

test("the first bad field of a submission names the error", async () => {
  const { id, serviceFor } = await start();
  // Rows with several bad fields fix the order of the checks. A blank title wins over an empty
  // message, and a missing client version wins over a forbidden file. Too many files is reported
  // as ENVIRONMENT, a single bad file as ATTACHMENT.
  const cases: [Partial<ProductFeedbackInput>, string][] = [
    [{ title: " ", message: "" }, "TITLE"],
    [{ message: "bell\u0007" }, "MESSAGE"],
    [{ currentPath: "?a=/b" }, "PATH"],
    [{ currentPath: "/a\\b" }, "PATH"],
    [{ clientVersion: "", attachments: [file("a.exe")] }, "ENVIRONMENT"],
    [{ attachments: Array.from({ length: 6 }, () => file("a.png")) }, "ENVIRONMENT"],
    [{ attachments: [file("a.exe")] }, "ATTACHMENT"],
  ];
  for (const [change, field] of cases) {
    await expect(serviceFor().submit(id, input(change))).rejects.toThrow(`DESKTOP_FEEDBACK_${field}_INVALID`);
  }
});
