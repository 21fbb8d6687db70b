/*
 * Shows the workspace's members and, to those who may manage it, the invitations and the ways to
 * add people. The manager check decides the layout: managers get tabs and header actions, others
 * the bare list. The directory state lives in the page and feeds both the list and the header
 * count, while one state value says which dialog is open.
 */
import { canManageWorkspace } from "@corvane/client-sdk/identity/workspaceRules.ts";
import KeyRound from "lucide-react/icons/key-round";
import Upload from "lucide-react/icons/upload";
import UserPlus from "lucide-react/icons/user-plus";
import { useState } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { Page, PageHeader } from "../../components/layout/Page.tsx";
import { Tabs } from "../../components/layout/Tabs.tsx";
import { ActionMenu } from "../../components/overlays/ActionMenu.tsx";
import { DropdownMenuItem } from "../../components/overlays/DropdownMenu.tsx";
import { useQuery } from "../../data/useQuery.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { useOrganizationMembers } from "../context.ts";
import { MemberImportDialog } from "../imports/MemberImportDialog.tsx";
import { InvitationList } from "../invitations/InvitationList.tsx";
import { InviteDialog } from "../invitations/InviteDialog.tsx";
import { AccountDialog } from "./AccountDialog.tsx";
import { MemberList, totalOf, useMemberDirectory } from "./MemberList.tsx";

export function ProductMembersPage({ onOpenMember }: { readonly onOpenMember: (actorId: string) => void }) {
  const t = useTranslate();
  const { viewer, loadInviteLoginPolicy } = useOrganizationMembers();
  // Also switches off the login policy query for others, since its answer serves a menu entry that
  // managers alone see.
  const isManager = canManageWorkspace(viewer.role);
  // Held above the tabs, so this state outlives the list, which unmounts while the invitations are
  // shown.
  const directory = useMemberDirectory();
  const [tab, setTab] = useState<"members" | "invitations">("members");
  // A single value rather than three flags, so two of these dialogs cannot be open at once;
  // undefined means none.
  const [dialog, setDialog] = useState<"invite" | "import" | "account">();
  // Undefined until loaded. The entry for creating an account is therefore absent at first and
  // appears when the policy lists password login.
  const policy = useQuery({ key: ["loginPolicy"], load: loadInviteLoginPolicy, enabled: isManager }).data;
  const onClose = () => setDialog(undefined);

  // Missing until the directory has data; the header then gets undefined as its count, not zero.
  const counts = directory.members.data?.counts;
  const list = <MemberList directory={directory} onOpenMember={onOpenMember} />;
  // Used in the page header and again in the invitation list, so both open the same dialog.
  const inviteButton = (
    <Button tone="primary" icon={UserPlus} onClick={() => setDialog("invite")}>
      {t("members.invite")}
    </Button>
  );
  return (
    <Page>
      <PageHeader
        title={t("nav.members")}
        count={counts && totalOf(counts)}
        actions={
          isManager && (
            <>
              <ActionMenu size="default">
                {policy?.loginMethods.includes("ACCOUNT_PASSWORD") && (
                  <DropdownMenuItem icon={KeyRound} onSelect={() => setDialog("account")}>
                    {t("members.account.create")}
                  </DropdownMenuItem>
                )}
                <DropdownMenuItem icon={Upload} onSelect={() => setDialog("import")}>
                  {t("members.import")}
                </DropdownMenuItem>
              </ActionMenu>
              {inviteButton}
            </>
          )
        }
      />
      {isManager ? (
        <Tabs
          aria-label={t("nav.members")}
          value={tab}
          onValueChange={setTab}
          tabs={[
            { value: "members", label: t("nav.members") },
            { value: "invitations", label: t("members.invitations") },
          ]}
        >
          {tab === "members" ? list : <InvitationList inviteButton={inviteButton} />}
        </Tabs>
      ) : (
        list
      )}
      {dialog === "invite" && <InviteDialog onClose={onClose} />}
      {dialog === "import" && <MemberImportDialog onClose={onClose} />}
      {dialog === "account" && <AccountDialog onClose={onClose} />}
    </Page>
  );
}
