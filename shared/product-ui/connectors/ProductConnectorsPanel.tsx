/*
 * Renders connectors either as a full page for the user or as a section for one agent. Both views
 * take their query, table, dialogs and add function from useConnectors, so adding and editing work
 * alike. The page also has a catalog tab with managed providers, whose connections come from a
 * second query. The cards there report each change to keepConnection, which updates that query in
 * place and reloads the user's own connectors when a connection is made or ended.
 */
import { connectorName } from "@corvane/client-sdk/connectors/connectorName.ts";
import { findMcpCatalogDefinition } from "@corvane/client-sdk/connectors/catalog.ts";
import {
  isCliMcpProvider,
  isLocalMcpProvider,
  isManagedMcpProvider,
  MCP_MANAGED_PROVIDERS,
  MCP_PROVIDER_NOT_CONFIGURED,
  type ManagedMcpProviderId,
} from "@corvane/client-sdk/connectors/managed.ts";
import type { McpConnectorRecord } from "@corvane/client-sdk/connectors/records.ts";
import Plug from "lucide-react/icons/plug";
import Plus from "lucide-react/icons/plus";
import { useId, useState } from "react";
import { Button } from "../components/buttons/Button.tsx";
import { Alert } from "../components/feedback/Alert.tsx";
import { AsyncView } from "../components/feedback/AsyncView.tsx";
import { EmptyState } from "../components/feedback/EmptyState.tsx";
import { SearchField } from "../components/forms/SearchField.tsx";
import { Page, PageBody, PageHeader, Toolbar } from "../components/layout/Page.tsx";
import { Section } from "../components/layout/Section.tsx";
import { Tabs } from "../components/layout/Tabs.tsx";
import { Sheet } from "../components/overlays/Sheet.tsx";
import type { InvalidationSource } from "../data/invalidation.ts";
import { useQuery } from "../data/useQuery.ts";
import { useTranslate } from "../i18n/useTranslate.ts";
import { ConnectorCatalog, matchesSearch } from "./ConnectorCatalog.tsx";
import { connectorErrors } from "./errors.ts";
import { FeishuToolsSheet } from "./FeishuToolsSheet.tsx";
import { ManagedConnectorCard, type ManagedCardState } from "./ManagedConnectorCard.tsx";
import { connectorSummary, isOfFormerMember } from "./records.ts";
import type { ConnectorActions } from "./types.ts";
import { useConnectors, type InitialTool } from "./useConnectors.tsx";

/**
 * Fixes the order in which the providers are offered; connections are looked up by id and do not
 * affect it.
 */
const PROVIDERS = MCP_MANAGED_PROVIDERS.map(({ id }) => id);

interface ProductConnectorsPanelProps {
  readonly actions: ConnectorActions;
  /** A section with one agent's connectors, instead of the page with the user's own. Key it by the agent. */
  readonly embedded?: boolean;
  /**
   * True when left out, in both views. False removes the buttons for adding, and on the page it
   * also disables the catalog while keeping it readable.
   */
  readonly canCreate?: boolean;
  readonly invalidateOn?: readonly InvalidationSource[];
  readonly initialCatalogId?: string | undefined;
  /** Opens a connector at one of its tools, by their words in the tool's full name. */
  readonly initialTool?: InitialTool;
  /** Opens on the accounts that can be authorised. */
  readonly initialOAuth?: boolean;
  readonly onTry?: (record: McpConnectorRecord) => void;
  /**
   * Offered on the cards of CLI providers only, whereas onTry is passed to useConnectors for the
   * connector records.
   */
  readonly onTryCli?: (providerId: ManagedMcpProviderId) => void;
}

function ConnectorsPage(props: ProductConnectorsPanelProps) {
  const {
    actions,
    canCreate = true,
    invalidateOn,
    initialCatalogId,
    initialTool,
    initialOAuth = false,
    onTry,
    onTryCli,
  } = props;
  const t = useTranslate();
  // A link to a catalog entry or to the accounts has its target in the catalog, so either one
  // opens that tab first.
  const [tab, setTab] = useState<"mine" | "catalog">(initialCatalogId || initialOAuth ? "catalog" : "mine");
  // For a managed provider the catalog is narrowed to its card by searching for its translated
  // name. Any other initial id leaves the search blank and is handled as a catalog definition
  // below.
  const [search, setSearch] = useState(
    isManagedMcpProvider(initialCatalogId) ? t(`connectors.managed.${initialCatalogId}.name`) : "",
  );
  const [isShowingFeishu, setShowingFeishu] = useState(false);
  // Both tabs share one search field, so the text is cleared on a change; otherwise a term typed
  // for the catalog would filter the user's own list.
  const showTab = (next: typeof tab) => {
    setTab(next);
    setSearch("");
  };
  // Undefined for a missing or unknown id. The entry is passed on only if the user may create
  // connectors, so a link cannot start an addition for a viewer.
  const definition = findMcpCatalogDefinition(initialCatalogId);
  const { query, add, table, dialogs } = useConnectors({
    key: ["connectors", "own"],
    actions,
    invalidateOn,
    isOfAgent: false,
    canCreate,
    initialTool,
    initialEntry: canCreate && definition ? { definition } : undefined,
    onTry,
    onAdded: () => showTab("mine"),
  });
  // Loaded only while the catalog is open, as the other tab shows no managed state. Without
  // managed actions the result is an empty list, not an error.
  const connections = useQuery<readonly ManagedCardState[]>({
    key: ["connectors", "managed"],
    load: async () => (await actions.managed?.list()) ?? [],
    enabled: tab === "catalog",
    invalidateOn,
  });

  // Replaces the provider's entry or adds it if there was none, so there is at most one per
  // provider. With A and B stored, a new B gives A, new B; the changed order does no harm because
  // entries are found by id. The default covers a change that arrives before the list has loaded.
  function keepConnection(next: ManagedCardState) {
    connections.updateData((all = []) => [
      ...all.filter(({ providerId }) => providerId !== next.providerId),
      next,
    ]);
    // The steps in between, such as installing or verifying, concern only the card, so polling
    // through them does not reload the connectors each time.
    if (next.state === "connected" || next.state === "not_connected") query.refetch();
  }

  const connectionOf = (id: string) => connections.data?.find(({ providerId }) => providerId === id);
  // The tools sheet needs this id as well as its flag, so it goes away by itself when the
  // connection has none.
  const feishuId = connectionOf("feishu-cli")?.connectionId;
  // An account that the platform has not set up could never be connected.
  const providers = PROVIDERS.filter((id) => {
    // A provider with an entry is shown unless its error code says it is not configured. One
    // without an entry is shown only if it is local, so until the list arrives, or if it fails to
    // load, just the local providers appear.
    const connection = connectionOf(id);
    return connection ? connection.errorCode !== MCP_PROVIDER_NOT_CONFIGURED : isLocalMcpProvider(id);
  });
  // Stays undefined while loading, which leaves the tab without a count instead of showing 0.
  const own = query.data?.filter((record) => !isOfFormerMember(record));
  // Kept apart from the user's own connectors: these records are not counted in the tab and not
  // filtered by the search.
  const others = query.data?.filter(isOfFormerMember) ?? [];
  // Only the table uses the filtered rows. The empty state tests the unfiltered list, so a search
  // without matches does not claim that the user has no connectors.
  const rows = own?.filter((record) =>
    matchesSearch(search, connectorName(record, t), connectorSummary(record, t)),
  );
  return (
    <Page>
      <PageHeader
        title={t("nav.connectors")}
        description={t("connectors.description")}
        actions={
          canCreate && (
            <Button tone="primary" icon={Plus} onClick={() => add({})}>
              {t("connectors.addCustom")}
            </Button>
          )
        }
      />
      <Tabs
        aria-label={t("nav.connectors")}
        value={tab}
        onValueChange={showTab}
        tabs={[
          { value: "mine", label: t("connectors.mine"), count: own?.length },
          { value: "catalog", label: t("connectors.catalogTab") },
        ]}
      >
        <Toolbar>
          <SearchField placeholder={t("connectors.search")} value={search} onValueChange={setSearch} />
        </Toolbar>
        <PageBody>
          {tab === "mine" ? (
            <>
              <AsyncView
                query={query}
                errors={connectorErrors}
                skeleton={table(undefined)}
                isEmpty={() => own?.length === 0}
                empty={
                  <EmptyState
                    icon={Plug}
                    title={t("connectors.empty")}
                    description={canCreate && t("connectors.emptyHint")}
                    action={<Button onClick={() => showTab("catalog")}>{t("connectors.browse")}</Button>}
                  />
                }
              >
                {() => table(rows)}
              </AsyncView>
              {others.length > 0 && (
                <Section
                  className="mt-8"
                  title={t("connectors.ofFormerMembers")}
                  description={t("connectors.ofFormerMembersHint")}
                >
                  {table(others)}
                </Section>
              )}
            </>
          ) : (
            <>
              {Boolean(connections.error) && (
                <Alert
                  tone="warning"
                  className="mb-4"
                  action={
                    <Button size="compact" onClick={connections.refetch}>
                      {t("common.retry")}
                    </Button>
                  }
                >
                  {t("connectors.managed.statusUnavailableHint")}
                </Alert>
              )}
              {!canCreate && (
                <Alert tone="info" className="mb-4">
                  {t("connectors.viewerHint")}
                </Alert>
              )}
              <ConnectorCatalog
                search={search}
                records={own ?? []}
                providers={providers}
                accountsFirst={initialOAuth}
                disabled={!canCreate}
                onAdd={(chosen) => add({ definition: chosen })}
                renderProvider={(providerId) => (
                  <ManagedConnectorCard
                    key={providerId}
                    providerId={providerId}
                    connection={connectionOf(providerId)}
                    managed={actions.managed}
                    disabled={!canCreate || connections.isPending}
                    onChange={keepConnection}
                    onTry={onTryCli && isCliMcpProvider(providerId) ? () => onTryCli(providerId) : undefined}
                    onShowTools={providerId === "feishu-cli" ? () => setShowingFeishu(true) : undefined}
                  />
                )}
              />
            </>
          )}
        </PageBody>
      </Tabs>
      {dialogs}
      {isShowingFeishu && feishuId && (
        <FeishuToolsSheet connectionId={feishuId} actions={actions} onClose={() => setShowingFeishu(false)} />
      )}
    </Page>
  );
}

/**
 * The section for one agent. It offers no managed providers, hence the empty list given to the
 * catalog. The catalog can be enabled outright because the button that opens it is there only when
 * canCreate is true.
 */
function AgentConnectors({ actions, canCreate = true, invalidateOn }: ProductConnectorsPanelProps) {
  const t = useTranslate();
  const [isChoosing, setChoosing] = useState(false);
  // useId keeps the lists of different mounted sections apart in the cache, since the key does not
  // contain the agent.
  const key = ["connectors", "agent", useId()] as const;
  const { query, add, table, dialogs } = useConnectors({
    key,
    actions,
    invalidateOn,
    isOfAgent: true,
    canCreate,
  });
  return (
    <Section
      title={t("nav.connectors")}
      description={t("connectors.agentHint")}
      actions={
        canCreate && (
          <>
            <Button onClick={() => setChoosing(true)}>{t("connectors.browse")}</Button>
            <Button icon={Plus} onClick={() => add({})}>
              {t("connectors.addCustom")}
            </Button>
          </>
        )
      }
    >
      <AsyncView
        query={query}
        errors={connectorErrors}
        skeleton={table(undefined)}
        empty={<EmptyState icon={Plug} title={t("connectors.empty")} />}
      >
        {table}
      </AsyncView>
      {isChoosing && (
        <Sheet size="large" title={t("connectors.catalogTab")} onClose={() => setChoosing(false)}>
          <ConnectorCatalog
            search=""
            records={query.data ?? []}
            providers={[]}
            disabled={false}
            onAdd={(definition) => {
              // Closes the catalog sheet first, so it is not left open beneath what add brings up
              // for the chosen definition.
              setChoosing(false);
              add({ definition });
            }}
          />
        </Sheet>
      )}
      {dialogs}
    </Section>
  );
}

/**
 * The two views are separate components because they call different hooks; a condition inside a
 * single one would break React's rule that hooks run in the same order on each render.
 */
export const ProductConnectorsPanel = (props: ProductConnectorsPanelProps) =>
  props.embedded ? <AgentConnectors {...props} /> : <ConnectorsPage {...props} />;
