import { workspaceHref } from "../navigation/routes.ts";
import { withoutRadicals } from "../text/radicals.ts";
import {
  absentOr,
  isCount,
  isFilledText,
  isRecord,
  isString,
  isUuid,
  parseJson,
  present,
} from "../validation/values.ts";

/** A cited passage of an attachment. Its route holds only a fingerprint; the excerpt is handed over once. */

const MAX_EXCERPT_LENGTH = 4000;
const MAX_FINGERPRINT_LENGTH = 96;
const FINGERPRINT = /^[0-9a-f]{16}$/;
const BASES = [257, 263] as const;

export interface AttachmentEvidenceTarget {
  readonly chunkId: string;
  readonly chunkOrdinal: number;
  readonly sourceChunkCount: number;
  readonly fingerprint: string;
  readonly fingerprintLength: number;
  readonly excerpt?: string | undefined;
}

export interface AttachmentCitation extends Pick<
  AttachmentEvidenceTarget,
  "chunkId" | "chunkOrdinal" | "sourceChunkCount"
> {
  readonly sourceStatus: string;
  readonly sourceContentSha256: string;
  readonly currentSourceContentSha256?: string | undefined;
  readonly excerpt: string;
}

export const isAttachmentEvidenceTarget = (value: unknown): value is AttachmentEvidenceTarget =>
  isRecord(value) &&
  isString(value["chunkId"]) &&
  /^.{1,128}$/s.test(value["chunkId"]) &&
  isCount(value["chunkOrdinal"]) &&
  isCount(value["sourceChunkCount"]) &&
  isString(value["fingerprint"]) &&
  FINGERPRINT.test(value["fingerprint"]) &&
  isCount(value["fingerprintLength"]) &&
  value["fingerprintLength"] >= 1 &&
  value["fingerprintLength"] <= MAX_FINGERPRINT_LENGTH &&
  absentOr((excerpt) => isString(excerpt) && excerpt.length <= MAX_EXCERPT_LENGTH)(value["excerpt"]);

function polynomial(text: string, length: number, base: number): number {
  let sum = 0;
  for (let index = 0; index < length; index += 1) sum = (Math.imul(sum, base) + text.charCodeAt(index)) >>> 0;
  return sum;
}

/** Nothing once the source has changed. */
export function attachmentEvidenceLocatorFromCitation(
  citation: AttachmentCitation,
): AttachmentEvidenceTarget | undefined {
  const { chunkId, chunkOrdinal, sourceChunkCount, sourceContentSha256: digest } = citation;
  const isCurrent =
    citation.sourceStatus === "READY" &&
    /^[0-9a-f]{64}$/.test(digest) &&
    digest === citation.currentSourceContentSha256?.toLowerCase();
  if (
    !isCurrent ||
    !isUuid(chunkId) ||
    chunkOrdinal < 0 ||
    chunkOrdinal >= sourceChunkCount ||
    !isFilledText(citation.excerpt)
  ) {
    return undefined;
  }
  const excerpt = citation.excerpt.trim().slice(0, MAX_EXCERPT_LENGTH);
  const fingerprintLength = Math.min(excerpt.length, MAX_FINGERPRINT_LENGTH);
  const fingerprint = BASES.map((base) =>
    polynomial(excerpt, fingerprintLength, base).toString(16).padStart(8, "0"),
  ).join("");
  return { chunkId, chunkOrdinal, sourceChunkCount, fingerprint, fingerprintLength, excerpt };
}

export function attachmentEvidencePreviewHref(
  slug: string,
  attachmentId: string,
  fileName: string,
  returnTo: string,
  target?: AttachmentEvidenceTarget,
): string {
  const [id, name, back] = [attachmentId, fileName, returnTo].map(encodeURIComponent);
  const href = workspaceHref(slug, `/attachments/${id}/preview?name=${name}&returnTo=${back}`);
  if (!target) return href;
  const query = new URLSearchParams({
    evidenceChunk: target.chunkId,
    evidenceChunkCount: String(target.sourceChunkCount),
    evidenceFingerprint: target.fingerprint,
    evidenceLength: String(target.fingerprintLength),
    evidenceOrdinal: String(target.chunkOrdinal),
  });
  return `${href}&${query.toString()}`;
}

export function attachmentEvidenceTargetFromQuery(
  query: URLSearchParams,
): AttachmentEvidenceTarget | undefined {
  const number = (name: string) => Number(query.get(name) || NaN);
  const target = {
    chunkId: query.get("evidenceChunk"),
    chunkOrdinal: number("evidenceOrdinal"),
    sourceChunkCount: number("evidenceChunkCount"),
    fingerprint: query.get("evidenceFingerprint"),
    fingerprintLength: number("evidenceLength"),
  };
  return isAttachmentEvidenceTarget(target) && isUuid(target.chunkId) ? target : undefined;
}

/** Under this key a citing view leaves the target in the window's session storage. */
const attachmentEvidenceStorageKey = (slug: string, attachmentId: string, chunkId: string): string =>
  `cvn.attachment-evidence.v1:${JSON.stringify([slug, attachmentId, chunkId])}`;

export function storeAttachmentEvidenceTarget(
  storage: { setItem(key: string, value: string): void },
  slug: string,
  attachmentId: string,
  target: AttachmentEvidenceTarget,
): void {
  storage.setItem(attachmentEvidenceStorageKey(slug, attachmentId, target.chunkId), JSON.stringify(target));
}

export function takeAttachmentEvidenceTarget(
  storage: { getItem(key: string): string | null; removeItem(key: string): void },
  slug: string,
  attachmentId: string,
  chunkId: string,
): AttachmentEvidenceTarget | undefined {
  try {
    const key = attachmentEvidenceStorageKey(slug, attachmentId, chunkId);
    const stored = parseJson(storage.getItem(key) ?? "");
    storage.removeItem(key);
    if (!isAttachmentEvidenceTarget(stored) || stored.chunkId !== chunkId) return undefined;
    const { chunkOrdinal, sourceChunkCount, fingerprint, fingerprintLength, excerpt } = stored;
    return present({ chunkId, chunkOrdinal, sourceChunkCount, fingerprint, fingerprintLength, excerpt });
  } catch {
    return undefined;
  }
}

/** Where the passage begins, or -1. */
export function findFingerprintOffset(text: string, fingerprint: string, length: number): number {
  if (!FINGERPRINT.test(fingerprint) || length < 1 || text.length < length) return -1;
  const hashes = BASES.map((base, index) => ({
    base,
    wanted: Number.parseInt(fingerprint.slice(index * 8, index * 8 + 8), 16),
    value: polynomial(text, length, base),
    outgoingWeight: polynomial("\u0001".padEnd(length + 1, "\0"), length + 1, base),
  }));
  for (let start = 0; start + length <= text.length; start += 1) {
    if (hashes.every(({ value, wanted }) => value === wanted)) return start;
    for (const hash of hashes) {
      const outgoing = Math.imul(text.charCodeAt(start), hash.outgoingWeight);
      hash.value = (Math.imul(hash.value, hash.base) + text.charCodeAt(start + length) - outgoing) >>> 0;
    }
  }
  return -1;
}

/** An excerpt may have its own white space, such as another system's line ends; a fingerprint alone may not. */
export function findEvidence(
  text: string,
  { excerpt, fingerprint, fingerprintLength }: AttachmentEvidenceTarget,
): { readonly start: number; readonly end: number } | undefined {
  const words = excerpt?.match(/\S+/g)?.map((word) => word.replace(/[\\^$.*+?()[\]{}|]/g, "\\$&"));
  const found = words && new RegExp(words.join("\\s+")).exec(text);
  if (found) return { start: found.index, end: found.index + found[0].length };
  const start = findFingerprintOffset(text, fingerprint, fingerprintLength);
  return start < 0 ? undefined : { start, end: start + (excerpt?.length ?? fingerprintLength) };
}

interface PdfTextItem {
  readonly str: string;
  readonly hasEOL?: boolean;
  /** Its last value is the vertical position. */
  readonly transform: readonly number[];
}

export interface EvidencePdf {
  readonly numPages: number;
  getPage(number: number): Promise<{ getTextContent(): Promise<{ readonly items: readonly object[] }> }>;
}

/** Bullets, raised digits and the like, which pages store as other characters than they are read as. */
const SIGNS = /[\p{So}\p{Sm}\p{No}\p{Co}•]+/u;
const TELLING_LENGTH = 24;

/**
 * Laid out pages break lines and words their own way, so an excerpt is compared without white space: by its beginning,
 * or by the first part that tells enough.
 */
export function laidOutExcerpt({ excerpt }: Pick<AttachmentEvidenceTarget, "excerpt">): string | undefined {
  const parts = withoutRadicals(excerpt ?? "")
    .replace(/\s/g, "")
    .split(SIGNS)
    .filter(Boolean);
  const longest = parts.toSorted((one, other) => other.length - one.length)[0];
  return (parts.find(({ length }) => length >= TELLING_LENGTH) ?? longest)?.slice(0, MAX_FINGERPRINT_LENGTH);
}

function matchingItem(items: readonly PdfTextItem[], target: AttachmentEvidenceTarget) {
  const { fingerprint, fingerprintLength } = target;
  const wanted = laidOutExcerpt(target);
  const texts = items.map(({ str, hasEOL }) => {
    const text = withoutRadicals(str);
    return wanted ? text.replace(/\s/g, "") : hasEOL ? `${text}\n` : text;
  });
  const text = texts.join("");
  let rest = wanted ? text.indexOf(wanted) : findFingerprintOffset(text, fingerprint, fingerprintLength);
  return rest < 0 ? undefined : items[texts.findIndex(({ length }) => (rest -= length) < 0)];
}

/** Searches outwards from the page where the chunk should be, which is also the result when nothing matches. */
export async function locatePdfEvidencePage(
  pdf: EvidencePdf,
  target: AttachmentEvidenceTarget,
): Promise<{ pageNumber: number; y?: number }> {
  const share = (target.chunkOrdinal + 0.5) / Math.max(1, target.sourceChunkCount);
  const estimate = Math.min(pdf.numPages, Math.floor(share * pdf.numPages) + 1);
  const numbers = Array.from({ length: pdf.numPages }, (_, index) => index + 1);
  for (const pageNumber of numbers.toSorted(
    (one, other) => Math.abs(one - estimate) - Math.abs(other - estimate),
  )) {
    const content = await pdf
      .getPage(pageNumber)
      .then((page) => page.getTextContent())
      .catch(() => undefined);
    const y = matchingItem(
      content?.items.filter((item): item is PdfTextItem => "str" in item) ?? [],
      target,
    )?.transform.at(-1);
    if (y !== undefined) return { pageNumber, y };
  }
  return { pageNumber: estimate };
}
