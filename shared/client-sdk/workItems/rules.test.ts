/*
 * Checks the work item, inbox and project helpers against literal inputs and exact results, from
 * intent strings and schedules to error codes and merged comments. Tests that share a rule run as
 * tables, one row per case; the others build their input step by step and compare the outcome.
 * They share only a readable digest and two actors, which nothing changes, so the tests don't
 * depend on their order.
 */
import { expect, test } from "vitest";
import { workInboxQueryFromParams, workInboxQueryHref } from "../inbox/workInboxRoute.ts";
import { projectCreateErrorKey } from "../projects/errorKeys.ts";
import type { WorkComment } from "./collaboration.ts";
import { toggleCommentReaction, upsertCollaborationComment } from "./collaborationView.ts";
import { createdWorkItemNotice } from "./createdNotice.ts";
import {
  executionRetryErrorCode,
  isWorkItemUnavailable,
  workItemDeleteErrorCode,
  workItemHumanDecisionErrorCode,
} from "./errorCodes.ts";
import { workCollaborationErrorKey } from "./errorKeys.ts";
import { fallbackQuickWorkItemTitle, workItemRequest } from "./fallbackTitle.ts";
import { commentIntent, updateStartsExecution, workItemUpdateIntent, type IntentDigest } from "./intents.ts";
import { normalizeWorkItem, normalizeWorkItemDetail } from "./responses.ts";
import { normalizeWorkItemSchedule } from "./schedule.ts";

/**
 * Writes the values out instead of condensing them, so a failing test shows which position moved.
 * Null and undefined become "-" and an empty string stays empty; a digest within a digest appears
 * as nested parentheses.
 */
const spelledOut: IntentDigest = (values) => `(${values.map((value) => value ?? "-").join(",")})`;
const agent = { type: "AGENT", id: "a" } as const;
const member = { type: "MEMBER", id: "m" } as const;

test("intents keep the order that signer and control plane both rely on", () => {
  // Two fields show more than their position: the assignees keep the order given here, and
  // `desensitizationEnabled` wraps the finished digest in another one that names the field. Flags
  // left out of the patch are written as false, not as "-".
  const patch = {
    title: "T",
    assignees: [member, agent],
    clearDueDate: true,
    acceptanceCriteria: ["x", "y"],
    desensitizationEnabled: false,
  };
  expect(workItemUpdateIntent(spelledOut, "ws", "item", 3, patch)).toBe(
    "(ws,((WORK_ITEM_UPDATE,item,3,T,-,-,-,MEMBER:m|AGENT:a,-,-,false,false,true,-,-,-,x|y),desensitizationEnabled,false))",
  );
  const comment = { blocks: [{ kind: "CODE", text: "hi" }], mentions: [], attachmentIds: ["f"] } as const;
  expect(commentIntent(spelledOut, "tenant", "item", undefined, comment)).toBe(
    "(tenant,(COMMENT_CREATE,item,-,CODE:hi,,f))",
  );
  // The fields are given as b, a and expected as a, b, so the order in which an object was built
  // doesn't change the intent. The inputs become one more value of the inner digest, while the
  // location override wraps that digest.
  const orchestrationInputs = { o: { snapshotId: "s", input: "go", fields: { b: "2", a: "1" } } };
  expect(
    commentIntent(spelledOut, "tenant", "item", "p", {
      ...comment,
      orchestrationInputs,
      executionLocationOverride: "INHERIT",
    }),
  ).toBe("(tenant,((COMMENT_REPLY,item,p,CODE:hi,,f,o:s:go:{a=1, b=2}),executionLocationOverride,INHERIT))");
});

test.each([
  [true, { status: "BACKLOG", assignees: [agent] }, { status: "TODO" }],
  [false, { status: "BACKLOG", assignees: [agent] }, { status: "DONE" }],
  [false, { status: "TODO", assignees: [agent, member] }, { assignees: [member, agent] }],
  [true, { status: "TODO", assignees: [member] }, { assignee: agent }],
  [false, { status: "TODO", conversationExecutorId: "a" }, { assignee: member }],
  [true, { status: "BACKLOG", assignees: [member], conversationExecutorId: "a" }, { status: "TODO" }],
  [false, { status: "BACKLOG", assignees: [agent] }, { status: "TODO", clearAssignee: true }],
])("starts an execution: %s for %j with %j", (starts, current, patch) => {
  expect(updateStartsExecution(current, patch)).toBe(starts);
});

test("a response of an older control plane is completed, and a bad field rejects it", () => {
  const updatedAt = "2027-01-01T00:00:00Z";
  // Has no number, rank or creation time: the expected detail takes 42 from "TEAM-42" for the
  // first two and `updatedAt` for the third. The tab in the title is accepted, unlike the control
  // character further down.
  const sparse = {
    id: "i",
    identifier: "TEAM-42",
    title: "a\tb",
    status: "TODO",
    priority: "LOW",
    updatedAt,
  };
  // The null assignee is dropped, the null flag becomes false, and `token` must not reach the
  // result, which the strict comparison would notice.
  const detail = {
    ...sparse,
    version: 0,
    assignees: [null, member],
    desensitizationEnabled: null,
    token: "secret",
  };
  expect(normalizeWorkItemDetail(detail, "t")).toStrictEqual({
    ...sparse,
    tenantId: "t",
    number: 42,
    manualRank: 42,
    version: 0,
    createdAt: updatedAt,
    assignees: [member],
    desensitizationEnabled: false,
    executionLocationPreference: "LOCAL_RUNTIME",
    acceptanceCriteria: [],
    allowedActions: [],
  });
  // The plain reader drops a malformed `originId` and does without a version; the detail reader
  // below rejects both.
  expect(normalizeWorkItem({ ...sparse, originId: 7 }, "t").originId).toBeUndefined();
  // Each entry spoils one field of a detail that is otherwise accepted. Spreading copies undefined
  // as well, so `version: undefined` really replaces the 0.
  for (const bad of [
    { title: "\u0007" },
    { originId: 7 },
    { version: undefined },
    { acceptanceCriteria: "x" },
  ]) {
    expect(() => normalizeWorkItemDetail({ ...detail, ...bad }, "t")).toThrow(
      "DESKTOP_WORK_ITEMS_RESPONSE_INVALID",
    );
  }
});

test("a schedule is a real minute", () => {
  // 2028 is a leap year, so the day exists; the second argument turns a bare date into the last
  // minute of that day.
  expect(normalizeWorkItemSchedule(" 2028-02-29 ", true)).toBe("2028-02-29T23:59");
  expect(normalizeWorkItemSchedule("2027-01-02T03:04:00")).toBe("2027-01-02T03:04");
  // The first and third have the right shape but name no minute of that day, so they don't survive
  // the round trip through `Date`. The other two fail the pattern: a one-digit month, and seconds
  // other than 00.
  for (const text of ["2027-02-29", "2027-1-02", "2027-01-02T24:00", "2027-01-02T03:04:05"]) {
    expect(() => normalizeWorkItemSchedule(text)).toThrow("WORK_ITEM_DATE_INVALID");
  }
});

// A polite opening is dropped in either language and whatever its case, and the title ends with
// the first clause, though a leading "!" doesn't end it. Of three files only two are named,
// without extensions; Chinese text joins them with "、" and adds no space.
test.each([
  [" ", [], "未命名任务"],
  ["请帮我整理周报。要快", [], "整理周报"],
  ["PLEASE  sum the sales; then rest", [], "sum the sales"],
  ["!go", [], "!go"],
  ["compare", ["a.xlsx", "b.xlsx", "c.xlsx"], "a & b compare"],
  ["对比", ["a.xlsx", "b.xlsx"], "a、b对比"],
])("the fallback title of %j with %j", (text, names, title) => {
  expect(fallbackQuickWorkItemTitle(text, names)).toBe(title);
});

// A description that begins with the title replaces it, so nothing is said twice. "Pay invoice 1"
// also begins "Pay invoice 12 later.", but stops inside the number, so both texts are kept.
test.each([
  ["Buy", "", "Buy"],
  ["Build the report", "Build the report from the contract", "Build the report from the contract"],
  ["Buy", "Ten of them", "Buy\n\nTen of them"],
  ["Pay invoice 1", "Pay invoice 12 later.", "Pay invoice 1\n\nPay invoice 12 later."],
])("an item called %j with the description %j asks for %j", (title, description, request) => {
  expect(workItemRequest({ title, description })).toBe(request);
});

test("failures reduce to codes and keys", () => {
  // Buries the code in the longer message of a failed remote call, where the helpers have to find
  // it.
  const remote = (code: string) => new Error(`Error invoking remote method 'x:y': Error: ${code}`);
  const cause = { code: "WORK_PROJECT_ARCHIVED" };
  // A cause that points to itself: following the causes must come to an end here and give the
  // fallback.
  const loop: { cause?: unknown } = {};
  loop.cause = loop;
  // A status nested under `error` counts, and a code must match as a whole:
  // "WORK_ITEM_NOT_FOUND_YET" merely begins like the right one.
  expect(
    [{ error: { status: 404 } }, remote("WORK_ITEM_NOT_FOUND"), "WORK_ITEM_NOT_FOUND_YET", loop].map((each) =>
      isWorkItemUnavailable(each),
    ),
  ).toEqual([true, true, false, false]);
  // The same failure is read in two ways: a deletion reports the code of the cause, a human
  // decision the refusal that the 403 stands for.
  expect(workItemDeleteErrorCode({ status: 403, cause })).toBe("WORK_PROJECT_ARCHIVED");
  expect(workItemHumanDecisionErrorCode({ status: 403, cause })).toBe("WORK_AUTHORIZATION_DENIED");
  const unpaid = { status: 409, code: "AGENT_BUDGET_EXCEEDED" };
  expect([{ status: 401 }, { cause }, unpaid, loop].map(executionRetryErrorCode)).toEqual([
    "IDENTITY_TOKEN_INVALID",
    "WORK_PROJECT_ARCHIVED",
    "AGENT_BUDGET_EXCEEDED",
    "EXECUTION_RETRY_FAILED",
  ]);
  expect(
    workCollaborationErrorKey(remote("DESKTOP_WORK_COLLABORATION_FAILED:FILE_ATTACHMENT_IN_USE_CONFLICT")),
  ).toBe("work.attachments.inUse");
  expect(projectCreateErrorKey(remote("WORK_PROJECT_NAME_CONFLICT"))).toBe(
    "projects.validation.nameConflict",
  );
});

test("the newest execution sets the tone of the created notice", async () => {
  const execution = (id: string, state: string) => ({ id, state, workItemId: "i", createdAt: "2027-01-01" });
  const tone = async (...executions: ReturnType<typeof execution>[]) =>
    (
      await createdWorkItemNotice(
        "i",
        "T-1",
        async () => executions,
        () => "",
      )
    ).tone;
  // Both executions of the second case have the same creation time, so it also covers a tie, which
  // the failed one wins although its state is in lower case.
  expect([
    await tone(),
    await tone(execution("b", "failed"), execution("a", "RUNNING")),
    await tone(execution("a", "QUEUED")),
  ]).toEqual(["info", "warning", "success"]);
});

test("a merged comment keeps its reactions and attachments, and a stale one is ignored", () => {
  const comment = {
    id: "c",
    version: 1,
    createdAt: "2",
    attachments: [{ fileId: "f" }],
  } as unknown as WorkComment;
  const empty = { comments: { items: [], hasMore: false } };
  const view = toggleCommentReaction(
    upsertCollaborationComment(empty, comment),
    { commentId: "c", code: "a", actorId: "m" },
    true,
  );
  // `toBe` asks for the same object: a lower version must leave the view untouched, not produce an
  // equal copy.
  expect(upsertCollaborationComment(view, { ...comment, version: 0 })).toBe(view);
  // The version is equal, not lower, so this comment is merged; its null attachments must not
  // erase the known ones.
  const edited = upsertCollaborationComment(view, { ...comment, attachments: null });
  // Added last but created first ("1" before "2"), so "d" has to come out ahead of "c".
  expect(
    upsertCollaborationComment(edited, { ...comment, id: "d", createdAt: "1" }).comments.items,
  ).toMatchObject([
    { comment: { id: "d" } },
    { comment: { attachments: comment.attachments }, reactions: [{ code: "a", actorIds: ["m"] }] },
  ]);
});

test("the inbox route keeps a page only within its scope", () => {
  // The empty parts of `statuses` disappear, and `needsResponse=TRUE` turns up in neither link
  // below.
  const query = workInboxQueryFromParams(
    new URLSearchParams("scope=mentioned&statuses=,TODO,,DONE,&needsResponse=TRUE&page=3"),
  );
  // The scope of the path equals that of the query, so page 3 stays; `q` and the fragment are
  // dropped. Without that scope, page 3 would count through another list, so the next link loses
  // it.
  expect(workInboxQueryHref("/inbox?scope=mentioned&q=x#top", query)).toBe(
    "/inbox?scope=mentioned&statuses=TODO%2CDONE&page=3",
  );
  expect(workInboxQueryHref("/inbox", query)).toBe("/inbox?statuses=TODO%2CDONE");
});
