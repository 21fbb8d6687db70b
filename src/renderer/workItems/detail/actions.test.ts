/*
 * Checks how submitted forms become controller calls, and what the page is told afterwards. A
 * proxy plays the controller: it answers reads from a few records and notes the other calls in a
 * list, which the tests compare with the expected writes. The refreshes that follow a write fail
 * on purpose, so a success shows that they don't undo it. Two tables cover item commands that go
 * through and ones that are refused; a last test covers comments.
 */
import type { WorkItemDetail } from "@corvane/client-sdk/workItems/records.ts";
import { createTranslator } from "@corvane/localization";
import { toForm, type FormFields } from "@corvane/product-ui/workItems/detail/ports.ts";
import { expect, test, vi } from "vitest";
import type { ActionContext } from "./actionContext.ts";
import { collaborationAction } from "./collaborationAction.ts";
import { workItemAction } from "./workItemAction.ts";

const t = createTranslator("en-US");
/**
 * Version 3 is the default, which is where the expectedVersion of "free" in the setParents row
 * comes from.
 */
const record = (id: string, change?: Partial<WorkItemDetail>) =>
  ({ id, identifier: id.toUpperCase(), version: 3, ...change }) as WorkItemDetail;
/**
 * One child of the tested item, one child of another parent and two without a parent, for the
 * relationship commands.
 */
const RECORDS = [
  record("own", { parentId: "item" }),
  record("taken", { parentId: "other" }),
  record("free"),
  record("top"),
];

/** Records every write; the refreshes after them all fail. */
function setUp() {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  const writes: unknown[][] = [];
  // Methods not listed here answer with the record "result", hence the id and identifier in the
  // expected address of the duplicate.
  const results: Record<string, unknown> = {
    setParents: [record("item", { version: 8 })],
    collaborate: { kind: "success" },
  };
  // Any method name works. The workspace id is cut off, so a noted write starts with the method's
  // name, followed by its own arguments.
  const controller = new Proxy({} as ActionContext["controller"], {
    get:
      (_, name: string) =>
      async (_workspaceId: string, ...values: unknown[]) => {
        if (name === "get") return RECORDS.find(({ id }) => id === values[0]);
        if (name === "loadCollaboration") throw new Error("DOWN");
        writes.push([name, ...values]);
        return results[name] ?? record("result");
      },
  });
  // Stands for callbacks of the surrounding page that fail after a write.
  const refuse = () => Promise.reject(new Error("DOWN"));
  // The item has a due date but no start date. Emptying both fields therefore sends clearDueDate
  // and nothing about the start.
  const page = {
    controller,
    t,
    workspaceId: "w",
    workspaceSlug: "team",
    workItemId: "item",
    item: record("item", { dueDate: "2027-01-01T23:59" }),
    resources: { children: [RECORDS[0], record("kept")] },
    showItem: vi.fn(),
    showResources: vi.fn(),
    onWorkItemsChanged: refuse,
    onExecutionAttentionChange: refuse,
  } as unknown as ActionContext;
  return {
    writes,
    page,
    // The fields come last, so a row can replace version 7 with its own.
    send: (fields: FormFields) => workItemAction(page, toForm({ expectedVersion: 7, ...fields })),
  };
}

// Each row holds the form, the one write expected or undefined for none, and part of the result.
// Dates gain a time: a start on 2027-03-01 becomes 00:00 and a due date 23:59 of the same day. The
// assignees "a", " a" and "" shrink to one. In linkRelationships "own" is already a child, so only
// the item and "free" are written, and version 8 comes from the setParents answer. Adding "own"
// again, or removing "taken", which is no child of this item, succeeds without a write.
test.each<[FormFields, unknown[] | undefined, object?]>([
  [
    { command: "update", title: " New ", startDate: "", dueDate: "" },
    ["update", "item", 7, { title: "New", clearDueDate: true }],
  ],
  [
    {
      command: "update",
      startDate: "2027-03-01",
      dueDate: "2027-03-01",
      assigneeIds: ["a", " a", ""],
      acceptanceCriteria: "x\n\n y ",
    },
    [
      "update",
      "item",
      7,
      {
        startDate: "2027-03-01T00:00",
        dueDate: "2027-03-01T23:59",
        assignees: [{ type: "MEMBER", id: "a" }],
        acceptanceCriteria: ["x", "y"],
      },
    ],
  ],
  [
    { command: "createChild", childTitle: "C", userText: "", projectId: "" },
    ["createChild", "item", "C", undefined, ""],
  ],
  [
    { command: "linkDependency", blockerId: "top" },
    ["setDependency", "item", "top", 7, true],
    { version: 8 },
  ],
  [{ command: "clearParent" }, ["setParent", "item", 7, undefined], { parent: null }],
  [{ command: "addExistingChild", childId: "own" }, undefined, { children: [{ id: "kept" }, { id: "own" }] }],
  [
    { command: "linkRelationships", childId: ["own", "free"], parentId: "top" },
    [
      "setParents",
      [
        { id: "item", expectedVersion: 7, parentId: "top" },
        { id: "free", expectedVersion: 3 },
      ],
      "item",
    ],
    { version: 8, parent: { id: "top" } },
  ],
  [{ command: "removeChild", childId: "taken" }, undefined],
  [
    { command: "decideHumanTask", decision: "APPROVED", comment: "" },
    ["decideHumanDecision", "item", 7, "APPROVED", ""],
  ],
  [
    { command: "duplicate", titleSuffix: "" },
    ["duplicate", "item", t("work.detail.copySuffix")],
    { destination: "/team/issues/result?duplicated=RESULT" },
  ],
  [
    { command: "delete", deleteConfirmed: "yes", returnHref: "/team/projects?x=1#y" },
    ["delete", "item", 7],
    { destination: "/team/projects?x=1&deleted=item" },
  ],
])("carries out %j", async (fields, write, result = {}) => {
  const { writes, send } = setUp();
  expect(await send(fields)).toMatchObject({ kind: "success", ...result });
  expect(writes).toEqual(write ? [write] : []);
});

// Without a second entry the general message is expected. "constructor" exists on every plain
// object, so a bare property lookup would accept it as a command. 1.5 is no valid version, and
// "free" with " free" is the same child twice once trimmed. The createChild row lacks the userText
// and projectId that the passing row sends empty. The criteria come to 21 lines, one set of which
// is too many, and a return address starting with "//" would lead to another host.
test.each<[FormFields, Parameters<typeof t>[0]?]>([
  [{ command: "constructor" }],
  [{ command: "attachLabel", labelId: "l", expectedVersion: 1.5 }],
  [{ command: "createChild", childTitle: "C" }],
  [{ command: "addExistingChild", childId: ["free", " free"] }],
  [{ command: "addExistingChild", childId: ["free", "taken"] }, "work.relationships.childAlreadyHasParent"],
  [{ command: "update", clearAssignee: "true", assigneeIds: "a" }],
  [{ command: "update", startDate: "2027-03-02", dueDate: "2027-03-01" }, "work.notice.dateRangeInvalid"],
  [{ command: "update", acceptanceCriteria: "x\n".repeat(21) }, "work.notice.acceptanceLimitExceeded"],
  [{ command: "delete" }, "work.errors.deleteFailed"],
  [
    { command: "delete", deleteConfirmed: "yes", returnHref: "//elsewhere.example/team/x" },
    "work.errors.deleteFailed",
  ],
])("refuses %j before any write", async (fields, key = "work.notice.operationFailed") => {
  const { writes, page, send } = setUp();
  expect(await send(fields)).toEqual({ kind: "error", message: t(key) });
  expect(writes).toEqual([]);
  // A refusal must not alter the relations on screen either.
  expect(page.showResources).not.toHaveBeenCalled();
});

test("a comment counts as published though its refresh fails, and an edit carries nothing meant for a new one", async () => {
  const { writes, page } = setUp();
  const blocks = [{ kind: "PARAGRAPH", text: "Hi" }];
  // Every command gets the same fields, so a difference between the writes comes from the action.
  const send = (command: string) =>
    collaborationAction(page, toForm({ command, blocksJson: JSON.stringify(blocks), submissionId: "s" }));
  expect(await send("create")).toEqual({ kind: "success", message: "Comment posted" });
  await send("update");
  // "publish" is no known command, so it fails before a write and the list below has two entries.
  expect(await send("publish")).toMatchObject({ kind: "error" });
  expect(writes.map((write) => write[2])).toEqual([
    { command: "create", blocks, attachmentIds: [], submissionId: "s" },
    { command: "update", blocks, attachmentIds: [] },
  ]);
});
