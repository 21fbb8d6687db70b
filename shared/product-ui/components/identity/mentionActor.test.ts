/*
 * Checks how a mention is completed from a roster in which one agent is listed twice.
 */
import { expect, test } from "vitest";
import { resolveMentionActor } from "./mentionActor.ts";

const groups = [
  {
    type: "AGENT",
    values: [
      { type: "AGENT", id: "a1", name: "Agent" },
      { type: "AGENT", id: "a2", name: " " },
    ],
  },
  { type: "AGENT", category: "DIGITAL_EMPLOYEE", values: [{ type: "AGENT", id: "a1", name: "Employee" }] },
  { type: "MEMBER", values: [{ type: "MEMBER", id: "m1", name: "Ann" }] },
];

// In turn: the employee entry wins over the agent's, a blank roster name keeps the typed one, and
// a member id in another case finds nothing.
test.each([
  ["AGENT", "A1", { name: "Employee", category: "DIGITAL_EMPLOYEE" }],
  ["AGENT", "a2", { name: "typed", category: "AGENT" }],
  ["MEMBER", "M1", { name: "typed" }],
])("%s %s resolves to %j", (type, id, expected) => {
  expect(resolveMentionActor(groups, { type, id, name: "typed" })).toEqual({ type, id, ...expected });
});
