/*
 * Shows one audit record in full, from the sentence that sums it up to the ids for looking it up
 * elsewhere. The raw payload is split first: its changes get a section of their own, and whatever
 * else it holds is listed by name and value. Changes, payload and evidence each appear only if
 * there is something to show, while the section for ids is always there. Wording comes from the
 * presentation helpers, which get the translator passed in.
 */
import { isAuditValue, readAuditChanges } from "@corvane/client-sdk/governance/auditChanges.ts";
import type { GovernanceAuditDetail } from "@corvane/client-sdk/governance/auditRecords.ts";
import type { ReactNode } from "react";
import { CopyButton } from "../components/buttons/CopyButton.tsx";
import { Alert } from "../components/feedback/Alert.tsx";
import { DescriptionItem, DescriptionItems, DescriptionList } from "../components/layout/DescriptionList.tsx";
import { useFormat, useTranslate } from "../i18n/useTranslate.ts";
import {
  auditActorName,
  auditChangeText,
  auditFieldLabel,
  auditPrincipalLabel,
  auditSentence,
  auditSourceLabel,
  auditTargetLabel,
  auditValueText,
} from "./auditPresentation.ts";
import { AlertStateBadge, CategoryBadge, OutcomeBadge, RiskBadge } from "./badges.tsx";

/**
 * Draws the line above itself, so sections can be left out without a stray divider.
 */
const Part = ({ title, children }: { readonly title: string; readonly children: ReactNode }) => (
  <section className="mt-5 border-t border-line pt-4">
    <h3 className="mb-2.5 text-sm font-medium">{title}</h3>
    {children}
  </section>
);

/**
 * Lists the top level of an object with translated names. The labels become keys of a new object,
 * so names shown together need different labels.
 */
function Values({ values }: { readonly values: object }) {
  const t = useTranslate();
  // What `isAuditValue` doesn't accept is passed on untouched, and `DescriptionItems` has to
  // display it.
  const named = Object.entries(values).map(([name, value]: [string, unknown]) => [
    auditFieldLabel(t, name),
    // People name rules, also by words of the log's own.
    isAuditValue(value) && name !== "rule" ? auditValueText(t, value) : value,
  ]);
  return (
    <DescriptionList>
      <DescriptionItems values={Object.fromEntries(named)} />
    </DescriptionList>
  );
}

/**
 * The id may be cut off on screen, but the button copies all of it. The label also names the
 * button, which tells the copy buttons apart for a screen reader.
 */
function Id({ label, value }: { readonly label: string; readonly value: string | undefined }) {
  const t = useTranslate();
  // A record needn't have every id. Leaving early avoids a label with nothing under it and a
  // button that copies nothing.
  if (value === undefined || value === "") return undefined;
  return (
    <div className="flex items-center gap-2 text-xs">
      <div className="min-w-0 grow">
        <p className="text-muted">{label}</p>
        <p className="truncate font-mono">{value}</p>
      </div>
      <CopyButton text={value} label={t("audit.copy", { name: label })} />
    </div>
  );
}

export function AuditDetail({ event }: { readonly event: GovernanceAuditDetail }) {
  const t = useTranslate();
  const format = useFormat();
  // `given` stays whole, because the changes are read from it further down.
  const { payload: given, evidence } = event.rawEvent;
  // Takes out what the section for changes covers, so that it isn't listed twice. A payload of
  // `changes`, `moreChanges` and `rule` leaves only `rule` for the values; one with just the first
  // two leaves nothing, and that section is dropped.
  const { changes: _changes, moreChanges, ...payload } = given;
  const changes = readAuditChanges(given);
  // Only INVALID raises the alert; other verification statuses show nothing. The principals keep
  // the order of the chain. Empty parts of the target are filtered out before joining, so a target
  // without a name shows its type and no trailing dot. The duration is compared with undefined
  // because 0 is a duration too and should be shown. `moreChanges` is displayed only if it is a
  // number, since the raw payload doesn't vouch for its type.
  return (
    <div>
      <p className="mb-3 font-semibold text-balance">{auditSentence(t, event)}</p>
      <div className="mb-4 flex flex-wrap gap-1.5">
        <OutcomeBadge outcome={event.outcome} />
        <RiskBadge level={event.riskLevel} />
        <CategoryBadge category={event.category} />
        <AlertStateBadge state={event.alertState} />
      </div>
      {event.verificationStatus === "INVALID" && (
        <Alert tone="danger" className="mb-4">
          {t("audit.detail.altered")}
        </Alert>
      )}
      <DescriptionList>
        <DescriptionItem label={t("audit.detail.time")}>
          {format.date(event.occurredAt, { dateStyle: "medium", timeStyle: "medium" })}
        </DescriptionItem>
        {event.principalChain.map((principal, index) => (
          <DescriptionItem key={index} label={auditPrincipalLabel(t, principal.role)}>
            {auditActorName(t, { actorId: principal.id, actorDisplayName: principal.displayName })}
            {principal.email && <span className="block text-xs text-muted">{principal.email}</span>}
          </DescriptionItem>
        ))}
        <DescriptionItem label={t("audit.detail.target")}>
          {[auditTargetLabel(t, event.targetType), event.targetDisplayName].filter(Boolean).join(" · ")}
        </DescriptionItem>
        <DescriptionItem label={t("audit.source")}>{auditSourceLabel(t, event.sourceSystem)}</DescriptionItem>
        {event.errorCode !== undefined && (
          <DescriptionItem label={t("productionLogs.errorCode")}>
            <span className="font-mono text-xs break-all">{event.errorCode}</span>
          </DescriptionItem>
        )}
        {event.durationMs !== undefined && (
          <DescriptionItem label={t("audit.detail.duration")}>
            {format.duration(event.durationMs)}
          </DescriptionItem>
        )}
      </DescriptionList>
      {changes.length > 0 && (
        <Part title={t("audit.changes")}>
          <DescriptionList>
            {changes.map((change, index) => (
              <DescriptionItem key={index} label={auditFieldLabel(t, change.what)}>
                <span className="wrap-anywhere whitespace-pre-wrap">{auditChangeText(t, change)}</span>
              </DescriptionItem>
            ))}
          </DescriptionList>
          {typeof moreChanges === "number" && (
            <p className="mt-2.5 text-sm text-muted">{t("audit.change.more", { count: moreChanges })}</p>
          )}
        </Part>
      )}
      {Object.keys(payload).length > 0 && (
        <Part title={t("audit.detail.values")}>
          <Values values={payload} />
        </Part>
      )}
      {Object.keys(evidence).length > 0 && (
        <Part title={t("audit.detail.evidence")}>
          <Values values={evidence} />
        </Part>
      )}
      <Part title={t("audit.detail.ids")}>
        <div className="grid gap-2.5">
          <Id label={t("audit.detail.eventId")} value={event.id} />
          <Id label={t("audit.detail.targetId")} value={event.targetId} />
          <Id label={t("audit.detail.actorId")} value={event.actorId} />
          <Id label={t("audit.detail.runId")} value={event.runId} />
          <Id label={t("audit.detail.approvalId")} value={event.approvalId} />
          <Id label={t("productionLogs.traceId")} value={event.traceId} />
        </div>
      </Part>
    </div>
  );
}
