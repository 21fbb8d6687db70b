/*
 * Shows one organization: a header with management actions above tabs for its members, digital
 * employees and squads. A single view state holds the tab, the search text, the choice to include
 * organizations below, and the paging. It feeds three queries, of which the one for the open tab
 * is enabled. Membership changes and deletion go out as commands, while editing and opening are
 * handed to the caller.
 */
import { canManageWorkspace } from "@corvane/client-sdk/identity/workspaceRules.ts";
import { memberRights } from "@corvane/client-sdk/memberships/memberRules.ts";
import type { DirectoryMember, Organization } from "@corvane/client-sdk/memberships/records.ts";
import Pencil from "lucide-react/icons/pencil";
import Plus from "lucide-react/icons/plus";
import Trash2 from "lucide-react/icons/trash-2";
import UserPlus from "lucide-react/icons/user-plus";
import Users from "lucide-react/icons/users";
import X from "lucide-react/icons/x";
import { Button } from "../../components/buttons/Button.tsx";
import { IconButton } from "../../components/buttons/IconButton.tsx";
import { EmptyState } from "../../components/feedback/EmptyState.tsx";
import { Checkbox } from "../../components/forms/Checkbox.tsx";
import { SearchField } from "../../components/forms/SearchField.tsx";
import { IdentityAvatar } from "../../components/identity/IdentityAvatar.tsx";
import { PageBody, Toolbar } from "../../components/layout/Page.tsx";
import { Tabs } from "../../components/layout/Tabs.tsx";
import { type Column } from "../../components/lists/DataTable.tsx";
import { ActionMenu } from "../../components/overlays/ActionMenu.tsx";
import { DropdownMenuItem, DropdownMenuSeparator } from "../../components/overlays/DropdownMenu.tsx";
import { useConfirm } from "../../components/overlays/useConfirm.tsx";
import { useQuery } from "../../data/useQuery.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { useSquadColumns } from "../../squads/columns.tsx";
import { SQUADS } from "../../squads/context.ts";
import { MEMBERSHIPS, useAction, useOrganizationMembers } from "../context.ts";
import { useMemberColumns } from "../members/memberColumns.tsx";
import { PagedTable, usePagedView } from "../PagedTable.tsx";
import { MemberPicker } from "../pickers.tsx";
import type { OrganizationDraft } from "./OrganizationDialog.tsx";
import type { Headcount } from "./treeState.ts";

/**
 * What the caller needs to open an entry of a list. The title is the label for that kind of entry,
 * not the entry's own name.
 */
export interface Resource {
  readonly route: string;
  readonly title: string;
}

interface OrganizationDetailProps {
  readonly organization: Organization;
  /**
   * Supplies the counts on the tabs; two of them are also part of query keys.
   */
  readonly headcount: Headcount;
  /**
   * When false, employee rows get no open handler.
   */
  readonly canOpenEmployees: boolean;
  /**
   * Takes two kinds of draft: the organization itself to edit it, or just a parent id to create
   * one below it.
   */
  readonly onEdit: (draft: OrganizationDraft) => void;
  readonly onOpenResource: (resource: Resource) => void;
}

export function OrganizationDetail({
  organization,
  headcount,
  canOpenEmployees,
  onEdit,
  onOpenResource,
}: OrganizationDetailProps) {
  const t = useTranslate();
  const confirm = useConfirm();
  // The rest object gathers what is not named here, among it the three page loaders that the
  // queries call.
  const { viewer, organizations, memberAction, organizationAction, ...loaders } = useOrganizationMembers();
  const { id: organizationId, name, description } = organization;
  // Guards the header actions. Whether a particular person may be added or taken out is checked
  // separately through the member rights.
  const isManager = canManageWorkspace(viewer.role);
  const columns = useMemberColumns();
  // One state shared by the three tabs. The cast widens the tab from its initial literal to the
  // three values it can take.
  const [view, change] = usePagedView({
    tab: "members" as "members" | "employees" | "squads",
    query: "",
    includeDescendants: true,
  });
  // Separates what is not a filter. The tab never reaches a loader, and the page size is passed on
  // by hand because the member loader takes it under another name.
  const { tab, pageSize, ...filter } = view;
  // Enabled while its tab is open, as are the two below for theirs. The whole view is in the key,
  // so a change of search, paging or scope loads anew, while the previous rows are kept until the
  // answer is there.
  const members = useQuery({
    key: [MEMBERSHIPS, "organization", organizationId, "members", view],
    // The organization and the limit come after the filter's fields, so those cannot override
    // them.
    load: () => loaders.loadMemberDirectoryPage({ ...filter, organizationId, limit: pageSize }),
    enabled: tab === "members",
    keepPrevious: true,
  });
  // The headcount in the key makes the list load again when the number changes, for instance from
  // 3 to 4 employees, although the view is the same.
  const employees = useQuery({
    key: [MEMBERSHIPS, "organization", organizationId, "employees", view, headcount.employees],
    load: () => loaders.loadDigitalEmployeeDirectoryPage({ ...filter, organizationId, pageSize }),
    enabled: tab === "employees",
    keepPrevious: true,
  });
  // Keyed under squads rather than memberships, unlike the other two, and likewise loaded again
  // when its headcount changes.
  const squads = useQuery({
    key: [SQUADS, "ofOrganization", organizationId, view, headcount.squads],
    load: () => loaders.loadSquadDirectoryPage({ ...filter, organizationId, pageSize }),
    enabled: tab === "squads",
    keepPrevious: true,
  });
  const squadColumns = useSquadColumns();
  // Separate from the deletion, so each has its own pending state: this one shows on the add
  // button, the other on the menu.
  const assignment = useAction(memberAction);
  const deletion = useAction(organizationAction);
  // Adding and removing are the same command. Called without a target, it sends an undefined
  // organization, which is how the remove button takes somebody out.
  const assign = (actorId: string, to?: string) =>
    assignment.submit({ command: "change-organization", actorId, organizationId: to });
  const openEmployee = ({ id }: { readonly id: string }) =>
    onOpenResource({ route: `/digital-employees/${id}`, title: t("organizations.employees") });
  // Waits for the confirmation; if it is declined, nothing is sent. The menu entry does not wait
  // for the returned promise.
  async function askToDelete() {
    const texts = {
      title: t("organizations.deleteTitle", { name }),
      description: t("organizations.deleteDescription"),
    };
    if (await confirm({ ...texts, confirmLabel: t("common.delete"), dangerous: true }))
      deletion.submit({ command: "delete", organizationId });
  }

  const unassignColumn: Column<DirectoryMember> = {
    id: "actions",
    header: t("common.actions"),
    hideHeader: true,
    width: 40,
    className: "px-1",
    // The right is asked for per member, so a list can have the button in some rows and an empty
    // cell in others.
    cell: (member) =>
      memberRights(viewer, member).manage && (
        <IconButton
          size="compact"
          icon={X}
          label={t("organizations.removeMember", { name: member.displayName })}
          onClick={() => assign(member.actorId)}
        />
      ),
  };
  // Common to the three tables and spread first, so that a later prop wins; the squads table
  // relies on this to replace the empty state. The empty text tells a search without results from
  // a list with nobody in it.
  const table = {
    paging: view,
    onPagingChange: change,
    empty: <EmptyState icon={Users} title={t(view.query ? "common.noResults" : "organizations.nobody")} />,
  };
  // Works as a command, not as a field: the value stays undefined and a choice is submitted at
  // once. People directly in this organization are disabled. Those in one below are not, since
  // just the direct id is compared, so they can be moved up here if the viewer may manage them.
  const addMember = (
    <MemberPicker
      trigger={
        <Button icon={UserPlus} busy={assignment.isPending}>
          {t("organizations.addMember")}
        </Button>
      }
      isDisabled={(member) =>
        member.organizationId === organizationId || !memberRights(viewer, member).manage
      }
      value={undefined}
      onValueChange={(actorId) => assign(actorId, organizationId)}
    />
  );
  // The checkbox for organizations below appears when at least one has this organization as its
  // direct parent. The shared member columns have their widths cleared for this table, which
  // leaves the remove column as the one with a set width.
  return (
    <>
      <div className="flex shrink-0 items-start gap-2 px-6 pt-4 pb-2">
        <div className="min-w-0 grow">
          <h2 className="truncate text-lg font-semibold">{name}</h2>
          <p className="line-clamp-2 text-sm text-muted">{description}</p>
        </div>
        {isManager && (
          <>
            {addMember}
            <ActionMenu size="default" busy={deletion.isPending}>
              <DropdownMenuItem icon={Pencil} onSelect={() => onEdit(organization)}>
                {t("common.edit")}
              </DropdownMenuItem>
              <DropdownMenuItem icon={Plus} onSelect={() => onEdit({ parentId: organizationId })}>
                {t("organizations.createBelow")}
              </DropdownMenuItem>
              <DropdownMenuSeparator />
              <DropdownMenuItem dangerous icon={Trash2} onSelect={() => void askToDelete()}>
                {t("common.delete")}
              </DropdownMenuItem>
            </ActionMenu>
          </>
        )}
      </div>
      <Tabs
        aria-label={name}
        value={tab}
        onValueChange={(tab) => change({ tab })}
        tabs={[
          { value: "members", label: t("nav.members"), count: headcount.members },
          { value: "employees", label: t("organizations.employees"), count: headcount.employees },
          { value: "squads", label: t("nav.squads"), count: headcount.squads },
        ]}
      >
        <Toolbar>
          <SearchField
            what={t("nav.members")}
            maxLength={100}
            value={view.query}
            onValueChange={(query) => change({ query })}
          />
          {organizations.some(({ parentId }) => parentId === organizationId) && (
            <Checkbox
              checked={view.includeDescendants}
              onCheckedChange={(includeDescendants) => change({ includeDescendants })}
            >
              {t("organizations.includeBelow")}
            </Checkbox>
          )}
        </Toolbar>
        <PageBody>
          {tab === "members" && (
            <PagedTable
              {...table}
              aria-label={t("nav.members")}
              query={members}
              columns={[
                ...[columns.name, columns.organization, columns.position].map((column) => ({
                  ...column,
                  width: undefined,
                })),
                unassignColumn,
              ]}
              rowKey={({ actorId }) => actorId}
              onOpen={({ actorId }) =>
                onOpenResource({ route: `/members/${actorId}`, title: t("nav.members") })
              }
            />
          )}
          {tab === "squads" && (
            <PagedTable
              {...table}
              aria-label={t("nav.squads")}
              query={squads}
              empty={<EmptyState icon={Users} title={t(view.query ? "common.noResults" : "squads.empty")} />}
              columns={[squadColumns.name, squadColumns.leader, squadColumns.members]}
              rowKey={({ id }) => id}
              onOpen={({ id }) => onOpenResource({ route: `/squads/${id}`, title: t("nav.squads") })}
            />
          )}
          {tab === "employees" && (
            <PagedTable
              {...table}
              aria-label={t("organizations.employees")}
              query={employees}
              columns={[
                {
                  id: "name",
                  header: t("common.name"),
                  // Employees have their columns defined in place, since the shared member columns
                  // expect a directory member.
                  cell: (employee) => (
                    <span className="flex items-center gap-2">
                      <IdentityAvatar
                        size="small"
                        identityType="DIGITAL_EMPLOYEE"
                        stableId={employee.id}
                        label={employee.name}
                        avatarUrl={employee.avatarUrl}
                      />
                      <span className="truncate font-medium">{employee.name}</span>
                    </span>
                  ),
                },
                { id: "position", header: t("members.position.label"), cell: ({ roleTitle }) => roleTitle },
              ]}
              rowKey={({ id }) => id}
              onOpen={canOpenEmployees ? openEmployee : undefined}
            />
          )}
        </PageBody>
      </Tabs>
    </>
  );
}
