/*
 * Shows the directory of squads: one query, driven by one view state, feeds the tab counts, the
 * table and its paging. The tabs, the sort box, the search field and the table report changes
 * through the same `change` function, which alters the view and with it the query key, so the
 * matching page is loaded. Opening a row, or creating a squad, goes through what `useSquads`
 * provides, so the page needs that context above it.
 */
import {
  DIRECTORY_SEGMENTS,
  DIRECTORY_SORTS,
  type DirectorySegment,
} from "@corvane/client-sdk/agents/directory.ts";
import Boxes from "lucide-react/icons/boxes";
import Plus from "lucide-react/icons/plus";
import { useState } from "react";
import { Button } from "../components/buttons/Button.tsx";
import { EmptyState } from "../components/feedback/EmptyState.tsx";
import { SearchField } from "../components/forms/SearchField.tsx";
import { Select } from "../components/forms/Select.tsx";
import { Page, PageBody, PageHeader, Toolbar } from "../components/layout/Page.tsx";
import { Tabs } from "../components/layout/Tabs.tsx";
import { useQuery } from "../data/useQuery.ts";
import { useTranslate } from "../i18n/useTranslate.ts";
import { PagedTable, usePagedView } from "../memberships/PagedTable.tsx";
import { useSquadColumns } from "./columns.tsx";
import { SQUADS, useSquads } from "./context.ts";
import { CreateSquadDialog } from "./editor/CreateSquadDialog.tsx";
import { SquadMenu } from "./SquadMenu.tsx";

export function ProductSquadsPage() {
  const t = useTranslate();
  const { api, canCreate, openSquad } = useSquads();
  const [isCreating, setCreating] = useState(false);
  // Segment, sort and search text live in one object with the paging, because the table gets the
  // same `view` as its `paging` and the loader gets it whole.
  const [view, change] = usePagedView({
    segment: "ALL" as DirectorySegment,
    sort: "NAME" as (typeof DIRECTORY_SORTS)[number],
    query: "",
  });
  // The whole view is part of the key, so each combination of segment, sort, search text and page
  // is a query of its own. Starting the key with SQUADS lets a squad command reload it.
  const directory = useQuery({
    key: [SQUADS, "directory", view],
    load: () => api.loadDirectoryPage(view),
    keepPrevious: "offline",
  });
  const columns = useSquadColumns();
  // Undefined until a page has loaded, so the title and the tabs show no number at first rather
  // than a false zero.
  const counts = directory.data?.counts;
  const createButton = canCreate && (
    <Button tone="primary" icon={Plus} onClick={() => setCreating(true)}>
      {t("squads.create")}
    </Button>
  );
  // An empty table means "no squads yet" just when nothing narrows it. With segment ALL and query
  // "ops" the user gets the plain no-results text, without an introduction or a create button.
  // Without `canCreate` the first case has no button either, as `createButton` is then false.
  const empty =
    view.segment === "ALL" && view.query === "" ? (
      <EmptyState
        icon={Boxes}
        title={t("squads.empty")}
        description={t("squads.intro")}
        action={createButton}
      />
    ) : (
      <EmptyState icon={Boxes} title={t("common.noResults")} />
    );
  return (
    <Page>
      <PageHeader title={t("nav.squads")} count={counts?.ALL} actions={createButton} />
      <Tabs
        aria-label={t("nav.squads")}
        value={view.segment}
        onValueChange={(segment) => change({ segment })}
        tabs={DIRECTORY_SEGMENTS.map((value) => ({
          value,
          label: t(`squads.segment.${value}`),
          count: counts?.[value],
        }))}
      >
        <Toolbar
          end={
            <Select
              aria-label={t("squads.sort")}
              value={view.sort}
              onValueChange={(sort) => change({ sort })}
              choices={DIRECTORY_SORTS.map((value) => ({ value, label: t(`squads.sort.${value}`) }))}
            />
          }
        >
          <SearchField
            what={t("nav.squads")}
            maxLength={100}
            value={view.query}
            onValueChange={(query) => change({ query })}
          />
        </Toolbar>
        <PageBody>
          <PagedTable
            aria-label={t("nav.squads")}
            query={directory}
            paging={view}
            onPagingChange={change}
            empty={empty}
            columns={[
              ...Object.values(columns),
              {
                id: "actions",
                header: t("common.actions"),
                hideHeader: true,
                width: 40,
                className: "px-1",
                // No `onDeleted` is passed: the page stays where it is, and the command's own
                // reload of the squad queries refreshes the list.
                cell: (squad) => <SquadMenu squad={squad} />,
              },
            ]}
            rowKey={({ id }) => id}
            onOpen={({ id }) => openSquad(id)}
          />
        </PageBody>
      </Tabs>
      {isCreating && <CreateSquadDialog onClose={() => setCreating(false)} />}
    </Page>
  );
}
