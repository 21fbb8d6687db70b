import { DISPLAY_NAMES } from "@corvane/client-sdk/modelProviders/catalog.ts";
import {
  WEB_SEARCH_PROVIDERS,
  type WebSearchProvider,
} from "@corvane/client-sdk/modelProviders/webSearch.ts";
import Pencil from "lucide-react/icons/pencil";
import Plus from "lucide-react/icons/plus";
import Trash2 from "lucide-react/icons/trash-2";
import { useState } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { LoadingState } from "../../components/feedback/AsyncView.tsx";
import { productToast } from "../../components/feedback/ProductToaster.tsx";
import { Switch } from "../../components/forms/Switch.tsx";
import { SettingsSection } from "../../components/layout/Settings.tsx";
import { ActionMenu } from "../../components/overlays/ActionMenu.tsx";
import { DropdownMenuItem } from "../../components/overlays/DropdownMenu.tsx";
import { useConfirmDeletion } from "../../components/overlays/useConfirm.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { ProductSettingsPanel } from "../../productSettings/ProductSettingsPanel.tsx";
import { ProviderRow } from "../ProviderRow.tsx";
import { CREDENTIAL_MASK } from "../records.ts";
import { ProviderConfigurationStatus } from "../status.tsx";
import type {
  WebSearchActions,
  WebSearchInput,
  WebSearchService,
  WebSearchViewConfiguration,
} from "./types.ts";
import { PROTOCOL_NAMES, WebSearchServiceSheet } from "./WebSearchServiceSheet.tsx";

type Configurations = readonly WebSearchViewConfiguration[];

const knownServices = (configurations: Configurations): WebSearchService[] =>
  (Object.keys(WEB_SEARCH_PROVIDERS) as WebSearchProvider[]).map((provider) => {
    const stored = configurations.find((each) => each.provider === provider);
    return {
      provider,
      name: DISPLAY_NAMES[provider],
      hint: stored ? stored.credentialHint || CREDENTIAL_MASK : "",
      enabled: stored?.enabled ?? false,
    };
  });

const customServices = (configurations: Configurations): WebSearchService[] =>
  configurations
    .flatMap(({ customConnections = [] }) => customConnections)
    .map((connection) => ({
      provider: "CUSTOM",
      name: connection.name,
      hint: connection.credentialHint || CREDENTIAL_MASK,
      enabled: true,
      connection,
    }));

const newCustomService = (): WebSearchService => ({
  provider: "CUSTOM",
  name: "",
  hint: "",
  enabled: true,
  connection: { id: crypto.randomUUID(), name: "", baseUrl: "", protocol: "TAVILY", logo: "", enabled: true },
});

/** `configurations` is undefined while loading. */
export function ProductWebSearchSettingsPanel({
  configurations,
  onSave,
  onTest,
}: WebSearchActions & { readonly configurations: Configurations | undefined }) {
  const t = useTranslate();
  const confirmDeletion = useConfirmDeletion();
  const [open, setOpen] = useState<WebSearchService>();
  const [saving, setSaving] = useState(false);
  const frame = { title: t("settings.webSearch"), description: t("settings.webSearch.description") };
  if (!configurations)
    return (
      <ProductSettingsPanel {...frame}>
        <LoadingState />
      </ProductSettingsPanel>
    );

  async function save(input: WebSearchInput) {
    if (saving) return;
    setSaving(true);
    const { kind, message } = await onSave(input).finally(() => setSaving(false));
    productToast[kind](message);
    if (kind === "success") setOpen(undefined);
  }

  async function remove({ provider, name, enabled, connection }: WebSearchService) {
    if (connection && (await confirmDeletion(t("models.delete.title", { name })))) {
      await save({ provider, enabled, credential: "", connection: { ...connection, operation: "DELETE" } });
    }
  }

  function row(service: WebSearchService) {
    const { provider, name, hint, enabled, connection } = service;
    const setEnabled = (isOn: boolean) =>
      void save({
        provider,
        credential: "",
        ...(connection ? { enabled, connection: { ...connection, enabled: isOn } } : { enabled: isOn }),
      });
    return (
      <ProviderRow
        key={connection?.id ?? provider}
        provider={provider}
        logo={connection?.logo}
        name={name}
        description={
          connection
            ? `${PROTOCOL_NAMES[connection.protocol]} · ${connection.baseUrl}`
            : hint || t("settings.webSearch.noKey")
        }
        badges={<ProviderConfigurationStatus saved={false} configured={hint !== ""} />}
        onOpen={() => setOpen(service)}
      >
        {hint === "" ? (
          <Button size="compact" onClick={() => setOpen(service)}>
            {t("models.action.setUp")}
          </Button>
        ) : (
          <>
            <Switch
              aria-label={t("models.action.enable", { name })}
              checked={connection?.enabled ?? enabled}
              onCheckedChange={setEnabled}
            />
            <ActionMenu name={name}>
              <DropdownMenuItem icon={Pencil} onSelect={() => setOpen(service)}>
                {t("common.edit")}
              </DropdownMenuItem>
              {connection && (
                <DropdownMenuItem dangerous icon={Trash2} onSelect={() => void remove(service)}>
                  {t("common.delete")}
                </DropdownMenuItem>
              )}
            </ActionMenu>
          </>
        )}
      </ProviderRow>
    );
  }

  const custom = customServices(configurations);
  return (
    <ProductSettingsPanel {...frame}>
      <SettingsSection
        title={t("settings.webSearch.services")}
        description={t("settings.webSearch.keyLocation")}
      >
        {knownServices(configurations).map(row)}
      </SettingsSection>
      <SettingsSection
        title={t("settings.webSearch.connections")}
        description={t("settings.webSearch.connectionsHint")}
        actions={
          <Button icon={Plus} onClick={() => setOpen(newCustomService())}>
            {t("common.add")}
          </Button>
        }
      >
        {custom.length > 0 ? (
          custom.map(row)
        ) : (
          <p className="px-4 py-4 text-muted">{t("settings.webSearch.noConnections")}</p>
        )}
      </SettingsSection>
      {open && (
        <WebSearchServiceSheet
          service={open}
          saving={saving}
          onSave={(input) => void save(input)}
          onTest={onTest}
          onClose={() => setOpen(undefined)}
        />
      )}
    </ProductSettingsPanel>
  );
}
