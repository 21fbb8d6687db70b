import type { LoginSession } from "@corvane/client-sdk/controlPlane/operations/login.ts";
import { captureWebPage } from "@corvane/client-sdk/knowledge/captureWebPage.ts";
import { createKnowledgeCenterClient } from "@corvane/client-sdk/knowledge/client.ts";
import { PERSONAL_LIBRARY } from "@corvane/client-sdk/knowledge/records.ts";
import { PNG } from "pngjs";
import { expect, onTestFinished, test, vi } from "vitest";
import { startTestWorkspace } from "../../../../platform/control-plane/testing/controlPlane.ts";
import { KnowledgeCapture } from "../../../main/knowledge/capture/jobs.ts";
import { DesktopKnowledgeCenterService } from "../../../main/knowledge/service.ts";
import type { DesktopAuthState } from "../../../shared/identity/authState.ts";
import { captureWithShell } from "./captureWithShell.ts";
import { getFrom, pages } from "./testing/sites.ts";

const privacy = { desensitizationContextId: "draft:knowledge-a", desensitizationEnabled: false };

async function start(answers: Parameters<typeof pages>[0]) {
  const { plane, scope } = await startTestWorkspace();
  const { actorId, accessToken, tenantId, workspaceId } = scope;
  const openBrowser = () => Promise.reject(new Error("No page here needs one."));
  const capture = captureWithShell({ openBrowser }, await getFrom({ handler: pages(answers) }));
  const service = new DesktopKnowledgeCenterService(
    plane.baseUrl(),
    {
      status: async () =>
        ({
          authenticated: true,
          actorId,
          workspaces: [{ id: workspaceId, tenantId }],
        }) as unknown as DesktopAuthState,
      requireSession: async () => ({ actorId, sessionId: "login", accessToken }) as LoginSession,
    },
    Date.now,
    new KnowledgeCapture(undefined, capture),
  );
  onTestFinished(() => service.close());
  return createKnowledgeCenterClient({
    scope,
    transport: (resource, body) => service.request(workspaceId, resource, body),
    upload: async (file, libraryId, maintenance, _signal, given) =>
      service.upload(workspaceId, libraryId, maintenance, file.name, await file.bytes(), given),
  });
}

test("the address of a page becomes a document of a library, whose words are found", async () => {
  const client = await start({
    "/tea": `<main><h1>Growing tea</h1><p>Camellia sinensis likes acid soil. ${"It grows slowly. ".repeat(20)}</p>
      <img src="/leaf.png" alt="A leaf"></main>`,
    "/leaf.png": PNG.sync.write(new PNG({ width: 2, height: 2 })),
  });
  const target = { libraryId: PERSONAL_LIBRARY, maintenance: false };
  const onStatus = vi.fn();
  const { source, summary } = await captureWebPage(client, {
    ...target,
    url: "https://garden.example/tea",
    privacy,
    onStatus,
  });
  expect(summary).toMatchObject({ title: "Growing tea", warnings: [] });
  expect(onStatus.mock.lastCall).toMatchObject([{ state: "READY" }]);
  await client.api.importKnowledgeSources({
    ...target,
    folderId: null,
    submit: false,
    items: [{ sourceId: source.sourceId }],
  });
  await vi.waitFor(async () => {
    const { items } = await client.api.searchKnowledge({ query: "camellia" });
    expect(items.map(({ document }) => document.title)).toEqual(["Growing tea"]);
  });
});

test("a page that can't be captured says why, and a library that takes nothing is told at once", async () => {
  const client = await start({ "/robots.txt": "User-agent: *\nDisallow: /" });
  const capture = (url: string, libraryId = PERSONAL_LIBRARY as string) =>
    captureWebPage(client, { libraryId, maintenance: false, url, privacy });
  await expect(capture("https://garden.example/tea")).rejects.toThrow("robotsDenied");
  await expect(capture("http://192.168.0.1/")).rejects.toThrow("sourceAddressDenied");
  await expect(capture("https://garden.example/tea", crypto.randomUUID())).rejects.toThrow("notFound");
});
