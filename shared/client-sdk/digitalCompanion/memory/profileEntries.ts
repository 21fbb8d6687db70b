import type { ProfileEntry } from "../profile/profile.ts";
import { normalizeMemoryText } from "./admission.ts";
import { MEMORY_CONTENT_LENGTH, MEMORY_SUMMARY_LENGTH, type DigitalCompanionMemory } from "./items.ts";
import { defaultMemoryKey, defaultReasonCode, memoryExpiry } from "./rules.ts";

/** A statement about the member as a fact that the companion remembers. `key` recognises it when it comes again. */
export function memoryOfProfileEntry(
  { key, text, category }: Pick<ProfileEntry, "key" | "text" | "category">,
  id: string,
  now: Date,
): DigitalCompanionMemory {
  const kind = category === "preference" ? "preference" : "context";
  const content = normalizeMemoryText(text).slice(0, MEMORY_CONTENT_LENGTH).toWellFormed();
  const at = now.toISOString();
  return {
    id,
    kind,
    status: "active",
    scope: "account",
    summary: content.slice(0, MEMORY_SUMMARY_LENGTH).toWellFormed().trim(),
    content,
    memoryKey: defaultMemoryKey(kind, content),
    confidence: 0.9,
    reasonCode: defaultReasonCode(kind),
    source: "model",
    pinned: false,
    learnedAt: at,
    updatedAt: at,
    lastConfirmedAt: at,
    recallCount: 0,
    expiresAt: memoryExpiry(kind, now),
    sourceSessionId: "profile",
    sourceSequence: 1,
    category,
    profileOrigin: { key: key.trim() },
  };
}
