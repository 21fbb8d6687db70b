/*
 * Shows the general settings of the current workspace, with a danger zone below them for leaving
 * or deleting it. The member's role and the number of owners decide which rows appear and which
 * are enabled. Saving, leaving and deleting each get a new signed-in state from the bridge and
 * pass it to updateAuth, which is how the shell learns of the change.
 */
import {
  canManageWorkspace,
  workspaceLifecycleCapabilities,
} from "@corvane/client-sdk/identity/workspaceRules.ts";
import { productToast } from "@corvane/product-ui/components/feedback/ProductToaster.tsx";
import { SettingsSection } from "@corvane/product-ui/components/layout/Settings.tsx";
import { useTranslate } from "@corvane/product-ui/i18n/useTranslate.ts";
import { ProductSettingsDangerRow } from "@corvane/product-ui/productSettings/ProductSettingsDangerRow.tsx";
import { ProductSettingsPanel } from "@corvane/product-ui/productSettings/ProductSettingsPanel.tsx";
import { ProductSettingsWorkspacePanel } from "@corvane/product-ui/productSettings/workspace/ProductSettingsWorkspacePanel.tsx";
import { desktopWorkspaceAvatarUrl } from "../../app/avatarUrls.ts";
import { useBridge, useWorkspace } from "../../data/pageContext.ts";
import { useShell } from "../../shell/context.ts";
import { loadWorkspace } from "../../workspace/loadWorkspace.ts";
import { useOwnerCount } from "../../workspace/useOwnerCount.ts";

export function GeneralSettingsSection() {
  const t = useTranslate();
  const { identity, memberships } = useBridge();
  const { updateAuth } = useShell();
  const workspace = useWorkspace();
  const { id, name, role, avatar } = workspace;
  // The show flags decide whether a row appears, the can flags whether it is enabled. A member who
  // may see "leave" but not use it gets a disabled row, and isLastOwner picks the text that
  // explains it.
  const { showLeave, canLeave, showDelete, canDelete, isLastOwner } = workspaceLifecycleCapabilities(
    role,
    useOwnerCount(memberships, workspace),
  );

  // A call that resolves doesn't prove that the workspace is gone, so the returned state decides
  // whether success is reported. If the call rejects, neither the state nor the notice is touched,
  // and the error goes to the row that called onConfirm.
  async function deleteWorkspace() {
    const next = await identity.deleteWorkspace(id);
    // Comes before the check, so the shell gets the new state whether or not the workspace is
    // still listed.
    updateAuth(next);
    // Whoever goes on with a recording there keeps the workspace.
    if (next.authenticated && next.workspaces.some((each) => each.id === id)) return;
    // Also reached when the returned state is signed out, as there is then no workspace list to
    // search.
    productToast.success(t("settings.notice.workspaceDeleted"));
  }
  return (
    <ProductSettingsPanel title={t("settings.general")} description={t("settings.general.description")}>
      <ProductSettingsWorkspacePanel
        workspace={workspace}
        iconUrl={avatar && desktopWorkspaceAvatarUrl(id, avatar)}
        canManage={canManageWorkspace(role)}
        onSave={async (input, seen) => updateAuth(await identity.updateWorkspace(id, input, seen))}
        onLoad={() => loadWorkspace(identity, id, updateAuth)}
      />
      {(showLeave || showDelete) && (
        <SettingsSection title={t("settings.general.dangerZone")}>
          {showLeave && (
            <ProductSettingsDangerRow
              title={t("settings.general.leave")}
              description={t(
                isLastOwner
                  ? "settings.general.leaveSoleOwnerDescription"
                  : "settings.general.leaveDescription",
              )}
              warning={t("settings.general.leaveConfirm", { name })}
              disabled={!canLeave}
              onConfirm={async () => updateAuth(await identity.leaveWorkspace(id))}
            />
          )}
          {showDelete && (
            <ProductSettingsDangerRow
              title={t("settings.general.delete")}
              description={t("settings.general.deleteDescription")}
              warning={t("settings.general.deleteConfirmName", { name })}
              confirmation={{ label: t("settings.general.deleteInputLabel"), value: name }}
              disabled={!canDelete}
              onConfirm={deleteWorkspace}
            />
          )}
        </SettingsSection>
      )}
    </ProductSettingsPanel>
  );
}
