/*
 * Checks the way from a citation to its marked passage: building the locator, finding the passage
 * by fingerprint or excerpt, handing the target over through storage and locating its page in a
 * PDF. The cases share one `target`, made from `citation`, and override single fields of it.
 */
import { expect, test } from "vitest";
import {
  attachmentEvidenceLocatorFromCitation,
  findEvidence,
  findFingerprintOffset,
  locatePdfEvidencePage,
  storeAttachmentEvidenceTarget,
  takeAttachmentEvidenceTarget,
} from "./evidence.ts";

/**
 * The two hashes differ only in case and must count as equal.
 */
const citation = {
  sourceStatus: "READY",
  sourceContentSha256: "a".repeat(64),
  currentSourceContentSha256: "A".repeat(64),
  chunkId: "0b5a7d1c-9d0e-4a11-8b22-0123456789ab",
  chunkOrdinal: 1,
  sourceChunkCount: 3,
  excerpt: "预算为 48 万元, as agreed with the board",
};
/**
 * `expect.unreachable` throws, so the file stops here if no locator is made, and `target` is never
 * undefined below.
 */
const target = attachmentEvidenceLocatorFromCitation(citation) ?? expect.unreachable();

test.each([
  { sourceStatus: "FAILED" },
  { currentSourceContentSha256: "b".repeat(64) },
  { chunkOrdinal: 3 },
  { excerpt: " " },
])("a citation with %o is not linked", (change) =>
  expect(attachmentEvidenceLocatorFromCitation({ ...citation, ...change })).toBeUndefined(),
);

test("the fingerprint finds its passage wherever it stands", () => {
  const find = (text: string) => findFingerprintOffset(text, target.fingerprint, target.fingerprintLength);
  const { excerpt } = citation;
  // The prefix is 3 characters × 500, hence offset 1500. A missing first character or one changed
  // digit must give -1 rather than a near match.
  expect(
    [excerpt, "前言。".repeat(500) + excerpt, excerpt.slice(1), excerpt.replace("48", "49")].map(find),
  ).toEqual([0, 1500, -1, -1]);
});

test("an excerpt is marked whole, also where the file breaks its lines differently", () => {
  const text = "a (b\r\n\r\n\r\nc.) d";
  const excerpt = "(b\n\nc.)";
  // "(" stands at 2 and ")" at 12, so `end` is exclusive. Three line breaks match two, but a
  // changed punctuation mark doesn't match.
  expect(findEvidence(text, { ...target, excerpt })).toEqual({ start: 2, end: 13 });
  expect(findEvidence(text, { ...target, excerpt: "(b c,)" })).toBeUndefined();
});

test("a handed-over target is taken once, and only for its own chunk", () => {
  const items = new Map<string, string>();
  const storage = {
    getItem: (key: string) => items.get(key) ?? null,
    removeItem: (key: string) => void items.delete(key),
    // Rewrites the chunk id, so the entry stored for "other" names the wrong chunk. Taking it must
    // give undefined and still remove it, which leaves the storage empty.
    setItem: (key: string, value: string) =>
      void items.set(key, value.replace(/"other"/, `"${target.chunkId}"`)),
  };
  for (const chunkId of [target.chunkId, "other"])
    storeAttachmentEvidenceTarget(storage, "s", "f", { ...target, chunkId });
  const taken = [target.chunkId, target.chunkId, "other"].map((id) =>
    takeAttachmentEvidenceTarget(storage, "s", "f", id),
  );
  expect([taken, items.size]).toEqual([[target, undefined, undefined], 0]);
});

test("a PDF is searched outwards from the estimate, across line breaks and unreadable pages", async () => {
  const visited: number[] = [];
  const lines = ["Summary", "预算为 48", "万元, as agreed with the board"].map((str, index) => ({
    str,
    transform: [700 - index * 20],
  }));
  const pdf = (matching: number) => ({
    numPages: 9,
    async getPage(number: number) {
      // `push` returns the new length, so only the second visit, page 4, fails. The search has to
      // go on to page 6.
      if (visited.push(number) === 2) throw new Error("damaged");
      return { getTextContent: async () => ({ items: number === matching ? lines : [] }) };
    },
  });
  // Without a match the estimate is returned, with no `y`.
  expect(await locatePdfEvidencePage(pdf(0), target)).toEqual({ pageNumber: 5 });
  expect(visited).toEqual([5, 4, 6, 3, 7, 2, 8, 1, 9]);
  // The passage begins in the second item, after "Summary", so `y` is 700 - 20.
  expect(await locatePdfEvidencePage(pdf(7), target)).toEqual({ pageNumber: 7, y: 680 });
});

test("a passage is found by its words where a page stores bullets and radicals in another way", async () => {
  const items = ["\uF0B7 ", "Rice from the \u2ECB\u2F25\n", "\uF0B7 ", "Tea"].map((str, at) => ({
    str,
    transform: [at],
  }));
  const pdf = { numPages: 1, getPage: async () => ({ getTextContent: async () => ({ items }) }) };
  const listed = { ...target, excerpt: "• Rice from the 车女\n• Tea" };
  // The match starts at "Rice", the second item, and not at the bullet before it, so `y` is 1.
  expect(await locatePdfEvidencePage(pdf, listed)).toEqual({ pageNumber: 1, y: 1 });
});
