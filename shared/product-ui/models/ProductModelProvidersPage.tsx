/*
 * Lets a workspace see, add and change its model providers, one tab for each capability. Saved
 * records are joined with the fixed provider definitions to give the configured rows and the
 * providers that can still be added. Opening either stores a form in the page's state, and the
 * page renders the matching sheet over the panel. The sheets and rows below get records, actions
 * and the way to raise a conflict from a shared context. Records come in as a prop and are never
 * copied into state, so what is shown follows the latest ones.
 */
import { DISPLAY_NAMES } from "@corvane/client-sdk/modelProviders/catalog.ts";
import { MAX_CUSTOM_CONNECTIONS } from "@corvane/client-sdk/modelProviders/customConnections.ts";
import { useState } from "react";
import { flushSync } from "react-dom";
import { ErrorState, LoadingState } from "../components/feedback/AsyncView.tsx";
import { Section } from "../components/layout/Section.tsx";
import { SettingsSection } from "../components/layout/Settings.tsx";
import { Tabs } from "../components/layout/Tabs.tsx";
import { useFormat, useTranslate } from "../i18n/useTranslate.ts";
import { ProductSettingsPanel } from "../productSettings/ProductSettingsPanel.tsx";
import { allModelProviderDefinitions, type ModelProviderDefinition } from "./definitions.ts";
import type { ProviderTarget } from "./forms.ts";
import { ModelProviderLogo } from "./ModelProviderLogo.tsx";
import { ConfiguredProvider } from "./providers/ConfiguredProvider.tsx";
import { ModelPurposes } from "./providers/ModelPurposes.tsx";
import { ProviderSheet } from "./providers/ProviderSheet.tsx";
import { SpeechSheet } from "./providers/SpeechSheet.tsx";
import {
  connectionsOf,
  enabledModels,
  SCREEN_CAPABILITIES,
  type ProductModelProviderRecord,
  type ScreenCapability,
} from "./records.ts";
import { ModelScreenContext, type ModelScreen, type PendingConflict } from "./screenContext.ts";
import { ModelSummaryCard } from "./status.tsx";
import { ReferenceConflictDialog } from "./usage/ReferenceConflictDialog.tsx";

type Records = readonly ProductModelProviderRecord[];
/**
 * Leaves out the record because the page looks it up on each render; an open form therefore
 * doesn't hold on to an outdated one.
 */
type OpenForm = Omit<ProviderTarget, "record">;

/**
 * Custom chat is the one case where a single record holds several connections; elsewhere a
 * provider has one record per capability.
 */
const hasConnections = ({ slug, capability }: ModelProviderDefinition) =>
  slug === "CUSTOM" && capability === "CHAT";

/**
 * Provider and capability together identify a record, since the same provider can be saved for
 * several capabilities.
 */
const recordOf = (records: Records, { slug, capability }: ModelProviderDefinition) =>
  records.find((record) => record.provider === slug && record.capability === capability);

/**
 * One entry for each row to show, in the order of the definitions. A custom chat record with two
 * connections gives two targets that share the record and differ in connectionId; another saved
 * provider gives one, and an unsaved provider none.
 */
const savedTargets = (records: Records, capability: ScreenCapability): ProviderTarget[] =>
  allModelProviderDefinitions
    .filter((definition) => definition.capability === capability)
    .flatMap((definition): ProviderTarget[] => {
      // May be undefined for custom chat too, in which case connectionsOf is still asked and
      // decides what there is to list.
      const record = recordOf(records, definition);
      if (hasConnections(definition))
        return connectionsOf(record).map(({ id }) => ({ definition, record, connectionId: id }));
      return record ? [{ definition, record }] : [];
    });

function Summary({ records }: { readonly records: Records }) {
  const t = useTranslate();
  const format = useFormat();
  const models = enabledModels(records, "CHAT");
  // The mark sits on a record, not on a model, so this can still be several models.
  const preferred = models.filter(({ record }) => record.isDefault);
  // Falls back to all enabled chat models when no marked record has any, so the card names a model
  // as long as one is enabled.
  const candidates = preferred.length > 0 ? preferred : models;
  // Among the candidates, the model that its own record names as modelId wins; otherwise the first
  // one does. With no candidates this is undefined and the card shows its offline hint.
  const usual = candidates.find(({ record, name }) => record.settings["modelId"] === name) ?? candidates[0];
  // A capability counts once it has at least one enabled model; a saved provider alone isn't
  // enough.
  const covered = SCREEN_CAPABILITIES.filter((capability) => enabledModels(records, capability).length > 0);
  return (
    <div className="grid shrink-0 grid-cols-[repeat(auto-fit,minmax(9rem,1fr))] gap-3">
      <ModelSummaryCard
        title={t("models.summary.default")}
        value={usual?.label ?? t("common.none")}
        hint={
          usual
            ? (usual.connection?.name ?? DISPLAY_NAMES[usual.record.provider])
            : t("models.summary.offline")
        }
      />
      <ModelSummaryCard
        title={t("models.summary.models")}
        value={format.number(models.length)}
        hint={t("models.summary.modelsHint")}
      />
      <ModelSummaryCard
        title={t("models.summary.capabilities")}
        value={`${covered.length} / ${SCREEN_CAPABILITIES.length}`}
        hint={
          covered.map((capability) => t(`models.capability.${capability}`)).join(" · ") ||
          t("models.status.unconfigured")
        }
      />
    </div>
  );
}

/**
 * Lists what is saved for one capability above what can still be added. The button for a new
 * custom chat connection creates its id on the click, so the form has one before anything is
 * saved, and each click starts a separate connection. Other providers open without an id. For
 * chat, the first saved target also carries the settings for model purposes.
 */
function CapabilityPanel({
  records,
  capability,
  onOpen,
}: {
  readonly records: Records;
  readonly capability: ScreenCapability;
  readonly onOpen: (form: OpenForm) => void;
}) {
  const t = useTranslate();
  const targets = savedTargets(records, capability);
  // A provider leaves this list once it has a record. Custom chat stays until its connections
  // reach the maximum, so it can be listed above and offered here at the same time.
  const addable = allModelProviderDefinitions.filter((definition) => {
    const record = recordOf(records, definition);
    return (
      definition.capability === capability &&
      (hasConnections(definition) ? connectionsOf(record).length < MAX_CUSTOM_CONNECTIONS : !record)
    );
  });
  // Shown once: beside the configured providers if there are some, otherwise beside the ones to
  // add.
  const description = t(`models.capabilityHint.${capability}`);
  return (
    <div className="flex flex-col gap-6 pt-3">
      {targets.length > 0 && (
        <SettingsSection title={t("models.providers.configured")} description={description}>
          {targets.map((target) => (
            <ConfiguredProvider
              key={`${target.definition.slug} ${target.connectionId}`}
              target={target}
              onOpen={() => onOpen(target)}
            />
          ))}
        </SettingsSection>
      )}
      {addable.length > 0 && (
        <Section
          title={t("models.providers.add")}
          description={targets.length === 0 ? description : undefined}
        >
          <div className="grid grid-cols-[repeat(auto-fill,minmax(10.5rem,1fr))] gap-2">
            {addable.map((definition) => (
              <button
                key={definition.slug}
                type="button"
                onClick={() =>
                  onOpen({
                    definition,
                    connectionId: hasConnections(definition) ? crypto.randomUUID() : undefined,
                  })
                }
                className="flex items-center gap-2.5 rounded-lg border border-line bg-surface px-3 py-2 text-left font-medium transition-colors hover:bg-fill"
              >
                <ModelProviderLogo provider={definition.slug} />
                <span className="truncate">
                  {definition.slug === "CUSTOM" ? t("models.custom.title") : DISPLAY_NAMES[definition.slug]}
                </span>
              </button>
            ))}
          </div>
        </Section>
      )}
      {capability === "CHAT" && targets[0] && <ModelPurposes carrier={targets[0]} />}
    </div>
  );
}

/**
 * Records and showConflict are left out because the page supplies both to the context itself, from
 * providers and from its own state.
 */
interface ProductModelProvidersPageProps extends Omit<ModelScreen, "records" | "showConflict"> {
  /** Undefined while loading. */
  readonly providers: Records | undefined;
  /** What the user came for. */
  readonly initialCapability?: ScreenCapability | undefined;
  /**
   * Shown only while there are no providers; once they are there, the page keeps showing them.
   */
  readonly errorMessage?: string | undefined;
  readonly onRetry: () => void;
  /** After the first save of a connection. */
  readonly onConnected?: () => void;
}

export function ProductModelProvidersPage({
  providers,
  initialCapability = "CHAT",
  errorMessage,
  onRetry,
  onConnected,
  prices,
  actions,
  loadMembers,
  openWorker,
}: ProductModelProvidersPageProps) {
  const t = useTranslate();
  // Read on the first render only; a later change of the prop doesn't move the user to another
  // tab.
  const [capability, setCapability] = useState(initialCapability);
  const [form, setForm] = useState<OpenForm>();
  // Set from below through the context's showConflict, and cleared when the dialog closes.
  const [conflict, setConflict] = useState<PendingConflict>();
  const frame = { title: t("settings.aiModels"), description: t("models.description") };
  // Has to stay below the hooks, which must run in the same order on every render, loading or not.
  if (!providers) {
    return (
      <ProductSettingsPanel {...frame}>
        {errorMessage ? <ErrorState message={errorMessage} onRetry={onRetry} /> : <LoadingState />}
      </ProductSettingsPanel>
    );
  }
  // A count of zero becomes undefined, so that an empty tab is given no number.
  const tabs = SCREEN_CAPABILITIES.map((value) => ({
    value,
    label: t(`models.capability.${value}`),
    count: savedTargets(providers, value).length || undefined,
  }));
  // Without a form this picks ProviderSheet, but nothing is rendered then.
  const FormSheet = form?.definition.capability === "SPEECH" ? SpeechSheet : ProviderSheet;
  // The sheet's target is put together again on every render. Its hasDefault is true only if a
  // record of the same capability is both marked as default and enabled, so a disabled default
  // doesn't count.
  return (
    <ModelScreenContext
      value={{ records: providers, prices, actions, loadMembers, openWorker, showConflict: setConflict }}
    >
      <ProductSettingsPanel {...frame}>
        <Summary records={providers} />
        <Tabs
          aria-label={t("models.summary.capabilities")}
          className="shrink-0 grow-0"
          listClassName="px-0"
          tabs={tabs}
          value={capability}
          onValueChange={setCapability}
        >
          <CapabilityPanel records={providers} capability={capability} onOpen={setForm} />
        </Tabs>
      </ProductSettingsPanel>
      {form && (
        <FormSheet
          target={{
            ...form,
            record: recordOf(providers, form.definition),
            hasDefault: providers.some(
              (record) =>
                record.capability === form.definition.capability && record.isDefault && record.enabled,
            ),
          }}
          onClose={() => setForm(undefined)}
          onConnected={() => {
            // Whoever is led away now would be asked about a form that is still there.
            flushSync(() => setForm(undefined));
            // The sheet has already been removed at this point; a plain state update would be
            // applied only after this handler had returned.
            onConnected?.();
          }}
        />
      )}
      {conflict && <ReferenceConflictDialog pending={conflict} onClose={() => setConflict(undefined)} />}
    </ModelScreenContext>
  );
}
