/*
 * Shows triggers in two places: TriggersView as a paged table with filters for the whole
 * workspace, TriggersPanel as a plain list for one orchestration. Both load through useTriggers,
 * whose query loads again when triggers or their state change, and both add through useNewTrigger,
 * which leads from the form for a new trigger to the display of its webhook secret. In the table
 * the view state feeds the request, so changing a filter gives a new key and with it a new load.
 */
import {
  TRIGGER_TYPES,
  type OrchestrationTrigger,
  type OrchestrationTriggerPageRequest,
} from "@corvane/client-sdk/orchestrations/governance/triggers.ts";
import CalendarClock from "lucide-react/icons/calendar-clock";
import Plus from "lucide-react/icons/plus";
import Webhook from "lucide-react/icons/webhook";
import Zap from "lucide-react/icons/zap";
import { useId, useState } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { Alert } from "../../components/feedback/Alert.tsx";
import { AsyncView } from "../../components/feedback/AsyncView.tsx";
import { EmptyState } from "../../components/feedback/EmptyState.tsx";
import { SearchField } from "../../components/forms/SearchField.tsx";
import { SegmentedControl } from "../../components/forms/SegmentedControl.tsx";
import { Select } from "../../components/forms/Select.tsx";
import { decorativeIcon } from "../../components/icon.tsx";
import { useMemberNames } from "../../components/identity/memberDirectory.ts";
import { MemberFilter } from "../../components/identity/MemberFilter.tsx";
import { PageBody, Toolbar } from "../../components/layout/Page.tsx";
import type { Column } from "../../components/lists/DataTable.tsx";
import { RowNameContext } from "../../components/lists/rowName.ts";
import type { Sort } from "../../components/lists/sorting.ts";
import { TIME_COLUMN_WIDTH } from "../../components/lists/timeColumn.ts";
import { RelativeTime } from "../../components/text/RelativeTime.tsx";
import { useQuery } from "../../data/useQuery.ts";
import { useLocale, useTranslate } from "../../i18n/useTranslate.ts";
import { PagedTable, usePagedView } from "../../memberships/PagedTable.tsx";
import { ORCHESTRATIONS } from "../commands/useOrchestrationCommand.ts";
import { useOrchestrationsScreen } from "../context.ts";
import { OrchestrationPicker } from "../OrchestrationPicker.tsx";
import { LastFiring, TriggerMenu, TriggerSwitch, TriggerTimes } from "./triggerActions.tsx";
import { TriggerDialog } from "./TriggerDialog.tsx";
import { WebhookSecret, type IssuedWebhook } from "./WebhookSecret.tsx";

/**
 * ALL comes on top of the types a trigger can have; it is sent in the request as it stands, not
 * left out like an empty search.
 */
const TYPES = ["ALL", ...TRIGGER_TYPES] as const;
const STATES = ["ALL", "ENABLED", "DISABLED"] as const;
/**
 * The panel asks for one page of this size and has no pagination, so it lists at most 100
 * triggers.
 */
const MAX_IN_PANEL = 100;

/**
 * The whole request is part of the key, so two requests that differ in one filter are kept apart.
 * keepPrevious leaves the earlier rows in view while the next ones load.
 */
function useTriggers(request: OrchestrationTriggerPageRequest) {
  const locale = useLocale();
  const { api, onChanges } = useOrchestrationsScreen();
  return useQuery({
    key: [ORCHESTRATIONS, "triggers", request],
    load: () => api.loadTriggerPage(request, locale),
    keepPrevious: true,
    invalidateOn: [onChanges(["orchestration_trigger", "orchestration_trigger_state"])],
  });
}

/**
 * Gives the caller an add function and the dialogs that it opens; the caller has to render
 * dialogs, or add shows nothing. After a save TriggerDialog calls onClose and then onSecret, so
 * the form goes away and WebhookSecret takes its place.
 */
function useNewTrigger(orchestrationId?: string) {
  const [isAdding, setAdding] = useState(false);
  // Kept apart from isAdding, because the secret is shown once the form has closed. Closing it
  // drops the secret from the state.
  const [webhook, setWebhook] = useState<IssuedWebhook>();
  return {
    add: () => setAdding(true),
    dialogs: (
      <>
        {isAdding && (
          <TriggerDialog
            orchestrationId={orchestrationId}
            onSecret={setWebhook}
            onClose={() => setAdding(false)}
          />
        )}
        {webhook && <WebhookSecret webhook={webhook} onClose={() => setWebhook(undefined)} />}
      </>
    ),
  };
}

/**
 * Calls hooks, so it must run on each render of the view and not behind a condition. The name
 * column is the one that can be sorted, which the request in TriggersView relies on.
 */
function useColumns(canEdit: boolean): Column<OrchestrationTrigger>[] {
  const t = useTranslate();
  const nameOf = useMemberNames();
  return [
    {
      id: "name",
      header: t("orchestration.triggers.orchestration"),
      className: "font-medium",
      sortable: true,
      cell: ({ orchestrationName }) => orchestrationName,
    },
    {
      id: "starts",
      header: t("orchestration.triggers.starts"),
      width: 184,
      cell: (trigger) => (
        <span className="flex items-center gap-2">
          {decorativeIcon(trigger.type === "CRON" ? CalendarClock : Webhook, "text-muted")}
          <span className="truncate">
            <TriggerTimes trigger={trigger} />
          </span>
        </span>
      ),
    },
    {
      id: "next",
      header: t("orchestration.triggers.next"),
      width: TIME_COLUMN_WIDTH,
      secondary: true,
      className: "text-muted",
      cell: ({ nextDueAt }) => (nextDueAt ? <RelativeTime value={nextDueAt} /> : "—"),
    },
    {
      id: "last",
      header: t("orchestration.triggers.last"),
      width: 180,
      className: "text-muted",
      cell: (trigger) => <LastFiring trigger={trigger} />,
    },
    {
      id: "runAs",
      header: t("orchestration.triggers.runAs"),
      width: 140,
      secondary: true,
      className: "text-muted",
      cell: ({ runAsActorId }) => nameOf(runAsActorId, "—"),
    },
    {
      id: "enabled",
      header: t("orchestration.triggers.enabled"),
      width: 72,
      cell: (trigger) => <TriggerSwitch trigger={trigger} canEdit={canEdit} />,
    },
    {
      id: "actions",
      header: t("common.actions"),
      hideHeader: true,
      width: 52,
      className: "px-1",
      cell: (trigger) => <TriggerMenu trigger={trigger} canEdit={canEdit} />,
    },
  ];
}

/** What starts the workspace's orchestrations by itself. */
export function TriggersView({ canEdit }: { readonly canEdit: boolean }) {
  const t = useTranslate();
  const { navigate } = useOrchestrationsScreen();
  const [sort, setSort] = useState<Sort>();
  const [view, change] = usePagedView({
    query: "",
    type: "ALL" as (typeof TYPES)[number],
    status: "ALL" as (typeof STATES)[number],
    definitionId: "",
    actorId: "",
  });
  // These three are empty when unset and go into the request only when filled. rest carries type,
  // status and the paging as they are.
  const { query, definitionId, actorId, ...rest } = view;
  // sortBy needs just two cases, since name is the sole sortable column. Without a sort it asks
  // for updatedAt, descending; with name ascending chosen, it asks for name, ascending. Another
  // sortable column would need its own case here.
  const triggers = useTriggers({
    ...rest,
    ...(query && { query }),
    ...(definitionId && { definitionId }),
    ...(actorId && { actorId }),
    sortBy: sort ? "name" : "updatedAt",
    direction: sort?.direction ?? "descending",
  });
  // Tells an empty search result from a workspace without triggers, since the two get different
  // texts. ALL counts as no filter.
  const isFiltered =
    [view.type, view.status].some((choice) => choice !== "ALL") ||
    [query, definitionId, actorId].some(Boolean);
  const addition = useNewTrigger();
  const add = canEdit && (
    <Button icon={Plus} onClick={addition.add}>
      {t("orchestration.triggers.add")}
    </Button>
  );
  // useColumns is called inside this JSX, so an early return above it would break the order of
  // hooks. The dialogs stand outside the table and don't depend on whether it has loaded.
  return (
    <>
      <Toolbar end={add}>
        <SearchField
          what={t("orchestration.triggers.title")}
          className="w-44"
          value={query}
          onValueChange={(next) => change({ query: next })}
        />
        <SegmentedControl
          aria-label={t("orchestration.triggers.starts")}
          value={view.type}
          onValueChange={(type) => change({ type })}
          choices={TYPES.map((value) => ({
            value,
            label: value === "ALL" ? t("common.all") : t(`orchestration.triggers.type.${value}`),
          }))}
        />
        <Select
          className="w-36"
          aria-label={t("common.status")}
          value={view.status}
          choices={STATES.map((value) => ({ value, label: t(`orchestration.triggers.state.${value}`) }))}
          onValueChange={(status) => change({ status })}
        />
        <OrchestrationPicker
          className="w-36"
          aria-label={t("orchestration.triggers.orchestration")}
          value={definitionId}
          offersAll
          onValueChange={(next) => change({ definitionId: next })}
        />
        <MemberFilter
          aria-label={t("workItems.field.creator")}
          everybody={t("orchestration.list.anyCreator")}
          value={actorId}
          onValueChange={(next) => change({ actorId: next })}
        />
      </Toolbar>
      <PageBody>
        <PagedTable
          aria-label={t("orchestration.triggers.title")}
          query={triggers}
          paging={view}
          onPagingChange={change}
          sort={sort}
          onSortChange={setSort}
          columns={useColumns(canEdit)}
          rowKey={({ id }) => id}
          onOpen={({ definitionId }) => navigate(`/orchestrations/${definitionId}`)}
          empty={
            isFiltered ? (
              <EmptyState icon={Zap} title={t("common.noResults")} />
            ) : (
              <EmptyState
                icon={Zap}
                title={t("orchestration.triggers.empty")}
                description={t("orchestration.triggers.emptyHint")}
              />
            )
          }
        />
      </PageBody>
      {addition.dialogs}
    </>
  );
}

/** Those of the orchestration that is open. */
export function TriggersPanel({
  orchestrationId,
  canEdit,
  isPublished,
}: {
  readonly orchestrationId: string;
  readonly canEdit: boolean;
  /**
   * Needed for adding only: triggers of an unpublished orchestration are still listed, under a
   * warning, with their switch and menu.
   */
  readonly isPublished: boolean;
}) {
  const t = useTranslate();
  // Joined with the row's index it gives the id of the row's title, so the third row has listId
  // followed by 2. RowNameContext gets the same id for the menu, so both must be built alike.
  const listId = useId();
  // Takes in triggers of whatever type and status. Sorted by creation, the rows keep their places
  // when one is edited, and a new one comes last.
  const triggers = useTriggers({
    definitionId: orchestrationId,
    status: "ALL",
    type: "ALL",
    sortBy: "createdAt",
    direction: "ascending",
    page: 1,
    pageSize: MAX_IN_PANEL,
  });
  // With the orchestration given, the dialog leaves out its picker.
  const addition = useNewTrigger(orchestrationId);
  // Needs both flags. The button appears once, either in the empty state or below the list.
  const add = canEdit && isPublished && (
    <Button icon={Plus} onClick={addition.add}>
      {t("orchestration.triggers.add")}
    </Button>
  );
  // A row's second line shows one thing, in this order: a last failure, then the last firing if no
  // next time is set, else the next time. A trigger that failed and is due again thus shows the
  // failure. The button at the foot is outside the scrolling list, so it stays in view.
  return (
    <>
      <AsyncView query={triggers}>
        {({ items }) =>
          items.length === 0 ? (
            <EmptyState
              icon={Zap}
              title={t("orchestration.triggers.empty")}
              description={t(
                isPublished ? "orchestration.triggers.emptyHint" : "orchestration.triggers.unpublished",
              )}
              action={add}
            />
          ) : (
            <>
              {!isPublished && (
                <Alert tone="warning" className="mx-4 mt-3">
                  {t("orchestration.triggers.unpublished")}
                </Alert>
              )}
              <ul className="min-h-0 grow divide-y divide-line overflow-y-auto px-4">
                {items.map((trigger, index) => (
                  <li key={trigger.id} className="flex min-h-14 items-center gap-2.5 py-2">
                    {decorativeIcon(trigger.type === "CRON" ? CalendarClock : Webhook, "text-muted")}
                    <span className="min-w-0 grow">
                      <span id={`${listId}${index}`} className="block truncate font-medium">
                        <TriggerTimes trigger={trigger} />
                      </span>
                      <span className="line-clamp-2 text-sm text-muted">
                        {trigger.lastFailureCode ? (
                          <LastFiring trigger={trigger} />
                        ) : !trigger.nextDueAt ? (
                          <>
                            {t("orchestration.triggers.last")} <LastFiring trigger={trigger} />
                          </>
                        ) : (
                          <>
                            {t("orchestration.triggers.next")} <RelativeTime value={trigger.nextDueAt} />
                          </>
                        )}
                      </span>
                    </span>
                    <TriggerSwitch trigger={trigger} canEdit={canEdit} />
                    <RowNameContext value={`${listId}${index}`}>
                      <TriggerMenu trigger={trigger} canEdit={canEdit} />
                    </RowNameContext>
                  </li>
                ))}
              </ul>
              {add && <div className="shrink-0 border-t border-line p-3">{add}</div>}
            </>
          )
        }
      </AsyncView>
      {addition.dialogs}
    </>
  );
}
