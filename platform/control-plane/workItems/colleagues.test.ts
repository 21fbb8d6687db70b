import { expect, test } from "vitest";
import { actAs } from "../executions/queue.ts";
import { startTestWorkspace } from "../testing/controlPlane.ts";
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
  setDependency(plane, carl, waiting.id, "0", id, true);

  /** Who is told of the change, in which words. */
  function told(by: typeof ann, change: WorkItemChange) {
    plane.sql.run`DELETE FROM notifications`;
    records.update(by, records.get(by, id), change);
    return Object.fromEntries(
      Object.entries(people).flatMap(([name, { actorId }]) => {
        const notice = plane.sql.get`SELECT title FROM notifications WHERE actor_id = ${actorId}`;
        return notice ? [[name, notice["title"]]] : [];
      }),
    );
  }
  const moved = (status: string) => expect.stringContaining(`changed the status to “${status}”`);
  const isAwaited = () => records.get(ann, id).deciderId === ann.actorId;
  expect(told(ben, { status: "IN_PROGRESS" })).toEqual({});
  expect(told(ben, { status: "BLOCKED" })).toEqual({ ann: moved("Blocked") });
  expect(isAwaited()).toBe(true);
  expect(told(ann, { status: "TODO" })).toEqual({ ben: moved("To do") });
  expect(isAwaited()).toBe(false);
  expect(told(ben, { status: "IN_REVIEW" })).toEqual({ ann: moved("In review") });
  expect(told(ann, { status: "DONE" })).toEqual({
    ben: expect.stringContaining("closed"),
    carl: expect.stringContaining("No longer blocked"),
  });
  expect(told(ann, { status: "TODO" })).toEqual({ ben: moved("To do") });
  expect(told(ben, { assignees: [] })).toEqual({ ann: expect.stringContaining("changed who works on it") });
});
