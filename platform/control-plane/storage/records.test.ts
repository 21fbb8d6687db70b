/*
 * Tests record tables together with the event log, on a small table of notes in a test workspace.
 * The tests cover version tags, rollback, who may see which records and events, and how lists are
 * filtered and paged. Events are checked both as read back from the log and as delivered to
 * subscribers.
 */
import { isEventEnvelopeV1 } from "@corvane/client-sdk/realtime/realtimeMessage.ts";
import { expect, test } from "vitest";
import {
  isVisibleTo,
  latestCursor,
  readEvents,
  subscribeToEvents,
  type LoggedEvent,
} from "../events/eventLog.ts";
import { controlPlaneModule } from "../module.ts";
import { startTestWorkspace } from "../testing/controlPlane.ts";
import { fragment } from "./fragments.ts";
import { field, recordTable } from "./records.ts";

const notes = recordTable<{ title: string; pinned?: boolean; privateTo?: string }>({
  name: "test_notes",
  aggregateType: "note",
  notFoundCode: "NOTE_NOT_FOUND",
  // Without `privateTo` the target is undefined, and the event is for the whole workspace.
  event: ({ privateTo }) => ({ targetUserId: privateTo }),
});
const module = controlPlaneModule({
  name: "test notes",
  migrations: { create: notes.createTable(), index: notes.createIndex("pinned") },
});

test("a write checks the tag, bumps the version and logs its event, or does none of it", async () => {
  const { plane, scope } = await startTestWorkspace([module]);
  // Reading from here leaves out whatever was logged before the test's own writes.
  const start = latestCursor(plane);
  const live: LoggedEvent[] = [];
  subscribeToEvents(plane, (event) => live.push(event));
  const { id } = notes.create(plane, scope, "NoteCreated", { title: "a", pinned: true });
  // The tag is the version in quotation marks. `pinned: undefined` must leave the stored value
  // alone, as the next check shows.
  const rename = (tag: string, title: string) =>
    notes.update(plane, scope, { id, tag, eventType: "NoteRenamed" }, { title, pinned: undefined });
  expect(rename('"1"', "b")).toMatchObject({ title: "b", pinned: true, version: 2 });
  expect(() => rename('"1"', "c")).toThrow("VERSION_CONFLICT");
  // An empty tag is a conflict too, not a request without a check.
  expect(() => rename("", "c")).toThrow("VERSION_CONFLICT");
  expect(() =>
    plane.transaction(() => {
      // This rename succeeds, since version 2 is current, and is then undone by the error. The
      // title stays "b" and the tag "2" still fits the removal below.
      rename('"2"', "d");
      throw new Error("later step");
    }),
  ).toThrow("later step");
  expect(notes.get(plane, scope, id).title).toBe("b");
  notes.remove(plane, scope, { id, tag: '"2"', eventType: "NoteDeleted" });
  expect(() => notes.get(plane, scope, id)).toThrow("NOTE_NOT_FOUND");

  const events = readEvents(plane, scope, start)!;
  // Removing counts as a version of its own, and the undone rename has left no event.
  expect(events.map(({ eventType, aggregateVersion }) => [eventType, aggregateVersion])).toEqual([
    ["NoteCreated", 1],
    ["NoteRenamed", 2],
    ["NoteDeleted", 3],
  ]);
  expect(events[0]).toMatchObject({ aggregateId: id, payload: { workspaceId: scope.workspaceId } });
  expect(live.map(({ envelope }) => envelope)).toEqual(events);
  expect(readEvents(plane, scope, "0")!.every(isEventEnvelopeV1)).toBe(true);
  // Reading starts after the cursor's event, so that of the second gives only the third.
  expect(readEvents(plane, scope, events[1]!.cursor)).toEqual([events[2]]);
});

test("records and events stay within their workspace, and private events with their user", async () => {
  const { plane, scope, addWorkspace, addMember } = await startTestWorkspace([module]);
  const [other, colleague] = [await addWorkspace("other"), addMember("MEMBER")];
  const start = latestCursor(plane);
  const live: LoggedEvent[] = [];
  subscribeToEvents(plane, (event) => live.push(event));
  const { id } = notes.create(plane, scope, "NoteCreated", { title: "shared" });
  notes.create(plane, scope, "NoteCreated", { title: "mine", privateTo: scope.actorId });
  expect(notes.list(plane, other)).toEqual([]);
  // With no tag given, it is the workspace that stands in the way and not a version.
  expect(() => notes.remove(plane, other, { id, tag: null, eventType: "NoteDeleted" })).toThrow(
    "NOTE_NOT_FOUND",
  );
  const readers = [scope, colleague, other];
  // The author reads both events, the colleague only the shared one, and the other workspace none.
  expect(readers.map((reader) => readEvents(plane, reader, start)?.length)).toEqual([2, 1, 0]);
  // A subscriber gets the events of all users and workspaces, so whoever passes them on must
  // filter with `isVisibleTo`.
  expect(readers.map((reader) => live.filter((event) => isVisibleTo(event, reader)).length)).toEqual([
    2, 1, 0,
  ]);
});

test("a cursor that the log can't continue from is reported, not skipped over", async () => {
  const { plane, scope } = await startTestWorkspace();
  const latest = latestCursor(plane);
  plane.sql.run`DELETE FROM events`;
  // Who has seen the latest event has missed nothing, even if the log is now empty, so the answer
  // is an empty list.
  expect(readEvents(plane, scope, latest)).toEqual([]);
  // Undefined means that the log can't tell what was missed: events after "0" are gone, "999" lies
  // ahead of the log, and the others are no valid cursors.
  for (const cursor of ["0", "1e19", "999", ""]) expect(readEvents(plane, scope, cursor)).toBeUndefined();
});

test("lists filter, sort and page by number and by cursor", async () => {
  const { plane, scope } = await startTestWorkspace([module]);
  // Titles below "c" are pinned. The others leave the field out, which the filter for null relies
  // on.
  const add = (title: string) =>
    notes.create(plane, scope, "NoteCreated", { title, ...(title < "c" && { pinned: true }) });
  const titles = (items: readonly { title: string }[]) => items.map(({ title }) => title).join("");
  ["d", "b", "b", "a", "c"].forEach(add);
  // An undefined condition is ignored, so all three pinned notes are found.
  expect(titles(notes.list(plane, scope, { where: { pinned: true, title: undefined } }))).toBe("bba");
  // Null finds notes without the field, and a list finds any of its values. As "a" is pinned, only
  // "c" is left.
  expect(titles(notes.list(plane, scope, { where: { pinned: null, title: ["a", "c"] } }))).toBe("c");
  expect(notes.count(plane, scope, { filter: fragment`${field("title")} > ${"b"} OR 0` })).toBe(2);

  // Sorted, the titles are a, b, b, c, d, so the second page of two holds b and c.
  const numbered = notes.pageByNumber(plane, scope, { page: "2", pageSize: "2" }, { orderBy: "title" });
  expect({ ...numbered, items: titles(numbered.items) }).toEqual({
    items: "bc",
    total: 5,
    page: 2,
    pageSize: 2,
  });

  const read = (cursor?: string) =>
    notes.pageByCursor(plane, scope, { cursor, limit: 3 }, { orderBy: "title", descending: true });
  const first = read();
  // In descending order "e" comes first. Skipping three rows would now give "bba" and repeat a
  // note, while the cursor goes on after the last note read.
  add("e");
  const second = read(first.nextCursor);
  // The pages part the two notes titled "b", so the title alone can't be the cursor's key.
  expect([titles(first.items), titles(second.items), second.nextCursor]).toEqual(["dcb", "ba", undefined]);

  expect(() => read("1e19")).toThrow("REQUEST_INVALID");
  // A count may have at most nine digits, and neither a letter nor a sign.
  for (const page of ["1e19", "10000000000000000000", "-1"]) {
    expect(() => notes.pageByNumber(plane, scope, { page })).toThrow("REQUEST_INVALID");
  }
});
