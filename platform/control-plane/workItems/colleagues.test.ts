/*
 * Follows which colleagues are notified when a work item changes hands, changes status or receives
 * a comment. Both tests play three people, Ann who creates the item, Ben who is assigned and Carl
 * who joins from the side. A local helper, told, empties the notifications table, performs one
 * action and reports who was notified, so each expectation covers that action alone. The item
 * carries over from step to step, which makes the order of the expectations part of the scenario.
 */
import { expect, test } from "vitest";
import { actAs } from "../executions/queue.ts";
import { startTestWorkspace } from "../testing/controlPlane.ts";
import { createComment } from "./collaboration/comments.ts";
import { setDependency } from "./relations.ts";
import { workItemRecords, type WorkItemChange } from "./services.ts";

test("colleagues who wait for each other learn whose turn it is", async () => {
  const { plane, scope, addMember } = await startTestWorkspace();
  const ann = actAs(plane, { ...scope, locale: "en-US" });
  const [ben, carl] = ["ben@example.com", "carl@example.com"].map((email) =>
    actAs(plane, { ...scope, actorId: addMember("MEMBER", email).actorId, locale: "en-US" }),
  );
  if (!ben || !carl) expect.unreachable();
  const people = { ann, ben, carl };
  const records = plane.service(workItemRecords);
  const assignedTo = ({ actorId }: typeof ann) => [{ type: "MEMBER", id: actorId }] as const;
  const { id } = records.create(ann, { title: "Check the offer", assignees: assignedTo(ben) });
  const waiting = records.create(ann, { title: "Send the offer", assignees: assignedTo(carl) });
  // Carl's item now waits for Ben's, which is why Carl hears of it when Ben's is closed.
  setDependency(plane, carl, waiting.id, "0", id, true);

  /** Who is told of the change, in which words. */
  function told(by: typeof ann, change: WorkItemChange) {
    plane.sql.run`DELETE FROM notifications`;
    // The item is read afresh for each step, because the previous step has changed it.
    records.update(by, records.get(by, id), change);
    return Object.fromEntries(
      Object.entries(people).flatMap(([name, { actorId }]) => {
        // Takes one notice per person; people without any are left out of the result, so an empty
        // object means that nobody was told.
        const notice = plane.sql.get`SELECT title FROM notifications WHERE actor_id = ${actorId}`;
        return notice ? [[name, notice["title"]]] : [];
      }),
    );
  }
  const moved = (status: string) => expect.stringContaining(`changed the status to “${status}”`);
  const isAwaited = () => records.get(ann, id).deciderId === ann.actorId;
  // Starting work asks nothing of Ann, so she is not told. Blocked, next, hands the turn to her
  // and makes her the decider until she moves the item back.
  expect(told(ben, { status: "IN_PROGRESS" })).toEqual({});
  expect(told(ben, { status: "BLOCKED" })).toEqual({ ann: moved("Blocked") });
  expect(isAwaited()).toBe(true);
  expect(told(ann, { status: "TODO" })).toEqual({ ben: moved("To do") });
  expect(isAwaited()).toBe(false);
  expect(told(ben, { status: "IN_REVIEW" })).toEqual({ ann: moved("In review") });
  // Closing reaches two people for different reasons: Ben as the assignee, and Carl because the
  // item he is assigned to was waiting for this one.
  expect(told(ann, { status: "DONE" })).toEqual({
    ben: expect.stringContaining("closed"),
    carl: expect.stringContaining("No longer blocked"),
  });
  expect(told(ann, { status: "TODO" })).toEqual({ ben: moved("To do") });
  // Ben removes himself, which leaves the item without anybody to work on it; Ann, who created it,
  // is told.
  expect(told(ben, { assignees: [] })).toEqual({ ann: expect.stringContaining("changed who works on it") });
});

test("one change brings whoever waits one notice outside the window, and their colleagues' comments do", async () => {
  const { plane, scope, addMember } = await startTestWorkspace();
  const ann = actAs(plane, { ...scope, locale: "en-US" });
  const [ben, carl] = ["ben@example.com", "carl@example.com"].map((email) =>
    actAs(plane, { ...scope, actorId: addMember("MEMBER", email).actorId, locale: "en-US" }),
  );
  if (!ben || !carl) expect.unreachable();
  const names = new Map(Object.entries({ ann, ben, carl }).map(([name, { actorId }]) => [actorId, name]));
  const records = plane.service(workItemRecords);
  const assignedTo = ({ actorId }: typeof ann) => [{ type: "MEMBER", id: actorId }] as const;

  /** Each notice's reader, with a "!" if the system tells them. */
  function told(action: () => void) {
    plane.sql.run`DELETE FROM notifications`;
    action();
    const notices = plane.sql
      .all`SELECT actor_id, context ->> 'desktopEligible' AS pressing FROM notifications`;
    // Sorted, so the order of insertion does not matter. Every row is listed, so a person with two
    // notices would appear twice and fail the expectation.
    return notices.map((row) => `${names.get(String(row["actor_id"]))}${row["pressing"] ? "!" : ""}`).sort();
  }
  const { id } = records.create(ann, { title: "Check the offer", assignees: assignedTo(ben) });
  const change = (by: typeof ann, to: WorkItemChange) =>
    told(() => records.update(by, records.get(by, id), to));
  const say = (by: typeof ann, text: string) =>
    told(() => {
      const blocks = [{ kind: "PARAGRAPH" as const, text }];
      createComment(plane, by, id, undefined, { blocks, mentions: [], attachmentIds: [] });
    });
  // Ben does the work that Ann asked for, so his word is awaited and her notice is pressing.
  expect(say(ben, "Which price?")).toEqual(["ann!"]);
  // Carl neither asked for the work nor does it, so both are told without the mark. Commenting
  // also subscribes him, which is why he appears in the next step.
  expect(say(carl, "I follow this")).toEqual(["ann", "ben"]);
  expect(say(ann, "Five")).toEqual(["ben!", "carl"]);
  // Status and assignee change in one update, yet Ann gets a single notice, and Carl's new
  // assignment brings him an ordinary one.
  expect(change(ben, { status: "IN_REVIEW", assignees: assignedTo(carl) })).toEqual(["ann!", "carl"]);
  expect(change(ben, { status: "TODO", assignees: assignedTo(ben) })).toEqual(["ann!", "carl"]);
  // Carl is no longer told: this update touches only the assignees, and he is not among them
  // before or after.
  expect(change(ben, { assignees: [] })).toEqual(["ann!"]);
  expect(change(ben, { status: "DONE" })).toEqual(["ann!", "carl"]);
});
