/*
 * Lets a workspace's organizations be browsed as a list with details or as a chart, and opens the
 * dialogs that create, edit or import them. The page owns the selection, the view and the tree
 * state, and passes them down, so both views work on the same rows and counts. Children report
 * back through callbacks: the chart opens an organization in the list, the detail asks for an edit
 * or a resource, and the dialog selects what it created. Each overlay is mounted only while its
 * state is set.
 */
import type { OrganizationTopology } from "@corvane/client-sdk/agents/pageData.ts";
import { canManageWorkspace } from "@corvane/client-sdk/identity/workspaceRules.ts";
import type { MembershipSnapshot } from "@corvane/client-sdk/memberships/records.ts";
import Network from "lucide-react/icons/network";
import Plus from "lucide-react/icons/plus";
import Upload from "lucide-react/icons/upload";
import { useState, useCallback, type ReactNode } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { AsyncView } from "../../components/feedback/AsyncView.tsx";
import { EmptyState } from "../../components/feedback/EmptyState.tsx";
import { SegmentedControl } from "../../components/forms/SegmentedControl.tsx";
import { Page, PageHeader } from "../../components/layout/Page.tsx";
import { SplitView } from "../../components/layout/SplitView.tsx";
import { ActionMenu } from "../../components/overlays/ActionMenu.tsx";
import { DropdownMenuItem } from "../../components/overlays/DropdownMenu.tsx";
import { Sheet } from "../../components/overlays/Sheet.tsx";
import { type AsyncState } from "../../data/useQuery.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { useOrganizationMembers } from "../context.ts";
import { OrganizationImportDialog } from "../imports/OrganizationImportDialog.tsx";
import { OrganizationChart } from "./OrganizationChart.tsx";
import { OrganizationDetail, type Resource } from "./OrganizationDetail.tsx";
import { OrganizationDialog, type OrganizationDraft } from "./OrganizationDialog.tsx";
import { OrganizationTree } from "./OrganizationTree.tsx";
import { useOrganizationTree } from "./treeState.ts";

interface ProductOrganizationsPageProps {
  readonly workspaceName: string;
  /**
   * Decides between the loading, error and content states and supplies the member counts. The
   * organizations themselves come from useOrganizationMembers.
   */
  readonly snapshot: AsyncState<MembershipSnapshot>;
  /**
   * While undefined, digital employees and squads count as 0, and member counts are unaffected.
   */
  readonly topology: OrganizationTopology | undefined;
  readonly canOpenEmployees: boolean;
  /** The page of a member or digital employee, shown in place. */
  readonly renderResourceDetail: (route: string, onNavigate: (route: string) => void) => ReactNode;
}

export function ProductOrganizationsPage({
  workspaceName,
  snapshot,
  topology,
  canOpenEmployees,
  renderResourceDetail,
}: ProductOrganizationsPageProps) {
  const t = useTranslate();
  const { viewer, organizations } = useOrganizationMembers();
  // Shows or hides the create button and the import menu on this page.
  const isManager = canManageWorkspace(viewer.role);
  // Held here and not in the list or the chart, so that branches stay collapsed or expanded when
  // the view changes.
  const tree = useOrganizationTree(organizations, snapshot.data?.memberCounts, topology);
  const [view, setView] = useState<"list" | "chart">("list");
  // Holds only an explicit choice. While it is undefined the first row's details may be shown, yet
  // SplitView is told "nothingChosen" and the chart gets no focus id.
  const [selectedId, setSelectedId] = useState<string>();
  // Any object opens the dialog, even the empty one the create button sets; undefined closes it.
  const [draft, setDraft] = useState<OrganizationDraft>();
  const [isImporting, setImporting] = useState(false);
  const [resource, setResource] = useState<Resource>();
  // Navigation inside the sheet swaps the route and keeps the title. If the sheet has been closed
  // meanwhile, `known` is undefined and stays so, which keeps a late call from reopening it. The
  // updater form reads the current state, so the callback can keep one identity across renders.
  const moveResource = useCallback(
    (route: string) => setResource((known) => known && { ...known, route }),
    [],
  );
  // Falls back to the first visible row when nothing is chosen or the chosen id is not in the
  // list, as with a new organization the list does not hold yet. Looking in all organizations
  // keeps a choice whose row is hidden by a collapsed branch. With no organizations at all this is
  // undefined and no detail is drawn. The detail is keyed by this id, so another selection starts
  // it with fresh state.
  const selected = organizations.find(({ id }) => id === selectedId) ?? tree.rows[0]?.organization;

  // Shared by the header and the empty state. For viewers who may not manage the workspace it is
  // false, which React renders as nothing.
  const createButton = isManager && (
    <Button tone="primary" icon={Plus} onClick={() => setDraft({})}>
      {t("organizations.create")}
    </Button>
  );
  // Expands the draft's parent first, so that the row of a new or edited child is not hidden
  // beneath it. Only that one parent is expanded, and it stays so even if the dialog is cancelled.
  function edit(next: OrganizationDraft) {
    if (next.parentId) tree.setCollapsed(next.parentId, false);
    setDraft(next);
  }
  // Details exist only in the list view, so opening a card both selects it and leaves the chart.
  function openFromChart(id: string) {
    setSelectedId(id);
    setView("list");
  }
  return (
    <Page>
      <PageHeader
        title={t("nav.organizations")}
        count={snapshot.data && organizations.length}
        actions={
          <>
            <SegmentedControl
              aria-label={t("organizations.view")}
              value={view}
              onValueChange={setView}
              choices={(["list", "chart"] as const).map((value) => ({
                value,
                label: t(`organizations.view.${value}`),
              }))}
            />
            {isManager && (
              <ActionMenu size="default">
                <DropdownMenuItem icon={Upload} onSelect={() => setImporting(true)}>
                  {t("organizations.import")}
                </DropdownMenuItem>
              </ActionMenu>
            )}
            {createButton}
          </>
        }
      />
      <AsyncView
        query={snapshot}
        errors={{ fallback: "organizations.route.serviceUnavailable" }}
        isEmpty={() => organizations.length === 0}
        empty={
          <EmptyState
            icon={Network}
            title={t("organizations.empty")}
            description={t("organizations.emptyHint")}
            action={createButton}
          />
        }
      >
        {() =>
          view === "chart" ? (
            <OrganizationChart
              workspaceName={workspaceName}
              tree={tree}
              focusId={selectedId}
              onOpen={openFromChart}
            />
          ) : (
            <div className="flex min-h-0 grow flex-col border-t border-line">
              <SplitView
                startWidth={260}
                onBack={selectedId === undefined ? "nothingChosen" : () => setSelectedId(undefined)}
                start={<OrganizationTree tree={tree} selectedId={selected?.id} onSelect={setSelectedId} />}
              >
                {selected && (
                  <OrganizationDetail
                    key={selected.id}
                    organization={selected}
                    headcount={tree.headcount(selected.id)}
                    canOpenEmployees={canOpenEmployees}
                    onEdit={edit}
                    onOpenResource={setResource}
                  />
                )}
              </SplitView>
            </div>
          )
        }
      </AsyncView>
      {draft && (
        <OrganizationDialog draft={draft} onCreated={setSelectedId} onClose={() => setDraft(undefined)} />
      )}
      {isImporting && <OrganizationImportDialog onClose={() => setImporting(false)} />}
      {resource && (
        <Sheet size="wide" title={resource.title} bodyClassName="p-0" onClose={() => setResource(undefined)}>
          {renderResourceDetail(resource.route, moveResource)}
        </Sheet>
      )}
    </Page>
  );
}
