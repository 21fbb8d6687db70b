import type { FeedbackStatus } from "@corvane/client-sdk/feedback/feedback.ts";
import Bug from "lucide-react/icons/bug";
import Lightbulb from "lucide-react/icons/lightbulb";
import { Badge } from "../components/feedback/Badge.tsx";
import { useTranslate } from "../i18n/useTranslate.ts";

export const CATEGORY_ICONS = { BUG: Bug, IDEA: Lightbulb };

const TONES = { PENDING: "warning", CONFIRMED: "accent", RESOLVED: "success", CLOSED: "neutral" } as const;

export function FeedbackStatusBadge({ status }: { readonly status: FeedbackStatus }) {
  const t = useTranslate();
  return <Badge tone={TONES[status]}>{t(`feedback.status.${status}`)}</Badge>;
}
