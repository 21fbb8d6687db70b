/*
 * Draws the parts of the shell's rail: the buttons for the main destinations, the workspace
 * switcher and the account menu. They read what they show from the contexts for account,
 * workspace, shell state and registered pages. Choices are handed on to navigation, to the bridge
 * or, for the workspace overlays and signing out, to the frame.
 */
import { canCreateWorkspace } from "@corvane/client-sdk/identity/workspaceRules.ts";
import type { PrimaryDestination } from "@corvane/client-sdk/navigation/routes.ts";
import { DropdownMenuItem } from "@corvane/product-ui/components/overlays/DropdownMenu.tsx";
import { useMutation } from "@corvane/product-ui/data/useMutation.ts";
import { useTranslate } from "@corvane/product-ui/i18n/useTranslate.ts";
import { AccountMenu } from "@corvane/product-ui/shell/AccountMenu.tsx";
import { RailButton } from "@corvane/product-ui/shell/RailButton.tsx";
import { routeIcon } from "@corvane/product-ui/shell/routeIcons.ts";
import { WorkspaceSwitcher } from "@corvane/product-ui/shell/WorkspaceSwitcher.tsx";
import LayoutGrid from "lucide-react/icons/layout-grid";
import Smile from "lucide-react/icons/smile";
import { memo, use } from "react";
import { refreshWorkspaces } from "../app/accountSync.ts";
import { desktopProfileAvatarUrl } from "../app/avatarUrls.ts";
import type { DesktopFrame } from "../app/desktopFrame.ts";
import { signOut } from "../app/signOut.ts";
import { useAccount, useBridge, useWorkspace } from "../data/pageContext.ts";
import { RegistryContext } from "../routes/registry.tsx";
import { workspaceEntry } from "../workspace/workspaceEntries.ts";
import { switchErrors } from "../workspace/workspaceError.ts";
import { useNavigation, useShell, useShellState } from "./context.ts";

/**
 * The labels are translation keys. Every PrimaryDestination needs an entry, as its button looks up
 * icon and label by name.
 */
const DESTINATIONS = {
  home: { icon: routeIcon("/home"), label: "nav.home" },
  workbench: { icon: routeIcon("/work"), label: "nav.workbench" },
  collaboration: { icon: LayoutGrid, label: "nav.collaboration" },
  feedback: { icon: routeIcon("/feedback"), label: "feedback.action.open" },
  settings: { icon: routeIcon("/settings"), label: "nav.settings" },
} as const;

export function Destination({ name }: { readonly name: PrimaryDestination }) {
  const t = useTranslate();
  const { pages } = use(RegistryContext);
  const { activeRoute, destination, exiting, badges } = useShellState();
  const { openDestination } = useNavigation();
  // Home, feedback and settings get a button only if a page is registered under their name; the
  // other two are shown without that check.
  if (name !== "collaboration" && name !== "workbench" && !pages.has(name)) return undefined;
  // Without an active route no button is marked, whatever the destination, and all of them are
  // disabled.
  const active = activeRoute !== undefined && destination === name;
  // In the collaboration space the sidebar shows it itself. Unread messages stand at the chats' own button.
  const unread = active ? 0 : (badges.inbox ?? 0);
  // With 3 unread messages the collaboration button counts 3 while another destination is open and
  // 0 once it is active itself. The other buttons show the badge under their own name.
  return (
    <RailButton
      data-destination={name}
      icon={DESTINATIONS[name].icon}
      label={t(DESTINATIONS[name].label)}
      labelled={name !== "feedback" && name !== "settings"}
      active={active}
      count={name === "collaboration" ? unread : badges[name]}
      disabled={activeRoute === undefined || exiting}
      onClick={() => void openDestination(name)}
    />
  );
}

interface FrameProps {
  readonly frame: DesktopFrame;
}

/**
 * Memoized, so a new render of the layout passes it by while the frame is the same object; changes
 * in the contexts it reads still get through.
 */
export const Workspaces = memo(function Workspaces({ frame }: FrameProps) {
  const t = useTranslate();
  const { identity } = useBridge();
  const { updateAuth } = useShell();
  const workspace = useWorkspace();
  const select = useMutation((workspaceId: string) => identity.selectWorkspace(workspaceId), {
    errors: switchErrors,
    // The answer is the next sign-in state; handing it to the shell is what completes the switch
    // here.
    onSuccess: (next) => updateAuth(next),
    // It may be gone.
    onError: refreshWorkspaces,
  });
  // Opening the switcher refreshes the list as well, so a workspace gained or lost elsewhere
  // doesn't first show through a failed switch. Whether another one may be created depends on the
  // role in the current workspace; without that right, onCreate is undefined.
  return (
    <WorkspaceSwitcher
      workspaces={useAccount().workspaces.map((each) => workspaceEntry(each, t))}
      current={workspaceEntry(workspace, t)}
      busy={select.isPending}
      onOpen={refreshWorkspaces}
      onSelect={select.mutate}
      onManage={() => frame.change({ workspaceOverlay: "select" })}
      onCreate={
        canCreateWorkspace(workspace.role) ? () => frame.change({ workspaceOverlay: "create" }) : undefined
      }
      translate={t}
    />
  );
});

/**
 * The pending logout comes in as a prop because it is kept in the frame's state; a change of it
 * gets past the memo.
 */
export const Account = memo(function Account({
  frame,
  logoutPending,
}: FrameProps & { readonly logoutPending: boolean }) {
  const t = useTranslate();
  const { actorId, displayName, email, avatar, avatarPreset, gender } = useAccount();
  const workspace = useWorkspace();
  const { revisitOnboarding } = useShell();
  // Without an email the caption is a general text. The avatar's URL is built for the open
  // workspace, and only if the account has an avatar; the preset, the gender and the actor's id
  // are passed in either case.
  return (
    <AccountMenu
      name={displayName}
      caption={email ?? t("common.signedInAccount")}
      avatar={{
        stableId: actorId,
        avatarUrl: avatar && desktopProfileAvatarUrl(workspace.id, avatar),
        defaultAvatar: avatarPreset,
        profileGender: gender,
      }}
      logoutPending={logoutPending}
      onLogout={() => void signOut(frame, t)}
      translate={t}
    >
      <DropdownMenuItem icon={Smile} onSelect={revisitOnboarding}>
        {t("desktop.shell.personalize")}
      </DropdownMenuItem>
    </AccountMenu>
  );
});
