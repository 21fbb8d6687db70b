/*
 * Shows one configured provider or connection as a row with its models, state, switch and menu.
 * What the row displays is derived from the target on each render, and no copy of it is kept here.
 * Changes go out as form data through the screen's actions. A whole provider has a toggle action
 * of its own, while a connection is changed by saving the provider's full configuration with one
 * field replaced.
 */
import { DISPLAY_NAMES } from "@corvane/client-sdk/modelProviders/catalog.ts";
import Pencil from "lucide-react/icons/pencil";
import Trash2 from "lucide-react/icons/trash-2";
import { Badge } from "../../components/feedback/Badge.tsx";
import { Switch } from "../../components/forms/Switch.tsx";
import { ActionMenu } from "../../components/overlays/ActionMenu.tsx";
import { DropdownMenuItem } from "../../components/overlays/DropdownMenu.tsx";
import { useConfirm } from "../../components/overlays/useConfirm.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";
import {
  connectionOf,
  draftOf,
  isDefaultTarget,
  providerFields,
  toFormData,
  type ProviderTarget,
} from "../forms.ts";
import { ProviderRow } from "../ProviderRow.tsx";
import { connectionsOf, enabledModels } from "../records.ts";
import { useModelAction, useModelScreen, usePricing } from "../screenContext.ts";
import { ModelPricingStatusBadge, ProviderConfigurationStatus } from "../status.tsx";

/**
 * A connection that isn't saved yet has no name to show, so it gets the title of the custom
 * provider.
 */
export function useProviderName(target: ProviderTarget): string {
  const t = useTranslate();
  const { slug } = target.definition;
  return connectionOf(target)?.name ?? (slug === "CUSTOM" ? t("models.custom.title") : DISPLAY_NAMES[slug]);
}

/** Whether the cost of work leaves out one of its models. */
function useLacksPrice({ record, connectionId, definition }: ProviderTarget): boolean {
  // Called before the early return because React needs the same hooks in the same order on every
  // render.
  const pricingOf = usePricing(record);
  if (!record || definition.capability !== "CHAT") return false;
  // For a whole provider connectionId is undefined, which matches the models that belong to no
  // connection.
  return enabledModels([record], "CHAT").some(
    ({ connection, name }) => connection?.id === connectionId && !pricingOf(name),
  );
}

export function ConfiguredProvider({
  target,
  onOpen,
}: {
  readonly target: ProviderTarget;
  readonly onOpen: () => void;
}) {
  const t = useTranslate();
  const confirm = useConfirm();
  const { actions } = useModelScreen();
  // Separate actions, so a running toggle marks the switch as busy and a running deletion marks
  // the menu, each without the other.
  const toggle = useModelAction();
  const deletion = useModelAction();
  const name = useProviderName(target);
  const lacksPrice = useLacksPrice(target);
  const {
    definition: { slug: provider, capability },
    record,
  } = target;
  const connection = connectionOf(target);
  // Without edits the draft is the stored state. For a visual provider it gives both the image and
  // the video model, and the description drops whichever is empty.
  const { modelId, videoModelId } = draftOf(target);
  const { length: count } = connection?.models ?? record?.models ?? [];

  function setEnabled(enabled: boolean) {
    // The version isn't sent here, unlike in the full save that a connection needs. In that save
    // customConnectionEnabled has to follow the spread, because providerFields already sets it to
    // the stored value.
    if (!connection) return toggle.run(actions.toggleAction, toFormData({ provider, capability, enabled }));
    toggle.run(actions.action, toFormData({ ...providerFields(target), customConnectionEnabled: enabled }), {
      successMessage: t(enabled ? "models.custom.connectionEnabled" : "models.custom.connectionDisabled", {
        name,
      }),
    });
  }

  // Runs after the check has succeeded and asks the user before anything is deleted.
  async function confirmDeletion() {
    const texts = {
      title: t("models.delete.title", { name }),
      description: t("models.delete.description"),
      confirmLabel: t("common.delete"),
    };
    if (!(await confirm({ ...texts, dangerous: true }))) return;
    // The last connection takes the provider with it.
    if (connectionsOf(record).length <= 1)
      return deletion.run(actions.deleteAction, toFormData({ provider, capability }));
    // Other connections remain, so this is a save of the provider that names the connection to
    // remove. Its id comes from providerFields.
    deletion.run(
      actions.action,
      toFormData({ ...providerFields(target), customConnectionOperation: "DELETE" }),
      {
        successMessage: t("models.notice.providerDeleted"),
      },
    );
  }

  // Deletion takes three steps: the delete action is called with checkOnly, the user confirms, and
  // then the real request goes out. If the check fails, the question is never asked.
  const checkDeletion = () =>
    deletion.run(
      actions.deleteAction,
      toFormData({ provider, capability, checkOnly: true, connectionId: connection?.id }),
      {
        // The callback doesn't wait for the answer to the question, so void marks the promise as
        // deliberately not awaited.
        onSuccess: () => void confirmDeletion(),
      },
    );

  // The switch is on only if the provider is enabled and the connection isn't disabled. A whole
  // provider has no connection, so there the second condition holds by itself.
  return (
    <ProviderRow
      provider={provider}
      logo={connection?.logo}
      name={name}
      description={[modelId, videoModelId, t("models.list.count", { count })].filter(Boolean).join(" · ")}
      onOpen={onOpen}
      badges={
        <>
          {isDefaultTarget(target) && <Badge tone="accent">{t("models.default")}</Badge>}
          {lacksPrice && <ModelPricingStatusBadge pricing={undefined} />}
          <ProviderConfigurationStatus saved configured={count > 0} />
        </>
      }
    >
      <Switch
        aria-label={t("models.action.enable", { name })}
        aria-busy={toggle.busy}
        checked={record?.enabled === true && connection?.enabled !== false}
        onCheckedChange={setEnabled}
      />
      <ActionMenu name={name} busy={deletion.busy}>
        <DropdownMenuItem icon={Pencil} onSelect={onOpen}>
          {t("common.edit")}
        </DropdownMenuItem>
        <DropdownMenuItem dangerous icon={Trash2} onSelect={checkDeletion}>
          {t("common.delete")}
        </DropdownMenuItem>
      </ActionMenu>
    </ProviderRow>
  );
}
