/*
 * Connects the shared web search settings panel to the desktop bridge. Stored records are turned
 * into view configurations on the way in, and the panel's input is turned into drafts or
 * configurations on the way out. Loading, saving and reloading share one cached query, so a save
 * is followed by a fresh read that replaces the cached settings. Testing leaves the stored
 * settings alone and reports its outcome as a message.
 */
import { canManageWorkspace } from "@corvane/client-sdk/identity/workspaceRules.ts";
import { providerFailureKey } from "@corvane/client-sdk/modelProviders/errorKeys.ts";
import {
  isWebSearchProvider,
  parseCustomWebSearchConnections,
  WEB_SEARCH_PROVIDERS,
  webSearchFailureStatus,
} from "@corvane/client-sdk/modelProviders/webSearch.ts";
import { useQuery } from "@corvane/product-ui/data/useQuery.ts";
import { useTranslate } from "@corvane/product-ui/i18n/useTranslate.ts";
import { ProductWebSearchSettingsPanel } from "@corvane/product-ui/models/webSearch/ProductWebSearchSettingsPanel.tsx";
import type {
  WebSearchInput,
  WebSearchSettings,
  WebSearchTest,
  WebSearchViewConfiguration,
} from "@corvane/product-ui/models/webSearch/types.ts";
import type {
  ModelProviderConfigurationInput,
  ModelProviderDraftInput,
  ModelProviderRecord,
} from "../../shared/modelProviders/types.ts";
import { useBridge, useWorkspace } from "../data/pageContext.ts";
import { onWorkspaceEvents } from "../realtime/invalidation.ts";
import { NoModelPermission } from "./NoModelPermission.tsx";

/** None for a provider that is no search service. */
function toViewConfigurations(record: ModelProviderRecord): WebSearchViewConfiguration[] {
  const { provider, credentialHint, enabled, version } = record;
  const common = { configured: true, credentialHint, enabled, version } as const;
  // A custom record holds its connections in one stored field, so it becomes a single entry with a
  // parsed list. The other search services have no such list.
  if (provider === "CUSTOM")
    return [
      {
        provider,
        customConnections: parseCustomWebSearchConnections(record.customSearchConnections),
        ...common,
      },
    ];
  // The empty array disappears in the flatMap of load, which filters out the other providers.
  return isWebSearchProvider(provider) ? [{ provider, ...common }] : [];
}

/**
 * A built-in service takes its address from the table, whatever the form holds. A custom one takes
 * it from its connection, or an empty string without one. The connection's id and protocol are
 * added only if there is a connection.
 */
const draftInput = ({ provider, credential, connection }: WebSearchInput) =>
  ({
    credential,
    baseUrl: provider === "CUSTOM" ? (connection?.baseUrl ?? "") : WEB_SEARCH_PROVIDERS[provider].baseUrl,
    modelId: connection?.modelId ?? "",
    ...(connection && { customConnectionId: connection.id, webSearchProtocol: connection.protocol }),
  }) satisfies ModelProviderDraftInput;

/**
 * Extends the draft with what only a save needs. The expected version is the one the input was
 * based on. Without a connection both connection checks for the default pass, so the service's own
 * switch decides. With an enabled service and a connection that is switched off or being deleted,
 * isDefault is false.
 */
const configurationInput = (input: WebSearchInput): ModelProviderConfigurationInput => ({
  ...draftInput(input),
  expectedVersion: input.version,
  ...(input.connection && {
    customConnectionName: input.connection.name,
    customConnectionLogo: input.connection.logo,
    customConnectionEnabled: input.connection.enabled,
    customConnectionOperation: input.connection.operation ?? "UPSERT",
    customMakeDefault: false,
  }),
  models: [],
  disabledModels: [],
  // A service that is switched off must not become the default.
  isDefault: input.enabled && input.connection?.enabled !== false && input.connection?.operation !== "DELETE",
  enabled: input.enabled,
});

export function WebSearchSettingsSection() {
  const t = useTranslate();
  const { modelProviders: controller } = useBridge();
  const { id: workspaceId, role } = useWorkspace();
  const canManage = canManageWorkspace(role);
  async function load(): Promise<WebSearchSettings> {
    // Both reads have to succeed, as the settings are shown from the two together.
    const [records, keysHere] = await Promise.all([
      controller.list(workspaceId, "WEB_SEARCH"),
      controller.searchKeys(workspaceId),
    ]);
    return { configurations: records.flatMap(toViewConfigurations), keysHere };
  }
  const { data, isPending, updateData } = useQuery({
    key: ["modelProviders", "webSearch"],
    enabled: canManage,
    invalidateOn: [onWorkspaceEvents(workspaceId, ["model_provider"])],
    load,
  });
  if (!canManage) return <NoModelPermission />;

  // Loads directly instead of asking the query to refetch, so the caller receives the new settings
  // or the failure itself. The cache is replaced only after a successful read.
  async function onReload() {
    const stored = await load();
    updateData(() => stored);
    return stored;
  }

  async function onSave(input: WebSearchInput) {
    // A refused save rejects to the panel and skips the reload. A reload that fails after a good
    // save is ignored, because the save still stands.
    await controller.configure(workspaceId, input.provider, configurationInput(input), "WEB_SEARCH");
    // A new default takes the mark from another one, whose version rises.
    await onReload().catch(() => undefined);
  }

  async function testService(input: WebSearchInput): ReturnType<WebSearchTest> {
    const { provider, credential } = input;
    // A blank key for a service that is already configured means the stored one, so the stored
    // configuration is tested. Custom services are tested as a draft even with a blank key, since
    // the draft names the connection meant.
    const testsStored =
      provider !== "CUSTOM" &&
      credential.trim() === "" &&
      data?.configurations.some((each) => each.provider === provider);
    const { available, message } = await (testsStored
      ? controller.test(workspaceId, provider, "WEB_SEARCH")
      : controller.testDraft(workspaceId, provider, draftInput(input), "WEB_SEARCH"));
    if (available) return { kind: "success", message: t("models.health.success") };
    // Without a status the general failure text is used and statusKey plays no part. "402" selects
    // the quota text, and another status such as "403" selects the rejection text with the number
    // filled in.
    const status = webSearchFailureStatus(message);
    const statusKey =
      status === "402"
        ? "settings.webSearch.customQuotaUnavailable"
        : "settings.webSearch.customRequestRejected";
    const detailKey = providerFailureKey(message);
    return {
      kind: "warning",
      message: status === undefined ? t("models.notice.testFailed") : t(statusKey, { status }),
      detail: detailKey && t(detailKey),
    };
  }
  // A test that ran and found the service unusable is a warning. Only a call that rejects ends up
  // here as an error, so the panel always gets a result.
  const onTest: WebSearchTest = (input) =>
    testService(input).catch(() => ({ kind: "error", message: t("settings.webSearch.operationFailed") }));

  // Undefined settings mean that loading still goes on. After a failed first load the panel gets
  // empty lists instead.
  return (
    <ProductWebSearchSettingsPanel
      settings={isPending ? undefined : (data ?? { configurations: [], keysHere: [] })}
      onSave={onSave}
      onTest={onTest}
      onReload={onReload}
    />
  );
}
