import type { TodayAgentSourceSnapshot } from "@corvane/client-sdk/todayHome/brief/agentSources.ts";
import type { TodayNewsResult } from "@corvane/client-sdk/todayHome/brief/news.ts";
import { expect, test, vi } from "vitest";
import type { SignedInState } from "../../../shared/identity/authState.ts";
import { testDesktops } from "../../identity/auth/testing/desktops.ts";
import { createDesktopTodayRecordsService } from "../records.ts";
import { describeBriefFailure } from "./failureRecord.ts";
import { createDesktopTodayBriefService } from "./service.ts";

const MINUTE = 60_000;

const conversation = {
  id: "codex:1",
  origin: "Codex",
  title: "The till",
  messages: [],
  excerpt: "user: Mend it",
  userExcerpt: "Mend it",
};
const snapshot: TodayAgentSourceSnapshot = { providers: [], conversations: [conversation], memories: [] };
const NONE = { providers: [], conversations: [], memories: [] };

/**
 * Gives each test its own plane, member and workspace, so caches, consent and leases don't leak
 * from one test to the next.
 */
async function setUp() {
  const { plane, client, signedIn } = await testDesktops();
  const desktop = await signedIn("lin@example.com");
  const names = { name: "Team", slug: "team", workItemPrefix: "WI" };
  const state = (await desktop.createWorkspace(names)) as SignedInState;
  const { actorId, currentWorkspaceId: id = "", locale } = state;
  // An object rather than a number, so that a test can move the time the service reads.
  const clock = { now: Date.parse("2026-05-04T08:00:00Z") };
  const load = vi.fn(async () => snapshot);
  // Passes the search's answer through unchanged unless a test overrides it.
  const researchNews = vi.fn(async (answer: unknown) => answer as TodayNewsResult);
  // Really fetches, but can be counted or replaced for a single call.
  const fetchImpl = vi.fn<typeof fetch>((...request) => fetch(...request));
  const baseUrl = plane.baseUrl();
  const briefs = createDesktopTodayBriefService({
    identity: desktop,
    client,
    baseUrl,
    fetchImpl,
    agentSources: { load },
    researchNews,
    weatherUrl: `${baseUrl}/v1/sample-weather`,
    now: () => clock.now,
  });
  const today = createDesktopTodayRecordsService(client, desktop);
  // The version must be the one the plane holds now: 0 before the first change, 1 after it.
  const allowAgents = (enabled: boolean, version: number) =>
    today.todayBriefEdition(id, { operation: "agent-history", actorId, input: { enabled, version } });
  const context = {
    locale,
    timeZone: "Asia/Shanghai",
    kind: "morning",
    materialKind: "topic",
    topics: ["policy"],
    focusTopics: [],
    avoidTopics: [],
  };
  return {
    desktop,
    names,
    id,
    actorId,
    briefs,
    today,
    load,
    researchNews,
    fetchImpl,
    clock,
    allowAgents,
    context,
  };
}

test("other agents' conversations are read only while the member allows it", async () => {
  const { briefs, id, actorId, load, allowAgents } = await setUp();
  // Consent is off at the start, and the sources must not even be touched.
  expect(await briefs.loadAgentSources(id, actorId)).toEqual(NONE);
  expect(load).not.toHaveBeenCalled();

  await allowAgents(true, 0);
  // Consent alone is not enough: any purpose but "brief" gets nothing.
  expect(await briefs.loadAgentSources(id, actorId, "profile")).toEqual(NONE);
  expect(load).not.toHaveBeenCalled();
  // The first call stores them, the second finds them there.
  expect(await briefs.loadAgentSources(id, actorId)).toEqual(snapshot);
  expect(await briefs.loadAgentSources(id, actorId)).toEqual(snapshot);

  // Withdraws consent while the sources are being read, so the snapshot is already in hand and
  // must still be dropped.
  load.mockImplementationOnce(async () => {
    await allowAgents(false, 1);
    return snapshot;
  });
  expect(await briefs.loadAgentSources(id, actorId)).toEqual(NONE);
});

test("the member of the page must be the one who is signed in, in the same place, to the end", async () => {
  const { briefs, id, actorId, desktop, names, context, researchNews, fetchImpl } = await setUp();
  await expect(briefs.loadWeather(id, "somebody")).rejects.toThrow("WORKBENCH_IDENTITY_CHANGED");
  await expect(briefs.loadNews(id, actorId, { ...context, locale: "ko-KR" })).rejects.toThrow(
    "WORKBENCH_IDENTITY_CHANGED",
  );
  // Both refusals come before anything is sent through the service's fetch.
  expect(fetchImpl).not.toHaveBeenCalled();
  // Creating another workspace during the research changes the member's selection, so a finished
  // result is refused.
  researchNews.mockImplementationOnce(async (answer) => {
    await desktop.createWorkspace({ ...names, slug: "other" });
    return answer as TodayNewsResult;
  });
  await expect(briefs.loadNews(id, actorId, context)).rejects.toThrow("WORKBENCH_IDENTITY_CHANGED");
});

test("topic news are kept for a quarter of an hour, and a failed search for a minute", async () => {
  const { briefs, id, actorId, context, researchNews, clock } = await setUp();
  const search = () => briefs.loadNews(id, actorId, context);
  // Nobody has named a feed.
  expect(await search()).toEqual({ items: [], unavailable: false });
  // Answered from the cache, hence still one call.
  await search();
  expect(researchNews).toHaveBeenCalledTimes(1);
  // Exactly at the end of the quarter hour the entry no longer counts, so call two happens and
  // fails.
  clock.now += 15 * MINUTE;
  researchNews.mockResolvedValueOnce({ items: [], unavailable: true });
  await search();
  // The failure has lasted its minute, so call three happens.
  clock.now += MINUTE;
  expect(await search()).toMatchObject({ unavailable: false });
  await briefs.loadNews(id, actorId, { ...context, materialKind: "news" });
  await briefs.loadNews(id, actorId, { ...context, materialKind: "news" });
  // Three topic searches and two for "news", which are not served from the cache, make five.
  expect(researchNews).toHaveBeenCalledTimes(5);
});

test("no weather is asked for again after a minute", async () => {
  const { briefs, id, actorId, fetchImpl, clock } = await setUp();
  // A successful status with a body that is not weather counts as no weather.
  fetchImpl.mockResolvedValueOnce(new Response("<html>", { status: 200 }));
  expect(await briefs.loadWeather(id, actorId)).toBeUndefined();
  expect(await briefs.loadWeather(id, actorId)).toBeUndefined();
  clock.now += MINUTE;
  expect(await briefs.loadWeather(id, actorId)).toMatchObject({
    sample: true,
    temperature: expect.any(Number),
  });
  await briefs.loadWeather(id, actorId);
  // One for the broken answer and one after the minute; the second and fourth loads came from the
  // cache.
  expect(fetchImpl).toHaveBeenCalledTimes(2);
});

test("only a lease's holder searches under an execution", async () => {
  const { briefs, today, id, actorId, context } = await setUp();
  const input = { kind: "morning", localDate: "2026-05-04", locale: context.locale, desktopId: "one" };
  const open = () =>
    today.todayBriefEdition(id, { operation: "open", input }) as Promise<{ readonly ref: object }>;
  const { ref: execution } = await open();
  expect(await briefs.loadNews(id, actorId, { ...context, execution })).toMatchObject({ unavailable: false });
  // Opening the same edition again takes the lease from the first execution.
  await open();
  // Another kind of material is needed here: the cache ignores the execution, so a repeated topic
  // search would be answered without asking the plane.
  const again = { ...context, materialKind: "news", execution };
  await expect(briefs.loadNews(id, actorId, again)).rejects.toThrow("TODAY_BRIEF_LEASE_LOST");
  const foreign = { operation: "read", execution, workspaceId: "elsewhere" };
  await expect(today.todayBriefEdition(id, foreign)).rejects.toThrow("TODAY_BRIEF_EDITION_CALL_INVALID");
});

// The free text in `code` and the count given as a word must both be missing from the record. The
// cause's own stage reappears as `validationStage`, because `stage` names the operation that
// failed.
test("a failure's record holds known codes and counts, and nothing that was written", () => {
  const cause = {
    stage: "request-fields",
    code: "my password is hunter2",
    invalidField: "input.tasks",
    expectedFacts: 3,
    receivedCards: "three",
    issue: { code: "TEXT_LENGTH", path: "profileNarrative.sections[2].paragraphs[0].text" },
  };
  const failure = Object.assign(new Error("TODAY_BRIEF_REQUEST_INVALID", { cause }), { status: 400 });
  expect(JSON.parse(describeBriefFailure("extract-facts", failure))).toEqual({
    stage: "extract-facts",
    code: "TODAY_BRIEF_REQUEST_INVALID",
    validationStage: "request-fields",
    issueCode: "TEXT_LENGTH",
    issuePath: "profileNarrative.sections[2].paragraphs[0].text",
    field: "input.tasks",
    status: 400,
    expectedFacts: 3,
  });
});
