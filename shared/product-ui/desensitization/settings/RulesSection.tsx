/*
 * Lists the redaction rules of one scope, page by page, and lets the user search, add, edit,
 * switch, delete, import and export them. The search and paging state is part of the query key, so
 * changing it loads another page. Every page carries the version of the whole rule list, which
 * goes with each change and into the dialogs so that edits to an outdated list can be noticed. Row
 * controls and bulk buttons share one mutation, and its invalidation refreshes the table.
 */
import type { DesensitizationRule } from "@corvane/client-sdk/desensitization/rules.ts";
import Download from "lucide-react/icons/download";
import Plus from "lucide-react/icons/plus";
import Upload from "lucide-react/icons/upload";
import { useState } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { SearchField } from "../../components/forms/SearchField.tsx";
import { Switch } from "../../components/forms/Switch.tsx";
import { Section } from "../../components/layout/Section.tsx";
import { ActionMenu } from "../../components/overlays/ActionMenu.tsx";
import { DropdownMenuItem } from "../../components/overlays/DropdownMenu.tsx";
import { useConfirmDeletion } from "../../components/overlays/useConfirm.tsx";
import { useMutation } from "../../data/useMutation.ts";
import { useQuery } from "../../data/useQuery.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { PagedTable, usePagedView } from "../../memberships/PagedTable.tsx";
import type { DesensitizationApi } from "./api.ts";
import { redactionErrors } from "./errors.ts";
import { ImportRulesDialog } from "./ImportRulesDialog.tsx";
import { RuleDialog, type ShownRule } from "./RuleDialog.tsx";
import type { RuleScope } from "./ruleJob.ts";
import { handlingLabel, ruleSheet, typeLabel } from "./ruleWorkbook.ts";

/**
 * Both actions take a list of ids, so a single row is changed by the same path as a selection,
 * with a list of one.
 */
type Change =
  | { readonly action: "setEnabled"; readonly ids: readonly string[]; readonly enabled: boolean }
  | { readonly action: "delete"; readonly ids: readonly string[] };

const texts = {
  personal: { title: "desensitization.rules.own", hint: "desensitization.rules.ownHint" },
  tenant: { title: "desensitization.rules.workspace", hint: "desensitization.rules.workspaceHint" },
} as const;

/** The rules of a member or, for administrators, of the workspace. */
export function RulesSection({
  api,
  scope,
}: {
  readonly api: DesensitizationApi;
  readonly scope: RuleScope;
}) {
  const t = useTranslate();
  const confirmDeletion = useConfirmDeletion();
  const [view, setView] = usePagedView({ search: "" });
  // Holds ids rather than rows, so a selection doesn't depend on row objects that are replaced
  // with each load.
  const [selected, setSelected] = useState<ReadonlySet<string>>(new Set());
  // Undefined means closed, a version alone opens the dialog for a new rule, and a rule with its
  // version opens it for editing.
  const [editing, setEditing] = useState<ShownRule>();
  const [importing, setImporting] = useState(false);
  // The scope is in the key, which keeps a member's rules and the workspace's apart. The previous
  // page stays visible while the next one loads.
  const query = useQuery({
    key: ["desensitization", "rules", scope, view],
    keepPrevious: true,
    load: async () => {
      // Renames rules to items for the table and passes on the rest of the answer, including the
      // total and the version used below.
      const { rules: items, ...page } = await api.listRules({ scope, ...view });
      return { items, ...page };
    },
  });
  // Before the first load there is no version to send, and 0 takes its place. The import button is
  // disabled until then.
  const version = query.data?.version ?? 0;
  // The version is the one of the page on screen. After a success the invalidated query brings the
  // new version, which the next change needs.
  const change = useMutation(
    (fields: Change) => api.mutateRule({ scope, expectedVersion: version, ...fields }),
    {
      errors: redactionErrors,
      invalidates: [["desensitization"]],
      // Deleted ids must not linger in the selection, where they would still be counted and sent
      // again. Deleting one row from its menu clears the whole selection as well. Switching rules
      // on or off keeps it, so the same rows can be used for another action.
      onSuccess: (_result, { action }) => action === "delete" && setSelected(new Set()),
    },
  );
  // A mutation although it changes no rules: that gives the button its busy state and errors their
  // usual messages.
  const save = useMutation(
    async () => {
      // Asks for all rules of the scope, so the workbook doesn't depend on the current page or
      // search.
      const { rules } = await api.mutateRule({ scope, action: "export" });
      // Loaded on demand, so the workbook code is fetched only when somebody exports.
      const { downloadWorkbook } = await import("../../memberships/workbooks.ts");
      const sheet = ruleSheet(rules as readonly DesensitizationRule[], t);
      await downloadWorkbook(`${t(texts[scope].title)}.xlsx`, [sheet]);
    },
    { errors: redactionErrors },
  );
  // Used by the bulk button and the row menu alike. The count goes into the question, and
  // declining leaves both rules and selection as they are.
  const remove = async (ids: readonly string[]) => {
    if (await confirmDeletion(t("desensitization.rules.deleteTitle", { count: ids.length }))) {
      change.mutate({ action: "delete", ids });
    }
  };

  // Means that there are no rules at all, not that a search found none: a total of 0 with "abc" in
  // the search field keeps the field and the table, so the search can be cleared. While loading,
  // the total is undefined and this is false.
  const isEmpty = query.data?.total === 0 && view.search === "";
  const add = (
    <Button icon={Plus} onClick={() => setEditing({ version })}>
      {t("desensitization.rules.add")}
    </Button>
  );
  // The mutation and the count need an array; the set is there for the table's selection.
  const ids = [...selected];
  // Both dialogs are mounted only while open. Each opening therefore starts with fresh state,
  // which RuleDialog relies on because it reads the shown rule just once.
  return (
    <Section
      title={t(texts[scope].title)}
      description={t(texts[scope].hint)}
      actions={
        <>
          <Button tone="ghost" icon={Upload} disabled={!query.data} onClick={() => setImporting(true)}>
            {t("desensitization.rules.import")}
          </Button>
          <Button
            tone="ghost"
            icon={Download}
            busy={save.isPending}
            disabled={isEmpty}
            onClick={() => save.mutate()}
          >
            {t("desensitization.rules.export")}
          </Button>
          {add}
        </>
      }
    >
      {isEmpty ? (
        <p className="rounded-lg border border-line bg-surface px-4 py-4 text-muted">
          {t("desensitization.rules.empty")}
        </p>
      ) : (
        <>
          <div className="mb-2 flex min-h-8 flex-wrap items-center gap-2">
            <SearchField
              placeholder={t("desensitization.rules.search")}
              value={view.search}
              onValueChange={(search) => setView({ search })}
            />
            {ids.length > 0 && (
              <>
                <span className="ml-auto text-sm text-muted">
                  {t("common.selectedCount", { count: ids.length })}
                </span>
                <Button
                  size="compact"
                  busy={change.isPending}
                  onClick={() => change.mutate({ action: "setEnabled", ids, enabled: true })}
                >
                  {t("desensitization.rules.enable")}
                </Button>
                <Button
                  size="compact"
                  busy={change.isPending}
                  onClick={() => change.mutate({ action: "setEnabled", ids, enabled: false })}
                >
                  {t("desensitization.rules.disable")}
                </Button>
                <Button size="compact" tone="danger" busy={change.isPending} onClick={() => void remove(ids)}>
                  {t("common.delete")}
                </Button>
              </>
            )}
          </div>
          <PagedTable
            aria-label={t(texts[scope].title)}
            query={query}
            paging={view}
            onPagingChange={setView}
            rowKey={({ id }) => id}
            onOpen={(rule) => setEditing({ rule, version })}
            selection={{ keys: selected, onChange: setSelected }}
            className="max-h-160"
            empty={<p className="px-3 py-4 text-muted">{t("desensitization.rules.noResults")}</p>}
            columns={[
              { id: "name", header: t("desensitization.rule.name"), cell: ({ name }) => name },
              {
                id: "pattern",
                header: t("desensitization.rule.pattern"),
                // The title gives the full pattern on hover in case the cell cuts it off. Regular
                // expressions are set in a monospaced font, as in the dialog.
                cell: ({ kind, pattern }) => (
                  <span title={pattern} className={kind === "regex" ? "font-mono text-sm" : ""}>
                    {pattern}
                  </span>
                ),
              },
              {
                id: "type",
                header: t("desensitization.rule.type"),
                width: 110,
                secondary: true,
                cell: ({ type }) => typeLabel(type, t),
              },
              {
                id: "strategy",
                header: t("desensitization.rule.strategy"),
                width: 150,
                // Takes the whole rule because the label is made from the strategy and its
                // replacement together.
                cell: (rule) => handlingLabel(rule, t),
              },
              {
                id: "enabled",
                header: t("desensitization.rule.enabled"),
                width: 84,
                // Disabled while any change is pending, not just this row's, since all of them
                // send the same list version and a second one could already be outdated. The label
                // names the rule, as the switch has no visible text of its own.
                cell: ({ id, name, enabled }) => (
                  <Switch
                    size="compact"
                    aria-label={t("desensitization.rules.enableRule", { name })}
                    checked={enabled}
                    disabled={change.isPending}
                    onCheckedChange={(checked) =>
                      change.mutate({ action: "setEnabled", ids: [id], enabled: checked })
                    }
                  />
                ),
              },
              {
                id: "actions",
                header: t("common.actions"),
                hideHeader: true,
                width: 52,
                // Editing from the menu does the same as opening the row: the dialog gets the rule
                // as loaded along with the list version it came with.
                cell: (rule) => (
                  <ActionMenu>
                    <DropdownMenuItem onSelect={() => setEditing({ rule, version })}>
                      {t("common.edit")}
                    </DropdownMenuItem>
                    <DropdownMenuItem dangerous onSelect={() => void remove([rule.id])}>
                      {t("common.delete")}
                    </DropdownMenuItem>
                  </ActionMenu>
                ),
              },
            ]}
          />
        </>
      )}
      {editing && <RuleDialog {...{ api, scope }} shown={editing} onClose={() => setEditing(undefined)} />}
      {importing && <ImportRulesDialog {...{ api, scope, version }} onClose={() => setImporting(false)} />}
    </Section>
  );
}
