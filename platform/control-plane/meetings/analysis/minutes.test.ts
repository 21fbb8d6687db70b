/*
 * Tests how minutes are written and questions answered, from a stored meeting to the result, with
 * a local provider server in place of a real model. `startMeeting` sets up a workspace, a stopped
 * meeting and its utterances, and returns helpers that trigger the work and poll until it is done.
 * Each test sets `provider.answer` before it uses them. That function recognises a passage by its
 * text, and often records what it was asked, so that the tests can check the questions as well as
 * the results.
 */
import { expect, onTestFinished, test } from "vitest";
import { actAs } from "../../executions/queue.ts";
import { connectTestModel } from "../../models/testing/connectTestModel.ts";
import { startProviderServer, TEST_PROVIDER_KEY } from "../../models/testing/providerServer.ts";
import { startTestWorkspace } from "../../testing/controlPlane.ts";
import { createMeeting, getMeeting, utterancesOf } from "../store.ts";
import { minutesWriter } from "./minutes.ts";
import { ask, findMinutes, questionsOf } from "./questions.ts";

async function startMeeting(texts: readonly string[]) {
  const { plane, scope, client } = await startTestWorkspace();
  const provider = await startProviderServer();
  onTestFinished(() => provider[Symbol.dispose]());
  connectTestModel(plane, scope, { baseUrl: provider.baseUrl, models: ["swift"], apiKey: TEST_PROVIDER_KEY });
  const caller = actAs(plane, { ...scope, locale: "en-US" });
  const meeting = createMeeting(plane, caller, {
    actorId: scope.actorId,
    captureKeyHash: "",
    title: "Budget",
    isTitled: false,
    locale: "en-US",
    epoch: 1,
    captureState: "STOPPED",
    transcribedSamples: 0,
    utteranceCount: texts.length,
    noteCount: 0,
    resultVersion: 0,
  });
  // Utterances go straight into the table, without audio or transcription. They count from 1, as
  // do the lines that the model is asked about, and `utteranceCount` above must match their
  // number.
  for (const [index, text] of texts.entries()) {
    const seq = index + 1;
    const utterance = { seq, startMs: seq, endMs: seq, text, jobId: "1" };
    plane.sql
      .run`INSERT INTO meeting_utterances VALUES (${meeting.id}, ${seq}, ${text}, ${JSON.stringify(utterance)})`;
  }
  // Wakes the writer on each call, so a test can call it again after a failure. It returns once
  // the stored state is READY; a test without further checks passes by getting there.
  const untilWritten = async () => {
    plane.service(minutesWriter).wake(meeting);
    await expect.poll(() => getMeeting(plane, caller, meeting.id).minutesState).toBe("READY");
  };
  const answer = async (question: string) => {
    const { id } = ask(plane, caller, meeting.id, question);
    await expect
      .poll(() => questionsOf(plane, meeting.id).find((asked) => asked.id === id)?.state)
      .toBe("ANSWERED");
  };
  const { tenantId, workspaceId, accessToken } = scope;
  // `line` counts from 1. The utterances are inserted without a `speakerId`, so call this after
  // `untilWritten`, when the model's answer has told the speakers apart.
  const name = async (line: number, label: string) => {
    const { speakerId = "" } = utterancesOf(plane, meeting.id)[line - 1] ?? {};
    await client.nameMeetingSpeakerV2(tenantId, workspaceId, meeting.id, speakerId, { label }, accessToken);
  };
  const notices = () =>
    plane.sql.all`SELECT body, read FROM notifications WHERE target_id = ${meeting.id} ORDER BY rowid`;
  const minutes = () => findMinutes(plane, meeting.id);
  return { provider, untilWritten, answer, name, notices, minutes };
}

/**
 * The smallest full answer about a passage. Tests spread it and replace only what they are about.
 */
const part = { title: "Budget", summary: "It rises.", topics: [], decisions: [], tasks: [] };

test("the minutes of a long meeting come though its model allows only a few questions at a time", async () => {
  // Each text has about 21,600 characters, which is enough for every line to be asked about
  // separately.
  const { provider, untilWritten } = await startMeeting(
    [1, 2, 3].map((number) => `Part ${number}. ${"So we said. ".repeat(1800)}`),
  );
  // After two answers the next question is refused with status 429, and the allowance is renewed.
  // So the third passage is refused once and has to be asked about again.
  let allowed = 2;
  /** The line that each question begins with, and the speakers that it knows of. */
  const asked: (number | string)[][] = [];
  provider.answer = (messages) => {
    if (allowed === 0) {
      allowed = 2;
      return { content: "", failure: { status: 429, code: "rate_limit_exceeded" } };
    }
    allowed -= 1;
    const question = messages.map(({ content }) => content).join("\n");
    // Finds the first quoted line, such as `[2,"Part`. The closing question quotes none and gives
    // 0.
    const line = Number(/\[(\d),"Part/.exec(question)?.[1] ?? 0);
    // The lookahead takes only names that stand directly before a quoted line, and so leaves out
    // other mentions of a speaker.
    asked.push([line, ...(question.match(/Speaker \d(?=","Part \d)/g) ?? [])]);
    const speakers = [{ line, name: `Speaker ${line}` }];
    return JSON.stringify({ ...part, speakers });
  };
  await untilWritten();
  expect(asked).toEqual([[1], [2, "Speaker 1"], [3, "Speaker 1", "Speaker 2"], [0]]);
});

test("what is taken back later in a long meeting is missing from its minutes, and what replaces it isn't", async () => {
  const { provider, untilWritten, minutes } = await startMeeting(
    ["We take Okoro. Ben orders chairs, Ann a lamp.", "No chairs. It is Miller now.", "Bye."].map(
      (text) => `${text} ${"So we said. ".repeat(1800)}`,
    ),
  );
  const known: string[][] = [];
  provider.answer = (messages) => {
    const question = messages.map(({ content }) => content).join("\n");
    const earlier = question.split('"withdrawn"')[1] ?? "";
    // Reads the number under which an earlier entry is listed: `[4,{"text":"Okoro"` would give 4.
    // The model withdraws entries by that number.
    const numberOf = (what: string) => Number(new RegExp(`\\[(\\d+),\\{"text":"${what}"`).exec(earlier)?.[1]);
    if (question.includes("You write the minutes")) known.push(earlier.match(/(?<="text":")\w+/g) ?? []);
    if (question.includes("We take Okoro."))
      return JSON.stringify({
        ...part,
        decisions: [{ text: "Okoro" }],
        tasks: [{ text: "Chairs", owner: "Ben" }, { text: "Lamp" }],
      });
    if (!question.includes("It is Miller now.")) return JSON.stringify(part);
    const withdrawn = [numberOf("Okoro"), numberOf("Chairs")];
    return JSON.stringify({ ...part, decisions: [{ text: "Miller" }], withdrawn });
  };
  await untilWritten();
  // The first passage has nothing before it and the second sees all three entries. It withdraws
  // Okoro and the chairs and adds Miller, so the third sees the lamp and Miller.
  expect(known).toEqual([[], ["Okoro", "Chairs", "Lamp"], ["Lamp", "Miller"]]);
  // The later answers list no decisions or tasks, so these must have been kept from the passages.
  expect(minutes()).toMatchObject({ decisions: [{ text: "Miller" }], tasks: [{ text: "Lamp" }] });
});

test("who names a speaker finds that name in the minutes, but nobody else's changed", async () => {
  const { provider, untilWritten, minutes, name } = await startMeeting([
    "Is Ann ill?",
    "Yes. I call Li.",
    "Bye",
  ]);
  // "Speaker 1" is also the beginning of "Speaker 10", so a plain text replacement would change
  // both.
  const speakers = ["Ann", "Speaker 1", "Speaker 10"].map((each, index) => ({ line: index + 1, name: each }));
  const summary = "Ann is ill. Speaker 1 calls Li, Speaker 10 doesn't.";
  provider.answer = () =>
    JSON.stringify({ ...part, speakers, summary, tasks: [{ text: "Call Li", owner: "Speaker 1" }] });
  await untilWritten();
  // The second speaker first takes the name that the third one has, and then becomes Ben. The
  // third must keep "Speaker 10" all the same.
  for (const [line, label] of [
    [1, "Eva"],
    [2, "Speaker 10"],
    [2, "Ben"],
  ] as const)
    await name(line, label);
  // Ann stays in the summary though the first line is now labelled Eva: that name came from the
  // conversation and wasn't a numbered one.
  expect(minutes()).toMatchObject({
    summary: "Ann is ill. Ben calls Li, Speaker 10 doesn't.",
    tasks: [{ owner: "Ben" }],
  });
});

test("a model with little room writes minutes though much was agreed in a long meeting", async () => {
  // Twelve lines of 3,000 characters each. Under the limit of 9,000 below, a question has room for
  // two of them at most, next to its instructions.
  const { provider, untilWritten } = await startMeeting(
    Array.from({ length: 12 }, () => "So we said. ".repeat(250)),
  );
  // Ten decisions of about 140 characters come with every full answer. Carried along from passage
  // to passage, they would soon fill the room that the lines need.
  const decisions = Array.from({ length: 10 }, (_, index) => ({ text: `${index} ${"chairs ".repeat(20)}` }));
  provider.answer = (messages) => {
    const isTooLong = messages.map(({ content }) => content).join("\n").length > 9000;
    return isTooLong
      ? { content: '{"title":', finishReason: "length" }
      : JSON.stringify({ ...part, decisions });
  };
  await untilWritten();
});

test("a model that can't say all about a long passage at once is asked about shorter ones", async () => {
  const lines = ["One", "Two", "Three", "Four"];
  const { provider, untilWritten } = await startMeeting(
    lines.map((line) => `${line}. ${"So. ".repeat(1200)}`),
  );
  const asked: string[] = [];
  provider.answer = (messages) => {
    const question = messages.map(({ content }) => content).join("\n");
    const said = lines.filter((line) => question.includes(`"${line}. So.`));
    asked.push(said.join(" "));
    // An answer about more than two lines is cut off in the middle of its JSON, with "length" as
    // the reason.
    return said.length > 2 ? { content: '{"title":', finishReason: "length" } : JSON.stringify(part);
  };
  await untilWritten();
  // The four lines are halved after the cut-off answer, and each half is then answered in full.
  // The last question quotes none of the lines.
  expect(asked).toEqual(["One Two Three Four", "One Two", "Three Four", ""]);
});

test("a model that leaves out what there was none of, and names a line in words, writes minutes all the same", async () => {
  const { provider, untilWritten } = await startMeeting(["Ann buys the chairs."]);
  // One task names its line in words, and the other has neither owner nor line. The answer below
  // also has null for the decisions and no topics at all.
  const tasks = [{ text: "Buy the chairs", owner: "Ann", line: "line 1" }, { text: "Tell Ben" }];
  const speakers = [{ line: 1, name: "" }];
  provider.answer = () =>
    JSON.stringify({ title: "Chairs", summary: "Ann buys them.", decisions: null, tasks, speakers });
  await untilWritten();
});

test("whoever has recorded a meeting hears that its minutes failed, until they are there", async () => {
  const { provider, untilWritten, notices } = await startMeeting(["It rises."]);
  let isBroken = true;
  provider.answer = () =>
    isBroken ? { content: "", failure: { status: 401, code: "invalid_api_key" } } : JSON.stringify(part);
  // Not awaited yet, because the minutes can't become ready while the provider refuses the key.
  // The notice has to be seen in the meantime.
  const written = untilWritten();
  await expect.poll(notices).toEqual([{ body: expect.stringContaining("The minutes could not"), read: 0 }]);
  isBroken = false;
  // The second call wakes the writer again now that the provider works; both then wait for the
  // same minutes.
  await Promise.all([written, untilWritten()]);
  // Still a single notice: the one about the failure is marked as read, and no other is added.
  expect(notices()).toMatchObject([{ read: 1 }]);
});

test("who asks on about a meeting may mean what was answered before", async () => {
  // Too long to be read as a whole with each question.
  const others = Array.from({ length: 130 }, () => "Well, ".repeat(200));
  const { provider, answer } = await startMeeting([...others, "Ann buys the chairs."]);
  const asked: string[] = [];
  provider.answer = (messages) => {
    asked.push(messages.map(({ content }) => content).join("\n"));
    return JSON.stringify({ answer: "Buy chairs" });
  };
  await answer("What about the chairs?");
  await answer("And who does that?");
  await answer("By when?");
  // Each later question must bring along the first question, its answer and the line about the
  // chairs, in this order. "By when?" shares no word with that line, so it can be found only
  // through what was asked before.
  for (const question of asked.slice(1))
    expect(question).toMatch(/What about the chairs\?[^]*"text":"Buy chairs"[^]*Ann buys the chairs/);
});

test("the day of a meeting is known to whoever tells what was said there of “tomorrow”", async () => {
  const { provider, untilWritten, answer } = await startMeeting(["Ida sends the offer tomorrow."]);
  const days: (string | undefined)[] = [];
  provider.answer = (messages) => {
    const question = messages.map(({ content }) => content).join("\n");
    // Takes the date behind the weekday: "began on Monday, 2026-05-04," gives "2026-05-04". If a
    // question lacks it, undefined is recorded and the comparison fails.
    days.push(/began on \w+, (\S+),/.exec(question)?.[1]);
    return JSON.stringify(question.startsWith("Answer") ? { answer: "On Friday." } : part);
  };
  await untilWritten();
  await answer("When does she send it?");
  // One entry is from writing the minutes and one from answering the question.
  expect(days).toEqual(["2026-05-04", "2026-05-04"]);
});
