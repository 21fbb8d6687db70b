/*
 * Maps audit and alert values to a badge with a tone and a translated label. The risk, category
 * and outcome badges index a table with a typed value, which doubles as the last part of the
 * translation key. The alert badge takes a plain string instead, so it normalizes the text before
 * the lookup.
 */
import type {
  AuditCategory,
  AuditOutcome,
  AuditRiskLevel,
} from "@corvane/client-sdk/governance/vocabulary.ts";
import { isOneOf } from "@corvane/client-sdk/validation/values.ts";
import { Badge, type BadgeTone } from "../components/feedback/Badge.tsx";
import { useTranslate } from "../i18n/useTranslate.ts";

const RISKS = { CRITICAL: "danger", HIGH: "danger", MEDIUM: "warning", LOW: "neutral" } as const;

export function RiskBadge({ level }: { readonly level: AuditRiskLevel }) {
  const t = useTranslate();
  return (
    <Badge tone={RISKS[level]} dot={level === "CRITICAL"}>
      {t(`audit.risk.${level}`)}
    </Badge>
  );
}

const CATEGORIES: Readonly<Record<AuditCategory, BadgeTone>> = {
  APPROVAL: "warning",
  POLICY_DECISION: "accent",
  GOVERNANCE_CHANGE: "neutral",
};

export function CategoryBadge({ category }: { readonly category: AuditCategory }) {
  const t = useTranslate();
  return <Badge tone={CATEGORIES[category]}>{t(`audit.category.${category}`)}</Badge>;
}

const OUTCOMES: Readonly<Record<AuditOutcome, BadgeTone>> = {
  SUCCESS: "success",
  ALLOWED: "success",
  APPROVED: "success",
  APPROVAL_REQUIRED: "warning",
  DENIED: "danger",
  FAILED: "danger",
  REJECTED: "danger",
};

export function OutcomeBadge({ outcome }: { readonly outcome: AuditOutcome }) {
  const t = useTranslate();
  return <Badge tone={OUTCOMES[outcome]}>{t(`audit.outcome.${outcome}`)}</Badge>;
}

const ALERTS = { ALERTED: "danger", ACKNOWLEDGED: "accent", CANDIDATE: "warning" } as const;

export function AlertStateBadge({ state }: { readonly state: string }) {
  const t = useTranslate();
  const known = state.trim().toUpperCase();
  if (known === "NONE") return undefined;
  // Case and outer spaces don't matter, so " alerted " shows as ALERTED. Text outside the two
  // listed states, such as "PENDING", becomes CANDIDATE with the warning tone, so the lookup below
  // can't miss.
  const shown = isOneOf(known, ["ALERTED", "ACKNOWLEDGED"]) ? known : "CANDIDATE";
  return <Badge tone={ALERTS[shown]}>{t(`audit.alert.${shown}`)}</Badge>;
}
