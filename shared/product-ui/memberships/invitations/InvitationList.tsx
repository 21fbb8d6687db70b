/*
 * Lists the invitations with filters and paging, and lets pending ones be revoked. The filters,
 * the page and the page size live together in one view, which is also part of the query key, so
 * changing any of them loads the matching page. Revoking asks for confirmation first and then runs
 * through useAction, which shows the outcome as a toast.
 */
import {
  INVITATION_ROLES,
  INVITATION_STATES,
  type InvitationState,
  type WorkspaceInvitation,
} from "@corvane/client-sdk/memberships/records.ts";
import Mail from "lucide-react/icons/mail";
import { type ReactNode } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { Badge } from "../../components/feedback/Badge.tsx";
import { EmptyState } from "../../components/feedback/EmptyState.tsx";
import { SearchField } from "../../components/forms/SearchField.tsx";
import { Select } from "../../components/forms/Select.tsx";
import { PageBody, Toolbar } from "../../components/layout/Page.tsx";
import { type Column } from "../../components/lists/DataTable.tsx";
import { useConfirm } from "../../components/overlays/useConfirm.tsx";
import { useQuery } from "../../data/useQuery.ts";
import { useTranslate, useFormat } from "../../i18n/useTranslate.ts";
import { MEMBERSHIPS, useAction, useOrganizationMembers } from "../context.ts";
import { roleLabel } from "../../workspace/roleLabel.ts";
import type { BadgeTone } from "../../components/feedback/Badge.tsx";
import { PagedTable, usePagedView } from "../PagedTable.tsx";
import { useRoleChoices } from "../pickers.tsx";

/**
 * Makes the time filter count spans of 24 hours back from now and not calendar days.
 */
const DAY_MS = 86_400_000;
/**
 * States that aren't listed pass no tone to their badge.
 */
const TONES: Partial<Record<InvitationState, BadgeTone>> = {
  PENDING: "warning",
  ACCEPTED: "success",
  SEND_FAILED: "danger",
};

export function InvitationList({ inviteButton }: { readonly inviteButton: ReactNode }) {
  const t = useTranslate();
  const format = useFormat();
  const confirm = useConfirm();
  const { loadInvitationPage, memberAction } = useOrganizationMembers();
  const roles = useRoleChoices(INVITATION_ROLES);
  // An empty string means "no filter" in all four fields, and is the value of the first choice in
  // each select.
  const [view, change] = usePagedView({ email: "", role: "", state: "", days: "" });
  const { email, role, state, days, page, pageSize } = view;
  // The key holds the number of days and not the instant worked out from it. That instant moves
  // with the clock, so in the key it would make a different query on each render.
  const invitations = useQuery({
    key: [MEMBERSHIPS, "invitations", view],
    // The start is worked out anew at each load: "7" gives the time 604,800,000 ms before now as
    // an ISO string, while an empty value stays empty.
    load: () =>
      loadInvitationPage({
        email,
        role,
        state,
        page,
        limit: pageSize,
        invitedFrom: days && new Date(Date.now() - Number(days) * DAY_MS).toISOString(),
      }),
    keepPrevious: true,
  });
  // Not inline, so errors appear as toasts and revoking one invitation doesn't block revoking
  // another meanwhile.
  const action = useAction(memberAction);
  // Sends nothing unless the user confirms. The email only serves the question; the command names
  // the invitation by its id.
  async function revoke(invitation: WorkspaceInvitation) {
    const title = t("members.invitations.revokeTitle", { email: invitation.email });
    const texts = {
      title,
      description: t("members.invitations.revokeDescription"),
      confirmLabel: t("members.revoke"),
    };
    if (await confirm({ ...texts, dangerous: true }))
      action.submit({ command: "revoke", invitationId: invitation.id });
  }

  // A missing instant is passed through as it is, so its cell stays empty instead of showing an
  // invalid date.
  const date = (instant: string | undefined) => instant && format.date(new Date(instant));
  const columns: Column<WorkspaceInvitation>[] = [
    { id: "email", header: t("members.field.email"), cell: (row) => row.email },
    { id: "role", header: t("members.field.role"), width: 110, cell: (row) => roleLabel(row.role, t) },
    {
      id: "state",
      header: t("common.status"),
      width: 120,
      cell: (row) => <Badge tone={TONES[row.state]}>{t(`members.invitations.state.${row.state}`)}</Badge>,
    },
    {
      id: "invited",
      header: t("members.invitations.invitedAt"),
      width: 140,
      secondary: true,
      className: "text-muted",
      cell: (row) => date(row.createdAt),
    },
    {
      id: "expires",
      header: t("members.invitations.expiresAt"),
      width: 140,
      className: "text-muted",
      cell: (row) => date(row.expiresAt),
    },
    {
      id: "actions",
      header: t("common.actions"),
      hideHeader: true,
      width: 104,
      align: "end",
      // Only PENDING invitations get the button; in any other state, SEND_FAILED included, the
      // cell stays empty.
      cell: (row) =>
        row.state === "PENDING" && (
          <Button tone="ghost" size="compact" onClick={() => void revoke(row)}>
            {t("members.revoke")}
          </Button>
        ),
    },
  ];
  // Each filter hands change only its own field. An empty table has two meanings: with a filter
  // set it says that nothing matched, and without one it offers the invite button.
  return (
    <>
      <Toolbar>
        <SearchField
          placeholder={t("members.invitations.search")}
          value={email}
          onValueChange={(email) => change({ email })}
        />
        <Select
          aria-label={t("members.field.role")}
          choices={[{ value: "", label: t("members.filter.allRoles") }, ...roles]}
          value={role}
          onValueChange={(role) => change({ role })}
        />
        <Select
          aria-label={t("common.status")}
          choices={[
            { value: "", label: t("members.filter.allStates") },
            ...INVITATION_STATES.map((value) => ({ value, label: t(`members.invitations.state.${value}`) })),
          ]}
          value={state}
          onValueChange={(state) => change({ state })}
        />
        <Select
          aria-label={t("members.invitations.invitedAt")}
          choices={[
            { value: "", label: t("members.filter.anyTime") },
            ...[7, 30, 90].map((count) => ({
              value: String(count),
              label: t("members.filter.lastDays", { count }),
            })),
          ]}
          value={days}
          onValueChange={(days) => change({ days })}
        />
      </Toolbar>
      <PageBody>
        <PagedTable
          aria-label={t("members.invitations")}
          query={invitations}
          columns={columns}
          rowKey={({ id }) => id}
          paging={view}
          onPagingChange={change}
          empty={
            email || role || state || days ? (
              <EmptyState title={t("common.noResults")} />
            ) : (
              <EmptyState icon={Mail} title={t("members.invitations.empty")} action={inviteButton} />
            )
          }
        />
      </PageBody>
    </>
  );
}
