/*
 * Merges a document's review status with the state of its processing into one status, then shows
 * that as a coloured badge, or as nothing for a plainly published document.
 */
import type { KnowledgeDocument } from "@corvane/client-sdk/knowledge/records.ts";
import { Badge, type BadgeTone } from "../../components/feedback/Badge.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";

type Status = KnowledgeDocument["reviewStatus"] | "processing" | "failed";

/**
 * Statuses without an entry, "processing" among them, fall back to the neutral tone.
 */
const tones: { readonly [Value in Status]?: BadgeTone } = {
  published: "success",
  approved: "success",
  failed: "warning",
  rejected: "warning",
};

/**
 * Processing counts only once a document is published: a rejected one with failed processing stays
 * "rejected", a published one becomes "failed".
 */
function statusOf({ processing, reviewStatus, byteSize }: KnowledgeDocument): Status {
  // A blank document has no text that could be read.
  if (reviewStatus !== "published" || processing === undefined || byteSize === 0) return reviewStatus;
  return processing === "failed" ? "failed" : "processing";
}

interface KnowledgeStatusBadgeProps {
  readonly document: KnowledgeDocument;
  /** Also says that a document is simply published. */
  readonly always?: boolean;
}

export function KnowledgeStatusBadge({ document, always = false }: KnowledgeStatusBadgeProps) {
  const t = useTranslate();
  const status = statusOf(document);
  if (status === "published" && !always) return undefined;
  return (
    <Badge dot tone={tones[status] ?? "neutral"}>
      {t(status === "processing" ? "knowledgeCenter.gProcessing" : `knowledgeCenter.${status}`)}
    </Badge>
  );
}
