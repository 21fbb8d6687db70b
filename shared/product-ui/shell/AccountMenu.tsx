/*
 * Shows the account's avatar as a button that opens a menu with the name, a caption, the caller's
 * own items and signing out. It holds no state: the caller supplies the texts, the translator and
 * the progress of the logout.
 */
import type { Translate } from "@corvane/localization";
import LogOut from "lucide-react/icons/log-out";
import type { ReactNode } from "react";
import { IdentityAvatar, type IdentityAvatarProps } from "../components/identity/IdentityAvatar.tsx";
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuSeparator,
  DropdownMenuTrigger,
} from "../components/overlays/DropdownMenu.tsx";

interface AccountMenuProps {
  readonly name: string;
  /** The e-mail address, or else what kind of account it is. */
  readonly caption: string;
  /**
   * Spread into both avatars, the small one on the trigger and the one inside the menu, so they
   * show the same identity.
   */
  readonly avatar: Pick<IdentityAvatarProps, "stableId" | "avatarUrl" | "defaultAvatar" | "profileGender">;
  /**
   * Disables the sign-out item, so that it can't be selected again while a logout is running.
   */
  readonly logoutPending: boolean;
  readonly onLogout: () => void;
  readonly translate: Translate;
  /** Further items, above signing out. */
  readonly children?: ReactNode;
}

export function AccountMenu({
  name,
  caption,
  avatar,
  logoutPending,
  onLogout,
  translate: t,
  children,
}: AccountMenuProps) {
  // The trigger contains only an avatar, so its accessible name comes from `aria-label`, which
  // includes the account's name.
  return (
    <DropdownMenu>
      <DropdownMenuTrigger aria-label={t("desktop.shell.account", { name })} className="rounded-full">
        <IdentityAvatar identityType="MEMBER" label={name} {...avatar} className="size-7" />
      </DropdownMenuTrigger>
      <DropdownMenuContent side="right" align="end" className="max-w-72">
        <div className="flex items-center gap-3 px-2.5 py-2">
          <IdentityAvatar identityType="MEMBER" label={name} {...avatar} />
          <div className="min-w-0">
            <p className="truncate font-medium">{name}</p>
            <p className="truncate text-sm text-muted">{caption}</p>
          </div>
        </div>
        <DropdownMenuSeparator />
        {children}
        <DropdownMenuItem disabled={logoutPending} onSelect={onLogout}>
          <LogOut aria-hidden="true" className="size-4 text-muted" />
          {t("onboarding.logout")}
        </DropdownMenuItem>
      </DropdownMenuContent>
    </DropdownMenu>
  );
}
