/*
 * Shows the skills in three tabs, with search, a category filter and a table. The parent owns both
 * the query and the view: each change of tab, search, category or page goes out through
 * `onViewChange` and comes back as props. Rows of the personal and workspace layers are the page
 * that the server sent, while built-in rows are made and filtered here from the loaded model. One
 * scroll memory links the table, the tab switch and the opening of a skill, so that the way back
 * can restore the place.
 */
import {
  RECOMMENDED_ENABLED_SKILLS,
  type ProductSkillLayer,
  type SkillListModel,
} from "@corvane/client-sdk/skills/pageModels.ts";
import type { SkillHubViewState } from "@corvane/client-sdk/skills/routes.ts";
import Plug from "lucide-react/icons/plug";
import Puzzle from "lucide-react/icons/puzzle";
import RefreshCw from "lucide-react/icons/refresh-cw";
import Tags from "lucide-react/icons/tags";
import { useMemo, useRef, useState } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { Alert } from "../../components/feedback/Alert.tsx";
import { AsyncView } from "../../components/feedback/AsyncView.tsx";
import { EmptyState } from "../../components/feedback/EmptyState.tsx";
import { productToast } from "../../components/feedback/ProductToaster.tsx";
import { SearchField } from "../../components/forms/SearchField.tsx";
import { Select } from "../../components/forms/Select.tsx";
import { Page, PageBody, PageHeader, Toolbar } from "../../components/layout/Page.tsx";
import { Tabs } from "../../components/layout/Tabs.tsx";
import { useMemberNames } from "../../components/identity/memberDirectory.ts";
import { DataTable } from "../../components/lists/DataTable.tsx";
import { createScrollMemory } from "../../components/lists/scrollMemory.ts";
import { useMutation } from "../../data/useMutation.ts";
import type { AsyncState } from "../../data/useQuery.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import type { SkillActions } from "../actions.ts";
import { useSkillCommands } from "../useSkillCommands.ts";
import { AddSkillActions } from "./AddSkillActions.tsx";
import { CategoriesDialog } from "./CategoriesDialog.tsx";
import { skillColumns } from "./columns.tsx";
import { builtinSkillRows, filterSkillRows } from "./rows.ts";
import { useOncePer } from "../../data/useOncePer.ts";

/**
 * The order of the tabs. Each value also picks a label key, a count and a toolbar end, so a new
 * layer needs all three.
 */
export const SKILL_LAYERS = ["personal", "workspace", "builtin"] as const;
/**
 * The pager appears only above this number: 20 skills show none, 21 show one.
 */
export const SKILL_PAGE_SIZE = 20;
/**
 * Stands in the select for "no filter", which the view itself keeps as an empty string. It is
 * turned back into "" before it leaves this component.
 */
const ALL_CATEGORIES = "all";

/**
 * Goes out with an opened skill and comes back as `initialPlace`. `listState` holds the scroll
 * offsets together with the search and the category.
 */
export interface SkillListPlace {
  readonly page: number;
  readonly listState: SkillHubViewState | undefined;
}

/** What the list shows. The server chooses the layer and the page of a skill that a link points to. */
export interface SkillListView {
  readonly layer: ProductSkillLayer | undefined;
  readonly search: string;
  readonly categoryId: string;
  readonly page: number | undefined;
}

interface ProductSkillsPageProps {
  readonly query: AsyncState<SkillListModel>;
  readonly view: SkillListView;
  /**
   * Takes only the fields that change.
   */
  readonly onViewChange: (change: Partial<SkillListView>) => void;
  readonly actorId: string;
  readonly actions: SkillActions;
  readonly initialPlace: SkillListPlace;
  /** Shown and marked, wherever it is. */
  readonly initialSkillId?: string | undefined;
  /**
   * `from` is the place to return to.
   */
  readonly onOpenSkill: (id: string, from?: SkillListPlace, inNewTab?: boolean) => void;
  readonly onOpenConnectors?: (() => void) | undefined;
  readonly onOpenRecorder?: (() => void) | undefined;
}

export function ProductSkillsPage(props: ProductSkillsPageProps) {
  const { query, view, actions, initialPlace, initialSkillId, onOpenSkill, onOpenConnectors } = props;
  const t = useTranslate();
  const nameOf = useMemberNames();
  const commands = useSkillCommands(actions);
  const [isManagingCategories, setManagingCategories] = useState(false);
  const model = query.data;
  // The view's choice wins, then the layer the server chose, then "personal". With no layer in the
  // view and a model for "workspace", the workspace tab is shown; before that model arrives it is
  // the personal one.
  const layer = view.layer ?? model?.layer ?? "personal";
  // Undefined until a model is there. The model of any layer will do, since only its built-in
  // preferences and avatars are read.
  const builtin = useMemo(() => model && builtinSkillRows(model, t), [model, t]);
  const list = useMemo(() => {
    // After a tab switch the model may still be that of the former layer. Its rows must not appear
    // under the new tab, so the list stays undefined until the layers agree.
    if (layer !== "builtin") return model?.layer === layer ? model : undefined;
    const skills = builtin && filterSkillRows(builtin, view.search);
    // All matches form a single page. The total counts them after the search, so a search without
    // a match gives 0 and brings up the footer's "no results".
    return skills && { skills, total: skills.length, page: 1 };
  }, [layer, model, builtin, view.search]);
  // The built-in count is taken before the search. The tab's number therefore stays put while
  // someone types, and a search without a match is not taken for an empty layer.
  const counts = model && { ...model.counts, builtin: builtin?.length ?? 0 };
  // Empty outside the workspace layer, which also hides the category select there.
  const categories = (layer === "workspace" && model?.skillHubCategories) || [];
  // An id that is not among the loaded categories counts as no filter. Otherwise the select would
  // hold a value that matches none of its choices.
  const categoryId = categories.some(({ id }) => id === view.categoryId) ? view.categoryId : "";
  // The page that was delivered, which can differ from the one in the view.
  const page = list?.page ?? 1;
  const enabledCount = model?.enabledPersonalCount ?? 0;
  // A new search, category or tab changes the result, so page 3 of the old one may not exist in
  // it. The change is spread last, so a page of its own would win over 1.
  const fromFirstPage = (change: Partial<SkillListView>) => props.onViewChange({ page: 1, ...change });

  const root = useRef<HTMLDivElement>(null);
  // The initializer runs once, so the same memory lasts through later renders. Saved offsets
  // override the zeros, and an undefined `listState` adds nothing.
  const [scrollMemory] = useState(() =>
    createScrollMemory({ scrollTop: 0, scrollLeft: 0, ...initialPlace.listState }),
  );
  // Stays true while later pages replace the model, so paging does not give the scroll below a new
  // key.
  const isLoaded = model !== undefined;
  // Only the row that a link points to is marked.
  useOncePer(isLoaded || undefined, () =>
    root.current?.querySelector("tr[aria-current]")?.scrollIntoView({ block: "center" }),
  );

  // Saves the delivered page, the current offsets, the search and the checked category, not the
  // raw id from the view.
  function open(id: string, inNewTab?: boolean) {
    const listState = { ...scrollMemory.read(), query: view.search, categoryId };
    onOpenSkill(id, { page, listState }, inNewTab);
  }

  const checkUpdates = useMutation(actions.checkMarketUpdates, {
    errors: { fallback: "skills.serviceUnavailable" },
    // Only personal skills count. One personal and one workspace skill with an update give a count
    // of 1.
    onSuccess(skills) {
      const count = skills.filter((skill) => skill.layer === "personal" && skill.updateAvailable).length;
      productToast.info(
        count > 0 ? t("skills.skillHub.updatesFound", { count }) : t("skills.skillHub.upToDate"),
      );
    },
  });

  // The entries for all layers are built, then the current layer picks one. Without the right or
  // the copies an entry is falsy and nothing is drawn.
  const toolbarEnd = {
    personal: model?.hasCopies && (
      <Button
        tone="ghost"
        icon={RefreshCw}
        busy={checkUpdates.isPending}
        onClick={() => checkUpdates.mutate()}
      >
        {t("skills.skillHub.checkUpdates")}
      </Button>
    ),
    workspace: model?.canUploadToSkillHub && (
      <Button tone="ghost" icon={Tags} onClick={() => setManagingCategories(true)}>
        {t("skills.skillHub.manageCategories")}
      </Button>
    ),
    builtin: <span className="text-sm text-muted">{t("skills.autoInvocationHint")}</span>,
  }[layer];

  // For a layer with no skills at all, not for a search without matches. `!!` matters in the
  // action: a workspace count of 0 would otherwise be passed on as a number, which React prints.
  const empty =
    layer === "workspace" ? (
      <EmptyState
        icon={Puzzle}
        title={t("skills.skillHub.empty")}
        description={t(
          model?.canUploadToSkillHub
            ? "skills.skillHub.uploadDescription"
            : "skills.skillHub.uploadOwnerOnly",
        )}
      />
    ) : (
      <EmptyState
        icon={Puzzle}
        title={t("skills.empty")}
        description={model?.canCreate && t("skills.emptyHint")}
        action={
          !!counts?.workspace && (
            <Button onClick={() => fromFirstPage({ layer: "workspace" })}>
              {t("skills.skillHub.browse")}
            </Button>
          )
        }
      />
    );

  // Serves both as the loading skeleton and as the loaded content, with `rows` undefined in the
  // first case. The key remounts it for each layer, so no state of one layer's table carries over.
  // Built-in skills have no page to open, hence no open handlers.
  const table = (
    <DataTable
      key={layer}
      aria-label={t(`skills.layer.${layer}`)}
      columns={skillColumns(layer, model, commands, nameOf, t)}
      rows={list?.skills}
      rowKey={({ id }) => id}
      rowHeight={63}
      scrollMemory={scrollMemory}
      activeKey={initialSkillId}
      onOpen={layer === "builtin" ? undefined : ({ id }) => open(id)}
      onOpenNewTab={layer === "builtin" ? undefined : ({ id }) => open(id, true)}
      pagination={
        list && list.total > SKILL_PAGE_SIZE && layer !== "builtin"
          ? {
              // The click shows at once.
              page: query.isFetching ? (view.page ?? page) : page,
              pageSize: SKILL_PAGE_SIZE,
              pageSizes: [],
              total: list.total,
              // Sends the page alone, which leaves layer, search and category as they are.
              onChange: (next) => props.onViewChange({ page: next.page }),
            }
          : undefined
      }
      footer={list?.total === 0 && <EmptyState title={t("common.noResults")} />}
    />
  );

  return (
    <Page ref={root}>
      <PageHeader
        title={t("nav.skills")}
        description={t("skills.description")}
        actions={
          <>
            {onOpenConnectors && (
              <Button tone="ghost" icon={Plug} onClick={onOpenConnectors}>
                {t("skills.connectors")}
              </Button>
            )}
            {model && layer !== "builtin" && (
              <AddSkillActions
                layer={layer === "personal" ? "PERSONAL" : "WORKSPACE"}
                model={model}
                actorId={props.actorId}
                actions={actions}
                onCreated={onOpenSkill}
                onOpenRecorder={props.onOpenRecorder}
              />
            )}
          </>
        }
      />
      <Tabs
        aria-label={t("nav.skills")}
        value={layer}
        onValueChange={(next) => {
          // Must come before the layer changes: the remounted table gets this same memory and
          // would otherwise be handed the old tab's offsets.
          scrollMemory.write({ scrollTop: 0, scrollLeft: 0 });
          // The search text is not reset, so it applies to the next tab too.
          fromFirstPage({ layer: next });
        }}
        tabs={SKILL_LAYERS.map((value) => ({
          value,
          label: t(`skills.layer.${value}`),
          count: counts?.[value],
        }))}
      >
        <Toolbar end={toolbarEnd}>
          <SearchField
            aria-label={t("skills.search")}
            placeholder={t("skills.search")}
            value={view.search}
            onValueChange={(search) => fromFirstPage({ search })}
          />
          {categories.length > 0 && (
            <Select
              aria-label={t("skills.skillHub.category")}
              value={categoryId || ALL_CATEGORIES}
              onValueChange={(chosen) =>
                fromFirstPage({ categoryId: chosen === ALL_CATEGORIES ? "" : chosen })
              }
              choices={[
                { value: ALL_CATEGORIES, label: t("skills.skillHub.allCategories") },
                ...categories.map(({ id, name }) => ({ value: id, label: name })),
              ]}
            />
          )}
        </Toolbar>
        <PageBody>
          {layer === "personal" && enabledCount > RECOMMENDED_ENABLED_SKILLS && (
            <Alert tone="warning" className="mb-3">
              {t("skills.guidance", { count: enabledCount, limit: RECOMMENDED_ENABLED_SKILLS })}
            </Alert>
          )}
          <AsyncView
            query={query}
            errors={{ fallback: "skills.serviceUnavailable" }}
            skeleton={table}
            isEmpty={() => counts?.[layer] === 0}
            empty={empty}
          >
            {() => table}
          </AsyncView>
        </PageBody>
      </Tabs>
      {isManagingCategories && (
        <CategoriesDialog
          categories={categories}
          actions={actions}
          onClose={() => setManagingCategories(false)}
        />
      )}
    </Page>
  );
}
