/*
 * Draws the small status pieces of the model screens, from badges and a summary card to a row with
 * a switch, and words the time of a model test. Nothing here keeps state: the caller passes in the
 * values and handles the changes.
 */
import type { ModelPricing } from "@corvane/client-sdk/modelProviders/pricing.ts";
import type { Locale, Translate } from "@corvane/localization";
import type { ReactNode } from "react";
import { Badge } from "../components/feedback/Badge.tsx";
import { Switch } from "../components/forms/Switch.tsx";
import { useTranslate } from "../i18n/useTranslate.ts";

const MINUTE_MS = 60_000;
const HOUR_MS = 60 * MINUTE_MS;

const PRICING_STATES = new Map([
  ["PRICED", ["priced", "success"]],
  ["FREE", ["free", "success"]],
  ["TOKENS_ONLY", ["tokensOnly", "accent"]],
] as const);

export function ModelPricingStatusBadge({ pricing }: { readonly pricing: ModelPricing | undefined }) {
  // A missing pricing and a mode that the map lacks both end as `unconfigured`. The cast only
  // satisfies the map's key type; other modes are looked up in the same way.
  const [state, tone] = PRICING_STATES.get(pricing?.mode as "FREE") ?? (["unconfigured", "warning"] as const);
  return <Badge tone={tone}>{useTranslate()(`models.pricing.status.${state}`)}</Badge>;
}

export function ProviderConfigurationStatus({
  configured,
  saved,
}: {
  readonly configured: boolean;
  readonly saved: boolean;
}) {
  const t = useTranslate();
  // `configured` is decided first, so `saved` matters only without it: saved but not configured
  // reads as pending.
  if (configured)
    return (
      <Badge dot tone="success">
        {t("models.status.configured")}
      </Badge>
    );
  return saved ? (
    <Badge dot tone="warning">
      {t("models.status.pending")}
    </Badge>
  ) : (
    <Badge>{t("models.status.unconfigured")}</Badge>
  );
}

export function formatModelTestTime(
  testedAt: string,
  locale: Locale,
  t: Translate,
  now = Date.now(),
): string {
  const age = now - Date.parse(testedAt);
  // An unreadable date gives `NaN` and a time ahead of `now` a negative age; both read as just
  // now.
  if (Number.isNaN(age) || age < MINUTE_MS) return t("models.time.justNow");
  // Rounds down, so 150,000 ms gives 2 minutes. The checks around it keep the count between 1 and
  // 59.
  if (age < HOUR_MS) return t("models.time.minutesAgo", { count: Math.floor(age / MINUTE_MS) });
  return new Date(testedAt).toLocaleTimeString(locale, { hour: "2-digit", minute: "2-digit" });
}

export const ModelSummaryCard = ({
  title,
  value,
  hint,
}: Readonly<Record<"title" | "value" | "hint", string>>) => (
  <div className="min-w-0 rounded-lg border border-line bg-surface px-4 py-3">
    <p className="text-sm text-muted">{title}</p>
    <p title={value} className="truncate text-lg font-semibold">
      {value}
    </p>
    <p title={hint} className="truncate text-sm text-muted">
      {hint}
    </p>
  </div>
);

interface SettingsSwitchRowProps {
  readonly label: string;
  readonly description?: ReactNode;
  readonly checked: boolean;
  readonly onCheckedChange: (checked: boolean) => void;
}

/**
 * `control` is what remains of the props, `checked` and `onCheckedChange`. The visible label is a
 * plain paragraph, so the switch needs the same text as its `aria-label`.
 */
export const SettingsSwitchRow = ({ label, description, ...control }: SettingsSwitchRowProps) => (
  <div className="mb-4 flex items-center gap-6">
    <div className="min-w-0 grow">
      <p className="font-medium">{label}</p>
      <p className="text-sm text-muted max-sm:hidden">{description}</p>
    </div>
    <Switch aria-label={label} {...control} />
  </div>
);
