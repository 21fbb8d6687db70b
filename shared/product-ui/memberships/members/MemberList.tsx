/*
 * Shows the paged member list with its filters, optional columns, selection and export. The
 * directory hook turns the view state into a filter and a page request; the list receives the
 * hook's result as a prop and reports filter and page changes back through it. Selecting members
 * swaps the filter bar for the bulk actions, and the same export button serves both bars. Row
 * menus open their dialogs through state held here, outside the table.
 */
import { canManageWorkspace } from "@corvane/client-sdk/identity/workspaceRules.ts";
import {
  EDITABLE_ROLES,
  type DirectoryMember,
  type MemberCounts,
} from "@corvane/client-sdk/memberships/records.ts";
import Download from "lucide-react/icons/download";
import Users from "lucide-react/icons/users";
import { useState } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { EmptyState } from "../../components/feedback/EmptyState.tsx";
import { SearchField } from "../../components/forms/SearchField.tsx";
import { Select } from "../../components/forms/Select.tsx";
import { PageBody, Toolbar } from "../../components/layout/Page.tsx";
import { ColumnMenu } from "../../components/lists/ColumnMenu.tsx";
import { type Column } from "../../components/lists/DataTable.tsx";
import { useQuery } from "../../data/useQuery.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { MEMBERSHIPS, useOrganizationMembers } from "../context.ts";
import { PagedTable, usePagedView } from "../PagedTable.tsx";
import { OrganizationPicker, useRoleChoices } from "../pickers.tsx";
import { BulkActions } from "./BulkActions.tsx";
import { OPTIONAL_COLUMNS, useMemberColumns, type OptionalColumn } from "./memberColumns.tsx";
import { MemberMenu, useMemberDialogs } from "./MemberMenu.tsx";
import { useMemberExport } from "./useMemberExport.ts";

/**
 * Marks the choice of members without an organization in the picker. It is never sent as an id,
 * and it differs from the empty value, which means all organizations.
 */
const UNASSIGNED = "unassigned";

/** The list's filters and page. The screen holds them, because its header shows the list's counts. */
export function useMemberDirectory() {
  const { loadMemberDirectoryPage } = useOrganizationMembers();
  const [view, change] = usePagedView({ query: "", role: "", organization: "" });
  const { query, role, organization, page, pageSize } = view;
  // The marker becomes a flag; anything else is passed as an id, including the empty string.
  const within = organization === UNASSIGNED ? { unassignedOnly: true } : { organizationId: organization };
  // Undefined when nothing is filtered, so that the request and the export carry no filter fields.
  // With only UNASSIGNED chosen it is an empty query, an empty role and unassignedOnly set to
  // true.
  const filter = query || role || organization ? { query, role, ...within } : undefined;
  // The whole view is part of the key, so each combination of filters and page is its own entry.
  // The leading MEMBERSHIPS is the key the account dialog invalidates after a write.
  const members = useQuery({
    key: [MEMBERSHIPS, "directory", view],
    // Spreading an undefined filter adds nothing, which leaves just the page and the limit.
    load: () => loadMemberDirectoryPage({ ...filter, page, limit: pageSize }),
    keepPrevious: "offline",
  });
  return { view, change, filter, members };
}

/**
 * One owner and four members give 5; no roles at all give 0.
 */
export const totalOf = ({ byRole }: MemberCounts): number =>
  Object.values(byRole).reduce((sum, amount) => sum + amount, 0);

interface MemberListProps {
  readonly directory: ReturnType<typeof useMemberDirectory>;
  readonly onOpenMember: (actorId: string) => void;
}

export function MemberList({ directory: { view, change, filter, members }, onOpenMember }: MemberListProps) {
  const t = useTranslate();
  // Controls both the selection and the export button, so a viewer who can't manage the workspace
  // never gets to the bulk actions.
  const isManager = canManageWorkspace(useOrganizationMembers().viewer.role);
  const roles = useRoleChoices(EDITABLE_ROLES);
  const columns = useMemberColumns();
  const exporting = useMemberExport();
  const [dialog, openDialog] = useMemberDialogs();
  const [shown, setShown] = useState<readonly OptionalColumn[]>(["role", "organization", "position"]);
  // Whole records, because the selection reaches across pages.
  const [selected, setSelected] = useState<readonly DirectoryMember[]>([]);
  // The table reports only keys, so the records are looked up among those already selected and
  // those on the loaded page. With A selected on page 1 and B ticked on page 2, A comes from the
  // selection and B from the page. The page's items come last in the map, so a member in both gets
  // the page's record.
  const select = (keys: ReadonlySet<string>) => {
    const known = new Map(
      [...selected, ...(members.data?.items ?? [])].map((member) => [member.actorId, member]),
    );
    // A key found in neither source is dropped instead of leaving a hole in the selection.
    setSelected([...keys].flatMap((key) => known.get(key) ?? []));
  };
  const actorIds = selected.map(({ actorId }) => actorId);

  // Exports the selected members if there are any, otherwise those matching the filter. The filter
  // holds no page, so the export isn't tied to the page on screen.
  const exportButton = (
    <Button
      icon={Download}
      busy={exporting.isPending}
      onClick={() => exporting.mutate(actorIds.length > 0 ? { actorIds } : { filter })}
    >
      {t("members.export")}
    </Button>
  );
  // Filtering OPTIONAL_COLUMNS instead of appending keeps the columns in their fixed order,
  // whatever order they are switched on in.
  const columnMenu = (
    <ColumnMenu
      columns={OPTIONAL_COLUMNS.map((id) => ({
        id,
        header: columns[id].header,
        isShown: shown.includes(id),
      }))}
      onChange={(id, isShown) =>
        setShown(OPTIONAL_COLUMNS.filter((each) => (each === id ? isShown : shown.includes(each))))
      }
    />
  );
  const menuColumn: Column<DirectoryMember> = {
    id: "actions",
    header: t("common.actions"),
    hideHeader: true,
    width: 40,
    align: "end",
    // A narrow window scrolls the table sideways; the menu stays in reach.
    className: "px-1 max-xl:sticky max-xl:right-0 max-xl:bg-surface",
    cell: (member) => <MemberMenu member={member} openDialog={openDialog} />,
  };
  // The dialog is a sibling of the toolbar and the table, so neither a swap of bars nor a reload
  // of the rows unmounts it.
  return (
    <>
      {selected.length > 0 ? (
        <BulkActions
          members={selected}
          ownerCount={members.data?.counts.byRole["OWNER"]}
          exportButton={exportButton}
          onClear={() => setSelected([])}
        />
      ) : (
        <Toolbar
          end={
            <>
              {isManager && exportButton}
              {columnMenu}
            </>
          }
        >
          <SearchField
            placeholder={t("members.search")}
            value={view.query}
            onValueChange={(query) => change({ query })}
          />
          <Select
            aria-label={t("members.field.role")}
            choices={[{ value: "", label: t("members.filter.allRoles") }, ...roles]}
            value={view.role}
            onValueChange={(role) => change({ role })}
          />
          <OrganizationPicker
            aria-label={t("members.field.organizationName")}
            extraChoices={[
              { value: "", label: t("members.filter.allOrganizations") },
              { value: UNASSIGNED, label: t("members.unassigned") },
            ]}
            value={view.organization}
            onValueChange={(organization) => change({ organization })}
          />
        </Toolbar>
      )}
      <PageBody>
        <PagedTable
          aria-label={t("nav.members")}
          query={members}
          columns={[columns.name, columns.email, ...shown.map((id) => columns[id]), menuColumn]}
          rowKey={({ actorId }) => actorId}
          onOpen={({ actorId }) => onOpenMember(actorId)}
          selection={isManager ? { keys: new Set(actorIds), onChange: select } : undefined}
          paging={view}
          onPagingChange={change}
          empty={<EmptyState icon={Users} title={t("common.noResults")} />}
        />
      </PageBody>
      {dialog}
    </>
  );
}
