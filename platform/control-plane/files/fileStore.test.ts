import { hash } from "node:crypto";
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { DatabaseSync } from "node:sqlite";
import { expect, onTestFinished, test } from "vitest";
import { createControlPlane } from "../controlPlane.ts";
import { controlPlaneModule } from "../module.ts";
import { provide } from "../services.ts";
import { databaseFile } from "../storage/database.ts";
import { startTestWorkspace } from "../testing/controlPlane.ts";
import { contentFolder, contentPath } from "./contentStore.ts";
import { cleanUpFiles } from "./files.ts";
import { contentGrant, findFile, storeFile } from "./fileStore.ts";
import { fileMigrations } from "./migrations.ts";
import { fileReferences } from "./owners.ts";

const content = Buffer.from("0123456789");
const request = { fileName: "a.txt", mediaType: "text/plain", length: 10, sha256: hash("sha256", content) };

async function start() {
  const attached = new Set<string>();
  const references = provide(fileReferences, () => ({
    isInUse: ({ id }) => attached.has(id),
    canRead: (_caller, { id }) => attached.has(id),
  }));
  const started = await startTestWorkspace([
    controlPlaneModule({ name: "test messages", provides: [references] }),
  ]);
  const { plane, scope } = started;
  const store = () =>
    storeFile(
      plane,
      scope,
      { type: "ACTOR", id: scope.actorId },
      { fileName: "a.txt", mediaType: "text/plain", content },
    );
  return { ...started, attached, store, place: [scope.tenantId, scope.workspaceId] as const };
}

test("a private file is read by others and safe from deletion only while something refers to it", async () => {
  const { plane, client, scope, place, store, attached, addMember, addWorkspace } = await start();
  const { id } = await store();
  const [admin, elsewhere] = [addMember("ADMIN").accessToken, await addWorkspace("other")];
  await expect(client.getFileContentV1(...place, id, admin)).rejects.toThrow("FILE_NOT_FOUND");
  attached.add(id);
  await client.getFileContentV1(...place, id, admin);
  await expect(
    client.getFileContentV1(elsewhere.tenantId, elsewhere.workspaceId, id, scope.accessToken),
  ).rejects.toThrow("FILE_NOT_FOUND");
  const remove = (version: number, token = scope.accessToken) =>
    client.deleteFileV1(...place, id, version, token);
  await expect(remove(1, admin)).rejects.toThrow("FILE_ACCESS_DENIED");
  await expect(remove(1)).rejects.toThrow("FILE_ATTACHMENT_IN_USE_CONFLICT");
  attached.clear();
  await expect(remove(2)).rejects.toThrow("VERSION_CONFLICT");
  await remove(1);
  expect(existsSync(contentPath(plane, id))).toBe(false);
});

test("downloads serve ranges", async () => {
  const { plane, store } = await start();
  const url = plane.baseUrl() + contentGrant(plane, await store()).contentUri;
  const cases = [
    ["bytes=2-4", 206, "bytes 2-4/10", "234"],
    ["bytes=8-", 206, "bytes 8-9/10", "89"],
    ["bytes=-3", 206, "bytes 7-9/10", "789"],
    ["bytes=9-99", 206, "bytes 9-9/10", "9"],
    ["bytes=0-1,4-5", 200, null, "0123456789"],
    ["bytes=10-", 416, "bytes */10", expect.stringContaining("FILE_RANGE_INVALID")],
  ] as const;
  for (const [range, ...expected] of cases) {
    const response = await fetch(url, { headers: { range } });
    expect([response.status, response.headers.get("content-range"), await response.text()]).toEqual(expected);
  }
});

test("oversized, wrong and abandoned uploads and deleted workspaces leave no bytes", async () => {
  const { plane, client, scope, place, store, wait, signIn } = await start();
  const authorize = (length: number) =>
    client.authorizeChatFileUploadV1(...place, { ...request, length }, scope.accessToken);
  await expect(authorize(2 ** 30)).rejects.toThrow("FILE_TOO_LARGE");
  const url = plane.baseUrl() + (await authorize(10)).uploadUri;
  const put = async (body: string) => (await fetch(url, { method: "PUT", body })).status;
  expect([await put("x".repeat(1_000_000)), await put("9876543210"), await put("0123456789")]).toEqual([
    413, 422, 204,
  ]);
  const { id } = await store();
  const onDisk = async () => {
    await cleanUpFiles(plane);
    return readdirSync(contentFolder(plane), { recursive: true }).filter((name) => name !== "incoming");
  };
  expect(await onDisk()).toHaveLength(2);
  wait(25 * 60 * 60_000);
  expect(await onDisk()).toEqual([id]);
  await client.deleteWorkspaceV1('"1"', scope.workspaceId, signIn("owner@example.com").accessToken);
  expect(await onDisk()).toEqual([]);
});

test("pictures that were stored in the database move to disk", async () => {
  const dataRoot = mkdtempSync(path.join(tmpdir(), "corvane-"));
  onTestFinished(() => rmSync(dataRoot, { recursive: true, force: true }));
  const old = new DatabaseSync(databaseFile(dataRoot), { enableForeignKeyConstraints: false });
  old.exec(`${fileMigrations["create-files"]};
    CREATE TABLE modules (name, migrations); INSERT INTO modules VALUES ('files', 1);
    INSERT INTO files VALUES ('old', 'tenant', NULL, NULL, 'a.png', 'image/png', 2, '', 1, 0, x'6869')`);
  old.close();
  const plane = createControlPlane({ dataRoot });
  onTestFinished(plane.close);
  expect(findFile(plane, "old")).toMatchObject({ ownerType: "AVATAR", length: 2 });
  expect(readFileSync(contentPath(plane, "old"), "utf8")).toBe("hi");
});
