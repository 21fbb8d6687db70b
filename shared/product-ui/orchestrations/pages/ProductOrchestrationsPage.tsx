/*
 * Shows one of five views and holds what floats above them: the dialog for a new orchestration and
 * the one for an import. The parent owns `view`, so a tab, the trash entry in the menu and the way
 * back all just call `onViewChange` and wait for the new prop. The trash isn't a tab: it replaces
 * the tabs, has its own title and leads back to the list. One query tells whether the user may
 * edit, and that answer goes down to the views that offer changes.
 */
import type { OrchestrationTemplate } from "@corvane/client-sdk/orchestrations/productRecords.ts";
import FileUp from "lucide-react/icons/file-up";
import Plus from "lucide-react/icons/plus";
import Trash from "lucide-react/icons/trash-2";
import { useState } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { Page, PageHeader } from "../../components/layout/Page.tsx";
import { Tabs } from "../../components/layout/Tabs.tsx";
import { ActionMenu } from "../../components/overlays/ActionMenu.tsx";
import { DropdownMenuItem } from "../../components/overlays/DropdownMenu.tsx";
import { useQuery } from "../../data/useQuery.ts";
import { useLocale, useTranslate } from "../../i18n/useTranslate.ts";
import { ORCHESTRATIONS } from "../commands/useOrchestrationCommand.ts";
import { useOrchestrationsScreen } from "../context.ts";
import { ImportOrchestrationsDialog, type Transfer } from "../import/ImportOrchestrationsDialog.tsx";
import { RunsView } from "../runs/RunsView.tsx";
import { TriggersView } from "../triggers/TriggersView.tsx";
import { DefinitionsView } from "./DefinitionsView.tsx";
import { NewOrchestrationDialog } from "./NewOrchestrationDialog.tsx";
import { TemplatesView } from "./TemplatesView.tsx";
import { TrashView } from "./TrashView.tsx";

/**
 * Four of these have a tab below; "trash" is reached from the action menu instead.
 */
export type OrchestrationsView = "list" | "templates" | "runs" | "triggers" | "trash";

interface ProductOrchestrationsPageProps {
  readonly view: OrchestrationsView;
  readonly onViewChange: (view: OrchestrationsView) => void;
}

/** All orchestrations of the workspace, what they can be made from, and what has been thrown away. */
export function ProductOrchestrationsPage({ view, onViewChange }: ProductOrchestrationsPageProps) {
  const t = useTranslate();
  const locale = useLocale();
  const { api, navigate } = useOrchestrationsScreen();
  // Three states in one value: undefined keeps the dialog closed, `{}` opens it without a
  // template, and `{ template }` opens it with the one picked in the templates view. An empty
  // object is truthy, which is why `{}` is enough to open it.
  const [creating, setCreating] = useState<{ readonly template?: OrchestrationTemplate }>();
  const [isImporting, setImporting] = useState(false);
  const overview = useQuery({
    key: [ORCHESTRATIONS, "overview"],
    load: () => api.loadProductList(locale, true),
  });
  // False until the query has data, so the buttons for importing and creating are absent at first
  // and appear once editing is known to be allowed. The trash entry doesn't depend on it.
  const canEdit = overview.data?.canEdit ?? false;
  // Also the way on after creating and importing. An import leads here just when it brought
  // exactly one orchestration: one result opens `/orchestrations/<id>`, while none or three leave
  // the user on the current view.
  const open = (id: string) => navigate(`/orchestrations/${id}`);
  return (
    <Page>
      <PageHeader
        title={t(view === "trash" ? "orchestration.trash.title" : "nav.orchestrations")}
        {...(view === "trash" && { onBack: () => onViewChange("list") })}
        actions={
          view !== "trash" && (
            <>
              <ActionMenu size="default">
                {canEdit && (
                  <DropdownMenuItem icon={FileUp} onSelect={() => setImporting(true)}>
                    {t("orchestration.transfer.title")}
                  </DropdownMenuItem>
                )}
                <DropdownMenuItem icon={Trash} onSelect={() => onViewChange("trash")}>
                  {t("orchestration.trash.title")}
                </DropdownMenuItem>
              </ActionMenu>
              {canEdit && (
                <Button tone="primary" icon={Plus} onClick={() => setCreating({})}>
                  {t("orchestration.new.title")}
                </Button>
              )}
            </>
          )
        }
      />
      {view === "trash" ? (
        <TrashView canEdit={canEdit} />
      ) : (
        <Tabs
          aria-label={t("nav.orchestrations")}
          value={view}
          onValueChange={onViewChange}
          tabs={[
            { value: "list", label: t("orchestration.list.title") },
            { value: "templates", label: t("orchestration.templates.title") },
            { value: "runs", label: t("nav.runs") },
            { value: "triggers", label: t("orchestration.triggers.title") },
          ]}
        >
          {view === "templates" && (
            <TemplatesView canEdit={canEdit} onUse={(template) => setCreating({ template })} onOpen={open} />
          )}
          {view === "runs" && <RunsView />}
          {view === "triggers" && <TriggersView canEdit={canEdit} />}
          {view === "list" && <DefinitionsView canEdit={canEdit} onCreate={() => setCreating({})} />}
        </Tabs>
      )}
      {creating && (
        <NewOrchestrationDialog {...creating} onCreated={open} onClose={() => setCreating(undefined)} />
      )}
      {isImporting && (
        <ImportOrchestrationsDialog
          transfer={((request) => api.transfer(request, locale)) as Transfer}
          onImported={([first, ...others]) => first && others.length === 0 && open(first.id)}
          onClose={() => setImporting(false)}
        />
      )}
    </Page>
  );
}
