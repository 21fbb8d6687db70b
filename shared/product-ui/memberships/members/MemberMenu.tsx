/*
 * Provides the row menu for one member and the state behind the dialogs it opens. The menu doesn't
 * render dialogs itself: it calls the opener with a kind and the member, and the hook's owner
 * places the resulting dialog wherever it should outlive the row. A role change is the exception,
 * being submitted straight from the submenu. What the menu offers follows from the viewer's rights
 * over that member.
 */
import { grantableRoles, memberRights } from "@corvane/client-sdk/memberships/memberRules.ts";
import type { DirectoryMember, EditableRole } from "@corvane/client-sdk/memberships/records.ts";
import Shield from "lucide-react/icons/shield";
import KeyRound from "lucide-react/icons/key-round";
import Pencil from "lucide-react/icons/pencil";
import UserMinus from "lucide-react/icons/user-minus";
import { useState, type ReactNode } from "react";
import { ActionMenu } from "../../components/overlays/ActionMenu.tsx";
import {
  DropdownMenuItem,
  DropdownMenuSeparator,
  DropdownMenuSub,
  DropdownMenuSubTrigger,
  DropdownMenuSubContent,
  DropdownMenuRadioGroup,
  DropdownMenuRadioItem,
} from "../../components/overlays/DropdownMenu.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { useAction, useOrganizationMembers } from "../context.ts";
import { roleLabel } from "../../workspace/roleLabel.ts";
import { AccountDialog } from "./AccountDialog.tsx";
import { MemberEditor } from "./MemberEditor.tsx";
import { RemovalDialog } from "./RemovalDialog.tsx";

/**
 * The parameters double as the hook's state, so a new kind of dialog also needs an entry in the
 * lookup there.
 */
export type OpenMemberDialog = (kind: "edit" | "account" | "remove", member: DirectoryMember) => void;

/** The dialogs about one member. Render them outside the data, so that a reload keeps what was typed. */
export function useMemberDialogs(onRemoved?: () => void): readonly [ReactNode, OpenMemberDialog] {
  // Holds the kind and the member of the one open dialog, or undefined for none. The member stays
  // as it was at opening, even if the list reloads meanwhile.
  const [open, setOpen] = useState<Parameters<OpenMemberDialog>>();
  const onClose = () => setOpen(undefined);
  // All three elements are created, but only the one picked by kind is rendered, so the other
  // dialogs never mount or run their hooks. The onRemoved callback concerns removal alone.
  const dialog =
    open &&
    {
      edit: <MemberEditor member={open[1]} onClose={onClose} />,
      account: <AccountDialog member={open[1]} onClose={onClose} />,
      remove: <RemovalDialog members={[open[1]]} onRemoved={onRemoved} onClose={onClose} />,
    }[open[0]];
  // Opening another dialog replaces the current one, so two are never open together.
  return [dialog, (...next) => setOpen(next)];
}

export function MemberMenu({
  member,
  openDialog,
}: {
  readonly member: DirectoryMember;
  readonly openDialog: OpenMemberDialog;
}) {
  const t = useTranslate();
  const { viewer, memberAction } = useOrganizationMembers();
  // Used only for the role change; while it is pending the menu shows as busy.
  const action = useAction(memberAction);
  const rights = memberRights(viewer, member);
  // Without the contact right there is no menu at all. The check has to stay below the hooks,
  // which must run in the same order on each render.
  if (!rights.contact) return undefined;
  // Editing is open to anyone who gets this far, while role, account and removal also need the
  // manage right. The account entry further requires a managed account. If the member's role isn't
  // one the viewer can grant, no radio item is marked.
  return (
    <ActionMenu label={t("members.actionsFor", { name: member.displayName })} busy={action.isPending}>
      <DropdownMenuItem icon={Pencil} onSelect={() => openDialog("edit", member)}>
        {t("common.edit")}
      </DropdownMenuItem>
      {rights.manage && (
        <>
          <DropdownMenuSub>
            <DropdownMenuSubTrigger>
              <Shield aria-hidden="true" className="size-4 text-muted" />
              {t("members.bulk.changeRole")}
            </DropdownMenuSubTrigger>
            <DropdownMenuSubContent>
              <DropdownMenuRadioGroup
                value={member.role}
                onValueChange={(role) =>
                  action.submit({
                    command: "change-role",
                    actorId: member.actorId,
                    role: role as EditableRole,
                  })
                }
              >
                {grantableRoles(viewer).map((role) => (
                  <DropdownMenuRadioItem key={role} value={role}>
                    {roleLabel(role, t)}
                  </DropdownMenuRadioItem>
                ))}
              </DropdownMenuRadioGroup>
            </DropdownMenuSubContent>
          </DropdownMenuSub>
          {member.account?.isManaged && (
            <DropdownMenuItem icon={KeyRound} onSelect={() => openDialog("account", member)}>
              {t("members.account.manage")}
            </DropdownMenuItem>
          )}
          <DropdownMenuSeparator />
          <DropdownMenuItem dangerous icon={UserMinus} onSelect={() => openDialog("remove", member)}>
            {t("members.remove")}
          </DropdownMenuItem>
        </>
      )}
    </ActionMenu>
  );
}
