/*
 * Gives feedback categories their icons and statuses a toned, translated badge.
 */
import type { FeedbackStatus } from "@corvane/client-sdk/feedback/feedback.ts";
import Bug from "lucide-react/icons/bug";
import Lightbulb from "lucide-react/icons/lightbulb";
import { Badge } from "../components/feedback/Badge.tsx";
import { useTranslate } from "../i18n/useTranslate.ts";

export const CATEGORY_ICONS = { BUG: Bug, IDEA: Lightbulb };

/**
 * CONFIRMED alone is toned as a warning. RESOLVED and CLOSED look alike, so only the text tells
 * them apart.
 */
const TONES = { PENDING: "neutral", CONFIRMED: "warning", RESOLVED: "success", CLOSED: "success" } as const;

export function FeedbackStatusBadge({ status }: { readonly status: FeedbackStatus }) {
  const t = useTranslate();
  return (
    <Badge dot tone={TONES[status]}>
      {t(`feedback.status.${status}`)}
    </Badge>
  );
}
