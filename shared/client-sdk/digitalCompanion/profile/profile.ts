/** Statements about the member, each grounded in quotes from confirmed memories and conversations. */
import { fingerprint } from "../../text/fingerprint.ts";

export const profileCategories = ["basic", "work", "relationship", "preference", "interest"] as const;

export interface ProfileEvidence {
  /** Begins with "memory:" or "conversation:". */
  readonly sourceId: string;
  readonly quote: string;
}

export interface ProjectContext {
  readonly content: string;
  readonly sourceId: string;
  readonly userEvidence: readonly ProfileEvidence[];
  readonly occurredAt?: number;
}

export interface ProfileEntry {
  readonly key: string;
  readonly category: (typeof profileCategories)[number];
  /** "explicit" for what the member said, any other value for an inference. */
  readonly confidence: string;
  readonly text: string;
  readonly evidence: readonly ProfileEvidence[];
  readonly projectContext?: ProjectContext;
  /** The companion's memory has checked it already; only a reader of that memory may set it. */
  readonly publishedConclusion?: true;
}

export interface SourceOrigin {
  readonly sourceId: string;
  readonly origin: string;
}

export interface MemoryProfile {
  readonly entries: readonly ProfileEntry[];
  readonly dismissedKeys?: readonly string[];
  readonly sourceOrigins?: readonly SourceOrigin[];
  /** The whole text of memories that the member confirmed. */
  readonly confirmedUserMemoryEvidence?: readonly { readonly sourceId: string; readonly content: string }[];
}

export const keptEntries = ({ entries, dismissedKeys = [] }: MemoryProfile): readonly ProfileEntry[] =>
  entries.filter(({ key }) => !dismissedKeys.includes(key));

/** `quoteFirst` gives the fingerprint of older records, which stored the quote first. */
export function profileEntryFingerprint(
  { category, confidence, text, evidence, projectContext }: ProfileEntry,
  quoteFirst = false,
): string {
  const content: unknown[] = [
    category,
    confidence,
    text,
    evidence.map(({ sourceId, quote }) => (quoteFirst ? { quote, sourceId } : { sourceId, quote })),
  ];
  if (projectContext) {
    const { userEvidence, occurredAt = null } = projectContext;
    const quotes = userEvidence.map(({ sourceId, quote }) => [sourceId, quote]);
    content.push([projectContext.content, projectContext.sourceId, occurredAt, quotes]);
  }
  return fingerprint(JSON.stringify(content));
}
