/*
 * Exercises templates and bundle transfer through the client's workspace API, on a test workspace
 * that each of these tests starts for itself; the first test checks the built-in graphs directly.
 * Later steps of a test use ids and versions returned by earlier ones, so their order matters.
 * What others may see is checked by opening the API again as another member or in another
 * workspace.
 */
import { workspaceApi } from "@corvane/client-sdk/controlPlane/workspaceApi.ts";
import { newNodeConfiguration } from "@corvane/client-sdk/orchestrations/components/registry.ts";
import { validateOrchestrationGraph } from "@corvane/client-sdk/orchestrations/graphValidation.ts";
import type {
  OrchestrationBundle,
  TransferPreview,
  TransferResult,
} from "@corvane/client-sdk/orchestrations/productRecords.ts";
import { supportedLocales } from "@corvane/localization/locales.ts";
import { expect, test } from "vitest";
import { startTestWorkspace } from "../testing/controlPlane.ts";
import { systemTemplates } from "./systemTemplates.ts";

async function setUp() {
  const { client, scope, addMember, addWorkspace } = await startTestWorkspace();
  // Opens the API with the given member's own token, so that several members can act within one
  // test.
  const desktop = (member: typeof scope) => workspaceApi(client, { ...member, bearer: member.accessToken });
  return { owner: desktop(scope), desktop, addMember, addWorkspace };
}

test.each(supportedLocales)("system templates lack only what a workspace chooses (%s)", (locale) => {
  for (const { graph } of systemTemplates(locale)) {
    // Turns a problem into text such as "REQUIRED modelId", so that one pattern can take out the
    // two expected gaps. Any other missing field, or another code on these two, still fails.
    const problems = validateOrchestrationGraph(graph).map(({ code, path }) => `${code} ${path}`);
    expect(problems.filter((problem) => !/^REQUIRED (?:modelId|member_id)$/.test(problem))).toEqual([]);
  }
});

test("an orchestration becomes a template, and an orchestration is made from it with nodes of its own", async () => {
  const { owner, desktop, addMember } = await setUp();
  // System templates lead the list, so a page of one holds the web page summary, whose first step
  // is labelled Input in English.
  const [system] = (await owner.loadOrchestrationTemplatePage("en-US", { page: 1, pageSize: 1 })).items;
  const basics = { name: "Mine", description: "" };
  const { id, version } = await owner.createOrchestrationFromTemplate(
    system?.templateVersionId ?? "",
    basics,
  );
  const { definition } = await owner.loadOrchestrationDetail(id);
  expect(definition.nodes).toHaveLength(system?.nodeCount ?? 0);
  expect(definition.nodes[0]?.config["label"]).toBe("Input");
  // The template's node ids are fixed, so a copy that kept them would share ids with each other
  // copy.
  expect(definition.nodes[0]?.id).not.toBe(system?.graph.nodes[0]?.id);
  expect(validateOrchestrationGraph(definition).every(({ code }) => code === "REQUIRED")).toBe(true);

  const draft = { name: "Saved", description: "", category: "Ours", visibleToWorkspace: false };
  // The version must be the source's current one, or the template is refused with a conflict.
  const saved = { orchestrationId: id, definitionVersion: version, ...draft };
  await owner.createOrchestrationTemplate(saved);
  const page = { page: 1, pageSize: 100, scope: "WORKSPACE" } as const;
  const [template] = (await owner.loadOrchestrationTemplatePage("en-US", page)).items;
  expect(template).toMatchObject({ name: "Saved", ownedByCurrentActor: true, sourceChanged: false });
  const colleague = desktop(addMember("MEMBER"));
  expect(await colleague.loadOrchestrationTemplatePage("en-US", page)).toMatchObject({ total: 0 });
  // Knowing the version id doesn't help: a private template answers others as if it didn't exist.
  await expect(
    colleague.createOrchestrationFromTemplate(template?.templateVersionId ?? "", basics),
  ).rejects.toMatchObject({ code: "ORCHESTRATION_TEMPLATE_NOT_FOUND" });
});

test("an administrator's form of a system template stands in its place until it is restored", async () => {
  const { owner } = await setUp();
  // Reads the top of the list each time, so a form that landed elsewhere in it would be noticed.
  const first = async () =>
    (await owner.loadOrchestrationTemplatePage("en-US", { page: 1, pageSize: 1 })).items[0];
  const original = await first();
  const id = original?.id ?? "";
  const edited = await owner.editSystemOrchestrationTemplate(id, { name: "Ours", description: "" });
  // The id stays the system template's, while definitionId names the orchestration made for
  // editing.
  expect(await first()).toMatchObject({ id, name: "Ours", scope: "SYSTEM", definitionId: edited.id });
  await owner.restoreSystemOrchestrationTemplate(id);
  // Compares the whole template, so nothing of the edited form may remain.
  expect(await first()).toEqual(original);
});

test("a bundle holds no secret, and brings its references along or leaves them open", async () => {
  const { owner, desktop, addWorkspace } = await setUp();
  // Makes an orchestration with a single node. The tag names version 1, the one expected of an
  // orchestration just created.
  const create = async (name: string, componentKey: string, config: object) => {
    const { id } = (await owner.createOrchestrationV1({ name, description: "" })) as { id: string };
    const node = {
      id: crypto.randomUUID(),
      componentKey,
      position: { x: 0, y: 0 },
      config: { ...newNodeConfiguration(componentKey), ...config },
      frozen: false,
      minimized: false,
    };
    await owner.applyOrchestrationGraphV1(id, '"1"', { command: { type: "ADD_NODE", node } });
    return id;
  };
  // Puts the same value in a header, a request parameter and the reference field, so that the
  // export has to clear all three.
  const called = await create("Called", "native.http-request", {
    headers: { Authorization: "Bearer s3cret", constructor2: "x" },
    requestParameters: [{ name: "X-Api-Key", value: "s3cret" }],
    authReference: "s3cret",
  });
  const caller = await create("Caller", "native.orchestration", { orchestration_id: called });
  const agent = await create("Agent", "native.ai-worker", { agent_id: crypto.randomUUID() });
  // The order of the ids matters below: created[0] is the caller, created[1] the called one and
  // created[2] the one with the agent.
  const bundle = (await owner.transferOrchestrations({
    operation: "EXPORT",
    ids: [caller, called, agent],
  })) as OrchestrationBundle;
  expect(JSON.stringify(bundle)).not.toContain("s3cret");

  const other = desktop(await addWorkspace("other"));
  const sent = { ...bundle };
  const preview = (await other.transferOrchestrations({
    operation: "PREVIEW",
    bundle: sent,
  })) as TransferPreview;
  // The called orchestration counts as not available although the bundle brings it along. The
  // lists must also be equally long, so the HTTP request may add no entry.
  expect(preview.dependencies).toMatchObject([
    { type: "orchestration", originalId: called, sourceId: caller, available: false },
    { type: "agent", sourceId: agent, available: false },
  ]);
  const { created } = (await other.transferOrchestrations({
    operation: "IMPORT",
    bundle: sent,
  })) as TransferResult;
  const configOf = async (index: number) => {
    const { definition } = await other.loadOrchestrationDetail(created[index]?.id ?? "");
    return definition.nodes[0]?.config;
  };
  // The reference must follow to the imported copy. The agent isn't in the bundle, so its field is
  // emptied and doesn't keep an id from the first workspace.
  expect(await configOf(0)).toMatchObject({ orchestration_id: created[1]?.id });
  expect(await configOf(2)).toMatchObject({ agent_id: "" });

  // The older file form nests the graph under data and names the type without the native prefix.
  const flow = { data: { nodes: [{ id: "a", type: "note", position: { x: 1, y: 2 } }], edges: [] } };
  expect(await other.transferOrchestrations({ operation: "PREVIEW", legacyFile: flow })).toMatchObject({
    bundle: { items: [{ nodes: [{ componentKey: "native.note" }] }] },
  });
  // Covers a bundle with nothing in it, one of an unknown format and one whose edge lacks its
  // fields.
  for (const broken of [
    {},
    { ...sent, format: "x" },
    { ...sent, items: [{ ...sent.items[0], edges: [{}] }] },
  ])
    await expect(other.transferOrchestrations({ operation: "IMPORT", bundle: broken })).rejects.toMatchObject(
      { code: "ORCHESTRATION_TRANSFER_BUNDLE_INVALID" },
    );
});
