import { canCreateWorkspace, generateWorkspacePrefix } from "@corvane/client-sdk/identity/workspaceRules.ts";
import { createTranslator, type Locale } from "@corvane/localization";
import { productToast } from "@corvane/product-ui/components/ProductToaster.tsx";
import { FullWindow } from "@corvane/product-ui/start/FullWindow.tsx";
import { ProductWorkspaceCreatePage } from "@corvane/product-ui/workspace/ProductWorkspaceCreatePage.tsx";
import { ProductWorkspaceSelectPage } from "@corvane/product-ui/workspace/ProductWorkspaceSelectPage.tsx";
import { useEffect, useMemo, useState } from "react";
import type { DesktopBridgeApi } from "../../bridge/api.ts";
import {
  currentWorkspace,
  type DesktopAuthState,
  type SignedInState,
} from "../../shared/identity/authState.ts";
import { PersonalInvitationsOverlay } from "../invitations/PersonalInvitationsOverlay.tsx";
import { workspaceEntry } from "./workspaceEntries.ts";
import { workspaceError } from "./workspaceError.ts";
import { WorkspaceSettingsView } from "./WorkspaceSettingsView.tsx";

interface WorkspaceOverlayProps {
  readonly controller: DesktopBridgeApi["identity"];
  readonly membershipController: DesktopBridgeApi["memberships"];
  readonly initialMode?: "select" | "create";
  readonly locale: Locale;
  readonly state: SignedInState;
  readonly onState: (state: DesktopAuthState) => void;
  /** Gets the state after a workspace was made and is the current one. */
  readonly onWorkspaceCreated: (state: DesktopAuthState) => void;
  /** Absent as long as there is nothing behind it. */
  readonly onClose?: (() => void) | undefined;
}

/** The shell below has a toaster too, and each toast should be seen once. */
const TOASTER = "workspaces";

/** Where the user chooses a workspace, makes one, or changes the current one. */
export function WorkspaceOverlay({
  controller,
  membershipController,
  initialMode = "select",
  locale,
  state,
  onState,
  onWorkspaceCreated,
  onClose,
}: WorkspaceOverlayProps) {
  const t = useMemo(() => createTranslator(locale), [locale]);
  const { workspaces, displayName } = state;
  const current = currentWorkspace(state);
  const role = (current ?? workspaces[0])?.role;
  const firstWorkspace = workspaces.length === 0 && state.canCreateFirstWorkspace === true;
  const mayCreate = firstWorkspace || (role !== undefined && canCreateWorkspace(role));
  const [creating, setCreating] = useState(mayCreate && initialMode === "create");
  const [editing, setEditing] = useState(false);
  const [busy, setBusy] = useState(false);

  useEffect(() => {
    const leave = ({ key, isComposing }: KeyboardEvent) => {
      // What is being typed in the settings isn't given up so easily.
      if (key !== "Escape" || isComposing || busy || editing) return;
      if (creating) setCreating(false);
      else onClose?.();
    };
    addEventListener("keydown", leave);
    return () => removeEventListener("keydown", leave);
  }, [busy, creating, editing, onClose]);

  const attempt = async (action: () => Promise<void>, describe: (failure: unknown) => string) => {
    setBusy(true);
    try {
      await action();
    } catch (failure) {
      productToast.error(describe(failure), { toasterId: TOASTER });
    }
    setBusy(false);
  };
  const select = (workspaceId: string) =>
    attempt(
      async () => {
        onState(await controller.selectWorkspace(workspaceId));
        onClose?.();
      },
      () => t("desktop.workspace.switchFailed"),
    );
  const logout = () =>
    attempt(
      async () => onState(await controller.logout()),
      (failure) => workspaceError(failure, t),
    );
  const create = async ({ name, slug }: { readonly name: string; readonly slug: string }) => {
    if (!mayCreate) return;
    const workItemPrefix = generateWorkspacePrefix(slug);
    const next = await controller.createWorkspace({ name, slug, workItemPrefix });
    const created = next.authenticated && next.currentWorkspaceId !== undefined;
    (created ? onWorkspaceCreated : onState)(next);
  };

  if (workspaces.length === 0 && !firstWorkspace) {
    return (
      <PersonalInvitationsOverlay
        controller={controller}
        locale={locale}
        onState={onState}
        onDone={onClose ?? stay}
      />
    );
  }
  if (firstWorkspace || (mayCreate && creating)) {
    return (
      <FullWindow locale={locale} toasterId={TOASTER}>
        <ProductWorkspaceCreatePage
          firstWorkspace={workspaces.length === 0}
          displayName={displayName}
          onBack={workspaces.length > 0 ? () => setCreating(false) : undefined}
          onCreate={create}
          resolveError={(failure) => workspaceError(failure, t)}
          onLogout={() => void logout()}
          translate={t}
        />
      </FullWindow>
    );
  }
  return (
    <FullWindow locale={locale} toasterId={TOASTER}>
      {editing && current ? (
        <WorkspaceSettingsView
          key={current.id}
          controller={controller}
          membershipController={membershipController}
          displayName={displayName}
          workspace={current}
          onState={onState}
          onBack={() => setEditing(false)}
          onClose={onClose}
          loggingOut={busy}
          onLogout={() => void logout()}
          translate={t}
        />
      ) : (
        <ProductWorkspaceSelectPage
          workspaces={workspaces.map((workspace) => workspaceEntry(workspace, t))}
          currentWorkspaceId={current?.id}
          displayName={displayName}
          busy={busy}
          onSelect={(workspaceId) => void select(workspaceId)}
          onCreate={mayCreate ? () => setCreating(true) : undefined}
          onManage={current && (() => setEditing(true))}
          onClose={onClose}
          onLogout={() => void logout()}
          translate={t}
        />
      )}
    </FullWindow>
  );
}

/** Nobody leaves a window with nothing behind it. */
const stay = () => undefined;
