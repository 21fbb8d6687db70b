import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createTranslator } from "@corvane/localization/translator.ts";
import type { WorkspaceApi } from "../controlPlane/workspaceApi.ts";
import { pathsIn } from "../text/namedPaths.ts";
import { createAutomationConversationRecovery } from "./conversationRecovery.ts";
import { automationFailureText } from "./failures.ts";
import { desktopAutopilotCommand } from "./formCommand.ts";
import { executeWorkbenchAutomation } from "./management.ts";
import {
  composeAutomationDescription,
  extractAutomationProfile,
  stripAutomationProfile,
  type AutomationProfile,
} from "./profile.ts";
import { defaultAutomationProfile } from "./profileDefaults.ts";
import { automationUserText, withTypedFolders } from "./readFolders.ts";
import type { AutomationPageQuery } from "./records.ts";
import { restoreAutomationListQuery } from "./savedListQuery.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test("a profile travels in the description, whatever its texts hold", () => {
  const profile = { ...defaultAutomationProfile(), localDirectoryPath: "/a --> b\n<!-- c" };
  const runbook = "Sum up\n<!-- corvane-automation-profile {} -->";
  const description = composeAutomationDescription(runbook, profile);
  expect(extractAutomationProfile(description)).toEqual(profile);
  expect(stripAutomationProfile(description)).toBe(runbook);
  expect(extractAutomationProfile("Sum up")).toBeUndefined();
});

test("an automation keeps its connectors when an older desktop saves it, and only a newer one can take them", () => {
  const profile = { ...defaultAutomationProfile(), usesOwnLogins: "connectors" } as const;
  const description = composeAutomationDescription("Sum up", profile);
  expect(extractAutomationProfile(description)).toEqual(profile);
  const savedByOlder = description.replace('"usesOwnLogins":"connectors"', '"usesOwnLogins":false');
  const kept = extractAutomationProfile(savedByOlder);
  expect(kept).toEqual(profile);
  const without = composeAutomationDescription("Sum up", { ...profile, ...kept, usesOwnLogins: false });
  expect(extractAutomationProfile(without)?.usesOwnLogins).toBe(false);
});

test("steps that other programs wrote into the profile are put right, and unknown ones dropped", () => {
  const workflowSteps = [
    { kind: "run_agent" },
    { kind: "APPROVAL", title: "x".repeat(100), approvalRequired: false },
    { kind: "SEND_MESSAGE", id: " ", title: "Tell Ann", approvalRequired: "true" },
  ] as unknown as AutomationProfile["workflowSteps"];
  const description = composeAutomationDescription("", { ...defaultAutomationProfile(), workflowSteps });
  expect(extractAutomationProfile(description)?.workflowSteps).toEqual([
    { id: "step-2", kind: "APPROVAL", title: "x".repeat(80), approvalRequired: true },
    { id: "step-3", kind: "SEND_MESSAGE", title: "Tell Ann", approvalRequired: false },
  ]);
});

test.each([
  [{ message: "It failed.\nNo key (MODEL_KEY_REFUSED: HTTP 401)" }, /^Enter a valid API key/],
  [{ message: "It failed.\nThe disk is full" }, /^“Ada” couldn't finish the work\. The disk is full$/],
  [{}, /^“Ada” couldn't finish the work\.$/],
])("a failed run names its cause: %o", (failure, text) => {
  const failed = { code: "EXECUTION_AGENT_FAILED", subject: "Ada", ...failure };
  expect(automationFailureText(failed, createTranslator("en-US"))).toMatch(text);
});

const form = (fields: Readonly<Record<string, string>>) => {
  const data = new FormData();
  const definition = {
    command: "create",
    title: " Daily ",
    mode: "RUN_ONLY",
    concurrencyPolicy: "SKIP",
    timeoutSeconds: "600",
    maxAttempts: "2",
    initialBackoffSeconds: "60",
    failurePauseThreshold: "3",
    validFrom: "2026-05-04T08:00:00Z",
    expiresAt: "2027-05-04T08:00:00Z",
    executionLocation: "PRINCIPAL_DEFAULT",
    idempotencyKey: "k",
    executorMode: "QUICK",
    runbook: "Sum up",
    modelProvider: "OPENAI",
    modelId: "m",
  };
  for (const [name, value] of Object.entries({ ...definition, ...fields })) data.set(name, value);
  return data;
};

test("a form becomes a command", () => {
  const table = "\tMon\tTue\nAnn\t1\t2";
  expect(desktopAutopilotCommand(form({ description: table }), "team")).toMatchObject({
    type: "CREATE",
    workspaceSlug: "team",
    definition: { title: "Daily", description: table, subscriberIds: [], triggers: [] },
    quickExecutor: { title: "Daily", runbook: "Sum up" },
  });
  const update = { command: "update", automationId: "a", executorKind: "AGENT" };
  const patched = desktopAutopilotCommand(form(update), "team");
  expect(patched).toMatchObject({ type: "UPDATE", version: 0, patch: { title: "Daily" } });
  expect(patched).not.toHaveProperty("patch.executorKind");
  expect(patched).not.toHaveProperty("patch.subscriberIds");
});

test.each([
  [{ runbook: "" }, "DESKTOP_AUTOPILOT_FIELD_REQUIRED:runbook"],
  [{ maxAttempts: "2.5" }, "DESKTOP_AUTOPILOT_FIELD_INVALID"],
  [{ triggers: "{}" }, "DESKTOP_AUTOPILOT_TRIGGERS_INVALID"],
  [{ command: "constructor" }, "DESKTOP_AUTOPILOT_COMMAND_INVALID"],
])("the form with %j is refused", (fields, code) => {
  expect(() => desktopAutopilotCommand(form(fields), "team")).toThrow(code);
});

test("the list's query is restored once, if it is valid", () => {
  const query = { q: "a", status: "ALL", page: 2, pageSize: 20 };
  const entries = new Map([
    ["good", JSON.stringify(query)],
    ["bad", JSON.stringify({ ...query, pageSize: 25 })],
  ]);
  const storage = () => ({
    getItem: (key: string) => entries.get(key) ?? null,
    removeItem: (key: string) => void entries.delete(key),
  });
  expect(["good", "good", "bad"].map((key) => restoreAutomationListQuery(key, storage))).toEqual([
    query,
    undefined,
    undefined,
  ]);
  expect(entries.size).toBe(0);
});

function recoveryOf(open: () => Promise<undefined>) {
  const openWorkspaceConversation = vi.fn(open);
  const report = vi.fn();
  const recovery = createAutomationConversationRecovery({
    workspaceId: "w",
    actorId: "me",
    processed: new Set(),
    autopilots: {
      openWorkspaceConversation,
      recoverWorkspaceConversations: async () => ({
        conversations: [],
        pendingRuns: [],
        directoryAuthorizationRequired: false,
      }),
    },
    workItems: { get: () => Promise.reject(new Error("unused")), listMine: async () => ({ items: [] }) },
    report,
  });
  return { recovery, report, attempts: () => openWorkspaceConversation.mock.calls.length };
}

test.each([
  ["AUTOMATION_WORKSPACE_RECOVERY_DELAY:12000", 12_000, 2, []],
  ["FETCH_FAILED", 60_000, 4, [["FETCH_FAILED", true]]],
  ["AUTOMATION_WORKSPACE_RUN_PENDING", 60_000, 1, []],
  [
    "AUTOMATION_WORKSPACE_DIRECTORY_AUTHORIZATION_REQUIRED",
    60_000,
    1,
    [["AUTOMATION_WORKSPACE_DIRECTORY_AUTHORIZATION_REQUIRED", false]],
  ],
])("after %s", async (reason, wait, attempts, reports) => {
  const { recovery, report, attempts: made } = recoveryOf(() => Promise.reject(new Error(reason)));
  await recovery.queueRun("run");
  await vi.advanceTimersByTimeAsync(wait);
  expect(made()).toBe(attempts);
  expect(report.mock.calls).toEqual(reports);
  recovery.dispose();
  await vi.advanceTimersByTimeAsync(wait);
  expect(made()).toBe(attempts);
});

test("a slot that frees up during an attempt isn't lost", async () => {
  const slot = { free: () => {} };
  const results = [new Error("AUTOMATION_WORKSPACE_RECOVERY_BUSY"), undefined];
  const { recovery, attempts } = recoveryOf(async () => {
    const result = results.shift();
    slot.free();
    if (result) throw result;
    return undefined;
  });
  slot.free = recovery.retryBusy;
  await recovery.queueRun("run");
  expect(attempts()).toBe(2);
});

test("an agent finds its user's automations behind those of colleagues, with the runs of a whole night", async () => {
  const runs = ["COMPLETED", "FAILED"].map((status) => ({ status, createdAt: "2026-12-30T23:00:00.000Z" }));
  const recordOf = (createdBy: string) => ({
    title: createdBy,
    createdBy,
    description: "",
    triggers: [],
    recentRuns: runs,
  });
  const all = [...Array.from({ length: 60 }, () => recordOf("colleague")), recordOf("me")];
  const api = {
    pageAutomationsV1: async ({ page, pageSize }: AutomationPageQuery) => ({
      items: all.slice((page - 1) * pageSize, page * pageSize),
      total: all.length,
      page,
      pageSize,
    }),
  } as unknown as WorkspaceApi;
  const hooks = { beforeEnable: async () => undefined, afterDelete: async () => undefined };
  const list = { operation: "list", query: "", page: 1 } as const;
  expect(await executeWorkbenchAutomation(list, { api, actorId: "me" }, hooks)).toMatchObject({
    automations: [{ title: "me", recentRuns: runs }],
    totalPages: 1,
  });
});

test("of what an agent has written for an automation, only the folders on its card open; its user's own words open more", () => {
  const runbook = "Sum up ~/private/a.txt and ~//etc/hosts in /home/ann/Receipts. See https://a.example/b/c";
  const profile = { ...defaultAutomationProfile(), readFolders: ["/home/ann/Receipts"] };
  const openedBy = (text: string, settings: AutomationProfile) =>
    pathsIn(automationUserText(composeAutomationDescription(text, settings)));
  expect(openedBy(runbook, profile)).toEqual(profile.readFolders);
  expect(automationUserText(composeAutomationDescription(runbook, profile))).toContain(
    "https://a.example/b/c",
  );
  const edited = `${runbook}, ~/Offers/new`;
  expect(openedBy(edited, withTypedFolders(profile, runbook, edited))).toEqual([
    ...profile.readFolders,
    "~/Offers/new",
  ]);
  expect(openedBy(runbook, { ...profile, readFolders: undefined })).toHaveLength(3);
});
