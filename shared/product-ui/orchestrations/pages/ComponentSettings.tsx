/*
 * Shows the workspace's settings for orchestrations: its policy, the catalog's components with a
 * selector for the availability of each, and the policy audit. One query supplies the policy, the
 * models and the catalog. A component's row sends its own command, and the query loads again once
 * a policy change is announced.
 */
import type {
  ComponentAvailability,
  OrchestrationCatalogComponent,
} from "@corvane/client-sdk/orchestrations/productRecords.ts";
import { Select } from "../../components/forms/Select.tsx";
import { decorativeIcon } from "../../components/icon.tsx";
import { Section } from "../../components/layout/Section.tsx";
import { useQuery } from "../../data/useQuery.ts";
import { useLocale, useTranslate } from "../../i18n/useTranslate.ts";
import {
  ProductSettingsPanel,
  SettingsList,
  SettingsLoadState,
} from "../../productSettings/ProductSettingsPanel.tsx";
import { ORCHESTRATIONS, useOrchestrationCommand } from "../commands/useOrchestrationCommand.ts";
import { componentIcon } from "../componentIcons.ts";
import { useOrchestrationsScreen } from "../context.ts";
import { PolicyAudit } from "../governance/PolicyAudit.tsx";
import { PolicySettings } from "../governance/PolicySettings.tsx";

/**
 * Also the order of the choices. `satisfies` rejects a value that is no availability, but doesn't
 * notice when one is absent from the list.
 */
const AVAILABILITIES = [
  "AVAILABLE",
  "DISABLED",
  "HIDDEN",
] as const satisfies readonly ComponentAvailability[];

/**
 * Picking "AVAILABLE" sends "clear-component-policy", the other two send "set-component-policy".
 * Both carry the availability, because the row reads it back from the pending input to show the
 * choice.
 */
function ComponentRow({ component }: { readonly component: OrchestrationCatalogComponent }) {
  const t = useTranslate();
  const command = useOrchestrationCommand();
  const { key, name, description, availability } = component;
  const [pending] = command.pendingInputs;
  // The pending choice goes before the catalog's value; otherwise the selector would show the old
  // one until the command is through.
  const shown = (pending?.["availability"] as ComponentAvailability | undefined) ?? availability;
  return (
    <li className="flex min-h-14 items-center gap-3 px-4 py-2.5">
      {decorativeIcon(componentIcon(key), "text-muted")}
      <span className="min-w-0 grow">
        <span className="block truncate font-medium">{name}</span>
        <span className="block truncate text-sm text-muted">{description}</span>
      </span>
      <Select
        aria-label={`${name}: ${t("common.status")}`}
        className="w-36 shrink-0"
        value={shown}
        disabled={command.isPending}
        choices={AVAILABILITIES.map((value) => ({
          value,
          label: t(`orchestration.components.${value}`),
        }))}
        onValueChange={(next) =>
          command.mutate({
            command: next === "AVAILABLE" ? "clear-component-policy" : "set-component-policy",
            componentKey: key,
            availability: next,
          })
        }
      />
    </li>
  );
}

/** The workspace's rules for orchestrations, and which components these can be made of. */
export function OrchestrationSettings() {
  const t = useTranslate();
  const locale = useLocale();
  const { api, onChanges } = useOrchestrationsScreen();
  // The locale belongs to the key because the load asks for texts in it: another language gets an
  // entry of its own.
  const settings = useQuery({
    key: [ORCHESTRATIONS, "policy", locale],
    load: () => api.loadProductList(locale),
    invalidateOn: [onChanges(["orchestration_policy", "orchestration_component_policy"])],
  });
  // Without a workspace policy, both its settings and the audit are left out, while the component
  // section still shows, with an empty list if there is no catalog.
  return (
    <ProductSettingsPanel
      title={t("orchestration.settings.title")}
      description={t("orchestration.settings.description")}
    >
      <SettingsLoadState query={settings}>
        {({ workspacePolicy, modelOptions = [], componentCatalog = [] }) => (
          <>
            {workspacePolicy && <PolicySettings policy={workspacePolicy} models={modelOptions} />}
            <Section
              title={t("orchestration.components.title")}
              description={t("orchestration.components.description")}
            >
              <SettingsList>
                {componentCatalog.map((component) => (
                  <ComponentRow key={component.key} component={component} />
                ))}
              </SettingsList>
            </Section>
            {workspacePolicy && <PolicyAudit />}
          </>
        )}
      </SettingsLoadState>
    </ProductSettingsPanel>
  );
}
