/*
 * Lists connectors in a table with their kind, the number of agents bound to them, a switch and a
 * menu of actions. It keeps no state of its own: each action hands the record to a callback, and
 * the parent passes new rows when something has changed. The checks from records.ts decide, row by
 * row, which controls are offered or enabled.
 */
import { connectorName } from "@corvane/client-sdk/connectors/connectorName.ts";
import type { McpConnectorRecord } from "@corvane/client-sdk/connectors/records.ts";
import MessageSquare from "lucide-react/icons/message-square";
import Pencil from "lucide-react/icons/pencil";
import Trash2 from "lucide-react/icons/trash-2";
import Wrench from "lucide-react/icons/wrench";
import { EmptyState } from "../components/feedback/EmptyState.tsx";
import { Switch } from "../components/forms/Switch.tsx";
import { DataTable } from "../components/lists/DataTable.tsx";
import { ActionMenu } from "../components/overlays/ActionMenu.tsx";
import { DropdownMenuItem } from "../components/overlays/DropdownMenu.tsx";
import { useTranslate } from "../i18n/useTranslate.ts";
import { ConnectorIcon } from "./ConnectorIcon.tsx";
import {
  connectorKind,
  connectorSummary,
  isLocalConnection,
  isManaged,
  isOfFormerMember,
  maySwitch,
  mayUpdate,
  mayUse,
} from "./records.ts";

type Command = (record: McpConnectorRecord) => void;

interface ConnectorTableProps {
  /** Placeholders, while undefined. */
  readonly rows: readonly McpConnectorRecord[] | undefined;
  /**
   * Locks the switches of all rows while a save is running. The menu items don't depend on it.
   */
  readonly isSaving: boolean;
  readonly onOpen: Command;
  readonly onEdit: Command;
  readonly onToggle: Command;
  /**
   * Undefined leaves the remove item out of every row.
   */
  readonly onRemove: Command | undefined;
  /**
   * Undefined leaves the try item out of every row.
   */
  readonly onTry: Command | undefined;
}

/**
 * The empty state needs rows to be an empty array. While rows is undefined the footer is false, so
 * "no results" doesn't show during loading.
 */
export function ConnectorTable({
  rows,
  isSaving,
  onOpen,
  onEdit,
  onToggle,
  onRemove,
  onTry,
}: ConnectorTableProps) {
  const t = useTranslate();
  return (
    <DataTable<McpConnectorRecord>
      aria-label={t("nav.connectors")}
      rows={rows}
      rowKey={({ id }) => id}
      onOpen={onOpen}
      footer={rows?.length === 0 && <EmptyState title={t("common.noResults")} />}
      columns={[
        {
          id: "name",
          header: t("common.name"),
          // The spread hands the icon its id, name and catalogId, and the record's other fields go
          // unused there. For a connector of a former member, the former owner takes the place of
          // the summary, with a general label if no name is recorded.
          cell: (record) => (
            <span className="flex min-w-0 items-center gap-2.5">
              <ConnectorIcon {...record} />
              <span className="flex min-w-0 grow items-baseline gap-2.5">
                <span className="max-w-full shrink-0 truncate font-medium">{connectorName(record, t)}</span>
                <span className="truncate text-sm text-muted">
                  {isOfFormerMember(record)
                    ? t("connectors.formerOwner", {
                        name: record.formerOwnerName || t("permissions.formerMember"),
                      })
                    : connectorSummary(record, t)}
                </span>
              </span>
            </span>
          ),
        },
        { id: "kind", header: t("connectors.kind"), width: 140, cell: (record) => connectorKind(record, t) },
        {
          id: "agents",
          header: t("connectors.agents"),
          width: 100,
          // Uses || rather than ??, so a count of 0 shows the dash as well as a missing count.
          cell: (record) => record.boundAgentCount || "—",
        },
        {
          id: "enabled",
          header: t("connectors.enabled"),
          width: 90,
          // The position comes from the record, so it changes when the parent passes an updated
          // row. onToggle gets the record as it was before the change, and the parent has to
          // derive the new state from it. A local connection can't be switched here unless it
          // belonged to a former member, and maySwitch must hold in either case.
          cell: (record) => (
            <Switch
              size="compact"
              aria-label={t("connectors.enable", { name: connectorName(record, t) })}
              checked={!record.disabled}
              disabled={
                isSaving || !maySwitch(record) || (isLocalConnection(record) && !isOfFormerMember(record))
              }
              onCheckedChange={() => onToggle(record)}
            />
          ),
        },
        {
          id: "actions",
          header: t("common.actions"),
          hideHeader: true,
          width: 52,
          // Trying needs an enabled connector that the user may use. Editing needs the right to
          // update and is not offered for managed connectors. Removing a managed connector is
          // offered only if it belonged to a former member. The tools item calls the same onOpen
          // that the table gets.
          cell: (record) => (
            <ActionMenu>
              <DropdownMenuItem icon={Wrench} onSelect={() => onOpen(record)}>
                {t("connectors.tools.title")}
              </DropdownMenuItem>
              {onTry && mayUse(record) && !record.disabled && (
                <DropdownMenuItem icon={MessageSquare} onSelect={() => onTry(record)}>
                  {t("connectors.try")}
                </DropdownMenuItem>
              )}
              {mayUpdate(record) && !isManaged(record) && (
                <DropdownMenuItem icon={Pencil} onSelect={() => onEdit(record)}>
                  {t("common.edit")}
                </DropdownMenuItem>
              )}
              {onRemove && (!isManaged(record) || isOfFormerMember(record)) && (
                <DropdownMenuItem dangerous icon={Trash2} onSelect={() => onRemove(record)}>
                  {t("common.remove")}
                </DropdownMenuItem>
              )}
            </ActionMenu>
          ),
        },
      ]}
    />
  );
}
