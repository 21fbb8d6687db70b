/*
 * Runs document previews against a test control plane with real uploads, and counts the stored
 * files to see what each preview left behind. `start` builds a workspace and the preview service
 * for its signed-in member; the tests then cover sharing, privacy and expiry, the spreadsheet
 * grid, and conversions that never finish.
 */
import { XLSX_MEDIA_TYPE } from "@corvane/client-sdk/files/documentPreview.ts";
import { parseFilePreviewGrant } from "@corvane/client-sdk/files/previewGrant.ts";
import { sampleWorkbook } from "@corvane/client-sdk/documents/testing/samples.ts";
import { expect, onTestFinished, test, vi } from "vitest";
import { cleanUpFiles } from "../../../platform/control-plane/files/files.ts";
import { startTestWorkspace } from "../../../platform/control-plane/testing/controlPlane.ts";
import { configureDesensitizationPreparation } from "../desensitization/gateway.ts";
import { chatFileSteps, uploadFile } from "../files/upload.ts";
import type { ScopeIdentity } from "../identity/workspaceScope.ts";
import { createDocumentPreviews } from "./documentPreviews.ts";
import { DesktopDocumentOfficeFrames } from "./officeFrames.ts";

// Waits between polls end at once, so the timeout case runs through all its attempts without
// delay.
vi.mock("../../shared/async/sleep.ts", () => ({ sleep: async () => undefined }));

/**
 * A stub given here replaces only the call that fetches the preview grant; the rest of the client
 * still talks to the plane.
 */
async function start(getFilePreviewV1?: () => Promise<{ status: "PENDING" }>) {
  const { plane, client, scope, addMember, wait } = await startTestWorkspace();
  const caller = { ...scope, bearer: scope.accessToken };
  const state = {
    authenticated: true,
    actorId: scope.actorId,
    currentWorkspaceId: scope.workspaceId,
    workspaces: [{ ...scope, id: scope.workspaceId }],
  };
  const previews = createDocumentPreviews({
    client: { ...client, ...(getFilePreviewV1 && { getFilePreviewV1 }) },
    baseUrl: plane.baseUrl(),
    fetchImpl: fetch,
    frames: new DesktopDocumentOfficeFrames(),
    identity: { status: async () => state, requireSession: async () => scope } as unknown as ScopeIdentity,
  });
  // The empty media type leaves the file name to say that this is an RTF document.
  const preview = (text: string, isExact = false) =>
    previews.previewWorkbenchDocument(
      scope.workspaceId,
      { bytes: Buffer.from(text), fileName: "a.rtf", mediaType: "" },
      isExact,
    );
  return {
    plane,
    client,
    caller,
    addMember,
    previews,
    preview,
    // Time moves on before the clean-up runs: 9 hours are passed as 32,400,000 ms.
    cleanUpAfter: (hours: number) => {
      wait(hours * 60 * 60_000);
      return cleanUpFiles(plane);
    },
    uploads: () => plane.sql.all`SELECT id FROM files`.length,
  };
}

test("previews that start together share one upload, and the copy is private and expires", async () => {
  const { plane, client, caller, addMember, previews, preview, uploads, cleanUpAfter } = await start();
  // How it is shown depends on the office program of this computer.
  const ready = { status: "ready", mediaType: "application/rtf" };
  // Neither call has finished when the other starts, so both use the same upload.
  expect(await Promise.all([preview("a"), preview("a")])).toMatchObject([ready, ready]);
  await preview("a");
  // One upload for the pair and one for the later call: a finished preview is not reused, even for
  // the same bytes.
  expect(uploads()).toBe(2);
  await expect(preview("")).rejects.toThrow("DESKTOP_WORKBENCH_PREVIEW_SIZE_INVALID");

  // The content is a single letter and the media type is empty, so the kind `IMAGE` below can only
  // come from the name.
  const id = await previews.uploadPreviewSource(caller, {
    bytes: Buffer.from("a"),
    fileName: "a.png",
    mediaType: "",
  });
  // Even an administrator of the same workspace is told that the file does not exist, which keeps
  // the copy private to its uploader.
  const { tenantId, workspaceId, accessToken } = addMember("ADMIN");
  expect(await previews.loadViewer(caller, id)).toMatchObject({ kind: "IMAGE" });
  await expect(client.getFilePreviewV1(tenantId, workspaceId, id, accessToken)).rejects.toThrow(
    "FILE_NOT_FOUND",
  );
  await expect(client.authorizeTaskDocumentPagesV1(tenantId, workspaceId, accessToken)).rejects.toThrow(
    "TASK_TOKEN_REQUIRED",
  );
  // The address names an existing document but carries no signature, so knowing an id is not
  // enough to open it.
  const unsigned = await fetch(
    `${plane.baseUrl()}/kkfileview/onlinePreview?url=${btoa(`/kkfileview/documents/${id}`)}`,
  );
  expect(unsigned.status).toBe(403);

  // A viewer lasts eight hours.
  await cleanUpAfter(9);
  // After 9 hours the two preview copies and the image source are all still stored; 16 hours
  // later, at 25 in total, they are gone.
  expect(uploads()).toBe(3);
  await cleanUpAfter(16);
  expect(uploads()).toBe(0);
});

test("a stored workbook is shown as its grid, without an office suite", async () => {
  const { client, caller, plane } = await start();
  const bytes = await sampleWorkbook();
  // Stored through the steps of a chat file, not as a preview copy, so the grant is requested for
  // an ordinary upload.
  const { id } = await uploadFile(
    { baseUrl: plane.baseUrl(), fetchImpl: fetch, codes: { uriInvalid: "URI", uploadFailed: "UPLOAD" } },
    { bytes, fileName: "sales.xlsx", mediaType: XLSX_MEDIA_TYPE },
    chatFileSteps(client, caller),
    { signal: new AbortController().signal, committing: () => undefined },
  );
  const grant = parseFilePreviewGrant(
    await client.getFilePreviewV1(caller.tenantId, caller.workspaceId, String(id), caller.bearer),
  );
  expect(grant).toMatchObject({ grant: { kind: "SPREADSHEET" } });
  // The `in` check is there for the type: without a grant, the assertion above has already failed.
  const viewer = "grant" in grant ? grant.grant.viewerUri : undefined;
  expect(await (await fetch(new URL(viewer ?? "", plane.baseUrl()))).text()).toContain('data-cvn-cell="A3"');
});

test("a preview waits for the conversion, and an exact one never uploads a file that redaction changed", async () => {
  // The conversion never completes. An ordinary preview then hands the waiting back to its caller,
  // while an exact one keeps polling until it gives up.
  const load = vi.fn(async () => ({ status: "PENDING" }) as const);
  const { preview, uploads } = await start(load);
  expect(await preview("a")).toEqual({ status: "pending", retryAfterMs: 3000 });
  await expect(preview("a", true)).rejects.toThrow("DESKTOP_DOCUMENT_PAGE_PREVIEW_TIMEOUT");
  // The count covers both previews above.
  expect(load).toHaveBeenCalledTimes(25);

  // Stands in for redaction by replacing the content "a" with "*", which an exact preview must not
  // show as the original.
  configureDesensitizationPreparation({
    prepare: async (_: unknown, file: object) => ({ ...file, bytes: Buffer.from("*") }),
  } as never);
  // This setting is shared by the whole module, so it is reset even when the test fails.
  onTestFinished(() => configureDesensitizationPreparation(undefined as never));
  await expect(preview("a", true)).rejects.toThrow("DESKTOP_DOCUMENT_PAGE_SOURCE_CHANGED");
  // Still the two uploads of the pending previews: the changed file was refused before anything
  // was sent.
  expect(uploads()).toBe(2);
});
