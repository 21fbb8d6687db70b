/*
 * Checks that the recorder limits its history, isolates subscribers from each other and copies
 * what it is given.
 */
import { expect, test } from "vitest";
import { ClientDiagnosticRecorder } from "./clientTelemetry.ts";

test("keeps frozen copies of the last 200 events, whatever a subscriber does", () => {
  const recorder = new ClientDiagnosticRecorder();
  const received: unknown[] = [];
  recorder.subscribe(() => {
    throw new Error("broken");
  });
  recorder.subscribe((event) => received.push(event));
  // One object is changed and recorded again each time, so without copies every event would show
  // the last number. The 201st event pushes out number 1.
  const context = { number: 0 };
  for (context.number = 1; context.number <= 201; context.number += 1) recorder.record({ context });
  const events = recorder.snapshot();
  expect([events.length, received.length]).toEqual([200, 201]);
  expect([events[0]?.context, events.at(-1)?.context]).toEqual([{ number: 2 }, { number: 201 }]);
  expect(Object.isFrozen(events[0]?.context)).toBe(true);
});
