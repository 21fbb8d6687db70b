/*
 * Shows one member's profile, account and work, or a loading or error state while there is no
 * record. The outer page decides which of these to draw and owns the member dialogs, so the edit
 * button, the menu and the account button go through the same opener. The inner component derives
 * from the viewer's rights what may be opened or switched. Member and work arrive as query states
 * from the caller, and navigation leaves through callbacks; the one command submitted directly
 * here is the assistant switch.
 */
import { canManageWorkspace } from "@corvane/client-sdk/identity/workspaceRules.ts";
import { memberRights } from "@corvane/client-sdk/memberships/memberRules.ts";
import type { DirectoryMember } from "@corvane/client-sdk/memberships/records.ts";
import type { DesktopWorkItem } from "@corvane/client-sdk/workItems/records.ts";
import Pencil from "lucide-react/icons/pencil";
import { Button } from "../../components/buttons/Button.tsx";
import { TextButton } from "../../components/buttons/TextButton.tsx";
import { AsyncView, ErrorState, LoadingState } from "../../components/feedback/AsyncView.tsx";
import { Badge } from "../../components/feedback/Badge.tsx";
import { Switch } from "../../components/forms/Switch.tsx";
import { ProductMemberAvatar } from "../../components/identity/ProductMemberAvatar.tsx";
import { useMemberNames } from "../../components/identity/memberDirectory.ts";
import { DescriptionList, DescriptionItem } from "../../components/layout/DescriptionList.tsx";
import { Page, PageHeader, PageBody } from "../../components/layout/Page.tsx";
import { Section } from "../../components/layout/Section.tsx";
import { ListRow } from "../../components/lists/ListRow.tsx";
import { LoadMore } from "../../components/lists/LoadMore.tsx";
import { RelativeTime } from "../../components/text/RelativeTime.tsx";
import type { AsyncState, CursorQuery } from "../../data/useQuery.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { WorkStatusIcon } from "../../workItems/fields/glyphs.tsx";
import { workStatusLabel } from "../../workItems/fields/labels.ts";
import { useAction, useOrganizationMembers, useOrganizationNames } from "../context.ts";
import { RoleBadge } from "./memberColumns.tsx";
import { MemberMenu, useMemberDialogs, type OpenMemberDialog } from "./MemberMenu.tsx";

/**
 * The caller runs both queries and does the routing; the page reads their state and calls back
 * with an id or an item.
 */
interface ProductMemberDetailPageProps {
  /** Without data after loading: nobody has this id. */
  readonly member: AsyncState<DirectoryMember | undefined>;
  /**
   * Goes both to the list view and to the load-more control below it, so the two work on the same
   * query.
   */
  readonly work: CursorQuery<DesktopWorkItem>;
  /**
   * Used for the header's back control, in either state of the page, and as the argument of the
   * dialogs hook.
   */
  readonly onBack: (() => void) | undefined;
  readonly onOpenMember: (actorId: string) => void;
  /**
   * When undefined, the work rows get no open handler either, rather than one that does nothing.
   */
  readonly onOpenTask: ((item: DesktopWorkItem) => void) | undefined;
}

/**
 * Expects a loaded record, so nothing in here deals with loading or with an absent member. Single
 * fields may still be missing; their description items then get an empty value.
 */
function MemberDetail({
  member,
  work,
  openDialog,
  onBack,
  onOpenMember,
  onOpenTask,
}: Omit<ProductMemberDetailPageProps, "member"> & {
  /**
   * Replaces the query state in the page's props. The type omits that one first, because an
   * intersection would demand both shapes at once.
   */
  readonly member: DirectoryMember;
  /**
   * Called with the kind of dialog and the member. The dialog itself is drawn by the outer page,
   * not in this subtree.
   */
  readonly openDialog: OpenMemberDialog;
}) {
  const t = useTranslate();
  const { viewer, memberAction } = useOrganizationMembers();
  // The supervisor link needs both an id and a name found by this lookup. If the name comes back
  // empty, the item stays blank instead of showing a button without text.
  const nameOf = useMemberNames();
  // The hook returns a lookup function, which is called at once. The header joins this name and
  // the position, leaving out whichever is empty, so a member without a position gets no stray
  // separator.
  const organization = useOrganizationNames()(member.organizationId);
  // Serves the assistant switch. A toggle while a command is pending is dropped, so two commands
  // with the same version do not go out together. The switch takes its state from the member
  // record, so it shows the new value once the caller passes an updated one.
  const action = useAction(memberAction);
  // Three separate rights: manage brings the menu and the account section's button or hint,
  // contact brings the edit button, and assistant enables the switch. Without the last, the switch
  // is still shown, but disabled.
  const rights = memberRights(viewer, member);
  // The version goes out with the assistant command, so the change refers to the record as it is
  // displayed.
  const {
    actorId,
    displayName,
    avatarPreset,
    gender,
    account,
    position,
    version,
    directSupervisorActorId: supervisorId,
  } = member;
  // For a viewer who may manage the member, the account section shows a button when the account is
  // managed and a note when it is not; a missing account counts as not managed. Other viewers get
  // neither. The hint above the work list goes by the workspace role instead. An unspecified
  // gender is left blank.
  return (
    <>
      <PageHeader
        title={displayName}
        description={[organization, position?.name].filter(Boolean).join(" · ")}
        leading={
          <ProductMemberAvatar size="large" label={displayName} {...{ actorId, avatarPreset, gender }} />
        }
        meta={<RoleBadge role={member.role} />}
        onBack={onBack}
        actions={
          <>
            {rights.manage && <MemberMenu member={member} openDialog={openDialog} />}
            {rights.contact && (
              <Button tone="primary" icon={Pencil} onClick={() => openDialog("edit", member)}>
                {t("common.edit")}
              </Button>
            )}
          </>
        }
      />
      <PageBody narrow>
        <Section title={t("members.detail.profile")}>
          <DescriptionList className="grid-cols-[9rem_minmax(0,1fr)] rounded-lg border border-line p-4">
            <DescriptionItem label={t("members.field.organizationName")}>{organization}</DescriptionItem>
            <DescriptionItem label={t("members.position.label")}>{position?.name}</DescriptionItem>
            <DescriptionItem label={t("members.supervisor")}>
              {supervisorId && nameOf(supervisorId) && (
                <TextButton onClick={() => onOpenMember(supervisorId)}>{nameOf(supervisorId)}</TextButton>
              )}
            </DescriptionItem>
            <DescriptionItem label={t("members.field.employeeNumber")}>
              {member.employeeNumber}
            </DescriptionItem>
            <DescriptionItem label={t("members.field.phoneNumber")}>{member.phoneNumber}</DescriptionItem>
            <DescriptionItem label={t("members.field.gender")}>
              {gender && gender !== "UNSPECIFIED" && t(`settings.profile.gender.${gender}`)}
            </DescriptionItem>
            <DescriptionItem label={t("members.detail.assistant")}>
              <Switch
                aria-label={t("members.detail.assistant")}
                checked={member.personalAssistantEnabled}
                disabled={!rights.assistant}
                onCheckedChange={(enabled) =>
                  action.isPending ||
                  action.submit({ command: "change-personal-assistant", actorId, version, enabled })
                }
              />
            </DescriptionItem>
          </DescriptionList>
        </Section>
        <Section
          title={t("members.account.title")}
          description={rights.manage && !account?.isManaged && t("members.account.notManaged")}
          actions={
            rights.manage &&
            account?.isManaged && (
              <Button size="compact" onClick={() => openDialog("account", member)}>
                {t("members.account.manage")}
              </Button>
            )
          }
        >
          <DescriptionList className="grid-cols-[9rem_minmax(0,1fr)] rounded-lg border border-line p-4">
            <DescriptionItem label={t("members.account.username")}>{account?.loginAccount}</DescriptionItem>
            <DescriptionItem label={t("members.account.email")}>{member.email}</DescriptionItem>
          </DescriptionList>
        </Section>
        <Section
          title={t("members.detail.work")}
          description={!canManageWorkspace(viewer.role) && t("members.detail.workHint")}
        >
          <AsyncView
            query={work}
            empty={
              <p className="rounded-lg border border-line p-4 text-muted">{t("members.detail.noWork")}</p>
            }
          >
            {(items) =>
              items.map((item) => (
                <ListRow
                  key={item.id}
                  title={item.title}
                  description={item.identifier}
                  leading={<WorkStatusIcon status={item.status} />}
                  meta={
                    <>
                      <Badge>{workStatusLabel(item.status, t)}</Badge>
                      <RelativeTime value={item.updatedAt} />
                    </>
                  }
                  onOpen={onOpenTask && (() => onOpenTask(item))}
                />
              ))
            }
          </AsyncView>
          <LoadMore query={work} />
        </Section>
      </PageBody>
    </>
  );
}

/**
 * Data decides first, pending second: a record that is present stays on screen even while its
 * query reports pending. Once loading is over without a record, the error state offers the query's
 * refetch.
 */
export function ProductMemberDetailPage({ member, ...rest }: ProductMemberDetailPageProps) {
  const t = useTranslate();
  // The dialog is rendered next to the content, outside the condition, so it does not unmount when
  // the page changes between the detail view and the other states.
  const [dialog, openDialog] = useMemberDialogs(rest.onBack);
  return (
    <Page>
      {member.data ? (
        <MemberDetail {...rest} member={member.data} openDialog={openDialog} />
      ) : (
        <>
          <PageHeader title={t("nav.members")} onBack={rest.onBack} />
          <PageBody>
            {member.isPending ? (
              <LoadingState />
            ) : (
              <ErrorState message={t("members.route.serviceUnavailable")} onRetry={member.refetch} />
            )}
          </PageBody>
        </>
      )}
      {dialog}
    </Page>
  );
}
