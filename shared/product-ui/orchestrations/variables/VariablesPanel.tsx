/*
 * Lists the workspace's variables and database connections in two tabs, with search, a filter by
 * kind, pages and a dialog for adding or editing. One `view` object holds tab, search, kind and
 * page; it forms the query key and the request, so a change to it asks for another list. The rows
 * copy a reference, delete through their own command, or report back that they are to be edited.
 * The `editing` state then opens the dialog that fits the tab, fed from the loaded list.
 */
import { canManageWorkspace } from "@corvane/client-sdk/identity/workspaceRules.ts";
import {
  readDatabaseVariableDescriptor,
  variableReference,
  VARIABLE_KINDS,
  type VARIABLE_CATEGORIES,
} from "@corvane/client-sdk/orchestrations/governance/variables.ts";
import type { OrchestrationVariable } from "@corvane/client-sdk/orchestrations/productRecords.ts";
import Braces from "lucide-react/icons/braces";
import Database from "lucide-react/icons/database";
import Lock from "lucide-react/icons/lock";
import Pencil from "lucide-react/icons/pencil";
import Plus from "lucide-react/icons/plus";
import Trash from "lucide-react/icons/trash-2";
import { useState } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { CopyButton } from "../../components/buttons/CopyButton.tsx";
import { AsyncView } from "../../components/feedback/AsyncView.tsx";
import { Badge } from "../../components/feedback/Badge.tsx";
import { EmptyState } from "../../components/feedback/EmptyState.tsx";
import { SearchField } from "../../components/forms/SearchField.tsx";
import { Select } from "../../components/forms/Select.tsx";
import { Tabs } from "../../components/layout/Tabs.tsx";
import { NumberedPagination } from "../../components/lists/NumberedPagination.tsx";
import { ActionMenu } from "../../components/overlays/ActionMenu.tsx";
import { DropdownMenuItem } from "../../components/overlays/DropdownMenu.tsx";
import { useConfirm } from "../../components/overlays/useConfirm.tsx";
import { useQuery } from "../../data/useQuery.ts";
import { useLocale, useTranslate } from "../../i18n/useTranslate.ts";
import { usePagedView } from "../../memberships/PagedTable.tsx";
import { ORCHESTRATIONS, useOrchestrationCommand } from "../commands/useOrchestrationCommand.ts";
import { useOrchestrationsScreen } from "../context.ts";
import { DatabaseDialog } from "./DatabaseDialog.tsx";
import { VariableDialog } from "./VariableDialog.tsx";

/**
 * `as const` keeps the literal values, from which the type of the filter is derived below. Each
 * entry needs a label in `kindLabels`, since the select looks one up for all of them.
 */
const KINDS = ["ALL", ...VARIABLE_KINDS] as const;
const kindLabels = {
  ALL: "common.all",
  VALUE: "orchestration.variables.regularTab",
  SECRET_REFERENCE: "orchestration.variables.secretTab",
} as const;

type Category = (typeof VARIABLE_CATEGORIES)[number];

function KindChip({ kind }: Pick<OrchestrationVariable, "kind">) {
  const t = useTranslate();
  return <Badge {...(kind === "SECRET_REFERENCE" && { icon: Lock })}>{t(kindLabels[kind])}</Badge>;
}

/**
 * Gives the second line of a row; an empty result leaves that line out.
 */
function summaryOf(variable: OrchestrationVariable): string {
  const database = readDatabaseVariableDescriptor(variable);
  // `||` lets an empty description fall through to the value, and a record without a value ends in
  // an empty string.
  if (!database) return variable.description || (variable.value ?? "");
  const { engine, host, port, database: name, description } = database;
  // For a connection the user's own description comes first, then the address: host "db", port
  // 5432 and database "shop" give "db:5432/shop". The "jdbc" engine gets a fixed word in place of
  // an address.
  return description || (engine === "jdbc" ? "JDBC" : `${host}:${port}/${name}`);
}

interface RowProps {
  readonly orchestrationId: string;
  readonly variable: OrchestrationVariable;
  readonly canManage: boolean;
  readonly onEdit: () => void;
}

function VariableRow({ orchestrationId, variable, canManage, onEdit }: RowProps) {
  const t = useTranslate();
  const confirm = useConfirm();
  // Each row has a command of its own, so a running deletion marks the menu of that row as busy
  // and leaves the others usable.
  const deletion = useOrchestrationCommand();
  const { id: variableId, version, name, kind, bindingName } = variable;
  const summary = summaryOf(variable);
  // Nothing is sent until the question is answered with yes. The request carries the version that
  // the row showed when the menu item was chosen, even if the list has been refreshed while the
  // question was open.
  const remove = async () => {
    const isSure = await confirm({
      title: t("orchestration.variables.deleteTitle", { name }),
      description: t("orchestration.variables.deleteHint"),
      confirmLabel: t("common.delete"),
      dangerous: true,
    });
    // `bindingName` is left out of the command when the variable has none, rather than sent empty.
    if (isSure)
      deletion.mutate({
        command: "delete-variable",
        orchestrationId,
        variableId,
        version,
        ...(bindingName && { bindingName }),
      });
  };
  return (
    <li className="flex min-h-14 items-center gap-2 py-2">
      <span className="min-w-0 grow">
        <span className="flex items-center gap-2">
          <span className="truncate font-mono text-sm font-medium" title={name}>
            {name}
          </span>
          <KindChip kind={kind} />
        </span>
        {summary && (
          <span className="block truncate text-sm text-muted" title={summary}>
            {summary}
          </span>
        )}
      </span>
      <CopyButton text={variableReference(name)} label={t("orchestration.variables.copyReference")} />
      {canManage && (
        <ActionMenu name={name} busy={deletion.isPending}>
          <DropdownMenuItem icon={Pencil} onSelect={onEdit}>
            {t("common.edit")}
          </DropdownMenuItem>
          <DropdownMenuItem dangerous icon={Trash} onSelect={() => void remove()}>
            {t("common.delete")}
          </DropdownMenuItem>
        </ActionMenu>
      )}
    </li>
  );
}

/** The values and connections that all orchestrations of the workspace share. */
export function VariablesPanel({ orchestrationId }: { readonly orchestrationId: string }) {
  const t = useTranslate();
  const locale = useLocale();
  const { api, role, onChanges } = useOrchestrationsScreen();
  const [view, change] = usePagedView({
    query: "",
    category: "VARIABLE" as Category,
    kind: "ALL" as (typeof KINDS)[number],
  });
  // Has three states: undefined means no dialog, an empty object means adding, and one with a
  // variable means editing. While editing, the dialog gets the record of the same id from the
  // current list, so that it learns of changes made elsewhere. If that record is no longer on the
  // loaded page, the one that was clicked is used.
  const [editing, setEditing] = useState<{ readonly variable?: OrchestrationVariable }>();
  const { query, category, kind, page, pageSize } = view;
  // The whole view is part of the key, so page, search, tab and kind each lead to their own
  // result. An empty search is left out of the request. A change notice for variables makes the
  // list load again, which also brings the newest version to an open dialog.
  const variables = useQuery({
    key: [ORCHESTRATIONS, "variables", view],
    load: () => api.loadVariablePage({ page, pageSize, category, kind, ...(query && { query }) }, locale),
    keepPrevious: true,
    invalidateOn: [onChanges(["orchestration_variable"])],
  });
  // Decides over the add button and the row menus. Copying a reference stays possible without it.
  const canManage = canManageWorkspace(role);
  const isDatabase = category === "DATABASE";
  // The tab doesn't count as a filter. A search without hits says that there are no results and
  // offers no add button, while a tab that is empty by itself shows a hint and the button.
  const isFiltered = query !== "" || kind !== "ALL";
  // Both dialogs take the same props, so a single element below serves the two tabs.
  const Dialog = isDatabase ? DatabaseDialog : VariableDialog;
  // This is `false` for those who may not manage variables. The places that use it rely on that:
  // the footer tests it before drawing its border, and the empty state is given `false` as its
  // action.
  const add = canManage && (
    <Button icon={Plus} onClick={() => setEditing({})}>
      {t(isDatabase ? "orchestration.variables.addDatabase" : "orchestration.variables.add")}
    </Button>
  );
  // Changing the tab also resets search and kind. The kind select isn't drawn for databases, so a
  // filter left over from the other tab couldn't be taken back there. The search field has the
  // category as its key and is therefore mounted afresh with each tab.
  return (
    <Tabs
      aria-label={t("orchestration.variables.title")}
      value={category}
      onValueChange={(next) => change({ category: next, query: "", kind: "ALL" })}
      tabs={[
        { value: "VARIABLE", label: t("orchestration.variables.title") },
        { value: "DATABASE", label: t("orchestration.variables.databases") },
      ]}
    >
      <div className="flex gap-2 px-4 pt-1 pb-2">
        <SearchField
          what={t(isDatabase ? "orchestration.variables.databases" : "orchestration.variables.title")}
          key={category}
          className="min-w-0 grow"
          value={query}
          onValueChange={(next) => change({ query: next })}
        />
        {/* A connection is always a secret. */}
        {!isDatabase && (
          <Select
            className="w-28 shrink-0"
            aria-label={t("orchestration.variables.value")}
            value={kind}
            choices={KINDS.map((value) => ({ value, label: t(kindLabels[value]) }))}
            onValueChange={(next) => change({ kind: next })}
          />
        )}
      </div>
      <AsyncView query={variables}>
        {({ items, total }) =>
          total === 0 ? (
            <EmptyState
              icon={isDatabase ? Database : Braces}
              title={t(
                isFiltered
                  ? "common.noResults"
                  : isDatabase
                    ? "orchestration.variables.noDatabases"
                    : "orchestration.variables.none",
              )}
              description={isFiltered ? undefined : t("orchestration.variables.noneHint")}
              action={!isFiltered && add}
            />
          ) : (
            <>
              <ul className="min-h-0 grow divide-y divide-line overflow-y-auto px-4">
                {items.map((variable) => (
                  <VariableRow
                    key={variable.id}
                    orchestrationId={orchestrationId}
                    variable={variable}
                    canManage={canManage}
                    onEdit={() => setEditing({ variable })}
                  />
                ))}
              </ul>
              {total > pageSize && (
                <NumberedPagination className="p-3" {...{ page, pageSize, total }} onChange={change} />
              )}
              {add && <div className="shrink-0 border-t border-line p-3">{add}</div>}
            </>
          )
        }
      </AsyncView>
      {editing && (
        <Dialog
          orchestrationId={orchestrationId}
          variable={variables.data?.items.find(({ id }) => id === editing.variable?.id) ?? editing.variable}
          names={variables.data?.items.map(({ name }) => name) ?? []}
          onClose={() => setEditing(undefined)}
        />
      )}
    </Tabs>
  );
}
