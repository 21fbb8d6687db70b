/*
 * Tests the rules for what goes into the meeting code: capture commands and page requests, the
 * origin a development build may use, the utterances chosen for a question, and what an agent is
 * told of its meeting. The functions are called directly, without a server or a socket.
 */
import { meetingRequest } from "@corvane/client-sdk/meetings/commands.ts";
import {
  isWorkbenchMeetingQuestion,
  readWorkbenchMeetingContext,
  relevantUtterances,
} from "@corvane/client-sdk/meetings/workbenchContext.ts";
import { expect, test } from "vitest";
import { desktopMeetingApiOrigin } from "./apiOrigin.ts";
import { parseCaptureCommand } from "./captureCommands.ts";

const ID = "0B7C1C1E-6F1C-4A3E-9C55-5B0F5B1F3C11";

test("what a page asks for is checked before anything is sent", () => {
  // The locale "xx" gets through here, as only requireLocale judges it.
  expect(parseCaptureCommand({ action: "start", locale: "xx", meetingId: ID })).toMatchObject({
    meetingId: ID,
  });
  // In turn: no object, an inherited name as the action, sound one character too long, a field
  // that pause doesn't have, a negative and a fractional count, and an id that isn't a UUID.
  for (const command of [
    null,
    { action: "toString" },
    { action: "audio", audio: "A".repeat(21_849) },
    { action: "pause", extra: 1 },
    { action: "resume", epoch: -1 },
    { action: "resume", epoch: 1.5 },
    { action: "start", locale: "en-US", meetingId: "../other" },
  ])
    expect(() => parseCaptureCommand(command)).toThrow("MEETING_INPUT_INVALID");
  expect(meetingRequest({ action: "list", page: 2, pageSize: 10, q: "a&b" })).toMatchObject({
    method: "GET",
    path: "?page=2&pageSize=10&q=a%26b",
  });
  for (const command of [
    { action: "read", id: "../capabilities" },
    { action: "list", page: 0, pageSize: 10 },
  ])
    expect(() => meetingRequest(command)).toThrow("MEETING_INPUT_INVALID");
});

test("only a development build may be pointed at another server, and only at one on this computer", () => {
  const api = "http://127.0.0.1:8080";
  // Without the development flag the configured address is ignored rather than refused.
  expect(desktopMeetingApiOrigin(api, "http://evil.example", false)).toBe(api);
  expect(desktopMeetingApiOrigin(api, " http://localhost:9000/ ", true)).toBe("http://localhost:9000");
  // In turn: another host, a path, a user name and a query.
  for (const configured of [
    "http://evil.example",
    "http://localhost/x",
    "http://a@localhost",
    "http://localhost?x",
  ])
    expect(() => desktopMeetingApiOrigin(api, configured, true)).toThrow(
      "MEETING_DEVELOPMENT_ORIGIN_INVALID",
    );
  expect(() => desktopMeetingApiOrigin("https://api.example", "http://localhost", true)).toThrow();
});

test("of a long meeting an agent reads what has to do with the question, in order", () => {
  // Eight characters ten times make 80 for each utterance. 25 of these come to 2000, so the bound
  // of 30 below leaves little room.
  const text = "闲聊天气和午饭。".repeat(10);
  const utterances = Array.from({ length: 1000 }, (_, seq) => ({
    seq,
    text: seq === 700 ? `预算定为五十万。${text}` : text,
  }));
  // Only number 700 shares a word with this question.
  const read = relevantUtterances(utterances, "预算是多少？", 2000).map(({ seq }) => seq);
  expect(read).toContain(700);
  expect(read).toEqual(read.toSorted((one, other) => one - other));
  expect(read.length).toBeLessThan(30);
});

test("an agent knows its conversation's meeting whatever it is asked, and works on when that can't be read", async () => {
  // Neither text mentions a meeting.
  expect(["Which hotel do we take?", "写一封邮件给客户"].every(isWorkbenchMeetingQuestion)).toBe(true);
  const request = () => Promise.reject(new Error("MEETING_NOT_FOUND"));
  // The rejected request must not escape; it becomes an entry that says the meeting is missing.
  const [told] = await readWorkbenchMeetingContext(request, ID, "Translate this");
  expect(told).toMatchObject({ isMissing: expect.stringContaining("Otherwise ignore this") });
});
