/*
 * Page for one kind of personnel entry, positions or groups: a searchable, paged table with a
 * dialog for creating and editing. Search text and paging live in `view`, which is part of the
 * query key and of the list call, so changing it loads another result. `editing` decides whether
 * the dialog is open and for what. Saving and deleting go through the same `transport` with the
 * entry's id and version.
 */
import type {
  PersonnelEntry,
  PersonnelInput,
  PersonnelKind,
  WorkspacePersonnelCall,
  WorkspacePersonnelResults,
} from "@corvane/client-sdk/productSettings/personnel.ts";
import Pencil from "lucide-react/icons/pencil";
import Plus from "lucide-react/icons/plus";
import Trash2 from "lucide-react/icons/trash-2";
import { useState } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { Badge } from "../../components/feedback/Badge.tsx";
import { EmptyState } from "../../components/feedback/EmptyState.tsx";
import type { Choice } from "../../components/forms/choice.tsx";
import { SearchField } from "../../components/forms/SearchField.tsx";
import { Page, PageBody, PageHeader, Toolbar } from "../../components/layout/Page.tsx";
import { DataTable, type Column } from "../../components/lists/DataTable.tsx";
import { ActionMenu } from "../../components/overlays/ActionMenu.tsx";
import { DropdownMenuItem } from "../../components/overlays/DropdownMenu.tsx";
import { useConfirmDeletion } from "../../components/overlays/useConfirm.tsx";
import type { InvalidationSource } from "../../data/invalidation.ts";
import { useMutation } from "../../data/useMutation.ts";
import { useQuery } from "../../data/useQuery.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { settingsErrors } from "../errors.ts";
import { SettingsLoadState } from "../ProductSettingsPanel.tsx";
import { PersonnelDialog } from "./PersonnelDialog.tsx";

/**
 * The type of the call fixes the type of the answer: `action` picks the entry of
 * `WorkspacePersonnelResults`, so a "list" call resolves to the list result without a cast.
 */
export type PersonnelTransport = <Call extends WorkspacePersonnelCall>(
  call: Call,
) => Promise<WorkspacePersonnelResults[Call["action"]]>;

interface WorkspacePersonnelPageProps {
  readonly kind: PersonnelKind;
  readonly transport: PersonnelTransport;
  readonly loadMembers: () => Promise<readonly Choice[]>;
  readonly invalidateOn: readonly InvalidationSource[];
}

export function WorkspacePersonnelPage({
  kind,
  transport,
  loadMembers,
  invalidateOn,
}: WorkspacePersonnelPageProps) {
  const t = useTranslate();
  const confirmDeletion = useConfirmDeletion();
  const [view, setView] = useState({ query: "", page: 1, pageSize: 20 });
  // Undefined while the dialog is closed, "new" for creating, otherwise the entry as it was when
  // its row was opened.
  const [editing, setEditing] = useState<PersonnelEntry | "new">();
  const isGroups = kind === "groups";
  // The previous result stays on screen while the next page or search loads, so the table doesn't
  // give way to a loading state at each keystroke.
  const list = useQuery({
    key: ["personnel", kind, view],
    load: () => transport({ action: "list", kind, ...view }),
    invalidateOn,
    keepPrevious: true,
  });
  // Only the group dialog needs the choices, so they aren't loaded for positions or before a
  // dialog opens.
  const members = useQuery({
    key: ["memberships", "choices"],
    load: loadMembers,
    enabled: isGroups && editing !== undefined,
  });
  // After a deletion on page 3 that held one row, the view goes to page 2; on page 1 `Math.max`
  // keeps it at 1. With more rows left the page stays and only the lists are invalidated.
  const remove = useMutation(
    ({ id, version }: PersonnelEntry) => transport({ action: "delete", kind, id, version }),
    {
      errors: settingsErrors,
      invalidates: [["personnel"]],
      concurrent: true,
      // The last row of a page takes the page with it.
      onSuccess: () =>
        list.data?.items.length === 1 && setView({ ...view, page: Math.max(1, view.page - 1) }),
    },
  );

  const opened = editing === "new" ? undefined : editing;
  // Prefers the row from the latest list, so the open dialog receives changes made elsewhere. If
  // the entry is no longer on the loaded page, the copy from the time of opening stands in. For a
  // new entry both are undefined.
  const edited = list.data?.items.find(({ id }) => id === opened?.id) ?? opened;
  // The version comes from `newest`, which the dialog passes back, and not from the row that was
  // clicked. That lets a save succeed after somebody else has raised the version.
  const save = (input: PersonnelInput, newest: PersonnelEntry | undefined) =>
    transport(
      newest
        ? { action: "update", kind, id: newest.id, version: newest.version, input }
        : { action: "create", kind, input },
    );
  async function askToRemove(entry: PersonnelEntry) {
    const title = t("settings.personnel.deleteConfirm", { name: entry.name });
    if (await confirmDeletion(title)) remove.mutate(entry);
  }

  // Added to the columns for groups only. An entry without `memberIds` counts as 0.
  const memberCount: Column<PersonnelEntry> = {
    id: "members",
    header: t("nav.members"),
    width: 96,
    align: "end",
    cell: ({ memberIds }) => memberIds?.length ?? 0,
  };
  const columns: Column<PersonnelEntry>[] = [
    { id: "name", header: t("common.name"), className: "font-medium", cell: ({ name }) => name },
    {
      id: "code",
      header: t("settings.personnel.code"),
      width: 140,
      secondary: true,
      cell: ({ code }) => code,
    },
    {
      id: "description",
      header: t("common.description"),
      className: "text-muted",
      cell: ({ description }) => description,
    },
    ...(isGroups ? [memberCount] : []),
    {
      id: "status",
      header: t("common.status"),
      width: 110,
      cell: ({ enabled }) => (
        <Badge dot tone={enabled ? "success" : "neutral"}>
          {t(enabled ? "settings.personnel.enabled" : "settings.personnel.disabled")}
        </Badge>
      ),
    },
    {
      id: "actions",
      header: t("common.actions"),
      hideHeader: true,
      width: 56,
      cell: (entry) => (
        <ActionMenu busy={remove.pendingInputs.includes(entry)}>
          <DropdownMenuItem icon={Pencil} onSelect={() => setEditing(entry)}>
            {t("common.edit")}
          </DropdownMenuItem>
          <DropdownMenuItem icon={Trash2} dangerous onSelect={() => void askToRemove(entry)}>
            {t("common.delete")}
          </DropdownMenuItem>
        </ActionMenu>
      ),
    },
  ];

  // Translation keys are built from `kind`, so a further kind needs its own title, description,
  // create and empty texts under `settings.<kind>`.
  const title = t(`settings.${kind}`);
  const create = (
    <Button tone="primary" icon={Plus} onClick={() => setEditing("new")}>
      {t(`settings.${kind}.create`)}
    </Button>
  );
  // A new search goes back to page 1, since page 4 of the old result may not exist in the new one.
  // The empty text depends on the query: with one it says that nothing was found, without one that
  // there are no entries yet. The dialog's title keeps the name from the time of opening, even if
  // `edited` has a newer one, and passing `members` only for groups is what gives the dialog its
  // picker.
  return (
    <Page>
      <PageHeader
        title={title}
        count={list.data?.total}
        description={t(`settings.${kind}.description`)}
        actions={create}
      />
      <Toolbar>
        <SearchField
          what={title}
          value={view.query}
          onValueChange={(query) => setView({ ...view, query, page: 1 })}
        />
      </Toolbar>
      <PageBody>
        <SettingsLoadState
          query={list}
          empty={<EmptyState title={t(view.query ? "common.noResults" : `settings.${kind}.empty`)} />}
        >
          {({ items, total, page, pageSize }) => (
            <DataTable
              aria-label={title}
              columns={columns}
              rows={items}
              rowKey={({ id }) => id}
              onOpen={setEditing}
              pagination={{ page, pageSize, total, onChange: (next) => setView({ ...view, ...next }) }}
            />
          )}
        </SettingsLoadState>
      </PageBody>
      {editing && (
        <PersonnelDialog
          title={opened?.name ?? t(`settings.${kind}.create`)}
          entry={edited}
          members={isGroups ? members : undefined}
          onSave={save}
          onClose={() => setEditing(undefined)}
        />
      )}
    </Page>
  );
}
