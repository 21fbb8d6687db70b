/*
 * Puts figures on how current the audit log is behind an icon button that opens a popover. It
 * loads nothing itself and only formats the `health` that the page got with its search. The note
 * at the bottom says how many samples the figures rest on and as of when.
 */
import Activity from "lucide-react/icons/activity";
import { IconButton } from "../components/buttons/IconButton.tsx";
import { DescriptionItem, DescriptionList } from "../components/layout/DescriptionList.tsx";
import { Popover, PopoverContent, PopoverTrigger } from "../components/overlays/Popover.tsx";
import { RelativeTime } from "../components/text/RelativeTime.tsx";
import { useFormat, useTranslate } from "../i18n/useTranslate.ts";
import type { AuditViewHealth } from "./auditView.ts";

/** Whether an administrator can rely on the log being up to date. */
export function AuditHealth({ health }: { readonly health: AuditViewHealth }) {
  const t = useTranslate();
  const format = useFormat();
  // Each of these may be missing. Its row then keeps the label and stays without a value.
  const { lastIngestedAt, latestOccurredAt, ingestionLagP95Ms, maxIngestionLagMs } = health;
  // The delay needs both figures, and they are compared with undefined because 0 is a valid one. A
  // longest delay of 0 means that the usual one is 0 as well, so a single phrase replaces both.
  // With 2000 and 9000, the text gives 2000 ms as usual and 9000 ms as longest, each formatted as
  // a duration.
  return (
    <Popover>
      <PopoverTrigger>
        <IconButton icon={Activity} label={t("audit.health")} />
      </PopoverTrigger>
      <PopoverContent align="end" aria-label={t("audit.health")} className="w-88">
        <p className="mb-3 font-medium">{t("audit.health")}</p>
        <DescriptionList>
          <DescriptionItem label={t("audit.health.latestEvent")}>
            {latestOccurredAt && <RelativeTime value={latestOccurredAt} />}
          </DescriptionItem>
          <DescriptionItem label={t("audit.health.latestRecord")}>
            {lastIngestedAt && <RelativeTime value={lastIngestedAt} />}
          </DescriptionItem>
          <DescriptionItem label={t("audit.health.delay")}>
            {ingestionLagP95Ms !== undefined &&
              maxIngestionLagMs !== undefined &&
              (maxIngestionLagMs === 0
                ? t("audit.health.noDelay")
                : t("audit.health.delayValue", {
                    usual: format.duration(ingestionLagP95Ms),
                    longest: format.duration(maxIngestionLagMs),
                  }))}
          </DescriptionItem>
          <DescriptionItem label={t("audit.health.continuity")}>
            {t(`audit.health.${health.status}`)}
          </DescriptionItem>
        </DescriptionList>
        <p className="mt-3 border-t border-line pt-2.5 text-xs text-muted">
          {t("audit.health.basis", {
            count: health.healthSampleCount,
            time: format.dateTime(health.healthAsOf),
          })}
        </p>
      </PopoverContent>
    </Popover>
  );
}
