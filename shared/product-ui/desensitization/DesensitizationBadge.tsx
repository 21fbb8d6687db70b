/*
 * Draws the redaction symbol with a translated label for one of two scopes. A "task" badge takes
 * keyboard focus and explains itself in a Tooltip, while a "session" badge has a native title, so
 * the two hints don't appear together.
 */
import { Tooltip } from "../components/overlays/Tooltip.tsx";
import { useTranslate } from "../i18n/useTranslate.ts";

export function DesensitizationBadge({ scope = "session" }: { readonly scope?: "session" | "task" }) {
  const t = useTranslate();
  const label = t(`desensitization.${scope}.badge`);
  const badge = (
    <span
      role="img"
      aria-label={label}
      data-slot="desensitization-badge"
      className="inline-grid size-4.5 shrink-0 place-items-center rounded-sm bg-success-soft text-xs font-medium text-success-ink"
      {...(scope === "task" ? { tabIndex: 0 } : { title: label })}
    >
      {t("desensitization.symbol")}
    </span>
  );
  return scope === "task" ? <Tooltip content={label}>{badge}</Tooltip> : badge;
}
