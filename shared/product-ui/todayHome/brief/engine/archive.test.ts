/*
 * Tests the brief archive from outside, through its state and its calls to a fake source, under a
 * fake clock. The fake plays the host: it hands out one execution whose checkpoints live in a
 * shared mutable object, turns each source into a fact, and composes one more card per call. The
 * open helper creates an archive over it, refreshes it and reports a model, after which the
 * archive works by itself. Tests steer it by moving the clock, replacing mocks or clearing
 * checkpoints, and wait for a work status; undefined means that no work is left.
 */
import type { TodayBriefExecutionCommand } from "@corvane/client-sdk/controlPlane/operations/todayBriefExecutions.ts";
import type { TodayBriefPlaygroundDocument } from "@corvane/client-sdk/todayHome/brief/document.ts";
import { createTodayBriefPlaygroundDocument } from "@corvane/client-sdk/todayHome/brief/document.ts";
import type { TodayBriefMaterials } from "@corvane/client-sdk/todayHome/brief/materials.ts";
import { normalizeTodayBriefHarnessRequest } from "@corvane/client-sdk/todayHome/brief/request.ts";
import type { TodayBriefSource } from "@corvane/client-sdk/todayHome/brief/source.ts";
import type { TodayBriefBatch } from "@corvane/client-sdk/todayHome/briefBatches.ts";
import { TodayBriefFailure, type TodayBriefFailureCode } from "@corvane/client-sdk/todayHome/briefFailure.ts";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createTodayBriefArchive } from "./archive.ts";

const TODOS = ["Sign the Norden contract", "Approve the budget of 64 万元", "Choose a venue"];
const MINUTE_MS = 60_000;

const wishes = { focusTopics: [], avoidTopics: [], version: 1 };
const materials = (titles: readonly string[] = TODOS): TodayBriefMaterials => ({
  briefPreferences: wishes,
  tasks: [],
  conversations: [],
  memories: [],
  externalTodoItems: titles.map((title, index) => ({ id: `${index}`, title })),
});

/** The host's half: each call adds a card for one more fact. */
function fakeSource() {
  // Every command the archive sends, in order, so that a test can look at the last one.
  const commands: TodayBriefExecutionCommand[] = [];
  let count = 0;
  // One object serves for the whole life of a fake. Tests reach into it to play the host, for
  // instance by emptying the checkpoints as if they had been dropped.
  const state = {
    id: "e1",
    kind: "morning",
    localDate: "2026-05-04",
    status: "running",
    attempts: 1,
    limits: { minimumCards: 3, maximumAttempts: 2 },
    leaseUntil: "",
    checkpoints: {} as Record<string, { signature: string; value: unknown }>,
  };
  const execution = {
    ref: { id: "e1", leaseToken: "l1" },
    state,
    refresh: async () => state,
    async update(command: TodayBriefExecutionCommand) {
      commands.push(command);
      // Only checkpoints change the state; a finish command is logged but leaves the status at
      // "running".
      if (command.action === "checkpoint")
        state.checkpoints[command.stage] = { signature: command.signature, value: command.value };
      return state;
    },
  };
  const batches: TodayBriefBatch[] = [];
  const source = {
    storageKey: "brief",
    ready: true,
    isOnline: true,
    locale: "en-US",
    editions: {
      open: vi.fn<(opening: { kind: string }) => Promise<unknown>>(async ({ kind }) => {
        // Opening another kind starts without checkpoints, as when the morning follows the
        // welcome. The same kind on another day keeps them, so tests that change the day must
        // clear them by hand.
        if (kind !== state.kind) Object.assign(state, { kind, checkpoints: {} });
        return { outcome: "opened", execution };
      }),
    },
    collect: vi.fn<() => Promise<TodayBriefMaterials>>(async () => materials()),
    // The only edition time, and what the clocks below are set against: 08:00 is before it, 09:00
    // after it.
    loadSchedule: async () => ({ morningAt: "08:30", timeZone: "UTC", version: 1 }),
    searchNews: async () => ({ items: [], unavailable: false }),
    loadFallbackWeather: async () => undefined,
    // Gives one fact per source, quoting the source's whole text, so that each quote can be found
    // in its source.
    async extractFacts(_request: unknown, content: string) {
      const { sources } = JSON.parse(content) as { sources: { sourceId: string; text: string }[] };
      const facts = sources.map(({ sourceId, text }, index) => ({
        key: `f${index}`,
        kind: "business",
        text,
        evidence: [{ sourceId, quote: text }],
      }));
      return JSON.stringify({ facts });
    },
    composeHarness: vi.fn<(value: unknown) => Promise<TodayBriefPlaygroundDocument>>(async (value) => {
      const request = normalizeTodayBriefHarnessRequest(value);
      // With three facts, successive calls give 1, 2, 3 and again 3 cards. The count isn't reset
      // between editions: after three, an edition with a single fact gets min(4, 1) = 1.
      count = Math.min(count + 1, request.facts.facts.length);
      const content = request.facts.facts.slice(0, count).map(({ key, text }, index) => ({
        id: `card-${index}`,
        title: text,
        points: [],
        factKeys: [key],
      }));
      // The page has to list each card by its id, so the elements and the children are both built
      // from the same content.
      const cards = content.map(({ id, title }) => [id, { type: "Card", props: { title }, children: [] }]);
      const page = { type: "Page", props: {}, children: content.map(({ id }) => id) };
      const spec = { root: "page", elements: Object.fromEntries([["page", page], ...cards]) };
      return createTodayBriefPlaygroundDocument({ version: 1, content, spec }, request);
    }),
    synchronizeMemories: async () => ({ facts: [] }),
    loadBatches: async () => batches,
    // Saved batches go into the array that loadBatches returns, so a later refresh finds what was
    // saved.
    saveBatch: async (batch: TodayBriefBatch) => void batches.push(batch),
  };
  return { source, commands, batches, execution };
}

type Fake = ReturnType<typeof fakeSource>;

const failureOf = (code: TodayBriefFailureCode, details = {}) =>
  new TodayBriefFailure(code, "summary", details);

/** As the composer leaves it when the only card has failed in each attempt. */
function putOff({ state }: Fake["execution"], code: TodayBriefFailureCode): void {
  const value = [{ failure: { code, stage: "summary" } }];
  // Two attempts reach the limit of maximumAttempts, so there is no further one to hope for.
  Object.assign(state, { attempts: 2, checkpoints: { "deferred-cards": { signature: "", value } } });
  // A getter, because the signature has to equal that of the prepared batch, and that checkpoint
  // isn't written until the archive is at work. A fixed value would be undefined here.
  Object.defineProperty(state.checkpoints, "card-round", {
    get: () => ({
      signature: state.checkpoints["prepared-batch"]?.signature,
      value: { attempt: 2, needsRetry: code !== "NO_NEW_TOPIC" },
    }),
  });
}

/**
 * The storage can be passed in and is returned, so that a second archive can start from what the
 * first has kept.
 */
async function open({ source }: Fake, storage = new Map<string, string>()) {
  const onReady = vi.fn<() => void>();
  const archive = createTodayBriefArchive(source as unknown as TodayBriefSource, {
    storage: {
      getItem: (key) => storage.get(key) ?? null,
      setItem: (key, value) => void storage.set(key, value),
    },
    onReady,
    // Read anew on each call, so a test can take the network away by setting the fake's property.
    isOnline: () => source.isOnline,
  });
  await archive.refresh();
  archive.setHasModel(true);
  const reached = (status: string | undefined) =>
    vi.waitFor(() => expect(archive.state().work?.status).toBe(status));
  return { archive, onReady, reached, storage };
}

// Time also runs on by itself, which lets waitFor poll without each test moving the clock. It
// starts half an hour before the morning edition.
beforeEach(() => void vi.useFakeTimers({ now: Date.parse("2026-05-04T08:00:00Z"), shouldAdvanceTime: true }));
afterEach(() => void vi.useRealTimers());

test("after the welcome, the page is written ahead, announced at its time, and read again without a network", async () => {
  const fake = fakeSource();
  const { archive, onReady, storage } = await open(fake);
  const ids = () => fake.batches.map(({ id }) => id);
  await vi.waitFor(() => expect(ids()).toEqual(["welcome"]));
  // At about 08:21 the morning edition is already saved, but its time hasn't come, so nothing is
  // announced.
  await vi.advanceTimersByTimeAsync(21 * MINUTE_MS);
  await vi.waitFor(() => expect(ids()).toEqual(["welcome", "morning:2026-05-04"]));
  expect(onReady).not.toHaveBeenCalled();
  // Now it is past 08:30, and the edition is announced exactly once.
  await vi.advanceTimersByTimeAsync(10 * MINUTE_MS);
  expect(onReady).toHaveBeenCalledOnce();
  archive.close();

  const offline = fakeSource();
  // With the host failing, the editions can only come from the storage that the first archive has
  // filled.
  offline.source.loadBatches = () => Promise.reject(new Error("OFFLINE"));
  const again = createTodayBriefArchive(offline.source as unknown as TodayBriefSource, {
    storage: { getItem: (key) => storage.get(key) ?? null, setItem: () => undefined },
  });
  // Nothing is awaited before this, so the stored editions must be there as soon as the archive is
  // created.
  expect(again.state().editions?.[0]?.narrative.cards.map(({ title }) => title)).toEqual(TODOS);
});

test("whoever hasn't opened the home page for a week gets their next brief once they do", async () => {
  const fake = fakeSource();
  const { archive, reached } = await open(fake);
  await vi.waitFor(() => expect(fake.batches).toHaveLength(1));
  await reached(undefined);
  vi.setSystemTime("2026-05-12T09:00:00Z");
  await archive.refresh();
  // Eight days on, a refresh alone opens no new edition; only the visit noted next does.
  expect(fake.source.editions.open).toHaveBeenCalledOnce();
  archive.noteVisit();
  await vi.waitFor(() => expect(fake.source.editions.open).toHaveBeenCalledTimes(2));
});

test("the next day tells what is new, and nothing that was told", async () => {
  vi.setSystemTime("2026-05-04T09:00:00Z");
  const fake = fakeSource();
  const { archive, reached } = await open(fake);
  await reached(undefined);
  const titles = () => archive.state().editions?.[0]?.narrative.cards.map(({ title }) => title);
  expect(titles()).toEqual(TODOS);
  vi.setSystemTime("2026-05-05T09:00:00Z");
  // The three old to-dos are collected again along with the new one, so the single card below
  // shows that told ones are left out.
  fake.source.collect.mockResolvedValue(materials([...TODOS, "Call the factory"]));
  Object.assign(fake.execution.state, { localDate: "2026-05-05", checkpoints: {} });
  archive.wake();
  await vi.waitFor(() => expect(titles()).toEqual(["Call the factory"]));
  vi.setSystemTime("2026-05-06T09:00:00Z");
  // The materials stay those of the day before, all told by now, so the third day ends as "empty"
  // rather than with a repeated card.
  Object.assign(fake.execution.state, { localDate: "2026-05-06", checkpoints: {} });
  archive.wake();
  await reached("empty");
});

test("a stopped brief keeps its cards and goes on when asked; one of another desktop is left to it", async () => {
  vi.setSystemTime("2026-05-04T09:00:00Z");
  const fake = fakeSource();
  // Kept before the mock is replaced, so that the replacement can still pass calls on to the usual
  // composing.
  const compose = fake.source.composeHarness.getMockImplementation();
  const held = Promise.withResolvers<never>();
  // The call under way is already counted, so exactly the second one hangs; the first has left one
  // finished card by then.
  fake.source.composeHarness.mockImplementation((value) =>
    fake.source.composeHarness.mock.calls.length === 2 ? held.promise : (compose?.(value) ?? held.promise),
  );
  const { archive, reached } = await open(fake);
  await vi.waitFor(() => expect(fake.source.composeHarness).toHaveBeenCalledTimes(2));
  archive.stop();
  expect(archive.state().work).toMatchObject({ status: "stopped", draft: { narrative: { cards: [{}] } } });
  expect(fake.commands.at(-1)).toMatchObject({ action: "finish", status: "cancelled" });
  archive.resume();
  // The held call fails only after the work has been resumed, so a late cancellation must not stop
  // the new run.
  held.reject(new TodayBriefFailure("USER_CANCELLED", "summary"));
  await reached(undefined);
  expect(fake.source.editions.open).toHaveBeenLastCalledWith(expect.objectContaining({ mode: "resume" }));
  expect(archive.state().editions?.[0]?.narrative.cards).toHaveLength(3);

  const second = fakeSource();
  const leaseUntil = new Date(Date.now() + MINUTE_MS).toISOString();
  // Another desktop holds the edition, with a lease that runs for one more minute.
  second.source.editions.open.mockResolvedValue({ outcome: "busy", leaseUntil });
  const other = await open(second);
  await other.reached("elsewhere");
  // Plays the other desktop finishing: its batch appears at the host, and the refresh shows the
  // edition and drops the work without composing anything here.
  second.batches.push(...fake.batches);
  await other.archive.refresh();
  expect(other.archive.state()).toMatchObject({ work: undefined, editions: [{ id: "morning:2026-05-04" }] });
  expect(second.source.composeHarness).not.toHaveBeenCalled();
});

test("with a withdrawn source go the finished cards of an unfinished brief, which is then written anew", async () => {
  vi.setSystemTime("2026-05-04T09:00:00Z");
  const fake = fakeSource();
  const compose = fake.source.composeHarness.getMockImplementation();
  // The second call never settles, which keeps the brief unfinished with one card in its draft.
  fake.source.composeHarness.mockImplementation((value) =>
    fake.source.composeHarness.mock.calls.length === 2 ? new Promise(() => {}) : compose!(value),
  );
  const { archive, reached } = await open(fake);
  const drafted = () => JSON.stringify(archive.state().work);
  await vi.waitFor(() => expect(fake.source.composeHarness).toHaveBeenCalledTimes(2));
  // With the sources unchanged, a refresh leaves the draft alone.
  await archive.refresh();
  expect(drafted()).toContain(TODOS[0]);
  fake.source.collect.mockResolvedValue(materials(TODOS.slice(1)));
  // The source is withdrawn and the host's checkpoints are gone with it, so no finished card can
  // be taken up again.
  fake.execution.state.checkpoints = {};
  await archive.refresh();
  expect(drafted()).not.toContain(TODOS[0]);
  await reached(undefined);
  expect(archive.state().editions?.[0]?.narrative.cards.map(({ title }) => title)).toEqual(TODOS.slice(1));

  // The same for a brief that has failed: one card is written, then each call fails. The refresh
  // takes the draft away but leaves the status at "failed".
  const failing = fakeSource();
  failing.source.composeHarness
    .mockImplementationOnce(failing.source.composeHarness.getMockImplementation()!)
    .mockRejectedValue(new TodayBriefFailure("CONFIG_MISSING", "summary"));
  const failed = await open(failing);
  await failed.reached("failed");
  expect(failed.archive.state().work).toMatchObject({ draft: {} });
  failing.execution.state.checkpoints = {};
  await failed.archive.refresh();
  expect(failed.archive.state().work).toMatchObject({ status: "failed", draft: undefined });
});

test("a model that doesn't answer is asked again later, or once back online; what a source has withdrawn is left out", async () => {
  vi.setSystemTime("2026-05-04T09:00:00Z");
  const fake = fakeSource();
  const failure = new TodayBriefFailure("UPSTREAM_5XX", "summary");
  // Two failures in a row: one for the first attempt, one for the retry that the clock brings
  // about.
  fake.source.composeHarness.mockRejectedValueOnce(failure).mockRejectedValueOnce(failure);
  const { archive, reached } = await open(fake);
  await reached("waiting");
  // None of these may cut the wait short, not even the model going and coming back; the edition
  // has been opened only once.
  archive.wake();
  archive.setHasModel(false);
  archive.setHasModel(true);
  await archive.refresh(true);
  expect(fake.source.editions.open).toHaveBeenCalledOnce();
  // The timed retry comes even while offline, and uses up the second failure.
  fake.source.isOnline = false;
  await vi.advanceTimersByTimeAsync(2 * MINUTE_MS);
  expect(fake.source.editions.open).toHaveBeenCalledTimes(2);
  await reached("waiting");
  fake.source.isOnline = true;
  fake.source.collect.mockResolvedValue(materials(TODOS.slice(0, 2)));
  // Back online, a refresh starts the work at once, without the clock being moved.
  await archive.refresh(true);
  await reached(undefined);
  expect(archive.state().editions?.[0]?.narrative.cards.map(({ title }) => title)).toEqual(TODOS.slice(0, 2));
  // The prepared material was used again: only the last check has read the sources anew.
  expect(fake.source.collect).toHaveBeenCalledTimes(2);
});

// A lease that seems to have ended an hour ago, or to run for another hour, as when the clocks of
// two desktops disagree.
test.each([-60, 60])("a clock that is %i minutes off neither hurries nor forgets a takeover", async (off) => {
  vi.setSystemTime("2026-05-04T09:00:00Z");
  const fake = fakeSource();
  fake.source.editions.open.mockImplementation(async () => ({
    outcome: "busy",
    leaseUntil: new Date(Date.now() + off * MINUTE_MS).toISOString(),
  }));
  const { archive, reached } = await open(fake);
  await reached("elsewhere");
  await vi.advanceTimersByTimeAsync(5 * MINUTE_MS);
  archive.close();
  const { length } = fake.source.editions.open.mock.calls;
  // Five minutes must bring at least 5 attempts, so the takeover isn't put off for an hour, but at
  // most 34, so a lease that looks expired isn't asked for without pause.
  expect(length).toBeGreaterThan(4);
  expect(length).toBeLessThan(35);
});

test("a refused key is no passing failure, and another model is tried at once", async () => {
  vi.setSystemTime("2026-05-04T09:00:00Z");
  const fake = fakeSource();
  const sourceCode = "MODEL_PROVIDER_AUTHENTICATION_FAILED";
  // The code alone says "UNKNOWN"; the source code in the details is what marks the key as
  // refused, hence "failed" and not "waiting".
  fake.source.composeHarness
    .mockRejectedValueOnce(new TodayBriefFailure("UNKNOWN", "facts", { sourceCode }))
    .mockRejectedValueOnce(new TodayBriefFailure("UPSTREAM_5XX", "facts"));
  const { archive, reached } = await open(fake);
  await reached("failed");
  archive.modelsChanged();
  await reached("waiting");
  // A change of models also ends a wait at once: the clock isn't moved, and the third call
  // composes as usual.
  archive.modelsChanged();
  await reached(undefined);
  expect(archive.state().editions).toHaveLength(1);
});

test.each<[string, readonly TodayBriefFailureCode[]]>([
  ["once", ["JSON_PARSE"]],
  ["each time", ["JSON_PARSE", "SCHEMA", "JSON_PARSE"]],
  ["each time after a restart", ["UPSTREAM_5XX", "JSON_PARSE", "JSON_PARSE", "SCHEMA"]],
])("a last check whose answer can't be used %s costs no edition", async (_, failures) => {
  vi.setSystemTime("2026-05-04T09:00:00Z");
  const fake = fakeSource();
  const compose = fake.source.composeHarness.getMockImplementation();
  // Taken once, which works because each opening asks for the morning: the fake replaces this
  // object only when the kind changes.
  const { checkpoints } = fake.execution.state;
  const left = [...failures];
  fake.source.composeHarness.mockImplementation(async (value) => {
    // Failures are used up only while the last check runs; the calls that write the cards before
    // it go through.
    const code = checkpoints["final-assembly"]?.value === "running" ? left.shift() : undefined;
    if (code) throw failureOf(code);
    const document = (await compose?.(value)) as TodayBriefPlaygroundDocument;
    // Leaves the finished cards in the checkpoints, so that they are still at hand when no answer
    // of the last check can be used.
    checkpoints["card-cache"] = { signature: "", value: { ...document.playground, versions: {} } };
    return document;
  });
  const { archive, reached } = await open(fake);
  // A server error makes the archive wait instead of asking again at once, so this case needs the
  // clock to move on.
  if (failures[0] === "UPSTREAM_5XX") {
    await reached("waiting");
    await vi.advanceTimersByTimeAsync(MINUTE_MS);
  }
  await reached(undefined);
  expect(archive.state().editions?.[0]?.narrative.cards).toHaveLength(3);
  // Shows that each listed failure really occurred, and the edition didn't simply get past them.
  expect(left).toEqual([]);
});

test("cards that the last check has all refused don't stand there as the brief that wasn't written", async () => {
  vi.setSystemTime("2026-05-04T09:00:00Z");
  const fake = fakeSource();
  const compose = fake.source.composeHarness.getMockImplementation();
  fake.source.composeHarness.mockImplementation(async (value) => {
    // The cards are written as usual, and only the last check refuses them, each time it is asked.
    if (fake.execution.state.checkpoints["final-assembly"]?.value === "running")
      throw new TodayBriefFailure("SEMANTIC_MISMATCH", "assembly-insufficient-material");
    return (await compose?.(value)) as TodayBriefPlaygroundDocument;
  });
  const { archive, reached } = await open(fake);
  await reached("unusable");
  expect(archive.state().work).not.toHaveProperty("draft.narrative");
  expect(fake.batches).toEqual([]);
});

test("a model whose first two cards can't be read isn't asked for more, unless it has written one before", async () => {
  vi.setSystemTime("2026-05-04T09:00:00Z");
  const putOffCard = failureOf("JSON_PARSE", { reason: "CARD_DEFERRED" });
  const fake = fakeSource();
  fake.source.composeHarness.mockRejectedValue(putOffCard);
  await (await open(fake)).reached("unusable");
  // Exactly two calls: after two unreadable cards, with none written before, the archive gives up.
  expect(fake.source.composeHarness).toHaveBeenCalledTimes(2);

  const able = fakeSource();
  const compose = able.source.composeHarness.getMockImplementation();
  able.source.composeHarness.mockImplementation((value) => {
    const { length } = able.source.composeHarness.mock.calls;
    // The first call writes a card, so the same two failures afterwards no longer end the work.
    return length === 2 || length === 3 ? Promise.reject(putOffCard) : compose!(value);
  });
  await (await open(able)).reached(undefined);
});

/**
 * A server error would normally mean waiting; with this source code the answer counts as unusable
 * instead.
 */
const unusable = { sourceCode: "MODEL_ANSWER_INVALID" };
// Each case prepares the fake before the archive opens. Unreadable answers end as "unusable",
// missing ones as "waiting", and "empty" is kept for when there was truly nothing new. A source
// that couldn't be read therefore waits, since its to-dos may still come.
test.each<[string, string, (fake: Fake) => void]>([
  [
    "no facts can be read",
    "unusable",
    ({ source }) => (source.extractFacts = () => Promise.reject(failureOf("UPSTREAM_5XX", unusable))),
  ],
  ["no card can be read", "unusable", ({ execution }) => putOff(execution, "SCHEMA")],
  ["no card is answered", "waiting", ({ execution }) => putOff(execution, "TIMEOUT")],
  ["no card has a new topic", "empty", ({ execution }) => putOff(execution, "NO_NEW_TOPIC")],
  [
    "to-dos can't be read, and nothing else has happened",
    "waiting",
    ({ source }) =>
      source.collect.mockResolvedValue({ ...materials([]), unavailableSources: ["externalTodos"] }),
  ],
])("when %s, the brief is %s", async (_, status, prepare) => {
  vi.setSystemTime("2026-05-04T09:00:00Z");
  const fake = fakeSource();
  // Composing offers no card by default, so the outcome rests on what prepare has set up; it runs
  // afterwards and may replace any of this.
  fake.source.composeHarness.mockRejectedValue(failureOf("NO_CARD_CANDIDATE"));
  prepare(fake);
  await (await open(fake)).reached(status);
});

test("a brief that had nothing to tell looks at what has happened since once it is asked for again", async () => {
  vi.setSystemTime("2026-05-04T09:00:00Z");
  const fake = fakeSource();
  const compose = fake.source.composeHarness.getMockImplementation();
  fake.source.composeHarness.mockRejectedValue(failureOf("NO_CARD_CANDIDATE"));
  putOff(fake.execution, "NO_NEW_TOPIC");
  const { archive, reached } = await open(fake);
  await reached("empty");
  // Something has happened since the brief came out empty. Resuming has to collect again, as the
  // material prepared earlier doesn't contain it.
  fake.source.collect.mockResolvedValue(materials(["Call the factory"]));
  fake.source.composeHarness.mockImplementation((value) => compose!(value));
  archive.resume();
  await reached(undefined);
  expect(archive.state().editions?.[0]?.narrative.cards).toMatchObject([{ title: "Call the factory" }]);
});

test("a desktop that takes a brief over keeps the cards whose sources only the first can read", async () => {
  vi.setSystemTime("2026-05-04T09:00:00Z");
  const first = fakeSource();
  const talk = { id: "c1", title: "Venue", excerpt: "Choose a venue" };
  // Differs from the talk above in having an origin, which marks it as coming from another
  // program.
  const program = { id: "c2", title: "Tests", excerpt: "Mend the tests", origin: "Other program" };
  first.source.collect.mockResolvedValue({ ...materials(TODOS.slice(0, 1)), conversations: [talk, program] });
  const compose = first.source.composeHarness.getMockImplementation();
  first.source.composeHarness.mockImplementation(async (value) => {
    const composed = await compose?.(value);
    // Three sources make three facts, so the brief fails at the third card, and the two for the
    // contract and the venue are already kept.
    if (composed?.analysis.cards.length === 3) throw new TodayBriefFailure("UPSTREAM_5XX", "summary");
    return composed as TodayBriefPlaygroundDocument;
  });
  const one = await open(first);
  await one.reached("waiting");
  one.archive.close();

  // The member has meanwhile withdrawn what they allowed of other programs.
  first.source.collect.mockResolvedValue(materials(TODOS.slice(0, 1)));
  first.source.composeHarness.mockImplementation(async (value) => (await compose?.(value)) as never);
  // The same fake with a new, empty storage: the second desktop shares the host's checkpoints but
  // has nothing of its own.
  const other = await open(first);
  await other.reached(undefined);
  const [edition] = other.archive.state().editions ?? [];
  // The venue stays, though this desktop doesn't collect that conversation; the other program's
  // talk doesn't appear. The title has two lines because the fact's text joins the conversation's
  // title and excerpt.
  expect(edition?.narrative.cards.map(({ title }) => title)).toEqual([TODOS[0], "Venue\nChoose a venue"]);
  expect(edition?.input.conversations).toMatchObject([{ id: "c1", title: "Venue" }]);
});
