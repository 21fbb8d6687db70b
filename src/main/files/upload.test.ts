/*
 * Exercises the upload routine and its helpers, mostly against a test control plane. The start
 * function supplies a transport and real authorise and commit steps, which single tests then
 * replace or watch. The last test needs no plane and feeds the registration helper with counters
 * and prepared failures.
 */
import { randomBytes } from "node:crypto";
import { expect, test, vi } from "vitest";
import { startTestWorkspace } from "../../../platform/control-plane/testing/controlPlane.ts";
import { withFileTransferDeadline } from "./transferDeadline.ts";
import { chatFileSteps, createFileRegistration, desktopUploadRequest, uploadFile } from "./upload.ts";

const codes = { uriInvalid: "URI_INVALID", uploadFailed: "UPLOAD_FAILED" };
/** A view into a larger buffer. */
const file = { fileName: "a.txt", mediaType: "text/plain", bytes: Buffer.from("[content]").subarray(1, -1) };

/**
 * The given fetch carries only the file's bytes; the client makes its own requests. The commit is
 * wrapped in a spy so that tests can show it was never reached.
 */
async function start(fetchImpl: typeof fetch = fetch) {
  const { plane, client, scope } = await startTestWorkspace();
  const { authorize, commit } = chatFileSteps(client, { ...scope, bearer: scope.accessToken });
  const transport = { baseUrl: plane.baseUrl(), fetchImpl, codes };
  return { transport, steps: { authorize, commit: vi.fn(commit) }, scope };
}

test("a file is authorised, sent and committed", async () => {
  const { transport, steps, scope } = await start();
  // The length is that of the view, 7, and not the 9 bytes of the text it was cut from.
  expect(await uploadFile(transport, file, steps)).toMatchObject({
    ownerType: "ACTOR",
    ownerId: scope.actorId,
    fileName: "a.txt",
    length: 7,
  });
});

test("a large body is copied and read in small parts, with other work in between", async () => {
  const MIB = 1024 * 1024;
  // The extra byte makes the last part an incomplete one.
  const original = randomBytes(3 * MIB + 1);
  const bytes = Buffer.from(original);
  const otherWork = vi.fn();
  // Queued before the copy begins, so it can have run by the check below only if the copy gave up
  // its turn in between.
  setImmediate(otherWork);
  const request = new Request("http://localhost/", await desktopUploadRequest(bytes, "text/plain"));
  expect(otherWork).toHaveBeenCalled();
  // Overwriting the source shows that the request holds a copy of its own.
  bytes.fill(0);
  const parts: Uint8Array[] = [];
  await request.body?.pipeTo(new WritableStream({ write: (part: Uint8Array) => void parts.push(part) }));
  expect(Math.max(...parts.map(({ length }) => length))).toBeLessThanOrEqual(MIB);
  expect(Buffer.concat(parts).equals(original)).toBe(true);
});

// The last column counts the sends. Another host, or a path that climbs out of the uploads to
// /v1/me, is refused beforehand; the unsigned address is sent to and refused by the plane.
test.each([
  ["https://elsewhere.example/v1/files/uploads/1/content", "URI_INVALID", 0],
  ["/v1/files/uploads/../../me", "URI_INVALID", 0],
  ["/v1/files/uploads/unsigned/content", "UPLOAD_FAILED", 1],
])("nothing is committed for the URL %s", async (uploadUri, code, requests) => {
  const fetchImpl = vi.fn(fetch);
  const { transport, steps } = await start(fetchImpl);
  const authorize: typeof steps.authorize = async (...values) => ({
    ...(await steps.authorize(...values)),
    uploadUri,
  });
  await expect(uploadFile(transport, file, { ...steps, authorize })).rejects.toThrow(code);
  expect(fetchImpl).toHaveBeenCalledTimes(requests);
  expect(steps.commit).not.toHaveBeenCalled();
});

test("a transfer that is cancelled while its bytes are sent is never committed", async () => {
  const parent = new AbortController();
  // The abort comes when the request for the bytes settles, just before the commit would follow.
  const { transport, steps } = await start((...request) => fetch(...request).finally(() => parent.abort()));
  let upload: Promise<unknown> | undefined;
  const transfer = withFileTransferDeadline(
    (control) => (upload = uploadFile(transport, file, steps, control)),
    parent.signal,
  );
  await expect(transfer).rejects.toThrow("DESENSITIZATION_PROCESS_CANCELLED");
  // The deadline rejects by itself, so the inner promise is checked too: the upload must really
  // have stopped.
  await expect(upload).rejects.toThrow("DESENSITIZATION_PROCESS_CANCELLED");
  expect(steps.commit).not.toHaveBeenCalled();
});

test("a file whose registration got no answer is registered as the same upload, unless it was refused", async () => {
  const registerOnce = createFileRegistration();
  let uploads = 0;
  // The ids count the uploads, so each expected id below tells whether the file was uploaded
  // again.
  const upload = async () => ({ id: String(++uploads) });
  const failing = (code: string) => () => Promise.reject(new Error(code));
  const register = async (id: string) => id;
  await expect(registerOnce("a", file, upload, failing("CONTROL_PLANE_UNREACHABLE"))).rejects.toThrow();
  expect(await registerOnce("b", file, upload, register)).toBe("2");
  // Upload 1 was kept under "a" when its registration got no answer, and "b" didn't disturb it.
  expect(await registerOnce("a", file, upload, register)).toBe("1");
  await expect(registerOnce("a", file, upload, failing("FILE_NOT_FOUND"))).rejects.toThrow();
  // Success had cleared upload 1, so the refused attempt made upload 3. A refusal is not kept
  // either, which leads to 4.
  expect(await registerOnce("a", file, upload, register)).toBe("4");
  // It had arrived, and was deleted again.
  await expect(registerOnce("a", file, upload, failing("CONTROL_PLANE_UNREACHABLE"))).rejects.toThrow();
  // Upload 5 is kept and tried first. As it is now refused, the same call uploads once more and
  // registers 6.
  const withoutFirst = async (id: string) => (id === "5" ? failing("FILE_NOT_FOUND")() : id);
  expect(await registerOnce("a", file, upload, withoutFirst)).toBe("6");
});
