import { createKnowledgeCenterClient } from "@corvane/client-sdk/knowledge/client.ts";
import { knowledgeCenterBase } from "@corvane/client-sdk/knowledge/resources.ts";
import { expect, test, vi } from "vitest";
import { startTestWorkspace } from "../../testing/controlPlane.ts";
import { createFlows, graphOf, nodeId, outputsOf, settled } from "./testing/flows.ts";

test("a library is searched and filled with the rights of whoever starts the run", async () => {
  const { plane, client, scope, addMember } = await startTestWorkspace();
  const base = plane.baseUrl() + knowledgeCenterBase(scope.tenantId, scope.workspaceId);
  const { api } = createKnowledgeCenterClient({
    scope,
    async transport(path, body) {
      const headers = { Authorization: `Bearer ${scope.accessToken}`, "Content-Type": "application/json" };
      const request = body === undefined ? {} : { method: "POST", body: JSON.stringify(body) };
      return (await fetch(`${base}/${path}`, { headers, ...request })).json() as unknown;
    },
    upload: () => Promise.reject(new Error("unused")),
  });
  const { id: knowledgeBaseId } = await api.createKnowledgeLibrary({
    name: "Harbour",
    description: "",
    visibility: "members",
    readerIds: [],
    editorIds: [],
    reviewerIds: [],
  });
  const { id: documentId } = await api.createKnowledgeDocument({
    libraryId: knowledgeBaseId,
    folderId: null,
    title: "Tides",
    text: "# High water\n\nThe spring tide reaches nine metres.",
    format: "md",
  });
  await vi.waitFor(async () =>
    expect((await api.getKnowledgeDocument(documentId)).processing).toBeUndefined(),
  );

  const flows = createFlows(client, scope);
  const steps = graphOf(
    {
      begin: ["start"],
      search: ["knowledge", { knowledgeBaseId, query: "How high is the {{input.what}}?" }],
      copy: ["file", { source: documentId, mode: "file" }],
      add: [
        "knowledge",
        {
          knowledgeBaseId,
          operation: "WRITE",
          sourceFileIds: [`{{upstream.${nodeId("copy")}.outputs.files}}`],
        },
      ],
    },
    [
      ["begin", "search"],
      ["begin", "copy"],
      ["copy", "add"],
    ],
  );
  const id = await flows.draw(steps);
  const run = await flows.start(id, { what: "spring tide" });
  expect(await settled(plane, run.id)).toBe("COMPLETED");
  const view = await flows.view(run.id);
  expect(outputsOf(view, "search")?.["out"]).toMatchObject([
    {
      title: "Tides",
      content: expect.stringContaining("nine metres"),
      source: { documentId, headingPath: ["High water"], libraryName: "Harbour" },
    },
  ]);
  expect(outputsOf(view, "add")).toMatchObject({ out: [{ title: "Tides.md" }] });
  expect((await api.listKnowledgeDocuments({ libraryId: knowledgeBaseId })).total).toBe(2);

  const stranger = createFlows(client, addMember("MEMBER"));
  const denied = await stranger.start(id, { what: "spring tide" });
  expect(await settled(plane, denied.id)).toBe("FAILED");
  const { nodes } = await stranger.view(denied.id);
  expect(nodes.find((node) => node.nodeId === nodeId("search"))?.errorMessage).toBe(
    "ORCHESTRATION_KNOWLEDGE_UNAVAILABLE",
  );
});
