/*
 * Checks how timeline events become decision groups and when a later attempt sets a decision
 * aside.
 */
import { expect, test } from "vitest";
import { employeeAttemptDecisionState, groupAttemptDecisionEvents } from "./decisions.ts";

const decided = (eventId: string, occurredAt: string, decisionVersion: number, status: string) => ({
  eventId,
  occurredAt,
  type: "COLLABORATION_DECISION",
  summary: JSON.stringify({
    sourceAttemptId: "a",
    autonomous: true,
    employeeId: "e",
    decisionVersion,
    status,
  }),
});

test("the highest version is an employee's decision, until a new round has started", () => {
  // Event "1" comes twice and its later copy, ACCEPTED, counts. It ends the history although event
  // "2" is later, because version 2 beats version 1. The COMMENT event is ignored.
  const groups = groupAttemptDecisionEvents([
    decided("1", "09:00", 2, "PENDING"),
    decided("2", "10:00", 1, "FAILED"),
    decided("1", "09:00", 2, "ACCEPTED"),
    { ...decided("3", "11:00", 3, "OTHER"), type: "COMMENT" },
  ]);
  expect(groups).toMatchObject([
    { key: "a:e", history: [{ event: { eventId: "2" } }, { event: { eventId: "1" } }] },
  ]);
  // The decision is about attempt "a" and dates from 09:00, so the default attempt "b" opens a new
  // round only if it starts after that.
  const state = (attemptState: string, startedAt: string, attemptId = "b") =>
    employeeAttemptDecisionState("e", groups, attemptId, attemptState, startedAt);
  expect(state("SUCCEEDED", "08:00")).toMatchObject({ status: "ACCEPTED", waitingForResult: false });
  expect(state("RUNNING", "12:00", "a")).toMatchObject({ newRound: undefined, status: "ACCEPTED" });
  expect(state("RUNNING", "12:00")).toMatchObject({ currentDecision: undefined, waitingForResult: true });
  expect(state("CANCELLED", "12:00")).toMatchObject({ currentDecision: undefined, waitingForResult: false });
});
