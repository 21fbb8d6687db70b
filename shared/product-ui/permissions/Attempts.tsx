/*
 * Lists the given sentences under one warning heading. Each sentence is its own React key, so they
 * must be distinct, and an empty list would still draw the heading.
 */
import TriangleAlert from "lucide-react/icons/triangle-alert";
import { useTranslate } from "../i18n/useTranslate.ts";

/** Sentences that try to influence a decision, called that. */
export function Attempts({ attempts }: { readonly attempts: readonly string[] }) {
  const t = useTranslate();
  return (
    <div className="flex shrink-0 gap-2 rounded-md bg-danger-soft px-3 py-2">
      <TriangleAlert aria-hidden="true" className="mt-0.5 size-4 shrink-0 text-danger-ink" />
      <div className="min-w-0 wrap-anywhere">
        <p className="font-medium text-danger-ink">{t("toolPermission.attempt")}</p>
        {attempts.map((attempt) => (
          <p key={attempt}>{attempt}</p>
        ))}
      </div>
    </div>
  );
}
