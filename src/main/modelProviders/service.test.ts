/*
 * Runs the desktop's model provider service against a real control plane and a local provider
 * server. It checks what passes between them: configurations, keys, references to models, speech,
 * file jobs and generated pictures. setUp builds a new set of these for each test, so tests share
 * no state, but the steps inside a test build on one another, and versions rise with each change.
 * Some steps go around the service, with the client or a plain fetch, to see what the server
 * itself enforces and what a member gets.
 */
import { randomUUID } from "node:crypto";
import { readFile } from "node:fs/promises";
import { modelGatewayUrl } from "@corvane/client-sdk/controlPlane/operations/models.ts";
import { FIXED_BASE_URLS } from "@corvane/client-sdk/modelProviders/catalog.ts";
import { parseCustomConnections } from "@corvane/client-sdk/modelProviders/customConnections.ts";
import { workspaceApi } from "@corvane/client-sdk/controlPlane/workspaceApi.ts";
import type { OrchestrationDefinition } from "@corvane/client-sdk/orchestrations/graph.ts";
import { parseModelReferenceConflict } from "@corvane/client-sdk/modelProviders/references.ts";
import { createCanvas } from "@napi-rs/canvas";
import { expect, onTestFinished, test, vi } from "vitest";
import { storeFile } from "../../../platform/control-plane/files/fileStore.ts";
import {
  startProviderServer,
  TEST_IMAGE,
  TEST_PROVIDER_KEY,
} from "../../../platform/control-plane/models/testing/providerServer.ts";
import { joinWorkspace } from "../../../platform/control-plane/workspaces/membership.ts";
import { DesktopMediaGenerationService } from "../../host/modelProviders/mediaGeneration.ts";
import { temporaryFolder } from "../../host/testing/temporaryFolder.ts";
import type { SignedInState } from "../../shared/identity/authState.ts";
import type { ModelProviderConfigurationInput } from "../../shared/modelProviders/types.ts";
import { testDesktops } from "../identity/auth/testing/desktops.ts";
import { createDesktopModelProviderService } from "./service.ts";

/** The service, a real control plane and a provider, with an owner and a plain member. */
async function setUp() {
  const { plane, client, signIn, signedIn } = await testDesktops();
  const desktop = await signedIn("lin@example.com");
  const state = (await desktop.createWorkspace({
    name: "Team",
    slug: "team",
    workItemPrefix: "TEAM",
  })) as SignedInState;
  // The empty defaults satisfy the types; a workspace was created just above.
  const { id: workspaceId = "", tenantId = "" } = state.workspaces[0] ?? {};
  const member = signIn("wu@example.com");
  // Joins the member directly on the control plane, without an invitation.
  joinWorkspace(plane, workspaceId, member.actorId, "MEMBER");
  const server = await startProviderServer(["swift", "deep", "text-embedding-1"]);
  // Registered straight after the start, so the server is closed even if a later step fails.
  onTestFinished(server[Symbol.dispose]);
  const service = createDesktopModelProviderService(client, desktop, undefined, plane.baseUrl());
  // A form that is complete for a chat provider. It carries the key, so a test about a stored key
  // has to clear credential itself. With an empty models list, the saved list holds just the
  // modelId.
  const input = (more?: Partial<ModelProviderConfigurationInput>): ModelProviderConfigurationInput => ({
    credential: TEST_PROVIDER_KEY,
    baseUrl: server.baseUrl,
    modelId: "swift",
    models: [],
    disabledModels: [],
    isDefault: true,
    enabled: true,
    ...more,
  });
  // Calls the gateway as the plain member and without the desktop service, so the status shows
  // what the server allows.
  const chatAsMember = (provider: string, model: string) =>
    fetch(modelGatewayUrl(plane.baseUrl(), { tenantId, workspaceId, provider }), {
      method: "POST",
      headers: { authorization: `Bearer ${member.accessToken}`, "content-type": "application/json" },
      body: JSON.stringify({ model, messages: [] }),
    });
  // Puts a file in the store under the owner's account and returns its id, which is how the speech
  // and analysis requests name a file.
  const upload = async (fileName: string, mediaType: string, content: Uint8Array) => {
    const owner = { type: "ACTOR", id: state.actorId };
    return (
      await storeFile(plane, { tenantId, workspaceId, actorId: state.actorId }, owner, {
        fileName,
        mediaType,
        content,
      })
    ).id;
  };
  return {
    plane,
    client,
    signIn,
    desktop,
    state,
    tenantId,
    workspaceId,
    member,
    server,
    service,
    input,
    chatAsMember,
    upload,
  };
}

test("a saved provider serves members at once, and its key is neither stored in the clear nor returned", async () => {
  const { plane, workspaceId, service, input, chatAsMember, server } = await setUp();
  // Nothing is stored yet, so an empty credential has no saved key to stand for.
  await expect(service.configure(workspaceId, "QWEN", input({ credential: "" }))).rejects.toThrow(
    "DESKTOP_MODEL_PROVIDER_CREDENTIAL_REQUIRED",
  );
  // With neither a model nor a list, the models are taken from the provider. It offers swift, deep
  // and text-embedding-1; the embedding model is left out, and the list comes back sorted while
  // swift becomes the default. The lower-case provider name is accepted too.
  const saved = await service.configure(workspaceId, "qwen", input({ modelId: "" }));
  expect(saved).toMatchObject({
    provider: "QWEN",
    version: 1,
    models: ["deep", "swift"],
    modelId: "swift",
    credentialHint: "••••cdef",
  });
  // An empty credential now keeps the stored key, which the chat below proves by getting an
  // answer.
  await service.configure(workspaceId, "QWEN", input({ credential: "", modelId: "deep" }));
  expect(await service.available(workspaceId)).toMatchObject([
    { provider: "QWEN", defaultModel: "deep", isDefault: true },
  ]);
  expect(await (await chatAsMember("QWEN", "deep")).text()).toContain("Hello from deep.");
  // Looks for the key in all three places where it could show up: the returned list, the stored
  // configurations and the events.
  const everything = [
    await service.list(workspaceId),
    plane.sql.all`SELECT * FROM model_configurations`,
    plane.sql.all`SELECT * FROM events`,
  ];
  expect(JSON.stringify(everything)).not.toContain(TEST_PROVIDER_KEY);

  await service.setModelEnabled(workspaceId, "QWEN", "swift", false);
  // A model that is switched off looks to a member like one that does not exist.
  expect((await chatAsMember("QWEN", "swift")).status).toBe(404);
  await service.configure(workspaceId, "CUSTOM", input({ baseUrl: server.baseUrl }));
  // QWEN reaches version 4 by two saves, the switch of one model, and the loss of its default to
  // CUSTOM, which counts as a change of its own.
  expect(
    (await service.list(workspaceId)).map(({ provider, isDefault, version }) => [
      provider,
      isDefault,
      version,
    ]),
  ).toEqual([
    ["QWEN", false, 4],
    ["CUSTOM", true, 1],
  ]);
});

test("the server refuses members, stale versions and another provider's key", async () => {
  const { client, desktop, tenantId, workspaceId, member, service, input, server } = await setUp();
  await service.configure(workspaceId, "QWEN", input());
  // The client is used directly from here, because the service does not let a caller choose the
  // version tag or the token.
  const token = await desktop.loadAccessToken();
  const [stored] = await client.listModelProvidersByCapabilityV1(tenantId, workspaceId, "CHAT", token);
  const request = {
    credentialReference: stored?.credentialReference ?? "",
    settings: { baseUrl: server.baseUrl, modelId: "swift" },
    isDefault: true,
    enabled: true,
  };
  // The tag names the version that the caller believes is stored, in quotes like an HTTP entity
  // tag; "0" stands for a provider that has not been saved.
  const save = (provider: string, tag: string, bearer: string) =>
    client.configureModelProviderCapabilityV1(tenantId, workspaceId, "CHAT", provider, tag, request, bearer);
  // The tag is right for the stored version, which leaves the role as the reason for the refusal.
  await expect(save("QWEN", '"1"', member.accessToken)).rejects.toThrow("WORKSPACE_ROLE_DENIED");
  // QWEN is already at version 1, so "0" is out of date.
  await expect(save("QWEN", '"0"', token)).rejects.toThrow("MODEL_PROVIDER_VERSION_CONFLICT");
  // CUSTOM has not been saved, so "0" fits here, and what is refused is the reference that belongs
  // to QWEN.
  await expect(save("CUSTOM", '"0"', token)).rejects.toThrow("MODEL_PROVIDER_CREDENTIAL_REQUIRED");
  // Here the address of the test server is the reason given, not the borrowed reference.
  await expect(save("OPENAI", '"0"', token)).rejects.toThrow("MODEL_PROVIDER_BASE_URL_DENIED");
  // A random id names a workspace that the user does not belong to.
  await expect(service.available(randomUUID())).rejects.toThrow(
    "DESKTOP_MODEL_PROVIDER_WORKSPACE_SCOPE_DENIED",
  );
});

test("a stored key is sent only to the server that it was entered for", async () => {
  const { workspaceId, service, input, server } = await setUp();
  const elsewhere = await startProviderServer();
  onTestFinished(elsewhere[Symbol.dispose]);
  // Shared by the two speech rows, which start from a streaming address.
  const stream = { speechMode: "STREAMING" } as const;
  const mode = (baseUrl: string) => ({ enabled: false, modelId: "swift", baseUrl, language: "" });
  // A row holds the provider, the capability, the saved form, a change that moves the address to
  // another server, and a change that stays on the same one. A slash at the end, another path, or
  // the batch address in place of the streaming address all count as the same server.
  const cases = [
    ["QWEN", "CHAT", {}, { baseUrl: elsewhere.baseUrl }, { baseUrl: `${server.baseUrl}/` }],
    [
      "CUSTOM",
      "WEB_SEARCH",
      { baseUrl: server.origin, webSearchProtocol: "TAVILY", customConnectionId: "a" },
      { baseUrl: elsewhere.origin },
      { baseUrl: `${server.origin}/search` },
    ],
    ["CUSTOM", "VISUAL", { models: ["swift"] }, { baseUrl: elsewhere.baseUrl }, {}],
    [
      "CUSTOM",
      "SPEECH",
      { ...stream, baseUrl: server.speechStreamUrl },
      { baseUrl: elsewhere.speechStreamUrl },
      { speechMode: "BATCH", baseUrl: server.baseUrl },
    ],
    [
      "CUSTOM",
      "SPEECH",
      { ...stream, baseUrl: server.speechStreamUrl },
      // Switched off, but the next save could switch it on.
      { speechModeConfigurations: JSON.stringify({ BATCH: mode(elsewhere.baseUrl) }) },
      { speechModeConfigurations: JSON.stringify({ BATCH: mode(server.baseUrl) }) },
    ],
  ] as const;
  for (const [provider, capability, saved, moved, kept] of cases) {
    const form = (more: object) => input({ ...saved, ...more } as never);
    // The form carries a key, so this save also replaces what an earlier row left behind for the
    // same provider and capability, as with the two speech rows.
    await service.configure(workspaceId, provider, form({}), capability);
    // Both calls are tried, because a test of a draft sends the key out just as a saved
    // configuration would.
    for (const call of ["testDraft", "configure"] as const) {
      const change = (more: object) =>
        service[call](workspaceId, provider, form({ credential: "", ...more }), capability);
      // The empty credential asks for the stored key, and the new address is what makes that a
      // refusal. The change that stays on the server comes second, so it also shows that the
      // refusal left the stored key usable.
      await expect(change(moved)).rejects.toThrow("MODEL_PROVIDER_CREDENTIAL_ADDRESS_CHANGED");
      await change(kept);
    }
    // The same move is accepted when the key is entered again.
    await service.configure(workspaceId, provider, form(moved), capability);
  }
  // Checked after all rows, so it covers the refused calls and the accepted moves alike: none of
  // them contacted the other server.
  expect(elsewhere.requests).toEqual([]);
});

test("members learn which search services are on, and when one gets another key", async () => {
  const { client, workspaceId, tenantId, member, service, input, server } = await setUp();
  const search = { webSearchProtocol: "TAVILY", customConnectionId: "own", baseUrl: server.origin } as const;
  await service.configure(workspaceId, "CUSTOM", input(search), "WEB_SEARCH");
  await service.configure(
    workspaceId,
    "BRAVE",
    input({ baseUrl: FIXED_BASE_URLS.BRAVE, modelId: "" }),
    "WEB_SEARCH",
  );
  // Read with the member's token, since this is the list that members work from.
  const services = () => client.listWebSearchServicesV1(tenantId, workspaceId, member.accessToken);
  // Sorted, so the test does not depend on the order of the services.
  const on = async () => (await services()).flatMap(({ id, enabled }) => (enabled ? id : [])).toSorted();
  expect(await on()).toEqual(["BRAVE", "own"]);
  // Members are not told the address of a service; any that came with an endpoint would remain in
  // this list.
  expect((await services()).filter(({ endpoint }) => endpoint)).toEqual([]);
  const before = await services();
  // On another computer, which must not take the key from the first.
  await service.configure(workspaceId, "CUSTOM", input(search), "WEB_SEARCH");
  // Entering the same key again leaves the credential reference as it was, so other computers see
  // no change.
  expect(await services()).toEqual(before);
  const again = { ...input(search), credential: "sk-another" };
  await service.configure(workspaceId, "CUSTOM", again, "WEB_SEARCH");
  // Picks the services whose reference was not there before. The new key gives "own" another
  // reference, while that of BRAVE stays.
  const changed = (await services()).filter(
    ({ credentialReference }) => !before.some((each) => each.credentialReference === credentialReference),
  );
  expect(changed.map(({ id }) => id)).toEqual(["own"]);
  // Switches off the CUSTOM provider as a whole, and its connection goes with it.
  await service.setEnabled(workspaceId, "CUSTOM", false, "WEB_SEARCH");
  expect(await on()).toEqual(["BRAVE"]);
  await service.deleteProvider(workspaceId, "BRAVE", "WEB_SEARCH");
  // A service that is switched off is still listed; a deleted one is not.
  expect((await service.searchServices(workspaceId)).map(({ id }) => id)).toEqual(["own"]);
});

test("a connection test reports what is wrong", async () => {
  const { workspaceId, service, input, server } = await setUp();
  // A row holds the capability, the change to the default form and the expected message. In the
  // row with a path of /home the server does answer, but not as a provider would, which is told
  // apart from no answer at all.
  const cases = [
    ["CHAT", {}, "OK"],
    ["CHAT", { credential: "sk-wrong" }, "MODEL_PROVIDER_AUTHENTICATION_FAILED: HTTP 401"],
    ["CHAT", { baseUrl: "http://127.0.0.1:1" }, "MODEL_PROVIDER_UNREACHABLE"],
    ["CHAT", { baseUrl: `${server.origin}/home` }, "MODEL_PROVIDER_UNEXPECTED_RESPONSE"],
    ["CHAT", { modelId: "other" }, "MODEL_PROVIDER_MODEL_NOT_AVAILABLE: HTTP 404"],
    ["EMBEDDING", {}, "OK"],
    ["RERANK", {}, "OK"],
    ["VISUAL", { modelId: "other" }, "MODEL_PROVIDER_MODEL_NOT_AVAILABLE"],
    [
      "WEB_SEARCH",
      { baseUrl: server.origin, modelId: "", webSearchProtocol: "TAVILY", customConnectionId: "a" },
      "OK",
    ],
    ["SPEECH", { speechMode: "BATCH" }, "OK"],
    ["SPEECH", { baseUrl: server.speechStreamUrl }, "OK"],
    [
      "SPEECH",
      { baseUrl: server.speechStreamUrl, credential: "sk-wrong" },
      "MODEL_PROVIDER_AUTHENTICATION_FAILED: HTTP 401",
    ],
  ] as const;
  // The drafts can be tested side by side because each carries its own key and address and nothing
  // is saved.
  const results = await Promise.all(
    cases.map(([capability, more]) =>
      service.testDraft(workspaceId, "CUSTOM", input(more) as never, capability),
    ),
  );
  // A failed test comes back as a result with available set to false and is not thrown, so
  // Promise.all gets through all rows. "OK" is the one message that goes with true.
  expect(results.map(({ message, available }) => [message, available])).toEqual(
    cases.map(([, , message]) => [message, message === "OK"]),
  );
});

test("custom connections are joined, synchronised one by one, and protected while in use", async () => {
  const { workspaceId, service, input, server, chatAsMember } = await setUp();
  // Uses the id as the connection's name too. Each call saves one connection into the same CUSTOM
  // provider.
  const save = (id: string, more?: Partial<ModelProviderConfigurationInput>) =>
    service.configure(
      workspaceId,
      "CUSTOM",
      input({ customConnectionId: id, customConnectionName: id, ...more }),
    );
  await save("a");
  // Saves the second connection and at the same time makes its model the workspace's utility
  // model, which is the reference that later blocks its removal.
  const saved = await save("b", {
    modelId: "deep",
    workspaceUtilityProvider: "CUSTOM",
    workspaceUtilityModel: "cvn-custom@b@deep",
  });
  // The models of both connections are joined, each with its connection's id in front. The default
  // stays with the first connection, although this form asked for deep.
  expect(saved).toMatchObject({
    models: ["cvn-custom@a@swift", "cvn-custom@b@deep"],
    modelId: "cvn-custom@a@swift",
  });
  expect(await (await chatAsMember("CUSTOM", "cvn-custom@b@deep")).text()).toContain("Hello from deep.");
  // Connection b was saved second, hence index 1. What is read here is the reference to its stored
  // key, not the key.
  const credential = parseCustomConnections(saved.customConnections)[1]?.credentialReference ?? "";
  // A stored reference is accepted in place of a key as long as the address is the one it was
  // saved for.
  expect(
    await service.testDraft(workspaceId, "CUSTOM", { credential, baseUrl: server.baseUrl, modelId: "deep" }),
  ).toMatchObject({ available: true });
  // The same reference with another address is refused before anything is sent there.
  const elsewhere = { credential, baseUrl: "https://other.example", modelId: "deep" };
  await expect(service.testDraft(workspaceId, "CUSTOM", elsewhere)).rejects.toThrow(
    "MODEL_PROVIDER_CREDENTIAL_ADDRESS_CHANGED",
  );

  // The server offers swift and deep, but a was saved with swift alone. The result lists the
  // models of a and not those of b, and the newly found deep starts out disabled.
  const synced = await service.syncModels(workspaceId, "CUSTOM", [], "a");
  expect(synced).toMatchObject({
    models: ["cvn-custom@a@deep", "cvn-custom@a@swift"],
    configuration: { disabledModels: ["cvn-custom@a@deep"] },
  });

  // Removing a connection is a save of the provider with the operation DELETE, and it names the
  // stored key by its reference.
  const remove = () => save("b", { credential, customConnectionOperation: "DELETE" });
  // The conflict travels in the message of the thrown error, so the message is caught and parsed.
  const conflict = parseModelReferenceConflict(await remove().catch((failure: Error) => failure.message));
  expect(conflict).toMatchObject({
    conflictType: "CONNECTION_DELETE",
    references: [{ type: "PURPOSE", name: "WORKSPACE_UTILITY" }],
  });
  // Deleting the whole provider meets the same reference, but reports it as a returned value and
  // does not throw.
  expect(await service.deleteProvider(workspaceId, "CUSTOM")).toMatchObject({ kind: "conflict" });
  const replaced = service.replaceReferences(
    workspaceId,
    conflict?.sourceConfigurationId ?? "",
    "cvn-custom@b@deep",
    "CUSTOM",
    "cvn-custom@a@swift",
  );
  // One reference pointed at the model: the utility purpose.
  expect(await replaced).toEqual({ updatedCount: 1 });
  // Nothing uses b any more, so the removal that failed above now succeeds, and only the models of
  // a remain.
  expect((await remove()).models).toEqual(["cvn-custom@a@deep", "cvn-custom@a@swift"]);
  expect(await service.resolvePurpose(workspaceId, "WORKSPACE_UTILITY")).toEqual({
    provider: "CUSTOM",
    model: "cvn-custom@a@swift",
  });
  // No save in this test names a model for vision, so that purpose cannot be resolved.
  await expect(service.resolvePurpose(workspaceId, "WORKSPACE_VISION")).rejects.toThrow(
    "MODEL_PURPOSE_VISION_NOT_AVAILABLE",
  );
});

test("a model that only an orchestration runs on is replaced there, published versions included", async () => {
  const { client, signIn, tenantId, workspaceId, service, input } = await setUp();
  await service.configure(workspaceId, "QWEN", input());
  // The connection whose model will take over from QWEN.
  await service.configure(
    workspaceId,
    "CUSTOM",
    input({ customConnectionId: "a", customConnectionName: "a" }),
  );
  // Signing in again gives the test a token of the owner for calls that the service does not
  // offer.
  const { accessToken: bearer } = signIn("lin@example.com");
  const api = workspaceApi(client, { tenantId, workspaceId, bearer });
  const { id } = (await api.createOrchestrationV1({
    name: "Sum up",
    description: "",
  })) as OrchestrationDefinition;
  // Builds a node with the fields that the graph requires; the tests care about the component and
  // its config.
  const node = (name: string, config: object) => ({
    id: randomUUID(),
    componentKey: `native.${name}`,
    position: { x: 0, y: 0 },
    config: { ...config },
    frozen: false,
    minimized: false,
  });
  const messages = [{ role: "user", content: "Hello" }];
  // A node names its model as the provider and the model with a space between them.
  const [start, model, end] = [
    node("start", {}),
    node("llm", { modelId: "QWEN swift", messages }),
    node("end", {}),
  ] as const;
  const link = (source: string, sourcePort: string, target: string) => ({
    id: randomUUID(),
    sourceNodeId: source,
    sourcePort,
    targetNodeId: target,
    targetPort: "in",
  });
  const edges = [link(start.id, "out", model.id), link(model.id, "text", end.id)];
  // The new orchestration is at version 1. The nodes come before the edges in the batch, since an
  // edge refers to its nodes by id.
  const { version } = await api.applyOrchestrationGraphMutationBatch(id, {
    expectedVersion: 1,
    commandId: randomUUID(),
    atomicHistory: true,
    commands: [
      ...[start, model, end].map((each) => ({ type: "ADD_NODE", node: each }) as const),
      ...edges.map((edge) => ({ type: "ADD_EDGE", edge }) as const),
    ],
  });
  // Publishes the version that the batch produced, so from here on both the draft and a published
  // version run on the model.
  await api.publishOrchestrationV1(id, `"${version}"`);

  const blocked = await service.deleteProvider(workspaceId, "QWEN");
  expect(blocked).toMatchObject({
    kind: "conflict",
    conflict: { references: [{ id, type: "ORCHESTRATION", name: "Sum up", model: "swift" }] },
  });
  // The check of kind narrows the result to the variant that has a conflict; the empty text covers
  // the other one for the types.
  const sourceId = (blocked.kind === "conflict" && blocked.conflict.sourceConfigurationId) || "";
  const target = "cvn-custom@a@swift";
  await service.replaceReferences(workspaceId, sourceId, "swift", "CUSTOM", target);
  expect(await service.deleteProvider(workspaceId, "QWEN")).not.toMatchObject({ kind: "conflict" });
  const { definition, summary } = await api.loadOrchestrationDetail(id);
  // The node now names the new provider and model in the same form, with a space between them.
  expect(definition.nodes.map(({ config }) => config["modelId"])).toContain(`CUSTOM ${target}`);
  // The draft was rewritten. If the published version had kept the old model, the two would differ
  // and this would be true.
  expect(summary.hasUnpublishedChanges).toBe(false);
});

test("a usage permission holds at the gateway, and neither it nor a sync strands what uses the model", async () => {
  const { client, tenantId, workspaceId, member, server, service, input, chatAsMember } = await setUp();
  // An empty modelId takes both chat models from the provider, and deep is put to use for the
  // evaluation of memories.
  await service.configure(
    workspaceId,
    "QWEN",
    input({ modelId: "", memoryEvaluationProvider: "QWEN", memoryEvaluationModel: "deep" }),
  );
  // The provider stops offering deep, so a plain sync would remove a model that is in use, and it
  // is refused.
  server.models = ["swift"];
  await expect(service.syncModels(workspaceId, "QWEN", [])).rejects.toThrow("MODEL_SYNC");
  // With true as the last argument the sync goes through and deep stays in the list, although the
  // provider no longer offers it.
  expect((await service.syncModels(workspaceId, "QWEN", [], "", "", true)).models).toEqual(["deep", "swift"]);
  server.models = ["swift", "deep"];

  // Version 0 means that no permission has been saved for the model yet.
  const permission = { scope: "ADMIN_ONLY", memberIds: [], version: 0 } as const;
  const save = (next: Parameters<typeof service.usagePermission>[0]["permission"]) =>
    service.usagePermission({
      workspaceId,
      provider: "QWEN",
      capability: "CHAT",
      modelId: "deep",
      intent: "save",
      permission: next,
      page: 1,
      limit: 10,
      locale: "en-US",
    });
  // Limiting deep to administrators conflicts with its use for memories, and the answer is an
  // error value that carries the conflict.
  const blocked = await save(permission);
  const sourceId = (blocked.kind === "error" && blocked.conflict.sourceConfigurationId) || "";
  // Moves that use to swift. The permission is passed along but not saved by this call, since the
  // next save still succeeds from version 0.
  await service.replaceReferences(workspaceId, sourceId, "deep", "QWEN", "swift", undefined, {
    permission,
    excludedReferenceIds: [],
  });
  expect(await save(permission)).toMatchObject({ kind: "success", permission: { version: 1 } });
  // The permission is at version 1 now, so repeating the save with version 0 is out of date.
  await expect(save(permission)).rejects.toThrow("VERSION_CONFLICT");
  // The way back is closed: deep is limited by its permission and cannot become the target of a
  // replacement.
  await expect(service.replaceReferences(workspaceId, sourceId, "swift", "QWEN", "deep")).rejects.toThrow(
    "TARGET_USAGE_DENIED",
  );

  // The gateway enforces the permission itself, and the list below hides the model from the member
  // as well.
  expect((await chatAsMember("QWEN", "deep")).status).toBe(403);
  expect(await client.listAvailableModelsV1(tenantId, workspaceId, member.accessToken)).toMatchObject([
    { models: ["swift"] },
  ]);
  // Continues from version 1 and names the member, whose next request is let through without any
  // other step.
  await save({ scope: "MEMBERS", memberIds: [member.actorId], version: 1 });
  expect((await chatAsMember("QWEN", "deep")).status).toBe(200);
});

test("dictation comes back as text, in batches and as a stream that ends with the login", async () => {
  const { workspaceId, service, input, server } = await setUp();
  // The batch calls and the streams below use the same session and sample rate.
  const opening = { sessionId: randomUUID(), sampleRate: 16_000, language: "" };
  // Turns the text into base64 as if it were audio. btoa takes Latin-1 characters, which is enough
  // for the words used here.
  const chunk = (text: string, final = false) => ({ audioBase64: btoa(text), final });
  expect(await service.speechAvailability(workspaceId)).toMatchObject({ available: false });
  await expect(service.openSpeechStream(workspaceId, opening)).rejects.toThrow(
    "MODEL_PROVIDER_NOT_CONFIGURED",
  );

  await service.configure(workspaceId, "CUSTOM", input({ speechMode: "BATCH" }), "SPEECH");
  await expect(service.transcribeSpeech(workspaceId, { ...opening, ...chunk("") })).rejects.toThrow(
    "DESKTOP_SPEECH_TRANSCRIPTION_INPUT_INVALID",
  );
  // The first part is held until the final one arrives, and the two belong together by their
  // session id.
  await service.transcribeSpeech(workspaceId, { ...opening, ...chunk("1234") });
  // The parts 1234 and 56 make 6 bytes of audio, and the header of a WAV file adds 44, so the
  // provider receives 50.
  expect(await service.transcribeSpeech(workspaceId, { ...opening, ...chunk("56", true) })).toMatchObject({
    text: "audio.wav 50 bytes",
  });

  await service.configure(
    workspaceId,
    "CUSTOM",
    input({ speechMode: "STREAMING", baseUrl: server.speechStreamUrl }),
    "SPEECH",
  );
  const { streamId } = await service.openSpeechStream(workspaceId, opening);
  await service.transcribeSpeechStream(workspaceId, streamId, chunk("hello"));
  // A part that is not base64 is refused but does not end the stream, as the next part shows.
  await expect(
    service.transcribeSpeechStream(workspaceId, streamId, { audioBase64: "?", final: false }),
  ).rejects.toThrow("DESKTOP_SPEECH_STREAM_INPUT_INVALID");
  // The final part returns the text of the whole stream, not just of its own audio.
  expect((await service.transcribeSpeechStream(workspaceId, streamId, chunk("world", true))).text).toBe(
    "hello world",
  );
  // The final part has closed the stream, so its id is no longer known.
  await expect(service.transcribeSpeechStream(workspaceId, streamId, chunk("more"))).rejects.toThrow(
    "DESKTOP_SPEECH_STREAM_NOT_FOUND",
  );

  // Opens another stream and then reports a state without a login, which closes it although no
  // final part was sent.
  const second = await service.openSpeechStream(workspaceId, opening);
  service.closeForeignSpeechStreams({ authenticated: false } as never);
  await expect(service.transcribeSpeechStream(workspaceId, second.streamId, chunk("x"))).rejects.toThrow(
    "DESKTOP_SPEECH_STREAM_NOT_FOUND",
  );
});

test.each(["IFLYTEK", "TENCENT"])("%s takes dictation at a signed address", async (provider) => {
  const { workspaceId, service, input, server } = await setUp();
  // The test server has a path for each of these providers, and the scheme changes from http to ws
  // because the audio goes over a socket.
  const form = input({
    baseUrl: `${server.origin.replace("http", "ws")}/${provider.toLowerCase()}`,
    speechMode: "STREAMING",
    speechWorkspaceId: "app-1",
    speechResourceId: "id-1",
  });
  // The wrong key is part of a draft, so the failure comes back as a message and nothing is saved.
  expect(
    await service.testDraft(workspaceId, provider, { ...form, credential: "wrong" }, "SPEECH"),
  ).toMatchObject({
    message: "MODEL_PROVIDER_AUTHENTICATION_FAILED",
  });
  await service.configure(workspaceId, provider, form, "SPEECH");
  const opening = { sessionId: randomUUID(), sampleRate: 16_000, language: "" };
  // The same opening with 16,000 samples a second is accepted below, so the rate is what is
  // refused.
  await expect(service.openSpeechStream(workspaceId, { ...opening, sampleRate: 48_000 })).rejects.toThrow(
    "SPEECH_SAMPLE_RATE_UNSUPPORTED",
  );
  const { streamId } = await service.openSpeechStream(workspaceId, opening);
  // Uses Buffer and not btoa, which throws on characters outside Latin-1 such as the Chinese text
  // below.
  const say = (text: string, final: boolean) =>
    service.transcribeSpeechStream(workspaceId, streamId, {
      audioBase64: Buffer.from(text).toString("base64"),
      final,
    });
  await say("你好", false);
  // The text of both parts comes back joined with the last one.
  expect(await say("，世界", true)).toMatchObject({ text: "你好，世界", provider });
});

test("Jev is reached only at the address that the deployment names", async () => {
  const { workspaceId, service, input, server } = await setUp();
  // Registered before the variable is set, so it is reset even when an expectation fails.
  onTestFinished(() => void vi.unstubAllEnvs());
  await service.configure(workspaceId, "JEV", input({ baseUrl: FIXED_BASE_URLS.JEV }), "DECISION");
  const outcome = async () => (await service.test(workspaceId, "JEV", "DECISION")).message;
  // The fixed address can be saved, but a test of the saved provider reports that the deployment
  // has not named one.
  expect(await outcome()).toBe("MODEL_PROVIDER_ADDRESS_NOT_CONFIGURED");
  vi.stubEnv("CORVANE_JEV_API_URL", server.baseUrl);
  // The same service now succeeds without a new save, so the variable is read at the time of the
  // call.
  expect(await outcome()).toBe("OK");
});

test("files are transcribed and analysed, and a failed job can be retried", async () => {
  const { client, tenantId, workspaceId, member, service, input, server, upload } = await setUp();
  await service.configure(workspaceId, "CUSTOM", input({ speechMode: "BATCH", modelId: "later" }), "SPEECH");
  // Starting returns the job's id at once; the transcription runs on, and its state has to be
  // read.
  const { id: jobId } = await service.speechFile(workspaceId, {
    action: "start",
    fileId: await upload("talk.mp3", "audio/mpeg", new Uint8Array(7)),
  });
  // Reads the job again and again until it matches, or until waitFor gives up and reports the last
  // mismatch.
  const until = (expected: object) =>
    vi.waitFor(async () =>
      expect(await service.speechFile(workspaceId, { action: "read", jobId })).toMatchObject(expected),
    );
  // The provider answers with the size that it received, which matches the 7 bytes uploaded.
  await until({ status: "SUCCEEDED", text: "audio.mp3\n7 bytes" });
  // The job belongs to the owner. To another member it is reported as not found, which does not
  // give away that it exists.
  await expect(client.getSpeechFileJobV1(tenantId, workspaceId, jobId, member.accessToken)).rejects.toThrow(
    "SPEECH_FILE_JOB_NOT_FOUND",
  );

  // Saves a wrong key, so that the next job fails at the provider.
  await service.configure(
    workspaceId,
    "CUSTOM",
    input({ speechMode: "BATCH", credential: "sk-wrong" }),
    "SPEECH",
  );
  // The start is accepted in spite of the wrong key; the failure shows up in the job's state.
  const failing = await service.speechFile(workspaceId, {
    action: "start",
    fileId: await upload("b.wav", "audio/wav", new Uint8Array(1)),
  });
  const read = () => service.speechFile(workspaceId, { action: "read", jobId: failing.id });
  await expect
    .poll(read)
    .toMatchObject({ status: "FAILED", errorCode: "MODEL_PROVIDER_AUTHENTICATION_FAILED" });
  // The configuration is repaired first, and then the same job is run again under its old id,
  // without another upload.
  await service.configure(workspaceId, "CUSTOM", input({ speechMode: "BATCH" }), "SPEECH");
  await service.speechFile(workspaceId, { action: "retry", jobId: failing.id });
  await expect.poll(read).toMatchObject({ status: "SUCCEEDED" });

  const request = {
    fileId: await upload("clip.mp4", "video/mp4", new Uint8Array(3)),
    question: "What happens?",
  };
  // The speech provider saved above does not count for analysis, which needs a model that can take
  // pictures.
  await expect(service.analyzeMedia(workspaceId, request)).rejects.toThrow("MODEL_PROVIDER_NOT_CONFIGURED");
  await service.configure(workspaceId, "QWEN", input({ models: ["swift"], visionEnabledModels: ["swift"] }));
  expect((await service.analyzeMedia(workspaceId, request)).text).toBe("Hello from swift.");
  // Three zero bytes are AAAA in base64, which shows that the video was sent whole and with its
  // own type.
  expect(JSON.stringify(server.requests.at(-1))).toContain("data:video/mp4;base64,AAAA");
  // Higher than providers take.
  const chat = createCanvas(10, 9000).toBuffer("image/png");
  const fileId = await upload("chat.png", "image/png", new Uint8Array(chat));
  // The picture was uploaded as PNG but goes out as JPEG, so it was converted on the way and not
  // just passed on.
  await service.analyzeMedia(workspaceId, { ...request, fileId });
  expect(JSON.stringify(server.requests.at(-1))).toContain("data:image/jpeg;base64,");

  server.models = ["swift", "gemini-swift"];
  const recording = { ...request, fileId: await upload("birds.mp3", "audio/mpeg", new Uint8Array(3)) };
  // The model swift is enabled for vision, but that does not make it fit for a recording.
  await expect(service.analyzeMedia(workspaceId, recording)).rejects.toThrow("MODEL_PROVIDER_NOT_CONFIGURED");
  // Once gemini-swift is the saved model, the same recording is accepted.
  await service.configure(workspaceId, "QWEN", input({ modelId: "gemini-swift", models: ["gemini-swift"] }));
  expect((await service.analyzeMedia(workspaceId, recording)).text).toBe("Hello from gemini-swift.");
  // Audio is sent as a part of its own kind, with bare base64 and a format, and not as a data URL
  // like the video and the picture. The data is again three zero bytes.
  const heard = { type: "input_audio", input_audio: { data: "AAAA", format: "mp3" } };
  expect(JSON.stringify(server.requests.at(-1))).toContain(JSON.stringify(heard));
});

test("a picture whose order was answered too late is paid for once", async () => {
  const { plane, desktop, state, workspaceId, service, input } = await setUp();
  await service.configure(workspaceId, "CUSTOM", input({ models: ["swift"] }), "VISUAL");
  // An object, so that the fetch below sees the change when the line is restored.
  const line = { isCutOff: true };
  const generation = new DesktopMediaGenerationService(
    plane.baseUrl(),
    desktop,
    await temporaryFolder(),
    async (...request) => {
      // Waits for the response before it throws, so the control plane has taken the order although
      // the desktop gets no answer.
      const response = await fetch(...request);
      if (line.isCutOff) throw new TypeError("terminated");
      return response;
    },
  );
  const order = { action: "start", request: { prompt: "A lighthouse" } } as const;
  // Sends the identical order each time, as a user would who tries again after the error.
  const start = () => generation.invoke(workspaceId, state.actorId, order, new AbortController().signal);
  await expect(start()).rejects.toThrow("CONTROL_PLANE_UNREACHABLE");
  line.isCutOff = false;
  const { id } = (await start()) as { id: string };
  // There is one job, and the second attempt returned its id, so the retry found the first order
  // and did not place another.
  expect(plane.sql.all`SELECT id FROM media_jobs`).toEqual([{ id }]);
});

test("a generated image is cached once, for its own member only", async () => {
  const { plane, desktop, state, workspaceId, member, service, input } = await setUp();
  const generation = new DesktopMediaGenerationService(plane.baseUrl(), desktop, await temporaryFolder());
  // The actor can be replaced by another one while the login stays that of the owner.
  const invoke = (operation: Parameters<typeof generation.invoke>[2], actorId = state.actorId) =>
    generation.invoke(workspaceId, actorId, operation, new AbortController().signal);
  const start = { action: "start", request: { prompt: "A lighthouse" } } as const;
  await expect(invoke(start)).rejects.toThrow("MODEL_PROVIDER_NOT_CONFIGURED");
  await service.configure(workspaceId, "CUSTOM", input({ models: ["swift"] }), "VISUAL");
  // The saved visual provider serves pictures; a video has no provider and gets the same error as
  // before.
  await expect(invoke({ action: "start", request: { ...start.request, kind: "VIDEO" } })).rejects.toThrow(
    "MODEL_PROVIDER_NOT_CONFIGURED",
  );
  // The member's id does not match the login, so the order is refused although the workspace is
  // the right one.
  await expect(invoke(start, member.actorId)).rejects.toThrow("MEDIA_GENERATION_ACCESS_DENIED");
  const { id: jobId } = (await invoke(start)) as { id: string };
  // The job finishes in the background, and its content can be asked for after that.
  await expect
    .poll(() => invoke({ action: "read", jobId }))
    .toMatchObject({ status: "SUCCEEDED", mediaType: "image/png" });
  // Both requests run at the same time, so neither can rely on the other having filled the cache.
  const [first, second] = await Promise.all([
    invoke({ action: "content", jobId }),
    invoke({ action: "content", jobId }),
  ]);
  expect(second).toEqual(first);
  // The result names a file on disk, and its bytes are those that the provider returned.
  expect(await readFile((first as { path: string }).path)).toEqual(TEST_IMAGE);
});
