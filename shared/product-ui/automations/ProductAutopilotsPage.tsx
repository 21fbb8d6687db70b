import {
  AUTOMATION_STATUS_FILTERS,
  type AutomationPageQuery,
} from "@corvane/client-sdk/automations/records.ts";
import type { AutomationTemplate } from "@corvane/client-sdk/automations/records.ts";
import CircleQuestionMark from "lucide-react/icons/circle-question-mark";
import Plus from "lucide-react/icons/plus";
import Zap from "lucide-react/icons/zap";
import { useState } from "react";
import { Button } from "../components/buttons/Button.tsx";
import { IconButton } from "../components/buttons/IconButton.tsx";
import { EmptyState } from "../components/feedback/EmptyState.tsx";
import { SearchField } from "../components/forms/SearchField.tsx";
import { SegmentedControl } from "../components/forms/SegmentedControl.tsx";
import { Page, PageBody, PageHeader, Toolbar } from "../components/layout/Page.tsx";
import { useQuery } from "../data/useQuery.ts";
import { useTranslate } from "../i18n/useTranslate.ts";
import { PagedTable, usePagedView } from "../memberships/PagedTable.tsx";
import { AutomationDialog } from "./AutomationDialog.tsx";
import { useAutomationColumns } from "./columns.tsx";
import { AUTOMATIONS, useAutomations } from "./context.ts";
import { AutomationProblem } from "./Problem.tsx";

const FIRST_VIEW: AutomationPageQuery = { q: "", status: "ALL", page: 1, pageSize: 20 };

/** The examples to start from, where there is nothing else to see. */
function FirstAutomation({ onCreate }: { readonly onCreate: (template?: AutomationTemplate) => void }) {
  const t = useTranslate();
  const { api } = useAutomations();
  const creation = useQuery({ key: [AUTOMATIONS, "creation"], load: () => api.loadCreationData() });
  return (
    <EmptyState
      icon={Zap}
      title={t("automation.empty")}
      description={t("automation.emptyHint")}
      action={
        <div className="flex flex-wrap justify-center gap-2">
          {creation.data?.templates.map((template) => (
            <Button key={template.id} onClick={() => onCreate(template)}>
              {template.title}
            </Button>
          ))}
          <Button tone="primary" icon={Plus} onClick={() => onCreate()}>
            {t("automation.create")}
          </Button>
        </div>
      }
    />
  );
}

export function ProductAutopilotsPage({ canCreate }: { readonly canCreate: boolean }) {
  const t = useTranslate();
  const { api, onChanges, navigate, openDocumentation, takeListQuery, keepListQuery } = useAutomations();
  const [creating, setCreating] = useState<{ readonly template?: AutomationTemplate | undefined }>();
  const [view, change] = usePagedView(useState(() => takeListQuery() ?? FIRST_VIEW)[0]);
  const list = useQuery({
    key: [AUTOMATIONS, "list", view],
    load: () => api.loadPage(view),
    keepPrevious: true,
    invalidateOn: [onChanges],
  });
  const columns = useAutomationColumns();
  const isFiltered = view.q !== "" || view.status !== "ALL";
  const paused = list.data?.items.find(({ pause }) => pause);
  const empty =
    isFiltered || !canCreate ? (
      <EmptyState icon={Zap} title={t(isFiltered ? "common.noResults" : "automation.empty")} />
    ) : (
      <FirstAutomation onCreate={(template) => setCreating({ template })} />
    );
  return (
    <Page>
      <PageHeader
        title={t("nav.autopilots")}
        count={isFiltered ? undefined : list.data?.total}
        actions={
          <>
            <IconButton icon={CircleQuestionMark} label={t("automation.help")} onClick={openDocumentation} />
            {canCreate && (
              <Button tone="primary" icon={Plus} onClick={() => setCreating({})}>
                {t("automation.create")}
              </Button>
            )}
          </>
        }
      />
      <Toolbar>
        <SearchField
          what={t("nav.autopilots")}
          maxLength={100}
          value={view.q}
          onValueChange={(q) => change({ q })}
        />
        <SegmentedControl
          aria-label={t("common.status")}
          value={view.status}
          onValueChange={(status) => change({ status })}
          choices={AUTOMATION_STATUS_FILTERS.map((value) => ({
            value,
            label: t(`automation.filter.${value}`),
          }))}
        />
      </Toolbar>
      <PageBody>
        {paused && <AutomationProblem named automation={paused} />}
        <PagedTable
          aria-label={t("nav.autopilots")}
          query={list}
          paging={view}
          onPagingChange={change}
          columns={columns}
          rowKey={({ id }) => id}
          onOpen={({ id }) => {
            keepListQuery(view);
            navigate(`/autopilots/${id}`);
          }}
          empty={empty}
        />
      </PageBody>
      {creating && <AutomationDialog template={creating.template} onClose={() => setCreating(undefined)} />}
    </Page>
  );
}
