/*
 * Shows issued invitation links so that they can be passed on by hand, with a copy button for each
 * and one for all of them when there are several. The links come from the caller and aren't loaded
 * here; ImportDialog, for one, shows them after a commit. Where the platform's address works on
 * this computer only, a warning stands above the list.
 */
import { CopyButton } from "../../components/buttons/CopyButton.tsx";
import { Alert } from "../../components/feedback/Alert.tsx";
import { Badge } from "../../components/feedback/Badge.tsx";
import { Section } from "../../components/layout/Section.tsx";
import { VirtualList } from "../../components/lists/VirtualList.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { useShownOnce } from "../../shell/tabs/useShownOnce.ts";
import type { IssuedInvitationLink } from "../commands.ts";
import { useOrganizationMembers } from "../context.ts";

export function InvitationLinks({ links }: { readonly links: readonly IssuedInvitationLink[] }) {
  const t = useTranslate();
  useShownOnce();
  const { localPlatform } = useOrganizationMembers();
  // A function, so the text needn't be joined on every render. Each line holds the email, a tab
  // and the path, which a spreadsheet pastes as two columns.
  const asTable = () => links.map(({ email, path }) => `${email}\t${path}`).join("\n");
  // The list uses the email as its key, so each address should occur once in links. A failed
  // delivery only adds a badge: the link is still there to copy.
  return (
    <Section
      title={t("members.invite.links")}
      description={t("members.invite.linksHint")}
      actions={links.length > 1 && <CopyButton label={t("members.invite.copyAll")} text={asTable} />}
    >
      {localPlatform && (
        <Alert tone="warning" className="mb-3">
          {t("members.invite.localPlatform", { address: localPlatform, page: "docs/local-platform.md" })}
        </Alert>
      )}
      <VirtualList
        aria-label={t("members.invite.links")}
        items={links}
        itemKey={({ email }) => email}
        estimatedHeight={52}
        className="max-h-56 rounded-lg border border-line"
      >
        {({ email, path, deliveryStatus }) => (
          <div className="flex items-center gap-2 py-1.5 pr-2 pl-3">
            <div className="min-w-0 grow">
              <p className="truncate">{email}</p>
              <p className="truncate font-mono text-xs text-muted select-all">{path}</p>
            </div>
            {deliveryStatus === "FAILED" && (
              <Badge tone="warning">{t("members.invitations.state.SEND_FAILED")}</Badge>
            )}
            <CopyButton label={t("members.invite.copyLink", { email })} text={path} />
          </div>
        )}
      </VirtualList>
    </Section>
  );
}
