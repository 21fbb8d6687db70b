/*
 * Chooses the orchestrations screen that a route asks for: the builder, a template's preview, the
 * workspace settings or the list with its views. `RoutedPage` takes the route apart and passes ids
 * down; the components below it load what those ids stand for. Links that know only a run are
 * first resolved to their orchestration, and then open the same builder as all others. The
 * exported page wraps everything in the provider, from which the product screens get their bridge
 * calls and navigation.
 */
import { canManageWorkspace } from "@corvane/client-sdk/identity/workspaceRules.ts";
import { deserializeOrchestrationApiError } from "@corvane/client-sdk/orchestrations/apiErrors.ts";
import type { Translate } from "@corvane/localization";
import { AsyncView } from "@corvane/product-ui/components/feedback/AsyncView.tsx";
import { errorMessage } from "@corvane/product-ui/data/errorMessage.ts";
import { useQuery } from "@corvane/product-ui/data/useQuery.ts";
import { useLocale } from "@corvane/product-ui/i18n/useTranslate.ts";
import { ORCHESTRATIONS } from "@corvane/product-ui/orchestrations/commands/useOrchestrationCommand.ts";
import {
  ProductOrchestrationBuilderPage,
  TemplatePreviewPage,
} from "@corvane/product-ui/orchestrations/pages/ProductOrchestrationBuilderPage.tsx";
import {
  ProductOrchestrationsPage,
  type OrchestrationsView,
} from "@corvane/product-ui/orchestrations/pages/ProductOrchestrationsPage.tsx";
import { lazyScreen } from "@corvane/product-ui/start/lazyScreen.tsx";
import { useWorkspace, useWorkspaceBridge } from "../data/pageContext.ts";
import { onWorkspaceEvents } from "../realtime/invalidation.ts";
import { useRouteState, withRouteState } from "../routes/useRouteState.ts";
import { pageRoute, useRoute, useTabTitle } from "../shell/context.ts";
import { OrchestrationsProvider } from "./OrchestrationsProvider.tsx";

/**
 * Typed as plain strings so that any text from the address can be looked up in it, while
 * `satisfies` still checks that each entry is a real view.
 */
const VIEWS: readonly string[] = [
  "list",
  "templates",
  "runs",
  "triggers",
  "trash",
] satisfies OrchestrationsView[];

/**
 * Serves as the code of a refusal by the service and as the message of the error that `RunOpener`
 * throws, so both end in the same text.
 */
const NOT_FOUND = "ORCHESTRATION_DEFINITION_NOT_FOUND";

/** What the service refuses crosses the bridge with its details. */
const loadErrors = (error: unknown, t: Translate) =>
  deserializeOrchestrationApiError(error)?.code === NOT_FOUND
    ? t("orchestration.builder.notFound")
    : errorMessage(
        error,
        { [NOT_FOUND]: "orchestration.builder.notFound", fallback: "orchestration.server.loadFailed" },
        t,
      );

function Builder({
  orchestrationId,
  runId,
}: {
  readonly orchestrationId: string;
  readonly runId?: string | undefined;
}) {
  const locale = useLocale();
  const { id: workspaceId } = useWorkspace();
  const { visit } = useRoute();
  const { orchestrations: api } = useWorkspaceBridge();
  // Loaded again when an event concerns this very definition. Events of other orchestrations, and
  // changes to the graph, pass without a reload.
  const detail = useQuery({
    key: [ORCHESTRATIONS, "detail", orchestrationId],
    load: () => api.loadProductDetail(orchestrationId, locale, undefined, true),
    invalidateOn: [
      // Such as its deletion or publication. The editor itself follows the graph.
      onWorkspaceEvents(
        workspaceId,
        ({ aggregateType, aggregateId, eventType }) =>
          aggregateType === "orchestration_definition" &&
          aggregateId === orchestrationId &&
          eventType !== "OrchestrationGraphChanged",
      ),
    ],
  });
  // Undefined until the detail has arrived. The builder below is keyed by the orchestration, so
  // moving to another one starts it afresh instead of carrying over its state.
  useTabTitle(detail.data?.definition.name);
  return (
    <div className="flex h-full min-h-0 flex-col">
      <AsyncView query={detail} errors={loadErrors}>
        {(data) => (
          <ProductOrchestrationBuilderPage
            key={orchestrationId}
            detail={data}
            initialRunId={runId}
            visit={visit}
          />
        )}
      </AsyncView>
    </div>
  );
}

/** A template of one's own opens the orchestration that it was taken from; any other is shown as it is. */
function TemplateOrBuilder({
  templateId,
  orchestrationId,
}: {
  readonly templateId: string;
  readonly orchestrationId: string;
}) {
  const locale = useLocale();
  const { orchestrations: api } = useWorkspaceBridge();
  // The locale is part of the key because the list is requested in that language; switching
  // languages loads it anew.
  const list = useQuery({
    key: [ORCHESTRATIONS, "templates", "all", locale],
    load: async () => (await api.loadProductList(locale)).templates,
  });
  const template = list.data?.find(({ id }) => id === templateId);
  useTabTitle(template?.name);
  // The list is needed only to tell whose template this is. If it can't be loaded, the
  // orchestration is opened anyway, and the builder reports its own errors if that fails too.
  if (list.error) return <Builder orchestrationId={orchestrationId} />;
  // The preview appears only for a template that was found and isn't the user's own copy of this
  // orchestration. An own template with `definitionId` o1 under the orchestration o1 opens the
  // builder, as does an id that isn't in the list; an own template taken from o2 is previewed.
  return (
    <AsyncView query={list}>
      {() =>
        template && !(template.ownedByCurrentActor && template.definitionId === orchestrationId) ? (
          <TemplatePreviewPage key={template.id} template={template} />
        ) : (
          <Builder orchestrationId={orchestrationId} />
        )
      }
    </AsyncView>
  );
}

/**
 * Imported when it is first needed, so the settings don't weigh on the list and the builder.
 */
const OrchestrationSettings = lazyScreen(
  async () =>
    (await import("@corvane/product-ui/orchestrations/pages/ComponentSettings.tsx")).OrchestrationSettings,
  null,
);

/** Older links lead to the settings by these. */
const SETTINGS_VIEWS = ["settings", "components"];

/** Notices know only the run. */
function RunOpener({ runId }: { readonly runId: string }) {
  const locale = useLocale();
  const { orchestrations: api } = useWorkspaceBridge();
  // The run's id is used as a search text, and the first hit supplies the orchestration. The key
  // holds the run, so each link is looked up on its own.
  const found = useQuery({
    key: [ORCHESTRATIONS, "run", runId],
    load: async () => {
      const { items } = await api.loadProductWorkspaceRunPage({ limit: 1, query: runId }, locale);
      // An empty result is no failure to the query, so it is made one here; otherwise the next
      // line would read from undefined.
      if (!items[0]) throw new Error(NOT_FOUND);
      return items[0].orchestrationId;
    },
  });
  return (
    <AsyncView query={found} errors={loadErrors}>
      {(orchestrationId) => <Builder orchestrationId={orchestrationId} runId={runId} />}
    </AsyncView>
  );
}

function RoutedPage() {
  const { role } = useWorkspace();
  const { tabId } = useRoute();
  const [route, changeRoute] = useRouteState();
  const { segments, query } = pageRoute(route, tabId);
  // The path orchestrations/o1/runs/r7 gives the orchestration o1, the part "runs" and the run r7.
  const [root, orchestrationId, part, pathRunId] = segments;
  const templateId = query.get("templateId");
  // A run in the query goes before one in the path, and the path's fourth segment counts as a run
  // only after "runs".
  const runId = query.get("runId") ?? (part === "runs" ? pathRunId : undefined);
  // Must come before the list below, which would otherwise be shown for a link that has a run but
  // no orchestration.
  if (root === "orchestrations" && !orchestrationId && runId) return <RunOpener runId={runId} />;
  // With an orchestration in the path, `templateId` decides first; the run is passed on only when
  // there is no template.
  if (root === "orchestrations" && orchestrationId)
    return templateId ? (
      <TemplateOrBuilder templateId={templateId} orchestrationId={orchestrationId} />
    ) : (
      <Builder orchestrationId={orchestrationId} runId={runId} />
    );
  const view = query.get("view") ?? "list";
  // Without the right to manage the workspace this is passed over. As "settings" and "components"
  // are not in `VIEWS`, such a link then ends at the list.
  if (SETTINGS_VIEWS.includes(view) && canManageWorkspace(role)) return <OrchestrationSettings />;
  // Any unknown view falls back to the list. A change of view is written to the route instead of
  // being held here, so the address always decides what is shown.
  return (
    <ProductOrchestrationsPage
      view={VIEWS.includes(view) ? (view as OrchestrationsView) : "list"}
      onViewChange={(next) => changeRoute(withRouteState(route, { view: next }, { view: "list" }))}
    />
  );
}

/** With the page's own navigation, which leaves other tabs alone. */
export const OrchestrationsPage = () => (
  <OrchestrationsProvider>
    <RoutedPage />
  </OrchestrationsProvider>
);
