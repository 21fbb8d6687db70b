/*
 * Picks one full-window screen from the signed-in state: invitations, the notice about a lost
 * workspace, creation, settings or the list. The early returns are ordered, and the first that
 * fits wins. The workspaces themselves are never copied into local state; only the flags for
 * creating, editing and having read the notice live here. Each request goes to `controller`, and
 * the state it answers with goes up through `onState` or `onWorkspaceCreated`, from where it
 * returns as the `state` prop and picks the next screen.
 */
import { canCreateWorkspace, generateWorkspacePrefix } from "@corvane/client-sdk/identity/workspaceRules.ts";
import { productToast } from "@corvane/product-ui/components/feedback/ProductToaster.tsx";
import { isComposing } from "@corvane/product-ui/components/forms/composition.ts";
import { errorMessage } from "@corvane/product-ui/data/errorMessage.ts";
import { useMutation } from "@corvane/product-ui/data/useMutation.ts";
import { useTranslate } from "@corvane/product-ui/i18n/useTranslate.ts";
import { FullWindow } from "@corvane/product-ui/start/FullWindow.tsx";
import { ProductWorkspaceCreatePage } from "@corvane/product-ui/workspace/ProductWorkspaceCreatePage.tsx";
import { ProductWorkspaceLostPage } from "@corvane/product-ui/workspace/ProductWorkspaceLostPage.tsx";
import { ProductWorkspaceSelectPage } from "@corvane/product-ui/workspace/ProductWorkspaceSelectPage.tsx";
import { useEffect, useState } from "react";
import type { DesktopBridgeApi } from "../../bridge/api.ts";
import {
  currentWorkspace,
  type DesktopAuthState,
  type SignedInState,
} from "../../shared/identity/authState.ts";
import { refreshWorkspaces } from "../app/accountSync.ts";
import { PersonalInvitationsOverlay } from "../invitations/PersonalInvitationsOverlay.tsx";
import { workspaceEntry } from "./workspaceEntries.ts";
import { switchErrors, workspaceError } from "./workspaceError.ts";
import { WorkspaceSettingsView } from "./WorkspaceSettingsView.tsx";

/**
 * The caller owns the state. The overlay reports each new one and relies on getting it back as
 * `state`.
 */
interface WorkspaceOverlayProps {
  readonly controller: DesktopBridgeApi["identity"];
  readonly membershipController: DesktopBridgeApi["memberships"];
  readonly initialMode?: "select" | "create";
  readonly state: SignedInState;
  /** The name of the workspace that the user was removed from. */
  readonly lostWorkspace?: string | undefined;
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
  state,
  lostWorkspace,
  onState,
  onWorkspaceCreated,
  onClose,
}: WorkspaceOverlayProps) {
  const t = useTranslate();
  const { workspaces, displayName } = state;
  const current = currentWorkspace(state);
  // Without a current workspace the first one's role decides. It is undefined when there are no
  // workspaces, and then `firstWorkspace` alone can allow creation.
  const role = (current ?? workspaces[0])?.role;
  // A missing flag counts as a no, hence the comparison with `true`.
  const firstWorkspace = workspaces.length === 0 && state.canCreateFirstWorkspace === true;
  const mayCreate = firstWorkspace || (role !== undefined && canCreateWorkspace(role));
  // `initialMode` counts at the first render only. Someone who may not create starts at the list
  // even if "create" was asked for.
  const [creating, setCreating] = useState(mayCreate && initialMode === "create");
  const [editing, setEditing] = useState(false);
  const [isTold, setTold] = useState(false);
  const select = useMutation((workspaceId: string) => controller.selectWorkspace(workspaceId), {
    inlineError: true,
    // The new state goes up before closing, so that what lies behind is told of the chosen
    // workspace first.
    onSuccess(next) {
      onState(next);
      onClose?.();
    },
    // A refused switch can mean that the list is out of date, so it is fetched again as well as
    // the error being shown.
    onError(error) {
      refreshWorkspaces();
      productToast.error(errorMessage(error, switchErrors, t), { toasterId: TOASTER });
    },
  });
  const logout = useMutation(() => controller.logout(), {
    inlineError: true,
    onSuccess: (next) => onState(next),
    onError: (error) => productToast.error(workspaceError(error, t), { toasterId: TOASTER }),
  });
  // Switching and logging out block each other, and Escape too.
  const busy = select.isPending || logout.isPending;

  useEffect(() => {
    const leave = (event: KeyboardEvent) => {
      // What is being typed in the settings isn't given up so easily.
      if (event.key !== "Escape" || isComposing(event) || busy || editing) return;
      // Escape goes back one level at a time: from creation to the list, and from the list out of
      // the overlay.
      if (creating) setCreating(false);
      else onClose?.();
    };
    // The listener closes over the flags in the dependency list, so it is replaced when one of
    // them changes. Otherwise it would act on old values.
    addEventListener("keydown", leave);
    return () => removeEventListener("keydown", leave);
  }, [busy, creating, editing, onClose]);

  const create = async ({ name, slug }: { readonly name: string; readonly slug: string }) => {
    if (!mayCreate) return;
    // The prefix comes from the address and not from the name, so it is in Latin letters even for
    // a Chinese name: "hztd" gives "HZT".
    const workItemPrefix = generateWorkspacePrefix(slug);
    // A failure isn't caught here. It passes to the creation page, which words it with
    // `resolveError`.
    const next = await controller.createWorkspace({ name, slug, workItemPrefix });
    const currentId = next.authenticated ? next.currentWorkspaceId : undefined;
    // Creation counts as done when the current workspace is a different one than before. Going
    // from "design" to "new" calls `onWorkspaceCreated`; an answer that still has "design", or is
    // signed out, is merely passed to `onState`.
    const created = currentId !== undefined && currentId !== state.currentWorkspaceId;
    (created ? onWorkspaceCreated : onState)(next);
  };

  // Someone with no workspace who may not make one can only wait for an invitation. This return
  // has to stay below the hooks, which React needs in the same order on every render.
  if (workspaces.length === 0 && !firstWorkspace) {
    return <PersonalInvitationsOverlay controller={controller} onState={onState} onDone={onClose ?? stay} />;
  }
  // Shown before the creation page, until the user chooses to create. `isTold` then lets the next
  // condition take over.
  if (firstWorkspace && lostWorkspace !== undefined && !isTold) {
    return (
      <FullWindow toasterId={TOASTER}>
        <ProductWorkspaceLostPage
          workspaceName={lostWorkspace}
          displayName={displayName}
          onCreate={() => setTold(true)}
          onLogout={() => logout.mutate()}
          translate={t}
        />
      </FullWindow>
    );
  }
  // A first workspace needs no click on "create". Otherwise both flags must hold, so losing the
  // right while creating leads back to the list.
  if (firstWorkspace || (mayCreate && creating)) {
    return (
      <FullWindow toasterId={TOASTER}>
        <ProductWorkspaceCreatePage
          firstWorkspace={workspaces.length === 0}
          displayName={displayName}
          onBack={workspaces.length > 0 ? () => setCreating(false) : undefined}
          onCreate={create}
          resolveError={(failure) => workspaceError(failure, t)}
          onLogout={() => logout.mutate()}
          translate={t}
        />
      </FullWindow>
    );
  }
  // If the current workspace disappears while its settings are open, the list takes their place.
  return (
    <FullWindow toasterId={TOASTER}>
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
          onLogout={() => logout.mutate()}
          translate={t}
        />
      ) : (
        <ProductWorkspaceSelectPage
          workspaces={workspaces.map((workspace) => workspaceEntry(workspace, t))}
          currentWorkspaceId={current?.id}
          displayName={displayName}
          busy={busy}
          onSelect={select.mutate}
          onCreate={mayCreate ? () => setCreating(true) : undefined}
          onManage={current && (() => setEditing(true))}
          onClose={onClose}
          onLogout={() => logout.mutate()}
          translate={t}
        />
      )}
    </FullWindow>
  );
}

/** Nobody leaves a window with nothing behind it. */
const stay = () => undefined;
