/*
 * Shows the history of policy changes as a paged list with filters. The filters and the page live
 * in one view state, which is the query's key and the source of its request, so changing any of
 * them asks for another result. Each entry names its member and time, then gives every change as a
 * setting with its old value struck through and its new one. The two text helpers pick the wording
 * from the field's name and the value's type.
 */
import { findComponent } from "@corvane/client-sdk/orchestrations/components/registry.ts";
import { componentNameKey } from "@corvane/client-sdk/orchestrations/components/texts.ts";
import {
  MICROS_PER_USD,
  POLICY_AUDIT_CATEGORIES,
  POLICY_CHANGE_TYPES,
  type PolicyAuditEntry,
  type PolicyAuditRequest,
  type PolicyChange,
  type PolicyValue,
} from "@corvane/client-sdk/orchestrations/governance/policy.ts";
import type { Formatter, Translate } from "@corvane/localization";
import { isMessageKey } from "@corvane/localization/translator.ts";
import History from "lucide-react/icons/history";
import { AsyncView } from "../../components/feedback/AsyncView.tsx";
import { EmptyState } from "../../components/feedback/EmptyState.tsx";
import { SearchField } from "../../components/forms/SearchField.tsx";
import { Select } from "../../components/forms/Select.tsx";
import { ProductMemberAvatar } from "../../components/identity/ProductMemberAvatar.tsx";
import { MemberFilter } from "../../components/identity/MemberFilter.tsx";
import { Section } from "../../components/layout/Section.tsx";
import { NumberedPagination } from "../../components/lists/NumberedPagination.tsx";
import { RelativeTime } from "../../components/text/RelativeTime.tsx";
import { useQuery } from "../../data/useQuery.ts";
import { useFormat, useLocale, useTranslate } from "../../i18n/useTranslate.ts";
import { usePagedView } from "../../memberships/PagedTable.tsx";
import { ORCHESTRATIONS } from "../commands/useOrchestrationCommand.ts";
import { useOrchestrationsScreen } from "../context.ts";
import { DateRange, dateRangeRequest, type DateRangeValue } from "./DateRange.tsx";

/** A component's key stands for its name. */
function fieldName({ field }: PolicyChange, t: Translate): string {
  const setting = `orchestration.policy.${field}`;
  // A setting's own message comes first, then a component's name; a field that is neither is shown
  // as it is stored.
  if (isMessageKey(setting, "en-US")) return t(setting);
  const component = findComponent(field);
  return component ? t(componentNameKey(component)) : field;
}

/**
 * The type of the value decides first, then the ending of the field's name. Numbers in fields
 * ending in "Micros" are divided by MICROS_PER_USD and shown in dollars, others as plain numbers.
 */
function valueText({ field }: PolicyChange, value: PolicyValue, t: Translate, format: Formatter): string {
  if (typeof value === "boolean") return t(value ? "orchestration.policy.on" : "orchestration.policy.off");
  if (typeof value === "number")
    return field.endsWith("Micros")
      ? `$${format.exactNumber(value / MICROS_PER_USD)}`
      : format.exactNumber(value);
  if (typeof value === "string") {
    // Tried in this order, so a policy option's text wins over a component's of the same key. If
    // neither message exists, the stored string is shown.
    const options = [`orchestration.policy.option.${value}`, `orchestration.components.${value}`];
    const key = options.find((each) => isMessageKey(each, "en-US"));
    return key && isMessageKey(key, "en-US") ? t(key) : value;
  }
  // What is left here is a list. Member ids would mean nothing to a reader, so three of them are
  // shown as a count of 3.
  if (field.endsWith("MemberIds")) return t("orchestration.audit.members", { count: value.length });
  // An empty list gets a word of its own, or one side of the arrow would be blank.
  return value.length === 0 ? t("orchestration.audit.none") : format.list(value);
}

/**
 * One entry of the list. It may hold no changes, and then says so instead of leaving the space
 * under the name empty. The field serves as the key of a change's row, so it should occur once in
 * an entry.
 */
function Entry({ entry: { actorId, actorName, createdAt, changes } }: { readonly entry: PolicyAuditEntry }) {
  const t = useTranslate();
  const format = useFormat();
  return (
    <li className="flex gap-3 px-4 py-3">
      <ProductMemberAvatar actorId={actorId} label={actorName} size="small" />
      <div className="min-w-0 grow">
        <p className="flex items-baseline gap-2">
          <span className="truncate font-medium">{actorName}</span>
          <RelativeTime className="shrink-0 text-sm text-muted" value={createdAt} />
        </p>
        {changes.length === 0 && <p className="text-muted">{t("orchestration.audit.unchanged")}</p>}
        {changes.map((change) => (
          <p key={change.field} className="break-words">
            {fieldName(change, t)}{" "}
            <span className="text-muted line-through">{valueText(change, change.before, t, format)}</span>
            {" → "}
            {valueText(change, change.after, t, format)}
          </p>
        ))}
      </div>
    </li>
  );
}

/**
 * The dates are part of the filters themselves, which lets the whole view be handed to the date
 * range and its partial changes go straight back.
 */
interface Filters extends DateRangeValue {
  readonly query: string;
  readonly category: PolicyAuditRequest["category"];
  readonly changeType: PolicyAuditRequest["changeType"];
  readonly actorId: string;
}

/** Who changed which of the settings, and when. */
export function PolicyAudit() {
  const t = useTranslate();
  const locale = useLocale();
  const { api, onChanges } = useOrchestrationsScreen();
  // These values begin the view: entries with changes, from anybody, in every category and at any
  // time, ten to a page.
  const [view, change] = usePagedView<Filters>({
    query: "",
    category: "ALL",
    changeType: "CHANGED",
    actorId: "",
    from: "",
    to: "",
    pageSize: 10,
  });
  // Sets apart the filters that need treatment before they are sent. What remains, including
  // category, change type and paging, goes into the request unchanged.
  const { query, from, to, actorId, ...rest } = view;
  const { page, pageSize } = rest;
  const entries = useQuery({
    key: [ORCHESTRATIONS, "policy-audit", view],
    // An empty search or member is left out of the request rather than sent as an empty string,
    // and the search is cut to its first 100 characters. A range that ends before it begins adds
    // no dates, so the list is then not limited by time.
    load: () =>
      api.loadWorkspacePolicyAuditPage(
        {
          ...rest,
          ...(query && { query: query.slice(0, 100) }),
          ...(actorId && { actorId }),
          ...dateRangeRequest({ from, to }),
        },
        locale,
      ),
    keepPrevious: true,
    invalidateOn: [onChanges(["orchestration_policy_change"])],
  });
  // Every control writes through the same `change`, each passing only its own part of the view.
  // The empty state depends on the total and not on the items of the current page, so a page
  // without items still shows the pagination as long as the total isn't zero.
  return (
    <Section title={t("orchestration.audit.title")}>
      <div className="mb-3 flex flex-wrap items-center gap-2">
        <SearchField
          what={t("knowledgeCenter.changes")}
          className="w-52"
          value={query}
          onValueChange={(next) => change({ query: next })}
        />
        <Select
          aria-label={t("orchestration.audit.category")}
          className="w-36"
          value={view.category}
          onValueChange={(category) => change({ category })}
          choices={(["ALL", ...POLICY_AUDIT_CATEGORIES] as const).map((value) => ({
            value,
            label: value === "ALL" ? t("common.all") : t(`orchestration.settings.group.${value}`),
          }))}
        />
        <Select
          aria-label={t("common.status")}
          className="w-36"
          value={view.changeType}
          onValueChange={(changeType) => change({ changeType })}
          choices={POLICY_CHANGE_TYPES.map((value) => ({
            value,
            label: t(`orchestration.audit.type.${value}`),
          }))}
        />
        <MemberFilter
          aria-label={t("orchestration.audit.changedBy")}
          everybody={t("orchestration.audit.anyone")}
          value={actorId}
          onValueChange={(next) => change({ actorId: next })}
        />
        <DateRange value={view} onChange={change} />
      </div>
      <AsyncView query={entries}>
        {({ items, total }) =>
          total === 0 ? (
            <EmptyState icon={History} title={t("orchestration.audit.empty")} />
          ) : (
            <>
              <ul className="divide-y divide-line rounded-lg border border-line">
                {items.map((entry) => (
                  <Entry key={entry.id} entry={entry} />
                ))}
              </ul>
              <NumberedPagination className="pt-3" {...{ page, pageSize, total }} onChange={change} />
            </>
          )
        }
      </AsyncView>
    </Section>
  );
}
