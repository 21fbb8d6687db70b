import { readFile, writeFile } from "node:fs/promises";
import path from "node:path";
import type { MemoryDraft } from "@corvane/client-sdk/digitalCompanion/memory/merging.ts";
import { mergeMemoryDrafts } from "@corvane/client-sdk/digitalCompanion/memory/merging.ts";
import { expect, onTestFinished, test, vi } from "vitest";
import {
  createCompanionFrame,
  personalPreferencesInput,
} from "../../main/digitalCompanion/companionFrame.ts";
import { createCompanionMemoryService } from "../../main/digitalCompanion/memory/requests.ts";
import type { CompanionPorts, DigitalCompanionWindowPort } from "../../main/digitalCompanion/ports.ts";
import { createDesktopDigitalCompanionService } from "../../main/digitalCompanion/service.ts";
import { lost, testDesktops } from "../../main/identity/auth/testing/desktops.ts";
import { createDesktopProductSettingsService } from "../../main/productSettings/service.ts";
import type { SignedInState } from "../../shared/identity/authState.ts";
import { temporaryFolder } from "../testing/temporaryFolder.ts";
import { createCompanionMemoryEditQueue } from "./editQueue.ts";
import { createDigitalCompanionStore } from "./store.ts";

const ADA = "ada@example.com";
const names = { name: "Team", slug: "team", workItemPrefix: "WI" };

const recall = {
  prepare: () => {},
  runtimeContext: async () => "persona with facts",
  personaContext: () => "persona",
};

const draft = (content: string): MemoryDraft => ({
  kind: "preference",
  summary: content,
  content,
  confidence: 1,
  reasonCode: "EXPLICIT_REQUEST",
  memoryKey: `preference:${content.toLowerCase().replaceAll(" ", "_")}`,
  source: "explicit",
  scope: "workspace",
  supersedesMemoryIds: [],
  sourceSequence: 1,
});

async function setUp() {
  const { client, network, plane, signedIn, signIn } = await testDesktops();
  const first = await signedIn(ADA);
  const { currentWorkspaceId: id = "", actorId } = (await first.createWorkspace(names)) as SignedInState;

  async function desktopOf(identity: typeof first, root?: string) {
    const folder = root ?? (await temporaryFolder());
    const memory = createCompanionMemoryService({
      client,
      identity,
      baseUrl: plane.baseUrl(),
      fetchImpl: network.fetch,
      queue: createCompanionMemoryEditQueue(path.join(folder, "edits")),
    });
    const reportFailure = vi.fn<(code: string, failure: unknown) => void>();
    const directories = { approve: vi.fn<() => void>() };
    const ports = {
      identity,
      workbench: async () => ({ directories, workbench: {} }),
      store: createDigitalCompanionStore(path.join(folder, "companions")),
      preferences: { ...createDesktopProductSettingsService(client, identity), ...memory },
      files: {},
      reportFailure,
    } as unknown as CompanionPorts;
    const frame = createCompanionFrame(ports);
    const scope = await frame.scope(id);
    return {
      memory,
      preferences: ports.preferences,
      frame,
      scope,
      reportFailure,
      service: createDesktopDigitalCompanionService(ports, () => ({ recall })),
      file: path.join(folder, "companions", scope.tenantId, scope.actorId, "companion.json"),
      remember: (content: string) =>
        frame.mutate(scope, (record) => ({
          ...record,
          memories: mergeMemoryDrafts(
            record.memories,
            [draft(content)],
            scope,
            "session",
            frame.now(),
            frame.createId,
          ),
        })),
      contents: async () => (await service()).memories.map(({ content }) => content),
    };
    async function service() {
      return frame.snapshot(scope, (await frame.loadSynchronized(scope)).record);
    }
  }
  return { id, actorId, network, client, signedIn, signIn, first, desktopOf };
}

test("what one desktop remembers and forgets, the other one does too", async () => {
  const { id, actorId, first, signedIn, desktopOf } = await setUp();
  const desk = await desktopOf(first);
  const second = await signedIn(ADA);
  await second.selectWorkspace(id);
  const laptop = await desktopOf(second);
  await Promise.all([desk.remember("Likes tea"), laptop.remember("Writes reports as tables")]);
  const both = ["Likes tea", "Writes reports as tables"];
  expect((await desk.contents()).toSorted()).toEqual(both);
  expect((await laptop.contents()).toSorted()).toEqual(both);

  const { memories } = await desk.frame.load(desk.scope);
  const { version } = await desk.memory.getTodayCompanionMemories(id);
  const tea = memories.find(({ content }) => content === "Likes tea")?.id ?? "";
  await laptop.memory.companionMemoryRequest(id, actorId, {
    operation: "edit",
    version,
    edits: [],
    forgetIds: [tea],
  });
  // The other desktop hasn't heard of it when it learns the same from an old conversation.
  await expect(desk.remember("Likes tea")).rejects.toThrow("DIGITAL_COMPANION_MEMORY_VERSION_CONFLICT");
  expect(await desk.contents()).toEqual(["Writes reports as tables"]);
});

test("an edit that got no answer waits, holds back its fact, and is made once", async () => {
  const { id, actorId, network, first, desktopOf } = await setUp();
  const { memory, remember, contents, frame, scope } = await desktopOf(first);
  const [fact] = (await remember("Likes tea")).memories;
  const { version } = await memory.getTodayCompanionMemories(id);
  const request = {
    operation: "edit",
    version,
    edits: [{ id: fact?.id, content: "Likes coffee" }],
    forgetIds: [],
  };
  network.next(`/v1/workspaces/${id}/companion-memory/requests`, lost);
  expect(await memory.companionMemoryRequest(id, actorId, request)).toEqual({ offlineEdit: "queued" });
  expect(await frame.recallableFacts(scope, await frame.load(scope))).toEqual([]);
  await memory.drainCompanionMemoryEdits(id, actorId);
  expect(await memory.pendingCompanionMemoryFactIds(id, actorId)).toEqual([]);
  expect(await contents()).toEqual(["Likes coffee"]);
  expect((await memory.getTodayCompanionMemories(id)).version).toBe(version + 1);

  network.isDown = true;
  const secret = { ...request, edits: [{ id: fact?.id, content: "password: hunter22" }] };
  await expect(memory.companionMemoryRequest(id, actorId, secret)).rejects.toThrow(
    "DIGITAL_COMPANION_MEMORY_INVALID",
  );
  const forget = { operation: "edit", version: version + 1, edits: [], forgetIds: [fact?.id] };
  expect(await memory.companionMemoryRequest(id, actorId, forget)).toEqual({ offlineEdit: "queued" });
  const correction = { ...request, version: version + 1 };
  await expect(memory.companionMemoryRequest(id, actorId, correction)).rejects.toThrow(
    "COMPANION_MEMORY_FORGET_PENDING",
  );
  await expect(memory.drainCompanionMemoryEdits(id, actorId)).rejects.toThrow("CONTROL_PLANE_UNREACHABLE");
  network.isDown = false;
  await memory.drainCompanionMemoryEdits(id, actorId);
  expect(await contents()).toEqual([]);
});

test("an edit whose answer is late joins those that wait, and leaves them with the answer", async () => {
  const { id, actorId, network, first, desktopOf } = await setUp();
  const { memory, remember, contents } = await desktopOf(first);
  const [fact] = (await remember("Likes tea")).memories;
  const { version } = await memory.getTodayCompanionMemories(id);
  const answer = network.hold(`/v1/workspaces/${id}/companion-memory/requests`);
  vi.useFakeTimers({ toFake: ["setTimeout"] });
  onTestFinished(() => void vi.useRealTimers());
  const edits = [{ id: fact?.id, content: "Likes coffee" }];
  const edit = memory.companionMemoryRequest(id, actorId, {
    operation: "edit",
    version,
    edits,
    forgetIds: [],
  });
  await answer.reached;
  vi.runAllTimers();
  expect(await edit).toEqual({ offlineEdit: "queued" });
  expect(await memory.pendingCompanionMemoryFactIds(id, actorId)).toEqual([fact?.id]);
  vi.useRealTimers();
  answer.release();
  await vi.waitFor(async () => expect(await memory.pendingCompanionMemoryFactIds(id, actorId)).toEqual([]));
  expect(await contents()).toEqual(["Likes coffee"]);
  expect((await memory.getTodayCompanionMemories(id)).version).toBe(version + 1);
});

test("a damaged file stops no prompt, and stays as it is", async () => {
  const { id, network, first, desktopOf } = await setUp();
  const { remember, file, service, reportFailure } = await desktopOf(first);
  await remember("Likes tea");
  expect(await service.workbenchRuntimeContext(id, "Hello")).toBe("persona with facts");
  network.next(`/v1/workspaces/${id}/companion-memory/facts:sync`, lost);
  expect(await service.workbenchRuntimeContext(id, "Hello")).toBe("persona");

  await writeFile(file, '{"schemaVersion": 2, "enabled"');
  await expect(service.load(id)).rejects.toThrow();
  expect(await service.workbenchRuntimeContext(id, "Hello")).toBeUndefined();
  expect(reportFailure).toHaveBeenCalledWith("DIGITAL_COMPANION_CONTEXT_FAILED", expect.any(Error));
  expect(await readFile(file, "utf8")).toContain('"enabled"');
});

test("whoever has introduced themselves gets to see their companion at once", async () => {
  const { id, first, desktopOf } = await setUp();
  const { service, preferences } = await desktopOf(first);
  const reconcile = vi.fn<DigitalCompanionWindowPort["reconcile"]>(async () => undefined);
  service.setWindowPort({ reconcile } as unknown as DigitalCompanionWindowPort);
  expect(await service.synchronizePersonalPreferences(id)).toMatchObject({ enabled: false });
  const answers = personalPreferencesInput(await preferences.getPersonalPreferences(id));
  const personalizationOnboardingState = "COMPLETED" as const;
  await preferences.updatePersonalPreferences(id, { ...answers, personalizationOnboardingState });
  expect(await service.synchronizePersonalPreferences(id)).toMatchObject({ enabled: true });
  await vi.waitUntil(() => reconcile.mock.calls.length > 0);
  await service.synchronizePersonalPreferences(id);
  expect(reconcile).toHaveBeenCalledOnce();
});

test("a refusal removes the synchronised facts, and none that exist only here", async () => {
  const { id, network, first, desktopOf } = await setUp();
  const { remember, frame, scope, file, contents } = await desktopOf(first);
  const refuse = () =>
    network.next(
      `/v1/workspaces/${id}/companion-memory/facts:sync`,
      () => new Response("{}", { status: 403 }),
    );
  const { memories } = await remember("Likes tea");

  refuse();
  await expect(frame.loadSynchronized(scope)).rejects.toMatchObject({ status: 403 });
  expect((await frame.load(scope)).memories).toHaveLength(1);
  expect(await contents()).toEqual(["Likes tea"]);
  refuse();
  await expect(frame.loadSynchronized(scope)).rejects.toMatchObject({ status: 403 });
  expect((await frame.load(scope)).memories).toEqual([]);

  // As an older version has left it.
  const older = { ...memories[0], id: "older", content: "Knows Wen", memoryKey: "context:wen" };
  const record = JSON.parse(await readFile(file, "utf8")) as object;
  await writeFile(file, JSON.stringify({ ...record, memories: [older] }));
  await frame.loadSynchronized(scope);
  expect((await contents()).toSorted()).toEqual(["Knows Wen", "Likes tea"]);
});

test("when the account changes during a write, neither member gets the other's memory", async () => {
  const { id, network, first, signIn, desktopOf } = await setUp();
  const { remember, frame, scope, file } = await desktopOf(first);
  await remember("Likes tea");
  const before = await readFile(file, "utf8");
  const answer = network.hold(`/v1/workspaces/${id}/companion-memory/facts`);
  const write = remember("Earns little");
  const outcome = expect(write).rejects.toThrow(/IDENTITY_CHANGED|AUTH_REQUIRED|SCOPE_DENIED/);
  await answer.reached;
  await first.saveSession(signIn("ben@example.com"));
  answer.release();
  await outcome;
  expect(await readFile(file, "utf8")).toBe(before);
  await expect(frame.mutate(scope, (record) => ({ ...record, enabled: true }))).rejects.toThrow(
    "WORKBENCH_IDENTITY_CHANGED",
  );
  await expect(frame.scope(id)).rejects.toThrow("DIGITAL_COMPANION_SCOPE_DENIED");
});
