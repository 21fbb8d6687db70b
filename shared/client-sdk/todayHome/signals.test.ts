import { expect, test } from "vitest";
import type { EventEnvelopeV1 } from "../realtime/realtimeMessage.ts";
import { todayCompanionRefreshEvents } from "./signals.ts";

const changed = { aggregateType: "today_home", eventType: "TODAY_COMPANION_CHANGED", targetUserId: "ann" };
const todo = { aggregateType: "external_todo", eventType: "EXTERNAL_TODO_UPDATED" };

test.each([
  [{ ...changed, payload: { area: "reminders" } }, ["corvane:today-reminders-changed"]],
  [{ ...changed, payload: { area: "folders" } }, ["corvane:folder-consent-changed"]],
  [{ ...changed, targetUserId: "bob", payload: { area: "reminders" } }, []],
  // The memory has its own event, and a later server may know other areas.
  [{ ...changed, payload: { area: "memory" } }, []],
  [{ ...changed, payload: { area: "toString" } }, []],
  [{ ...todo, payload: { workspaceId: "w1" } }, ["corvane:today-todos-changed"]],
  [{ ...todo, payload: { workspaceId: "w2" } }, []],
])("%j refreshes %j", (event, names) => {
  expect(todayCompanionRefreshEvents(event as unknown as EventEnvelopeV1, "w1", "ann")).toEqual(names);
});
