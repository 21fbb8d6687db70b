/*
 * Pins down how to-dos are synchronised, loaded and labelled, with fake sources in place of a
 * server. The shared page fixture has two systems: crm with an authorization, and kelt without
 * one. The tests that synchronise each have a source and a key of their own, so that no remembered
 * outcome passes from one to the other.
 */
import type { AuthorizedExternalTodoPage } from "@corvane/client-sdk/externalTodos/records.ts";
import { createTranslator } from "@corvane/localization";
import { expect, test, vi } from "vitest";
import { externalTodoSuggestionLabel } from "../../externalTodos/suggestions.ts";
import type { UnifiedTodoSource } from "./port.ts";
import {
  loadUnifiedTodoPage,
  synchronizeUnifiedTodosOnce,
  unifiedTodoAuthorizationFor,
} from "./unifiedTodos.ts";

/**
 * The upper-case name explains why "KELT" is expected further down.
 */
const summary = (applicationId: string, providerType: string) => ({
  applicationId,
  providerType,
  systemName: applicationId.toUpperCase(),
});

/**
 * Given fields replace the defaults. The double cast is needed because the fixture fills in just
 * part of the page type.
 */
const page = (fields: object = {}) =>
  ({
    items: [],
    total: 0,
    page: 1,
    pageSize: 10,
    applicationCounts: [summary("crm", "GENERIC_PUSH"), summary("kelt", "OSTREL_KELT")],
    authorizations: [{ applicationId: "crm", systemName: "CRM", status: "AUTHORIZED" }],
    ...fields,
  }) as unknown as AuthorizedExternalTodoPage;

// The calls build on each other: success, failure, skipped try, own try that fails, own try that
// succeeds. Their order can't be changed.
test("a synchronisation is shared; after a failure only the member's own try runs, and fails aloud", async () => {
  const synchronize = vi.fn<() => Promise<unknown>>();
  const source = { key: "a", loadPage: async () => page(), synchronize };
  const onStart = vi.fn<() => void>();
  const first = synchronizeUnifiedTodosOnce(source, onStart);
  // Made before the first promise is awaited, so it has to join the run in progress; toBe checks
  // that it is the very same promise.
  expect(synchronizeUnifiedTodosOnce(source, undefined, true)).toBe(first);
  expect(await first).toBe(true);
  expect(onStart).toHaveBeenCalledOnce();
  synchronize.mockRejectedValue(new Error("down"));
  expect(await synchronizeUnifiedTodosOnce(source)).toBe(false);
  // Undefined means that no run was started, unlike the false above, which reports a run that
  // failed.
  expect(synchronizeUnifiedTodosOnce(source)).toBeUndefined();
  await expect(synchronizeUnifiedTodosOnce(source, undefined, true)).rejects.toThrow("down");
  synchronize.mockResolvedValue(undefined);
  expect(await synchronizeUnifiedTodosOnce(source, undefined, true)).toBe(true);
  // The member's successful try has lifted the block, so a call without the flag runs again.
  expect(await synchronizeUnifiedTodosOnce(source)).toBe(true);
});

test("without a login nothing is synchronised", async () => {
  const synchronize = vi.fn<() => Promise<unknown>>();
  // The status alone isn't enough: workflowAuthorized is false, so this counts as having no login.
  const authorizations = [{ status: "AUTHORIZED", workflowAuthorized: false }];
  const source = { key: "b", loadPage: async () => page({ authorizations }), synchronize };
  expect(await synchronizeUnifiedTodosOnce(source)).toBe(false);
  expect(synchronize).not.toHaveBeenCalled();
});

test("when the chosen system is gone, the first one is shown from its first page", async () => {
  const loadPage = vi.fn<UnifiedTodoSource["loadPage"]>(async () => page());
  const loaded = await loadUnifiedTodoPage({ loadPage }, { applicationId: "old", page: 4, query: "x" });
  // "old" isn't among the fixture's systems, so crm, the first of them, is taken and page 4 goes
  // back to 1, while the search text stays. Only the last call is compared, which leaves room for
  // earlier ones.
  expect(loadPage.mock.lastCall).toEqual([
    { applicationId: "crm", page: 1, query: "x", forceAuthorizationCheck: false },
  ]);
  expect(loaded?.query).toEqual({ applicationId: "crm", page: 1, pageSize: 10, query: "x" });
});

test("a workflow platform that has never answered waits for a login; a system that pushes needs none", () => {
  // kelt is listed in applicationCounts but has no entry in authorizations, so the expected record
  // can't simply be looked up there.
  expect(unifiedTodoAuthorizationFor(page(), "kelt")).toEqual({
    applicationId: "kelt",
    systemName: "KELT",
    status: "AUTH_REQUIRED",
  });
  expect(unifiedTodoAuthorizationFor(page({ authorizations: [] }), "crm")).toBeUndefined();
});

const approve = JSON.stringify({ decision: "APPROVE", keyFacts: [], reasons: ["fine"], missingInfo: [] });

// Columns are status, isRemark, stored suggestion and expected label. The same stored approval
// reads "Approve" when READY, but "Suggest" when STALE and "Thinking" when GENERATING.
test.each([
  ["READY", 0, approve, "Approve"],
  ["NONE", 1, approve, "Approve"],
  ["STALE", 0, approve, "Suggest"],
  ["FAILED", 0, undefined, "Try the suggestion again"],
  ["GENERATING", 0, approve, "Thinking"],
] as const)("a suggestion that is %s of a to-do in state %i", (status, isRemark, text, label) => {
  // Spreading an undefined text adds nothing, so in the FAILED case the property is absent and not
  // merely undefined.
  const todo = { isRemark, aiSuggestionStatus: status, ...(text && { aiApprovalSuggestion: text }) };
  expect(externalTodoSuggestionLabel(todo, false, createTranslator("en-US"))).toBe(label);
});
