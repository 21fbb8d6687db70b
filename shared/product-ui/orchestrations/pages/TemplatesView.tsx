/*
 * Shows the orchestration templates as a searchable, pageable table, with commands on each row.
 * Search text, scope and page sit in one view state that is part of the query key, so changing one
 * of them asks for a different page. A row's menu sends its commands through
 * `useOrchestrationCommand`, after a question where the step cannot be undone. When a command's
 * result names a created orchestration, its id goes up through `onOpen`. The list is reloaded by
 * invalidation on template changes, not by the handlers here.
 */
import {
  TEMPLATE_SCOPES,
  type OrchestrationTemplate,
} from "@corvane/client-sdk/orchestrations/productRecords.ts";
import LayoutTemplate from "lucide-react/icons/layout-template";
import Pencil from "lucide-react/icons/pencil";
import RefreshCw from "lucide-react/icons/refresh-cw";
import Trash from "lucide-react/icons/trash-2";
import Undo from "lucide-react/icons/undo-2";
import { useState } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { Badge } from "../../components/feedback/Badge.tsx";
import { EmptyState } from "../../components/feedback/EmptyState.tsx";
import { SearchField } from "../../components/forms/SearchField.tsx";
import { SegmentedControl } from "../../components/forms/SegmentedControl.tsx";
import { MemberChip } from "../../components/identity/MemberChip.tsx";
import { PageBody, Toolbar } from "../../components/layout/Page.tsx";
import type { Column } from "../../components/lists/DataTable.tsx";
import { ActionMenu } from "../../components/overlays/ActionMenu.tsx";
import { DropdownMenuItem } from "../../components/overlays/DropdownMenu.tsx";
import { useConfirm, useConfirmDeletion } from "../../components/overlays/useConfirm.tsx";
import { useQuery } from "../../data/useQuery.ts";
import { useSharedEdit } from "../../data/useSharedEdit.ts";
import { useLocale, useTranslate } from "../../i18n/useTranslate.ts";
import { PagedTable, usePagedView } from "../../memberships/PagedTable.tsx";
import { ORCHESTRATIONS, useOrchestrationCommand } from "../commands/useOrchestrationCommand.ts";
import { useOrchestrationsScreen } from "../context.ts";
import { TemplateDialog, type TemplateFields } from "./TemplateDialog.tsx";

/**
 * "ALL" exists only in this view: it stands for no filter and is dropped before the request is
 * made. The order here is also the order of the choices in the toolbar.
 */
const SCOPES = ["ALL", ...TEMPLATE_SCOPES] as const;

/**
 * Picks the four fields a member can edit out of the full record. It fills the dialog and is also
 * handed to `useSharedEdit`, so both work on the same shape. A field added to the form has to be
 * added here and should get a label in `EditTemplateDialog` as well.
 */
const fieldsOf = ({
  name,
  description,
  category,
  visibleToWorkspace,
}: OrchestrationTemplate): TemplateFields => ({ name, description, category, visibleToWorkspace });

function EditTemplateDialog({
  template,
  onClose,
}: {
  /**
   * Read once for the initial fields, and passed to `useSharedEdit` on every render.
   */
  readonly template: OrchestrationTemplate;
  readonly onClose: () => void;
}) {
  const t = useTranslate();
  // The initializer runs only on mount, so a template that is reloaded while the dialog is open
  // does not overwrite what has been typed.
  const [fields, setFields] = useState(() => fieldsOf(template));
  // Takes the template, the fields as typed and the labels of those fields. The function it
  // returns calls back with the fields to send and a record; the command below takes `id` and
  // `version` from that record, not from the `template` prop.
  const write = useSharedEdit<OrchestrationTemplate, TemplateFields>(template, fields, {
    fieldsOf,
    reloads: [[ORCHESTRATIONS, "templates"]],
    labels: {
      name: t("common.name"),
      description: t("common.description"),
      category: t("orchestration.templates.category"),
      visibleToWorkspace: t("orchestration.templates.shared"),
    },
  });
  // `save` builds the whole command, which is why the dialog's `onSave` passes only the command
  // name. The form's boolean is turned into the command's `visibility`: true becomes "WORKSPACE",
  // false "PRIVATE", while name, description and category are spread unchanged. The dialog closes
  // only on success, so a refused save leaves the typed fields in place.
  const saving = useOrchestrationCommand({
    save: (send) =>
      write(({ visibleToWorkspace, ...texts }, { id, version }) =>
        send({
          command: "update-template",
          templateId: id,
          version,
          ...texts,
          visibility: visibleToWorkspace ? "WORKSPACE" : "PRIVATE",
        }),
      ),
    inlineError: true,
    onSuccess: onClose,
  });
  return (
    <TemplateDialog
      title={t("orchestration.templates.edit")}
      fields={fields}
      onChange={setFields}
      saving={saving}
      onSave={() => saving.mutate({ command: "update-template" })}
      onClose={onClose}
    />
  );
}

interface TemplateProps {
  readonly template: OrchestrationTemplate;
  /**
   * Called with the id of an orchestration that a menu command has just created, not when a row is
   * clicked.
   */
  readonly onOpen: (orchestrationId: string) => void;
}

/** Its owner keeps a template; administrators replace those of the system with their own form of them. */
function TemplateMenu({ template, onOpen }: TemplateProps) {
  const t = useTranslate();
  const [confirm, confirmDeletion] = [useConfirm(), useConfirmDeletion()];
  // Local to the row's menu, so each template has its own dialog state.
  const [isEditing, setEditing] = useState(false);
  // One command object serves every entry of the menu, so the menu is busy whichever entry was
  // chosen. Only a result that carries `createdOrchestrationId` leads on to another screen; after
  // the other commands the member stays on the list.
  const command = useOrchestrationCommand({
    onSuccess: ({ createdOrchestrationId }) => createdOrchestrationId && onOpen(createdOrchestrationId),
  });
  // A template without a `definitionVersion` counts as 0, and that is what a refresh then sends as
  // `sourceDefinitionVersion`.
  const { id, version, scope, name, description, definitionVersion = 0 } = template;
  // Nothing is sent unless the question is answered with yes. The `version` comes from the render
  // in which the entry was chosen, so a reload of the list while the question is open does not
  // change what is sent.
  const remove = async () => {
    if (await confirmDeletion(t("orchestration.delete.title", { name })))
      command.mutate({ command: "delete-template", templateId: id, version });
  };
  // Restoring is confirmed as dangerous and irreversible. Unlike deletion, this command carries
  // the id alone, without a version.
  const restore = async () => {
    const question = {
      title: name,
      description: t("common.irreversible"),
      confirmLabel: t("orchestration.templates.restore"),
      dangerous: true,
    };
    if (await confirm(question)) command.mutate({ command: "restore-system-template", templateId: id });
  };
  // This has to come before the ownership test below: system templates get their menu regardless
  // of `ownedByCurrentActor`. Customizing sends the row's `id` as `templateVersionId`, whereas
  // restoring sends the same `id` as `templateId`. The restore entry appears only once the
  // template is customized.
  if (scope === "SYSTEM")
    return (
      <ActionMenu name={name} busy={command.isPending}>
        <DropdownMenuItem
          icon={Pencil}
          onSelect={() =>
            command.mutate({ command: "edit-system-template", templateVersionId: id, name, description })
          }
        >
          {t("orchestration.templates.customize")}
        </DropdownMenuItem>
        {template.customized && (
          <DropdownMenuItem icon={Undo} onSelect={() => void restore()}>
            {t("orchestration.templates.restore")}
          </DropdownMenuItem>
        )}
      </ActionMenu>
    );
  // For a template of somebody else no menu is drawn; the row keeps its button for using the
  // template.
  if (!template.ownedByCurrentActor) return undefined;
  // The dialog stands beside the menu rather than inside it, so it depends on `isEditing` and not
  // on the menu being open. It is mounted anew for each edit and therefore starts from the
  // template's current fields, without leftovers of a cancelled edit.
  return (
    <>
      <ActionMenu name={name} busy={command.isPending}>
        <DropdownMenuItem icon={Pencil} onSelect={() => setEditing(true)}>
          {t("orchestration.templates.edit")}
        </DropdownMenuItem>
        {template.sourceChanged && (
          <DropdownMenuItem
            icon={RefreshCw}
            onSelect={() =>
              command.mutate({
                command: "refresh-template",
                templateId: id,
                version,
                sourceDefinitionVersion: definitionVersion,
              })
            }
          >
            {t("orchestration.templates.refresh")}
          </DropdownMenuItem>
        )}
        <DropdownMenuItem dangerous icon={Trash} onSelect={() => void remove()}>
          {t("common.delete")}
        </DropdownMenuItem>
      </ActionMenu>
      {isEditing && <EditTemplateDialog template={template} onClose={() => setEditing(false)} />}
    </>
  );
}

/** Of those that members have made. */
const usePeopleColumns = (): Column<OrchestrationTemplate>[] => {
  const t = useTranslate();
  return [
    {
      id: "creator",
      header: t("workItems.field.creator"),
      width: 128,
      secondary: true,
      cell: ({ createdBy }) => <MemberChip actorId={createdBy} />,
    },
    {
      id: "publisher",
      header: t("orchestration.templates.publisher"),
      width: 128,
      secondary: true,
      // `publishedBy` wins when it is there. Without it, a "WORKSPACE" template falls back on its
      // creator, and any other scope passes undefined. So a workspace template created by "a1"
      // with no publisher shows "a1", while a system template with no publisher shows no
      // particular member.
      cell: ({ scope, createdBy, publishedBy }) => (
        <MemberChip actorId={publishedBy ?? (scope === "WORKSPACE" ? createdBy : undefined)} />
      ),
    },
  ];
};

interface TemplatesViewProps {
  /**
   * Governs the buttons and menu in the rows; opening a row does not depend on it.
   */
  readonly canEdit: boolean;
  readonly onUse: (template: OrchestrationTemplate) => void;
  readonly onOpen: (orchestrationId: string) => void;
}

export function TemplatesView({ canEdit, onUse, onOpen }: TemplatesViewProps) {
  const t = useTranslate();
  const locale = useLocale();
  const { navigate, api, onChanges } = useOrchestrationsScreen();
  // The cast widens the literal "ALL" to the union of all scopes; otherwise the state's type could
  // be inferred too narrowly for the other choices of the filter.
  const [view, change] = usePagedView({ query: "", scope: "ALL" as (typeof SCOPES)[number] });
  const { query, scope, page, pageSize } = view;
  // The locale is in the key because it is passed to the request, so switching the language loads
  // the list again. With `keepPrevious` the rows already loaded remain while the next page or
  // filter is on its way.
  const list = useQuery({
    key: [ORCHESTRATIONS, "templates", view, locale],
    // Filters that do not apply are left out of the request altogether instead of being sent as
    // blank values. With the scope "ALL" and nothing typed, only `page` and `pageSize` go out;
    // with "mail" typed, `query` joins them.
    load: () =>
      api.loadTemplatePage(
        { page, pageSize, ...(query && { query }), ...(scope !== "ALL" && { scope }) },
        locale,
      ),
    keepPrevious: true,
    invalidateOn: [onChanges(["orchestration_template"])],
  });
  // Called on every render even if the columns are not shown, since React hooks must not be called
  // conditionally.
  const people = usePeopleColumns();
  // Looks only at the rows loaded now, so the creator and publisher columns may come and go from
  // page to page. Before the first data arrive the comparison with true gives false, and they are
  // hidden.
  const hasAuthors = list.data?.items.some(({ createdBy }) => createdBy) === true;
  const columns: Column<OrchestrationTemplate>[] = [
    {
      id: "name",
      header: t("common.name"),
      cell: ({ name, description }) => (
        <span title={description}>
          <span className="font-medium">{name}</span>
          <span className="ml-2 text-muted">{description}</span>
        </span>
      ),
    },
    {
      id: "category",
      header: t("orchestration.templates.category"),
      width: 120,
      secondary: true,
      cell: ({ category }) => category,
    },
    {
      id: "scope",
      header: t("orchestration.templates.from"),
      width: 112,
      // A workspace template that is not shared is labelled private instead of by its scope:
      // "WORKSPACE" with `visibleToWorkspace` false gives the private label, with true the
      // workspace one. This `scope` is the row's and shadows the filter's.
      cell: ({ scope, visibleToWorkspace }) => (
        <Badge>
          {scope === "WORKSPACE" && !visibleToWorkspace
            ? t("orchestration.templates.private")
            : t(`orchestration.templates.scope.${scope}`)}
        </Badge>
      ),
    },
    ...(hasAuthors ? people : []),
    {
      id: "actions",
      header: t("common.actions"),
      hideHeader: true,
      width: 132,
      className: "px-1",
      // Without `canEdit` the cell is empty, though the column still takes its width.
      cell: (template) =>
        canEdit && (
          <span className="flex items-center justify-end gap-1">
            <Button size="compact" onClick={() => onUse(template)}>
              {t("orchestration.templates.use")}
            </Button>
            <TemplateMenu template={template} onOpen={onOpen} />
          </span>
        ),
    },
  ];
  // Clicking a row opens the definition behind the template, or the template's own id if it has no
  // `definitionId`, and passes the template id along in both cases. A template "t1" with the
  // definition "d1" leads to `/orchestrations/d1?templateId=t1`, one without to
  // `/orchestrations/t1?templateId=t1`.
  return (
    <>
      <Toolbar>
        <SearchField
          what={t("orchestration.templates.title")}
          value={query}
          onValueChange={(next) => change({ query: next })}
        />
        <SegmentedControl
          aria-label={t("orchestration.templates.from")}
          value={scope}
          onValueChange={(next) => change({ scope: next })}
          choices={SCOPES.map((value) => ({
            value,
            label: value === "ALL" ? t("common.all") : t(`orchestration.templates.scope.${value}`),
          }))}
        />
      </Toolbar>
      <PageBody>
        <PagedTable
          aria-label={t("orchestration.templates.title")}
          query={list}
          paging={view}
          onPagingChange={change}
          columns={columns}
          rowKey={({ id }) => id}
          onOpen={({ id, definitionId }) =>
            navigate(`/orchestrations/${definitionId ?? id}?templateId=${id}`)
          }
          empty={<EmptyState icon={LayoutTemplate} title={t("common.noResults")} />}
        />
      </PageBody>
    </>
  );
}
