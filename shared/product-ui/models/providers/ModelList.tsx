/*
 * Lists the models of one saved provider or connection, with search, and lets the user enable,
 * price, tune, add, remove or synchronize them. Every change works on the saved record through the
 * screen's actions, which is why most controls are off while the surrounding form is locked. The
 * sets and the default shown in the rows are derived anew from the record on each render. The
 * state held here is the search text and the one open dialog, so opening a dialog replaces any
 * other.
 */
import { plainModelName } from "@corvane/client-sdk/modelProviders/customConnections.ts";
import CircleDollarSign from "lucide-react/icons/circle-dollar-sign";
import Plus from "lucide-react/icons/plus";
import RefreshCw from "lucide-react/icons/refresh-cw";
import SlidersHorizontal from "lucide-react/icons/sliders-horizontal";
import Trash2 from "lucide-react/icons/trash-2";
import { useState } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { Alert } from "../../components/feedback/Alert.tsx";
import { Badge } from "../../components/feedback/Badge.tsx";
import { EmptyState } from "../../components/feedback/EmptyState.tsx";
import { productToast } from "../../components/feedback/ProductToaster.tsx";
import { SearchField } from "../../components/forms/SearchField.tsx";
import { Switch } from "../../components/forms/Switch.tsx";
import { VirtualList } from "../../components/lists/VirtualList.tsx";
import { ActionMenu } from "../../components/overlays/ActionMenu.tsx";
import { DropdownMenuItem } from "../../components/overlays/DropdownMenu.tsx";
import { useConfirm } from "../../components/overlays/useConfirm.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { draftOf, providerFields, toFormData, type ProviderTarget } from "../forms.ts";
import { listSetting, modelsOf, type ModelEntry } from "../records.ts";
import { useModelAction, useModelScreen, usePricing } from "../screenContext.ts";
import { ModelPricingStatusBadge } from "../status.tsx";
import { ModelUsagePermissionButton } from "../usage/ModelUsagePermission.tsx";
import { AddModelDialog, ModelRuntimeDialog, PricingDialog } from "./modelDialogs.tsx";

/**
 * Adding needs no model, while the other dialogs work on one. "pricingToEnable" is the pricing
 * dialog opened because someone tried to enable a model without a price.
 */
type OpenDialog =
  | { readonly kind: "add" }
  | { readonly kind: "runtime" | "pricing" | "pricingToEnable"; readonly model: ModelEntry };

interface ModelListProps {
  readonly target: ProviderTarget;
  /** The form has unsaved edits, or is being saved. */
  readonly locked: boolean;
  /**
   * Called when a synchronization is asked for while locked. The sheet answers by showing its
   * settings.
   */
  readonly onUnsaved: () => void;
}

export function ModelList({ target, locked, onUnsaved }: ModelListProps) {
  const t = useTranslate();
  const confirm = useConfirm();
  const { actions } = useModelScreen();
  const sync = useModelAction("models.toast.syncUnavailable");
  const change = useModelAction();
  const [query, setQuery] = useState("");
  const [dialog, setDialog] = useState<OpenDialog>();
  // All hooks stand above the return for a missing record, because React needs them to run in the
  // same order on every render.
  const pricingOf = usePricing(target.record);
  const {
    definition: { slug: provider, capability },
    record,
    connectionId,
  } = target;
  // Without a record there is nothing saved to list, and the code below may count on one.
  if (!record) return undefined;

  const isCustom = connectionId !== undefined;
  const isPriced = capability === "CHAT";
  // Both sets hold full model names, so they are checked against model.name and not against the
  // plain name.
  const disabled = new Set(listSetting(record, "disabledModels"));
  const seeing = new Set(listSetting(record, "visionModels"));
  // This is a plain model name, without its connection, so the rows reduce their own names with
  // plainModelName before comparing. For a visual provider it is the image model.
  const defaultModel = draftOf(target).modelId;
  // Keeps one connection's models. For a whole provider both sides are undefined. The full list is
  // kept beside the filtered one, because the delete entry depends on the real number of models.
  const all = modelsOf(record).filter(({ connection }) => connection?.id === connectionId);
  // Matches the plain name as well as the label, ignoring case and surrounding spaces. An empty
  // search matches everything.
  const models = all.filter(({ name, label }) =>
    `${plainModelName(name)} ${label}`.toLowerCase().includes(query.trim().toLowerCase()),
  );
  const close = () => setDialog(undefined);

  // The button stays active while the form is locked, so that a click can explain why nothing is
  // synchronized: it leads back to the form and warns. The toast's id is fixed for each provider
  // and connection.
  function synchronize() {
    if (!locked)
      return sync.run(
        actions.syncAction,
        toFormData({ provider, capability, customConnectionId: connectionId }),
      );
    onUnsaved();
    productToast.warning(t("models.toast.unsaved"), {
      id: `model-provider-sync-unsaved:${provider}:${connectionId ?? ""}`,
    });
  }

  // Sends the single model's state and not the full configuration, together with the version of
  // the record on screen.
  function setEnabled(model: ModelEntry, enabled: boolean) {
    // A chat model can't be switched on from here without a price, so the pricing dialog opens in
    // place of the request. Switching off needs no price and goes straight through.
    if (isPriced && enabled && !pricingOf(model.name)) return setDialog({ kind: "pricingToEnable", model });
    // TypeScript doesn't carry the narrowing of record into a hoisted function declaration, hence
    // the optional access. The arrow function for the rows keeps it.
    change.run(
      actions.modelToggleAction,
      toFormData({ capability, provider, version: record?.version, model: model.name, enabled }),
    );
  }

  async function remove({ name, label }: ModelEntry) {
    if (
      !(await confirm({
        title: t("models.delete.title", { name: label }),
        confirmLabel: t("common.delete"),
        dangerous: true,
      }))
    )
      return;
    // The same DELETE operation removes a whole connection when it is sent without customModelId,
    // so that field must not be lost here.
    change.run(
      actions.action,
      toFormData({
        ...providerFields(target),
        customConnectionOperation: "DELETE",
        customModelId: plainModelName(name),
      }),
    );
  }

  // Draws one model. The fixed height of h-10, which is 40 pixels at the default root size, agrees
  // with the estimatedHeight given to the list below, so change both together. Delete is offered
  // only for a connection that has more than one model, counted without the search, so its last
  // model can't be removed here.
  const row = (model: ModelEntry) => (
    <div role="group" aria-label={model.label} className="flex h-10 items-center gap-2 border-b border-line">
      <span title={plainModelName(model.name)} className="truncate">
        {model.label}
      </span>
      {plainModelName(model.name) === defaultModel && <Badge tone="accent">{t("models.default")}</Badge>}
      {seeing.has(model.name) && <Badge>{t("models.list.vision")}</Badge>}
      <span className="grow" />
      {isPriced && <ModelPricingStatusBadge pricing={pricingOf(model.name)} />}
      <ModelUsagePermissionButton
        provider={provider}
        capability={capability}
        model={model.name}
        name={model.label}
        settings={record.settings}
        connectionName={model.connection?.name}
      />
      <Switch
        size="compact"
        aria-label={t("models.action.enable", { name: model.label })}
        disabled={locked}
        checked={!disabled.has(model.name)}
        onCheckedChange={(enabled) => setEnabled(model, enabled)}
      />
      {isPriced && (
        <ActionMenu name={model.label} disabled={locked}>
          <DropdownMenuItem icon={SlidersHorizontal} onSelect={() => setDialog({ kind: "runtime", model })}>
            {t("models.runtime.title")}
          </DropdownMenuItem>
          <DropdownMenuItem icon={CircleDollarSign} onSelect={() => setDialog({ kind: "pricing", model })}>
            {t("models.pricing.title")}
          </DropdownMenuItem>
          {isCustom && all.length > 1 && (
            <DropdownMenuItem dangerous icon={Trash2} onSelect={() => void remove(model)}>
              {t("common.delete")}
            </DropdownMenuItem>
          )}
        </ActionMenu>
      )}
    </div>
  );

  // Adding is offered for connections alone, and synchronizing for all but visual and moderation
  // providers. The empty state stands both for a search without matches and for a list without
  // models. The dialogs are mounted only while open, so each one starts afresh.
  return (
    <>
      <div className="mb-2 flex shrink-0 gap-2">
        <SearchField
          what={t("models.list.title")}
          className="mr-auto"
          value={query}
          onValueChange={setQuery}
        />
        {isCustom && (
          <Button icon={Plus} disabled={locked} onClick={() => setDialog({ kind: "add" })}>
            {t("models.custom.addModel")}
          </Button>
        )}
        {capability !== "VISUAL" && capability !== "MODERATION" && (
          <Button icon={RefreshCw} busy={sync.busy} onClick={synchronize}>
            {t("models.action.sync")}
          </Button>
        )}
      </div>
      {locked && (
        <Alert tone="warning" className="mb-2">
          {t("models.toast.unsaved")}
        </Alert>
      )}
      {models.length === 0 ? (
        <EmptyState title={t("common.noResults")} />
      ) : (
        <VirtualList
          aria-label={t("models.list.title")}
          className="min-h-0 grow"
          estimatedHeight={40}
          items={models}
          itemKey={({ name }) => name}
        >
          {row}
        </VirtualList>
      )}
      {dialog?.kind === "add" && <AddModelDialog target={target} onClose={close} />}
      {dialog?.kind === "runtime" && (
        <ModelRuntimeDialog target={target} model={dialog.model} onClose={close} />
      )}
      {(dialog?.kind === "pricing" || dialog?.kind === "pricingToEnable") && (
        <PricingDialog
          target={target}
          model={dialog.model}
          enable={dialog.kind === "pricingToEnable"}
          onClose={close}
        />
      )}
    </>
  );
}
