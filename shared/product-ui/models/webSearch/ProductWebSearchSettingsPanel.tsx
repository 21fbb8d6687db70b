/*
 * Renders the web search settings as two lists, the known services and the custom connections,
 * through one shared `row` function. The `settings` prop is the source for both lists, and `open`
 * holds the service whose sheet is shown. The switch and the delete item in a row save at once
 * through `save`, while editing, setting up and adding go through the sheet, which does its own
 * saving. Both ways use `load`, which reloads the settings and finds the same service in them, so
 * that a change is built on the newest version.
 */
import Pencil from "lucide-react/icons/pencil";
import Plus from "lucide-react/icons/plus";
import Trash2 from "lucide-react/icons/trash-2";
import { useState } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { LoadingState } from "../../components/feedback/AsyncView.tsx";
import { Badge } from "../../components/feedback/Badge.tsx";
import { Switch } from "../../components/forms/Switch.tsx";
import { SettingsSection } from "../../components/layout/Settings.tsx";
import { ActionMenu } from "../../components/overlays/ActionMenu.tsx";
import { DropdownMenuItem } from "../../components/overlays/DropdownMenu.tsx";
import { useConfirmDeletion } from "../../components/overlays/useConfirm.tsx";
import { useMutation } from "../../data/useMutation.ts";
import { SharedEdit } from "../../data/useSharedEdit.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { ProductSettingsPanel } from "../../productSettings/ProductSettingsPanel.tsx";
import { ProviderRow } from "../ProviderRow.tsx";
import { ProviderConfigurationStatus } from "../status.tsx";
import {
  customServices,
  knownServices,
  newCustomService,
  PROTOCOL_NAMES,
  sameService,
  serviceFields,
  serviceInput,
  serviceLabels,
  type ServiceFields,
} from "./services.ts";
import type { WebSearchActions, WebSearchService, WebSearchSettings } from "./types.ts";
import { WEB_SEARCH_ERRORS, WebSearchServiceSheet } from "./WebSearchServiceSheet.tsx";

/**
 * One change made straight from a row, without the sheet.
 */
interface ServiceChange {
  /**
   * The service as the row showed it, which serves as the base the change is compared from.
   */
  readonly service: WebSearchService;
  /**
   * Just the fields that differ, such as `{ enabled: false }` for the switch. A deletion passes an
   * empty object.
   */
  readonly changes: Partial<ServiceFields>;
  /**
   * Left out for a plain save. It takes effect on custom connections alone, as it travels inside
   * `connection`.
   */
  readonly operation?: "DELETE";
}

/** `settings` is undefined while loading. */
export function ProductWebSearchSettingsPanel({
  settings,
  onSave,
  onTest,
  onReload,
}: WebSearchActions & { readonly settings: WebSearchSettings | undefined }) {
  const t = useTranslate();
  const confirmDeletion = useConfirmDeletion();
  // A snapshot taken at the click; undefined means that no sheet is shown. A later reload doesn't
  // replace it, which is why the sheet gets `load` to find the current state.
  const [open, setOpen] = useState<WebSearchService>();
  // Rejects if a stored connection has meanwhile gone, because `sameService` throws then. An
  // unsaved connection comes back with the current version instead.
  const load = async (service: WebSearchService) => sameService(service, await onReload());
  const save = useMutation(
    ({ service, changes, operation }: ServiceChange) =>
      new SharedEdit(service, serviceFields(service)).save(
        changes,
        { fieldsOf: serviceFields, labels: serviceLabels(t), load: () => load(service) },
        (fields, newest) => {
          // `connection` is taken out so that `operation` can be added to it. For a known service
          // it is undefined and stays so. The version comes from `newest`, not from the row that
          // was clicked.
          const { connection, ...input } = serviceInput(newest, fields);
          return onSave({
            ...input,
            connection: connection && { ...connection, ...(operation && { operation }) },
          });
        },
      ),
    { errors: WEB_SEARCH_ERRORS, successMessage: t("settings.status.saved") },
  );
  // Shared by the loading and the loaded view, so the heading stays the same when the settings
  // arrive. The hooks stand above the early return below, since React needs them to run in the
  // same order on each render.
  const frame = { title: t("settings.webSearch"), description: t("settings.webSearch.description") };
  if (!settings)
    return (
      <ProductSettingsPanel {...frame}>
        <LoadingState />
      </ProductSettingsPanel>
    );

  // Offered for rows with a connection only. For a known service the operation would be dropped
  // and this would turn into an ordinary save.
  async function remove(service: WebSearchService) {
    if (await confirmDeletion(t("models.delete.title", { name: service.name })))
      save.mutate({ service, changes: {}, operation: "DELETE" });
  }

  function row(service: WebSearchService) {
    const { provider, name, hint, hasKeyHere, enabled, connection } = service;
    // A key is stored, but this computer doesn't have it. With an empty hint the row offers
    // nothing but the set-up button; with a hint it has the switch and the menu, and this case
    // adds a warning badge and a button to enter the key.
    const isElsewhere = hint !== "" && !hasKeyHere;
    // The key falls back to the provider for known services. Custom connections all share the
    // provider "CUSTOM", so their own id has to tell them apart.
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
        badges={
          isElsewhere ? (
            <Badge dot tone="warning">
              {t("settings.webSearch.notHere")}
            </Badge>
          ) : (
            <ProviderConfigurationStatus saved={false} configured={hint !== ""} />
          )
        }
        onOpen={() => setOpen(service)}
      >
        {hint === "" ? (
          <Button size="compact" onClick={() => setOpen(service)}>
            {t("models.action.setUp")}
          </Button>
        ) : (
          <>
            {isElsewhere && (
              <Button size="compact" onClick={() => setOpen(service)}>
                {t("settings.webSearch.enterKey")}
              </Button>
            )}
            <Switch
              aria-label={t("models.action.enable", { name })}
              checked={enabled}
              onCheckedChange={(isOn) => save.mutate({ service, changes: { enabled: isOn } })}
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

  // Only stored connections are listed. One started with the add button lives in `open` until it
  // is saved, and closing the sheet drops it.
  const custom = customServices(settings);
  return (
    <ProductSettingsPanel {...frame}>
      <SettingsSection
        title={t("settings.webSearch.services")}
        description={t("settings.webSearch.keyLocation")}
      >
        {knownServices(settings).map(row)}
      </SettingsSection>
      <SettingsSection
        title={t("settings.webSearch.connections")}
        description={t("settings.webSearch.connectionsHint")}
        actions={
          <Button icon={Plus} onClick={() => setOpen(newCustomService(settings))}>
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
          load={() => load(open)}
          onSave={onSave}
          onTest={onTest}
          onClose={() => setOpen(undefined)}
        />
      )}
    </ProductSettingsPanel>
  );
}
