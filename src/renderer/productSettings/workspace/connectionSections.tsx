/*
 * Connects the shared panels for repositories, GitHub, integrations and organization sync to the
 * bridge. Each section loads its data with a query, passes its actions to the panel as mutations
 * or automatic saves, and leaves the display to the panel. Repositories and features are read
 * again when the workspace reports an event about them, organization sync after a run.
 */
import { canManageWorkspace } from "@corvane/client-sdk/identity/workspaceRules.ts";
import type {
  OrganizationSyncResults,
  OrganizationSyncSource,
} from "@corvane/client-sdk/productSettings/organizationSync.ts";
import { settingsTabRoute } from "@corvane/client-sdk/productSettings/tabs.ts";
import type { WorkspaceFeaturesInput } from "@corvane/client-sdk/productSettings/workspaceSettings.ts";
import { useMutation } from "@corvane/product-ui/data/useMutation.ts";
import { useQuery } from "@corvane/product-ui/data/useQuery.ts";
import { useTranslate } from "@corvane/product-ui/i18n/useTranslate.ts";
import { settingsErrors as errors } from "@corvane/product-ui/productSettings/errors.ts";
import {
  ProductSettingsPanel,
  SaveStatus,
  SettingsLoadState,
} from "@corvane/product-ui/productSettings/ProductSettingsPanel.tsx";
import {
  OrganizationSyncSettingsPanel,
  ProductSettingsGithubPanel,
  ProductSettingsIntegrationPanel,
} from "@corvane/product-ui/productSettings/workspace/connectionPanels.tsx";
import { ProductSettingsRepositoriesPanel } from "@corvane/product-ui/productSettings/workspace/ProductSettingsRepositoriesPanel.tsx";
import { useBridge, useWorkspace, useWorkspaceBridge } from "../../data/pageContext.ts";
import { onWorkspaceEvents } from "../../realtime/invalidation.ts";
import { useNavigation } from "../../shell/context.ts";
import { useAutoSave } from "../useAutoSave.ts";

export function RepositoriesSettingsSection() {
  const t = useTranslate();
  const { productSettings } = useBridge();
  const { id, role } = useWorkspace();
  // The query and both mutations share this key, so adding or removing a repository makes the list
  // load again.
  const key = ["productSettings", "repositories"] as const;
  const repositories = useQuery({
    key,
    load: () => productSettings.listRepositories(id),
    invalidateOn: [onWorkspaceEvents(id, ["workspace_repository"])],
  });
  const add = useMutation((url: string) => productSettings.addRepository(id, url), {
    errors,
    inlineError: true,
    invalidates: [key],
    successMessage: t("desktop.settings.repositoryAdded"),
  });
  // Removals may overlap, so a second repository can be removed while the first is still on its
  // way. Adding has no such option.
  const remove = useMutation((repositoryId: string) => productSettings.removeRepository(id, repositoryId), {
    errors,
    concurrent: true,
    invalidates: [key],
    successMessage: t("desktop.settings.repositoryRemoved"),
  });
  return (
    <ProductSettingsRepositoriesPanel
      {...{ repositories, add, remove }}
      canManage={canManageWorkspace(role)}
    />
  );
}

/**
 * The GitHub and integrations tabs both read this record. The whole query is returned, not only
 * its data, because the GitHub tab also writes saved flags back into it.
 */
function useWorkspaceFeatures() {
  const { productSettings } = useBridge();
  const { id } = useWorkspace();
  return useQuery({
    key: ["productSettings", "features"],
    load: () => productSettings.getWorkspaceFeatures(id),
    invalidateOn: [onWorkspaceEvents(id, ["workspace_features"])],
  });
}

export function GithubSettingsSection() {
  const t = useTranslate();
  const { productSettings } = useWorkspaceBridge();
  const { role, workItemPrefix } = useWorkspace();
  const { navigate } = useNavigation();
  const features = useWorkspaceFeatures();
  // The flags are read inside the write, and useAutoSave runs writes one after the other, so each
  // starts from the result of the one before. If githubEnabled is switched off and
  // pullRequestSidebar right after, the second write reads githubEnabled as false and sends both
  // as false.
  const { save, pending, ...status } = useAutoSave(async (change: Partial<WorkspaceFeaturesInput>) => {
    const { githubEnabled, pullRequestSidebar, coauthoredByTrailer, automaticPullRequestLink } =
      await productSettings.getWorkspaceFeatures();
    // Only these four flags are sent. The record holds more, such as larkConfigured, which has no
    // place in the update. The change comes last so that it wins over the values just read.
    const flags = {
      githubEnabled,
      pullRequestSidebar,
      coauthoredByTrailer,
      automaticPullRequestLink,
      ...change,
    };
    // Puts the answer into the query, so the panel has the saved flags without another read.
    features.setData(await productSettings.updateWorkspaceFeatures(flags));
  });
  // Success means only that the authorization was opened, not that an account is connected, and
  // the notice says no more than that.
  const connect = useMutation(() => productSettings.beginGitConnection(), {
    errors,
    successMessage: t("settings.notice.gitAuthorizationOpened"),
  });
  // Pending changes are laid over the stored flags, so a switch moves at once. If its write fails,
  // the stored value shows again.
  return (
    <ProductSettingsPanel
      title={t("settings.github")}
      description={t("settings.github.description")}
      actions={<SaveStatus {...status} />}
    >
      <SettingsLoadState query={features}>
        {(stored) => (
          <ProductSettingsGithubPanel
            features={{ ...stored, ...pending }}
            workItemPrefix={workItemPrefix}
            canManage={canManageWorkspace(role)}
            connect={connect}
            onChange={save}
            onManageRepositories={() => void navigate(settingsTabRoute("repositories"))}
          />
        )}
      </SettingsLoadState>
    </ProductSettingsPanel>
  );
}

export function IntegrationsSettingsSection() {
  const t = useTranslate();
  const { productSettings } = useWorkspaceBridge();
  const features = useWorkspaceFeatures();
  const install = useMutation(() => productSettings.beginMessagingInstallation(), {
    errors,
    successMessage: t("settings.notice.messagingAuthorizationOpened"),
  });
  return (
    <ProductSettingsPanel
      title={t("settings.integrations")}
      description={t("settings.integrations.description")}
    >
      <SettingsLoadState query={features}>
        {({ larkConfigured }) => (
          <ProductSettingsIntegrationPanel available={larkConfigured} install={install} />
        )}
      </SettingsLoadState>
    </ProductSettingsPanel>
  );
}

export function OrganizationSyncSection() {
  const t = useTranslate();
  const { productSettings } = useBridge();
  const { id } = useWorkspace();
  const key = ["productSettings", "organizationSync"] as const;
  const sources = useQuery({
    key,
    // The same bridge method serves several actions, so the cast picks the result that belongs to
    // "status".
    load: async () =>
      (await productSettings.organizationSync(id, { action: "status" })) as OrganizationSyncResults["status"],
  });
  // A run can change who belongs to the workspace, so the memberships are invalidated together
  // with the list of sources.
  const run = useMutation(
    (provider: OrganizationSyncSource["provider"]) =>
      productSettings.organizationSync(id, { action: "run", provider }),
    {
      errors,
      invalidates: [key, ["memberships"]],
      successMessage: t("settings.orgSync.done"),
    },
  );
  return (
    <ProductSettingsPanel title={t("settings.orgSync")} description={t("settings.orgSync.description")}>
      <SettingsLoadState query={sources}>
        {(data) => <OrganizationSyncSettingsPanel sources={data} run={run} />}
      </SettingsLoadState>
    </ProductSettingsPanel>
  );
}
