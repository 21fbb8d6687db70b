/*
 * Pins down which statements about a member are kept, using short texts in several languages with
 * the expected result beside each. The tables first check the text helpers for wording, dates and
 * passing details, then whole entries against their quotes. The later tests cover how a quote is
 * matched with its source, what confirms it, and how an entry is fingerprinted. Two small builders
 * supply entries and evidence, so that a row names only what it is about.
 */
import { expect, test } from "vitest";
import { classifyEventDetail, classifyTemporaryDetail } from "./details.ts";
import { evidenceDiagnostic, isConfirmedUserMemoryEvidence, parseEvidenceQuotes } from "./evidence.ts";
import { selectGroundedProfileEntries } from "./grounding.ts";
import { profileEntryFingerprint, type ProfileEntry } from "./profile.ts";
import { neutralizeLeadWording, singleDateInText } from "./wording.ts";

/**
 * `rest` is spread last, so that a row's own fields win over these defaults.
 */
const entry = (rest: Partial<ProfileEntry>): ProfileEntry => ({
  key: "k",
  category: "work",
  confidence: "inferred",
  text: "",
  evidence: [],
  ...rest,
});
const said = (quote: string, sourceId = "memory:1") => [{ sourceId, quote }];

// "new regional sales team" is four words after "to the", the most that the pattern spans, while
// "one two three four five" is one too many and stays. In "to lead" and "として" a lookahead prevents
// the match.
test.each([
  ["我和华东区负责人员对接", "我和华东区协作方对接"],
  ["I report to the new regional sales team lead", "I report to the new regional sales team colleague"],
  ["I talk with one two three four five lead", "I talk with one two three four five lead"],
  ["I was asked to lead the team", "I was asked to lead the team"],
  ["We work with leading firms", "We work with leading firms"],
  ["担当者と話す", "協力相手と話す"],
  ["担当者として働く", "担当者として働く"],
  ["담당자와 일한다", "협업 상대와 일한다"],
])("%s: %s", (text, neutral) => {
  expect(neutralizeLeadWording(text)).toBe(neutral);
});

// Both spellings in the first row become 2024-05-01 and count as one date. `Date.UTC` counts
// months from 0, so 4 is May.
test.each([
  ["入职于2024年5月1日，即 2024-05-01", Date.UTC(2024, 4, 1)],
  ["2023年2月30日", undefined],
  ["2024-05-01 and 2024-05-02", undefined],
])("the only date of %s", (text, time) => {
  expect(singleDateInText(text)).toBe(time);
});

test.each([
  ["暂时改了数据库和缓存的配置文件", "TEMPORARY_CONDITION"],
  ["Deployed the API and restarted the database", "IMPLEMENTATION_OPERATION"],
  ["他刷新了今天的简报", "BRIEF_OPERATION"],
  ["昨天去了上海", "EVENT_CONTEXT"],
  ["この会話で質問した", "SOURCE_SESSION_DETAIL"],
  ["负责华东区的产品规划", undefined],
  ["Prefers short answers", undefined],
])("%s passes as %s", (text, detail) => {
  // The second classifier is asked only if the first finds nothing, so `undefined` means that
  // neither objects.
  expect(classifyTemporaryDetail(text) ?? classifyEventDetail(text)).toBe(detail);
});

// Most rows come in pairs that share a statement and differ in the quote, so the quote alone
// decides. The last row expects a dismissed key to outweigh `publishedConclusion`.
test.each<[boolean, Partial<ProfileEntry>]>([
  [true, { text: "负责产品规划", evidence: said("我负责产品规划") }],
  [false, { text: "负责产品规划", evidence: said("我和产品规划负责人开过会") }],
  [false, { text: "You lead the sales team", evidence: said("I work with the sales team lead") }],
  [true, { text: "You lead the sales team", evidence: said("I lead the sales team") }],
  [false, { text: "2024年5月1日入职", evidence: said("我去年入职") }],
  [true, { text: "2024年5月1日入职", evidence: said("我2024-05-01入职") }],
  [false, { text: "负责产品规划", evidence: said("我负责产品规划", "conversation:unknown") }],
  [false, { category: "interest", text: "关注潮汐", evidence: said("潮汐是什么") }],
  [false, { category: "preference", text: "简短回答", evidence: said("请简短回答这个") }],
  [false, { key: "dismissed", text: "x", publishedConclusion: true }],
])("grounded: %s for %o", (isGrounded, rest) => {
  const profile = { entries: [entry(rest)], dismissedKeys: ["dismissed"] };
  expect(selectGroundedProfileEntries(profile)).toHaveLength(isGrounded ? 1 : 0);
});

test("evidence must be in its source", () => {
  // The double space here and the trailing one in the quote differ on purpose: matching must
  // ignore both, and the result comes back trimmed.
  const card = new Map([["memory:1", "I  like green tea"]]);
  const [evidence] = said("like green tea ");
  expect(parseEvidenceQuotes([evidence], card)).toEqual(said("like green tea"));
  // "tea" does stand in the card, so being found is not enough for a quote to be accepted.
  expect(parseEvidenceQuotes(said("tea"), card)).toBeUndefined();
  expect(parseEvidenceQuotes(Array.from({ length: 4 }, () => evidence))).toBeUndefined();
  // Leaving out `sourceId` passes `undefined`, which makes `said` fall back to "memory:1".
  const refused = (quote: string, sourceId?: string) =>
    evidenceDiagnostic(said(quote, sourceId)[0] ?? {}, card, card);
  expect(refused("black tea")).toBe("evidence-quote-mismatch");
  expect(refused("black tea", "memory:2")).toBe("evidence-card-scope");
  expect(refused("tea")).toBe("evidence-quote-characters");
});

test("only a memory's sentence about the member confirms a quote", () => {
  const profile = {
    entries: [],
    confirmedUserMemoryEvidence: [
      { sourceId: "memory:1", content: "Tea is hot. I like tea. Tom likes rum." },
    ],
  };
  const confirms = (quote: string) => isConfirmedUserMemoryEvidence(profile, { sourceId: "memory:1", quote });
  // All three stand in the content, but the second is about somebody else and the third holds no
  // words.
  expect(["I like tea.", "Tom likes rum", "."].map(confirms)).toEqual([true, false, false]);
});

test("a fingerprint depends on the order of the evidence's members, not on the entry's", () => {
  const one = entry({ text: "😀", evidence: said("quote") });
  // Only the order of the entry's own fields is reversed. The fingerprint picks them by name into
  // an array, so the JSON it hashes stays the same.
  const reordered = Object.fromEntries(Object.entries(one).toReversed()) as unknown as ProfileEntry;
  expect(profileEntryFingerprint(reordered)).toBe(profileEntryFingerprint(one));
  expect(profileEntryFingerprint(one, true)).not.toBe(profileEntryFingerprint(one));
});
