import {
  RECOMMENDED_ENABLED_SKILLS,
  type ProductSkillLayer,
  type SkillsPageModel,
} from "@corvane/client-sdk/skills/pageModels.ts";
import type { SkillHubViewState } from "@corvane/client-sdk/skills/routes.ts";
import Plug from "lucide-react/icons/plug";
import Puzzle from "lucide-react/icons/puzzle";
import RefreshCw from "lucide-react/icons/refresh-cw";
import Tags from "lucide-react/icons/tags";
import { useEffect, useMemo, useRef, useState } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { Alert } from "../../components/feedback/Alert.tsx";
import { AsyncView } from "../../components/feedback/AsyncView.tsx";
import { EmptyState } from "../../components/feedback/EmptyState.tsx";
import { productToast } from "../../components/feedback/ProductToaster.tsx";
import { SearchField } from "../../components/forms/SearchField.tsx";
import { Select } from "../../components/forms/Select.tsx";
import { Page, PageBody, PageHeader, Toolbar } from "../../components/layout/Page.tsx";
import { Tabs } from "../../components/layout/Tabs.tsx";
import { DataTable } from "../../components/lists/DataTable.tsx";
import { useMutation } from "../../data/useMutation.ts";
import type { AsyncState } from "../../data/useQuery.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import type { SkillActions } from "../actions.ts";
import { useSkillCommands } from "../useSkillCommands.ts";
import { AddSkillActions } from "./AddSkillActions.tsx";
import { CategoriesDialog } from "./CategoriesDialog.tsx";
import { skillColumns } from "./columns.tsx";
import { filterSkillRows, skillRowsByLayer } from "./rows.ts";

export const SKILL_LAYERS = ["personal", "workspace", "builtin"] as const;
const PAGE_SIZE = 50;
const ALL_CATEGORIES = "all";
const SCROLLER = '[data-slot="data-table-scroller"]';

export interface SkillListPlace {
  readonly page: number;
  readonly listState: SkillHubViewState | undefined;
}

interface ProductSkillsPageProps {
  readonly query: AsyncState<SkillsPageModel>;
  readonly actorId: string;
  readonly actions: SkillActions;
  readonly initialLayer?: ProductSkillLayer | undefined;
  readonly initialPlace: SkillListPlace;
  /** Shown and marked, wherever it is. */
  readonly initialSkillId?: string | undefined;
  readonly onOpenSkill: (id: string, from?: SkillListPlace, inNewTab?: boolean) => void;
  readonly onOpenConnectors?: (() => void) | undefined;
  readonly onOpenRecorder?: (() => void) | undefined;
}

export function ProductSkillsPage(props: ProductSkillsPageProps) {
  const { query, actions, initialPlace, initialSkillId, onOpenSkill, onOpenConnectors } = props;
  const t = useTranslate();
  const commands = useSkillCommands(actions);
  const model = query.data;
  const rowsByLayer = useMemo(() => model && skillRowsByLayer(model, t), [model, t]);
  const [chosenLayer, setLayer] = useState(props.initialLayer);
  const [search, setSearch] = useState(initialPlace.listState?.query ?? "");
  const [chosenCategory, setCategory] = useState(initialPlace.listState?.categoryId ?? "");
  const [chosenPage, setPage] = useState(initialSkillId ? undefined : initialPlace.page);
  const [isManagingCategories, setManagingCategories] = useState(false);

  const holdsFocus = (each: ProductSkillLayer) => rowsByLayer?.[each].some(({ id }) => id === initialSkillId);
  const layer = chosenLayer ?? SKILL_LAYERS.find(holdsFocus) ?? "personal";
  const categories = (layer === "workspace" && model?.skillHubCategories) || [];
  const categoryId = categories.some(({ id }) => id === chosenCategory) ? chosenCategory : "";
  const all = rowsByLayer?.[layer] ?? [];
  const matches = filterSkillRows(all, search, categoryId);
  const focusPage = Math.floor(matches.findIndex(({ id }) => id === initialSkillId) / PAGE_SIZE) + 1;
  const page = Math.max(1, Math.min(chosenPage ?? focusPage, Math.ceil(matches.length / PAGE_SIZE)));
  const enabledCount = rowsByLayer?.personal.filter(({ enabled }) => enabled).length ?? 0;
  const fromFirstPage =
    <Value,>(set: (value: Value) => void) =>
    (value: Value) => {
      set(value);
      setPage(1);
    };

  const root = useRef<HTMLDivElement>(null);
  const scrollToRestore = useRef(initialPlace.listState);
  const isLoaded = model !== undefined;
  useEffect(() => {
    if (!isLoaded || !scrollToRestore.current) return;
    const { scrollTop: top, scrollLeft: left } = scrollToRestore.current;
    root.current?.querySelector(SCROLLER)?.scrollTo({ top, left });
    scrollToRestore.current = undefined;
  }, [isLoaded]);

  function open(id: string, inNewTab?: boolean) {
    const { scrollTop = 0, scrollLeft = 0 } = root.current?.querySelector(SCROLLER) ?? {};
    onOpenSkill(id, { page, listState: { query: search, categoryId, scrollTop, scrollLeft } }, inNewTab);
  }

  const checkUpdates = useMutation(actions.checkMarketUpdates, {
    errors: { fallback: "skills.serviceUnavailable" },
    onSuccess(skills) {
      const count = skills.filter((skill) => skill.layer === "personal" && skill.updateAvailable).length;
      productToast.info(
        count > 0 ? t("skills.skillHub.updatesFound", { count }) : t("skills.skillHub.upToDate"),
      );
    },
  });

  const toolbarEnd = {
    personal: all.some(({ sourceMarketSkillId }) => sourceMarketSkillId) && (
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
        description={t("skills.emptyHint")}
        action={
          !!rowsByLayer?.workspace.length && (
            <Button onClick={() => setLayer("workspace")}>{t("skills.skillHub.browse")}</Button>
          )
        }
      />
    );

  const table = (
    <DataTable
      key={layer}
      aria-label={t(`skills.layer.${layer}`)}
      columns={skillColumns(layer, model, commands, t)}
      rows={model && matches.slice((page - 1) * PAGE_SIZE, page * PAGE_SIZE)}
      rowKey={({ id }) => id}
      activeKey={initialSkillId}
      onOpen={layer === "builtin" ? undefined : ({ id }) => open(id)}
      onOpenNewTab={layer === "builtin" ? undefined : ({ id }) => open(id, true)}
      pagination={
        matches.length > PAGE_SIZE
          ? {
              page,
              pageSize: PAGE_SIZE,
              pageSizes: [],
              total: matches.length,
              onChange: (next) => setPage(next.page),
            }
          : undefined
      }
      footer={model && matches.length === 0 && <EmptyState title={t("common.noResults")} />}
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
        onValueChange={fromFirstPage(setLayer)}
        tabs={SKILL_LAYERS.map((value) => ({
          value,
          label: t(`skills.layer.${value}`),
          count: rowsByLayer?.[value].length,
        }))}
      >
        <Toolbar end={toolbarEnd}>
          <SearchField
            aria-label={t("skills.search")}
            placeholder={t("skills.search")}
            value={search}
            onValueChange={fromFirstPage(setSearch)}
          />
          {categories.length > 0 && (
            <Select
              aria-label={t("skills.skillHub.category")}
              value={categoryId || ALL_CATEGORIES}
              onValueChange={fromFirstPage<string>(setCategory)}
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
            isEmpty={() => all.length === 0}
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
