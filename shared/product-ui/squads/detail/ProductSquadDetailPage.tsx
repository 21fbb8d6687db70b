/*
 * Shows one squad with its members, settings and permissions, or the loading and error state while
 * there is no squad to show. The squad and the editor options arrive together in `state`, owned by
 * the caller, and are handed down to the sections, so after a reload they all see the same
 * version. What the user may do is read from `allowedActions`, which decides the tabs, the edit
 * button and the notice. Commands are issued by the child components; this page keeps just the
 * chosen tab and whether the edit dialog is open.
 */
import {
  isActiveWorkbenchSquadMembership,
  type Squad,
  type SquadEditorOptions,
  type SquadsRouteState,
} from "@corvane/client-sdk/squads/records.ts";
import Lock from "lucide-react/icons/lock";
import Pencil from "lucide-react/icons/pencil";
import { useState } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { Alert } from "../../components/feedback/Alert.tsx";
import { AsyncView } from "../../components/feedback/AsyncView.tsx";
import { Badge } from "../../components/feedback/Badge.tsx";
import { useMemberNames } from "../../components/identity/memberDirectory.ts";
import { DescriptionItem, DescriptionList } from "../../components/layout/DescriptionList.tsx";
import { Page, PageBody, PageHeader } from "../../components/layout/Page.tsx";
import { Section } from "../../components/layout/Section.tsx";
import { PlainText } from "../../components/text/LiteralText.tsx";
import { Tabs } from "../../components/layout/Tabs.tsx";
import { useInvalidate } from "../../data/invalidation.ts";
import type { AsyncState } from "../../data/useQuery.ts";
import { useFormat, useLocale, useTranslate } from "../../i18n/useTranslate.ts";
import { PermissionsSection } from "../../permissions/PermissionsSection.tsx";
import { SQUADS, useSquads } from "../context.ts";
import { squadDate } from "../dates.ts";
import { EditSquadDialog } from "../editor/EditSquadDialog.tsx";
import { SquadAvatar } from "../SquadAvatar.tsx";
import { SquadMenu } from "../SquadMenu.tsx";
import { SquadMembers } from "./SquadMembers.tsx";

/**
 * Shorter than `squadErrors` because it is for loading only: a missing squad gets its own text,
 * and anything else is reported as a failed load, not as a failed operation.
 */
const LOAD_ERRORS = {
  SQUAD_NOT_FOUND: "squads.error.notFound",
  fallback: "squads.route.loadFailed",
} as const;

interface SectionProps {
  readonly squad: Squad;
  readonly options: SquadEditorOptions;
}

/**
 * Shows at most one notice, the first that applies. An archived squad that also lacks a leader
 * shows just the archived text.
 */
function Notice({ squad: { lifecycle, allowedActions, members } }: Pick<SectionProps, "squad">) {
  const t = useTranslate();
  if (lifecycle === "ARCHIVED") return <Alert tone="info">{t("squads.archivedNotice")}</Alert>;
  // Having a leader is not enough: the membership must also be active. A squad whose one leader is
  // inactive gets the warning.
  if (!members.some((member) => member.role === "LEADER" && isActiveWorkbenchSquadMembership(member)))
    return <Alert tone="warning">{t("squads.leaderUnavailable")}</Alert>;
  // Someone who may manage permissions would normally be able to edit too, so having that right
  // without UPDATE is taken to mean the configuration is locked. A user with neither right gets no
  // notice, as for them editing was not to be expected.
  const isLocked = allowedActions.includes("MANAGE_PERMISSIONS") && !allowedActions.includes("UPDATE");
  return isLocked && <Alert tone="info">{t("squads.error.locked")}</Alert>;
}

function Settings({ squad, options }: SectionProps) {
  const t = useTranslate();
  const locale = useLocale();
  const format = useFormat();
  const nameOf = useMemberNames();
  const { routingStrategy, organizationId, instructions } = squad;
  // Missing values are passed on as undefined: empty instructions, and an organization that is not
  // set or not among the options. Someone whose name is not known gets the former-member text, and
  // a squad never used gets a dash from `squadDate`.
  return (
    <Section title={t("squads.settings")}>
      <DescriptionList className="grid-cols-[9rem_minmax(0,1fr)] rounded-lg border border-line p-4">
        <DescriptionItem label={t("squads.routing")}>
          {t(`squads.routing.${routingStrategy}`)}
          <span className="block text-sm text-muted">{t(`squads.routingHint.${routingStrategy}`)}</span>
        </DescriptionItem>
        <DescriptionItem label={t("squads.instructions")}>
          {instructions === "" ? undefined : <PlainText text={instructions} />}
        </DescriptionItem>
        <DescriptionItem label={t("squads.organization")}>
          {options.organizations.find(({ id }) => id === organizationId)?.name}
        </DescriptionItem>
        <DescriptionItem label={t("squads.owner")}>
          {nameOf(squad.ownerId, t("permissions.formerMember"))}
        </DescriptionItem>
        <DescriptionItem label={t("squads.useCount")}>{format.number(squad.useCount)}</DescriptionItem>
        <DescriptionItem label={t("squads.lastUsed")}>
          {squadDate(squad.lastUsedAt, locale, t)}
        </DescriptionItem>
        <DescriptionItem label={t("common.updatedAt")}>
          {squadDate(squad.updatedAt, locale, t)}
        </DescriptionItem>
      </DescriptionList>
    </Section>
  );
}

/**
 * Supplies the general permissions section with this squad's load and save. The query key holds
 * the squad's id, so the permissions of two squads are never mixed up.
 */
function Permissions({ squad: { id }, options }: SectionProps) {
  const { api } = useSquads();
  const invalidate = useInvalidate();
  return (
    <PermissionsSection
      queryKey={[SQUADS, "permissions", id]}
      organizations={options.organizations}
      load={() => api.loadPermissions(id)}
      save={async (version, grants) => {
        // If saving fails the error passes to the section, and the line below is not reached, so
        // nothing is reloaded.
        const saved = await api.savePermissions(id, version, grants);
        // Changed grants can alter what the detail says, such as the allowed actions. The reload
        // is not awaited, so the section gets its saved result without waiting for it.
        void invalidate([SQUADS, "detail"]);
        return saved;
      }}
    />
  );
}

interface ProductSquadDetailPageProps {
  readonly state: AsyncState<SquadsRouteState>;
  readonly onBack: () => void;
  readonly onDeleted: () => void;
}

export function ProductSquadDetailPage({ state, onBack, onDeleted }: ProductSquadDetailPageProps) {
  const t = useTranslate();
  // Holds the tab the user asked for, which is not necessarily the one shown; see `shownTab`.
  const [tab, setTab] = useState<"overview" | "permissions">("overview");
  const [isEditing, setEditing] = useState(false);
  const { data: options } = state;
  const squad = options?.selected;
  // Covers loading, failure, and loaded data without a selected squad. `AsyncView` shows the first
  // two; in the last case its child renders nothing. The back button is there in all of them.
  // Below this check both values are known to exist.
  if (!options || !squad) {
    return (
      <Page>
        <PageHeader title={t("nav.squads")} onBack={onBack} />
        <PageBody>
          <AsyncView query={state} errors={LOAD_ERRORS}>
            {() => undefined}
          </AsyncView>
        </PageBody>
      </Page>
    );
  }
  // Without the right to manage permissions that tab is left out, rather than shown and refused on
  // opening.
  const tabs = squad.allowedActions.includes("MANAGE_PERMISSIONS")
    ? (["overview", "permissions"] as const)
    : (["overview"] as const);
  // A reload can take the permissions tab away while it is open. The page then falls back to the
  // overview instead of pointing at a tab that no longer exists, and returns to permissions if the
  // right comes back, since `tab` itself is unchanged.
  const shownTab = tabs.length > 1 ? tab : "overview";
  // The edit dialog is mounted only while editing, so each opening starts from the current squad
  // and not from input left over. `onDeleted` is passed to the menu here, unlike in the directory,
  // because after a deletion this page has no squad left to show.
  return (
    <Page>
      <PageHeader
        title={squad.name}
        description={squad.description}
        leading={<SquadAvatar squad={squad} size="large" />}
        meta={
          <>
            {squad.lifecycle === "ARCHIVED" && <Badge>{t("squads.segment.DISABLED")}</Badge>}
            {squad.visibility === "PRIVATE" && <Badge icon={Lock}>{t("squads.private")}</Badge>}
          </>
        }
        onBack={onBack}
        actions={
          <>
            <SquadMenu squad={squad} size="default" onDeleted={onDeleted} />
            {squad.allowedActions.includes("UPDATE") && (
              <Button tone="primary" icon={Pencil} onClick={() => setEditing(true)}>
                {t("common.edit")}
              </Button>
            )}
          </>
        }
      />
      <Tabs
        aria-label={squad.name}
        value={shownTab}
        onValueChange={setTab}
        tabs={tabs.map((value) => ({ value, label: t(`squads.tab.${value}`) }))}
      >
        <PageBody narrow>
          <AsyncView query={state} errors={LOAD_ERRORS}>
            {() =>
              shownTab === "permissions" ? (
                <Permissions squad={squad} options={options} />
              ) : (
                <>
                  <Notice squad={squad} />
                  <SquadMembers squad={squad} options={options} />
                  <Settings squad={squad} options={options} />
                </>
              )
            }
          </AsyncView>
        </PageBody>
      </Tabs>
      {isEditing && <EditSquadDialog squad={squad} options={options} onClose={() => setEditing(false)} />}
    </Page>
  );
}
