import { workspaceApi } from "@corvane/client-sdk/controlPlane/workspaceApi.ts";
import { expect, test, vi } from "vitest";
import { storeFile } from "../../files/fileStore.ts";
import { startTestWorkspace } from "../../testing/controlPlane.ts";
import { testAgent } from "../testing/workers.ts";
import { renderKnowledge } from "./retrieval.ts";
import { FILE_OWNER } from "./store.ts";

test("an employee knows what its documents say of a subject that only their names tell", async () => {
  const { plane, client, scope } = await startTestWorkspace();
  const { tenantId, workspaceId, accessToken: bearer } = scope;
  const api = workspaceApi(client, { tenantId, workspaceId, bearer });
  const { id } = await api.createDigitalEmployeeV1(testAgent("Ada"));
  async function add(product: string, power = "512 W") {
    const displayName = `Data sheet ${product}.md`;
    const content = Buffer.from(`# Power\n\nIt consumes ${power}.\n\n# Weight\n\n20 kg`);
    const file = { fileName: displayName, mediaType: "text/markdown", content };
    const { id: fileId } = await storeFile(plane, scope, { type: FILE_OWNER, id }, file);
    const access = { recallVisibility: "WORKSPACE", recallActorIds: [] } as const;
    await api.registerDigitalEmployeeKnowledgeSourceV1(id, { fileId, displayName, ...access });
  }
  for (const product of ["PX-370", "PX-390", "PX-380"]) await add(product);
  const ask = async (query: string) => {
    const { hits } = await api.testDigitalEmployeeKnowledgeRetrievalV1(id, { query, top_k: 8 });
    return hits.map(({ sourceName, content }) => `${sourceName}: ${content}`);
  };
  await vi.waitFor(async () => expect(await ask("consumes")).toHaveLength(3));
  expect((await ask("How much does the PX-380 consume?"))[0]).toBe(
    "Data sheet PX-380.md: It consumes 512 W.",
  );
  expect(await ask("bakery")).toEqual([]);
  // It has no excerpt then, but still its documents.
  expect(renderKnowledge(plane, scope, id, [scope.actorId], "What do you have?")).toContain(
    "Data sheet PX-370.md; Data sheet PX-390.md; Data sheet PX-380.md",
  );

  await add("PX-380", "490 W");
  await vi.waitFor(async () => expect(await ask("consumes")).toHaveLength(4));
  const known = renderKnowledge(plane, scope, id, [scope.actorId], "What does the PX-380 consume?");
  expect(known).toMatch(/, not the latest of 2 with this title\)\nIt consumes 512 W/);
  expect(known).toMatch(/, the latest of 2 with this title\)\nIt consumes 490 W/);
  expect(known).toMatch(/PX-370.md › Power\n\(stored on [\d-]{10}\)\nIt consumes/);
});
