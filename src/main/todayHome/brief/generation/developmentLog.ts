/*
 * Gives each operation of the brief a set of functions that print tagged lines while the host is
 * developed. They reduce requests and answers to counts, lengths and durations, and failures to
 * codes; the validation functions print a failure's cause. Without a console, printing does
 * nothing, so callers needn't check for one. The durations run from the creation of the log, which
 * is why an operation makes its own.
 */
import { failureField, failureText } from "@corvane/client-sdk/errors/failures.ts";
import type { TodayBriefFacts } from "@corvane/client-sdk/todayHome/brief/facts.ts";
import type { TodayBriefNarrative } from "@corvane/client-sdk/todayHome/brief/narrative.ts";
import type {
  TodayProfileResult,
  TodayProfileWritingRequest,
} from "@corvane/client-sdk/todayHome/brief/profileNarrative.ts";
import type { TodayBriefComposeRequest } from "@corvane/client-sdk/todayHome/brief/request.ts";
import { isRecord, parseJson, valueAt } from "@corvane/client-sdk/validation/values.ts";

/** Prints one line on a developer's console: codes, counts and times, never material or what a model wrote. */
export type BriefConsole = (tag: string, fields: unknown) => void;

/**
 * The whole text has to be a code. "TODAY_BRIEF_FACTS_INVALID" passes, but the same code followed
 * by a colon and details doesn't, and is printed as the general failure.
 */
const OWN_CODE = /^(?:TODAY_BRIEF|WORKBENCH|DESKTOP)_[A-Z0-9_]+$/;

function codeOf(failure: unknown): string {
  const text = failureText(failure);
  if (OWN_CODE.test(text)) return text;
  const isTimeout = failureField(failure, "name") === "TimeoutError";
  return isTimeout ? "TODAY_BRIEF_TIMEOUT" : "TODAY_BRIEF_REQUEST_FAILED";
}

/**
 * Facts of the kind "profile" aren't counted here, so the two numbers can add up to less than the
 * number of facts.
 */
const countKinds = ({ facts }: TodayBriefFacts) => {
  const count = (kind: string) => facts.filter((fact) => fact.kind === kind).length;
  return { businessFacts: count("business"), newsFacts: count("news") };
};

/** What each operation tells of itself while the host is developed. */
export function createDevelopmentLog(print: BriefConsole = () => {}) {
  const startedAt = performance.now();
  const durationMs = () => Math.round(performance.now() - startedAt);
  // A failure whose cause isn't an object prints nothing here.
  const validation = (tag: string) => (failure: unknown) => {
    const cause = failureField(failure, "cause");
    if (isRecord(cause)) print(tag, cause);
  };

  return {
    factsRequest: (content: string) => {
      // Content without a list of sources counts as 0 sources, so logging doesn't stop the
      // request.
      const sources = valueAt(parseJson(content), "sources");
      print("[today-facts-request]", {
        operation: "extract-facts",
        sources: Array.isArray(sources) ? sources.length : 0,
        contentCharacters: content.length,
      });
    },
    /** Without a status, the response was none of ours. */
    factsFailure: (status?: number) =>
      print(
        "[today-facts-failure]",
        status === undefined ? { stage: "response-envelope" } : { stage: "transport", status },
      ),
    factsResponse(summary: string) {
      const response = parseJson(summary);
      const listed = valueAt(response, "facts");
      // An answer without a list of facts is logged as 0 candidates; whether it is valid is not
      // decided here.
      const facts: readonly unknown[] = Array.isArray(listed) ? listed : [];
      const count = (kind: string) => facts.filter((fact) => valueAt(fact, "kind") === kind).length;
      const [profile, business, news] = [count("profile"), count("business"), count("news")];
      // What is left after the three known kinds is unknown: of 10 facts with 3 profile, 4
      // business and 2 news, 1 remains. When the answer parses to undefined its length is given as
      // 0, which tells it from an answer that was read but held no facts.
      print("[today-facts-response]", {
        candidateFacts: facts.length,
        candidateProfileFacts: profile,
        candidateBusinessFacts: business,
        candidateNewsFacts: news,
        candidateUnknownKinds: facts.length - profile - business - news,
        responseCharacters: response === undefined ? 0 : summary.length,
      });
    },

    briefSources: ({ facts, input }: TodayBriefComposeRequest, content: string) =>
      print("[today-brief-sources]", {
        ...countKinds(facts),
        collectedTasks: input.tasks.length,
        collectedConversations: input.conversations.length,
        collectedNews: input.news?.length ?? 0,
        contentCharacters: content.length,
      }),
    briefValidation: validation("[today-brief-validation]"),
    briefSelection: (counts: object) => print("[today-brief-selection]", counts),
    // A missing minimum is printed as null, so the key still shows, and missing notes count as 0.
    briefComplete: (
      { kind, minimumTotalCards, facts }: TodayBriefComposeRequest,
      { cards, notes = [] }: TodayBriefNarrative,
    ) =>
      print("[today-brief]", {
        kind,
        minimumTotalCards: minimumTotalCards ?? null,
        noteCards: notes.length,
        facts: facts.facts.length,
        ...countKinds(facts),
        cards: cards.length,
        compositions: 0,
        profileUpdates: 0,
      }),
    // Invalid facts print two lines, first the cause and then the code with the duration. Other
    // failures print only the second.
    briefFailure(failure: unknown) {
      if (codeOf(failure) === "TODAY_BRIEF_FACTS_INVALID")
        validation("[today-brief-facts-validation]")(failure);
      print("[today-brief-failure]", { code: codeOf(failure), durationMs: durationMs() });
    },

    // Each entry counts both as a fact and as a memory, so three of the numbers are equal. The
    // zeros are fixed values.
    profileSources: ({ entries }: TodayProfileWritingRequest, content: string) =>
      print("[today-profile-sources]", {
        operation: "write-profile",
        profileFacts: entries.length,
        factCount: entries.length,
        collectedConversations: 0,
        collectedMemories: entries.length,
        collectedFiles: 0,
        contentCharacters: content.length,
      }),
    profileValidation: validation("[today-profile-validation]"),
    // A result without a narrative is logged with 0 sections.
    profileComplete: ({ profileNarrative, profileUpdates }: TodayProfileResult) =>
      print("[today-profile-complete]", {
        profileUpdates: profileUpdates.length,
        sections: profileNarrative?.sections.length ?? 0,
        durationMs: durationMs(),
      }),
    profileFailure: (failure: unknown) =>
      print("[today-profile-failure]", { code: codeOf(failure), durationMs: durationMs() }),
  };
}
