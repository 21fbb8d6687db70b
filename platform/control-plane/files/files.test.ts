import { hash } from "node:crypto";
import { createOperationClient } from "@corvane/client-sdk/controlPlane/client.ts";
import { directOperations } from "@corvane/client-sdk/controlPlane/operations/direct.ts";
import { expect, test } from "vitest";
import { startTestControlPlane } from "../testing/controlPlane.ts";
import { joinWorkspace } from "../workspaces/membership.ts";

const content = Buffer.from("RIFF0000WEBP");
const picture = {
  fileName: "我.png",
  mediaType: "image/png",
  length: content.length,
  sha256: hash("sha256", content),
} as const;
const names = { name: "Team", slug: "team", workItemPrefix: "TEAM", avatar: null };

async function start() {
  const { plane, client, signIn, wait } = await startTestControlPlane();
  const direct = createOperationClient(directOperations, { baseUrl: plane.baseUrl(), surface: "test" });
  const { actorId, accessToken } = signIn("lin@example.com");
  const workspace = await client.createWorkspaceV1(names, accessToken);
  const place = [workspace.tenantId, workspace.id] as const;
  const put = (uri: string, bytes: Buffer) =>
    fetch(plane.baseUrl() + uri, { method: "PUT", headers: { "Content-Type": "image/png" }, body: bytes });
  return { plane, client, signIn, wait, direct, actorId, accessToken, workspace, place, put };
}

test("a picture that was uploaded is seen by whoever works with the person, and by nobody else", async () => {
  const { plane, client, signIn, direct, actorId, accessToken, workspace, place, put } = await start();
  const { uploadId, uploadUri } = await direct.authorizeAvatarUpload(...place, picture, accessToken);
  const commit = () => direct.commitAvatarUpload(...place, uploadId, { sha256: picture.sha256 }, accessToken);
  await expect(commit()).rejects.toMatchObject({ code: "FILE_UPLOAD_INCOMPLETE" });
  expect((await put(uploadUri, Buffer.from("another text"))).status).toBe(422);
  expect((await put(uploadUri, Buffer.from("much longer than told"))).status).toBe(413);
  expect((await put(uploadUri, content)).status).toBe(204);
  const avatar = await commit();
  // The response may have been lost.
  expect(await commit()).toEqual(avatar);
  expect((await put(uploadUri, content)).status).toBe(404);

  const profile = await client.updateWorkspaceProfileV1(workspace.id, '"1"', { avatar }, accessToken);
  expect(profile).toMatchObject({ avatar, workspaceVersion: 2 });

  // People are seen with it in their other workspaces too, also when the first one is gone.
  const second = await client.createWorkspaceV1({ ...names, slug: "second" }, accessToken);
  await client.deleteWorkspaceV1('"1"', workspace.id, accessToken);
  const colleague = signIn("colleague@example.com");
  joinWorkspace(plane, second.id, colleague.actorId, "VIEWER");
  const colleagues = await client.listWorkspaceMembersV1(second.id, colleague.accessToken);
  const fileId = colleagues.find((member) => member.actorId === actorId)?.avatarObjectId ?? "";
  const { contentUri } = await client.getFileContentV1(
    second.tenantId,
    second.id,
    fileId,
    colleague.accessToken,
  );
  const download = await fetch(plane.baseUrl() + contentUri);
  expect([download.headers.get("content-type"), await download.text()]).toEqual([
    "image/png",
    "RIFF0000WEBP",
  ]);

  const stranger = signIn("stranger@example.com");
  const own = await client.createWorkspaceV1(names, stranger.accessToken);
  await expect(
    client.getFileContentV1(own.tenantId, own.id, fileId, stranger.accessToken),
  ).rejects.toMatchObject({ code: "FILE_NOT_FOUND" });
  // Nor does somebody get to see it by calling it theirs.
  await expect(
    client.updateWorkspaceProfileV1(own.id, '"1"', { avatar }, stranger.accessToken),
  ).rejects.toMatchObject({ code: "FILE_NOT_FOUND" });
});

test("a text doesn't become a picture by its name", async () => {
  const { direct, accessToken, place, put } = await start();
  const text = Buffer.from("only a text");
  const told = { ...picture, length: text.length, sha256: hash("sha256", text) };
  const { uploadId, uploadUri } = await direct.authorizeAvatarUpload(...place, told, accessToken);
  expect((await put(uploadUri, text)).status).toBe(204);
  await expect(
    direct.commitAvatarUpload(...place, uploadId, { sha256: told.sha256 }, accessToken),
  ).rejects.toMatchObject({ code: "FILE_MEDIA_TYPE_DENIED" });
});

test("a signed URL is good for one file and for a while", async () => {
  const { wait, direct, accessToken, place, put } = await start();
  const one = await direct.authorizeAvatarUpload(...place, picture, accessToken);
  const other = await direct.authorizeAvatarUpload(...place, picture, accessToken);
  const forged = one.uploadUri.replace(one.uploadId, other.uploadId);
  const prolonged = one.uploadUri.replace(/end=\d/, "end=9");
  const statuses = [forged, prolonged].map(async (uri) => (await put(uri, content)).status);
  expect(await Promise.all(statuses)).toEqual([403, 403]);
  wait(11 * 60_000);
  expect((await put(one.uploadUri, content)).status).toBe(403);
});
