/*
 * Settings panels for connections to outside services: GitHub, Lark messaging and the sources of
 * organization sync. They share one row that shows a configured or not configured badge and, where
 * an action is possible, a button for it. The panels hold no state: values come in as props, and
 * clicks go out through the caller's mutations and callbacks.
 */
import type { OrganizationSyncSource } from "@corvane/client-sdk/productSettings/organizationSync.ts";
import type {
  WorkspaceFeatures,
  WorkspaceFeaturesInput,
} from "@corvane/client-sdk/productSettings/workspaceSettings.ts";
import { Button } from "../../components/buttons/Button.tsx";
import { Badge } from "../../components/feedback/Badge.tsx";
import { Switch } from "../../components/forms/Switch.tsx";
import { SettingsRow, SettingsSection } from "../../components/layout/Settings.tsx";
import type { Mutation } from "../../data/useMutation.ts";
import { useFormat, useTranslate } from "../../i18n/useTranslate.ts";

/**
 * Each entry holds the feature's key, its label and its description. The key is used both to read
 * the switch from `features` and to name the change, so it must match a boolean field there; `as
 * const` lets the compiler check that.
 */
const GITHUB_FEATURES = [
  ["pullRequestSidebar", "settings.github.prSidebar", "settings.github.prSidebarDescription"],
  ["coauthoredByTrailer", "settings.github.coauthorLabel", "settings.github.coauthorDescription"],
  ["automaticPullRequestLink", "settings.github.autoLink", "settings.github.autoLinkDescription"],
] as const;

interface ConnectionRowProps {
  readonly label: string;
  readonly description: string;
  readonly configured: boolean;
  readonly action: string;
  readonly busy: boolean;
  /**
   * Keeps the button visible but unusable, unlike a missing `onAction`, which removes it.
   */
  readonly disabled?: boolean;
  /** Without it, the platform's operator has to set something up first. */
  readonly onAction: (() => void) | undefined;
}

/**
 * The badge and the button are independent: a row can be configured and still offer an action, as
 * GitHub does with "manage".
 */
function ConnectionRow({
  label,
  description,
  configured,
  action,
  busy,
  disabled,
  onAction,
}: ConnectionRowProps) {
  const t = useTranslate();
  return (
    <SettingsRow label={label} description={description}>
      <Badge dot tone={configured ? "success" : "neutral"}>
        {t(configured ? "settings.connection.configured" : "settings.connection.notConfigured")}
      </Badge>
      {onAction && (
        <Button busy={busy} disabled={disabled} onClick={onAction}>
          {action}
        </Button>
      )}
    </SettingsRow>
  );
}

interface ProductSettingsGithubPanelProps {
  readonly features: WorkspaceFeatures;
  readonly workItemPrefix: string;
  readonly canManage: boolean;
  readonly connect: Mutation;
  /**
   * Receives only the switch that was moved, for example `{ githubEnabled: false }`, so the
   * receiver has to merge it with the other settings.
   */
  readonly onChange: (change: Partial<WorkspaceFeaturesInput>) => void;
  readonly onManageRepositories: () => void;
}

export function ProductSettingsGithubPanel(props: ProductSettingsGithubPanelProps) {
  const { features, workItemPrefix, canManage, connect, onChange } = props;
  // When the field is absent the app counts as available, so only an explicit `false` brings up
  // the setup text and takes the connect button away.
  const { githubEnabled, githubConfigured, githubAvailable = true } = features;
  // Without an app there is nothing that these settings could change.
  const disabled = !canManage || !githubAvailable;
  const t = useTranslate();
  // Two conditions act differently on the connection row. Without the right to manage, the button
  // is there but disabled; without an available app there is no button, and the description tells
  // of the setup instead. The button that opens the repositories depends on neither, as it changes
  // no setting. The feature switches follow `disabled` alone, so they can still be set while
  // `githubEnabled` is off.
  return (
    <>
      <SettingsSection
        title={t("settings.github.connection")}
        description={canManage ? undefined : t("settings.general.readonly")}
      >
        <SettingsRow
          label={t("settings.github.enable")}
          description={t(
            githubEnabled ? "settings.github.enabledDescription" : "settings.github.disabledDescription",
          )}
        >
          <Switch
            disabled={disabled}
            checked={githubEnabled}
            onCheckedChange={(checked) => onChange({ githubEnabled: checked })}
          />
        </SettingsRow>
        <ConnectionRow
          label={t("settings.github.appName")}
          description={
            githubAvailable
              ? t("settings.github.appDescription", { prefix: workItemPrefix })
              : t("settings.github.setup")
          }
          configured={githubConfigured}
          action={t(githubConfigured ? "settings.github.manage" : "settings.github.connect")}
          busy={connect.isPending}
          disabled={disabled}
          onAction={githubAvailable ? () => connect.mutate() : undefined}
        />
        <SettingsRow
          label={t("settings.repositories.title")}
          description={t("settings.github.repositoriesManagedElsewhere")}
        >
          <Button onClick={props.onManageRepositories}>{t("common.open")}</Button>
        </SettingsRow>
      </SettingsSection>
      <SettingsSection title={t("settings.github.features")}>
        {GITHUB_FEATURES.map(([id, label, description]) => (
          <SettingsRow key={id} label={t(label)} description={t(description)}>
            <Switch
              disabled={disabled}
              checked={features[id]}
              onCheckedChange={(checked) => onChange({ [id]: checked })}
            />
          </SettingsRow>
        ))}
      </SettingsSection>
    </>
  );
}

/**
 * Here `available` stands for both things at once: it turns the badge to configured and offers the
 * install button. When it is false the row shows the setup text without a button.
 */
export function ProductSettingsIntegrationPanel({
  available,
  install,
}: {
  readonly available: boolean;
  readonly install: Mutation;
}) {
  const t = useTranslate();
  return (
    <SettingsSection
      title={t("settings.integrations.messaging")}
      description={t("settings.integrations.larkDescription")}
    >
      <ConnectionRow
        label={t("settings.integrations.lark")}
        description={t(available ? "settings.integrations.larkReady" : "settings.integrations.larkSetup")}
        configured={available}
        action={t("settings.integrations.installLark")}
        busy={install.isPending}
        onAction={available ? () => install.mutate() : undefined}
      />
    </SettingsSection>
  );
}

interface OrganizationSyncSettingsPanelProps {
  readonly sources: readonly OrganizationSyncSource[];
  /**
   * Takes the provider as its input, which is how one mutation can serve every row.
   */
  readonly run: Mutation<OrganizationSyncSource["provider"]>;
}

/**
 * One row for each source. A provider that isn't configured has no run button but still shows when
 * it was last synced, or that it never was. Busy is looked up by provider among the pending
 * inputs, so a running sync marks its own row and leaves the others usable.
 */
export function OrganizationSyncSettingsPanel({ sources, run }: OrganizationSyncSettingsPanelProps) {
  const t = useTranslate();
  const format = useFormat();
  return (
    <SettingsSection title={t("settings.orgSync.sources")}>
      {sources.map(({ provider, configured, lastSyncedAt }) => (
        <ConnectionRow
          key={provider}
          label={t(`settings.orgSync.${provider}`)}
          description={
            lastSyncedAt
              ? t("settings.orgSync.last", { time: format.dateTime(lastSyncedAt) })
              : t("settings.orgSync.never")
          }
          configured={configured}
          action={t("settings.orgSync.run")}
          busy={run.pendingInputs.includes(provider)}
          onAction={configured ? () => run.mutate(provider) : undefined}
        />
      ))}
    </SettingsSection>
  );
}
