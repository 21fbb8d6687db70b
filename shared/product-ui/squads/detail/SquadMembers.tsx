/*
 * Renders a squad's member list with agents and people in one table, leader on top, plus the
 * controls that add members. Rows come straight from the `squad` prop, so nothing is patched
 * locally after a command; the list changes when the parent passes a new squad. Adding goes from
 * the picker through `add` and `membershipCommand` to one mutation, while creating an agent,
 * reading a member's details and changing a membership are left to the dialog, the sheet and the
 * menu. The `MANAGE_MEMBERS` action decides whether the adding controls and the row menus appear.
 */
import type { Squad, SquadEditorOptions, SquadMember } from "@corvane/client-sdk/squads/records.ts";
import Plus from "lucide-react/icons/plus";
import UserPlus from "lucide-react/icons/user-plus";
import { useState } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { Badge, type BadgeTone } from "../../components/feedback/Badge.tsx";
import { Combobox } from "../../components/forms/Combobox.tsx";
import { ProductMemberAvatar } from "../../components/identity/ProductMemberAvatar.tsx";
import { useMemberChoices } from "../../components/identity/useMemberChoices.tsx";
import { Section } from "../../components/layout/Section.tsx";
import { ListRow } from "../../components/lists/ListRow.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { useSquadCommand } from "../context.ts";
import { workerChoices } from "../editor/choices.tsx";
import { SquadMemberAvatar } from "../SquadAvatar.tsx";
import { MemberMenu } from "./MemberMenu.tsx";
import { MemberSheet } from "./MemberSheet.tsx";
import { isWorker, membershipCommand, type MemberCommandType, type Membership } from "./membership.ts";
import { NewAgentDialog } from "./NewAgentDialog.tsx";

/**
 * Partial on purpose: a presence without an entry gives `undefined`, and the badge is then
 * rendered without an explicit tone.
 */
const PRESENCE_TONES: Partial<Record<SquadMember["presence"], BadgeTone>> = {
  WORKING: "accent",
  IDLE: "success",
  DELETED: "danger",
};

/**
 * A pause outranks presence, so a paused agent that is `WORKING` shows the paused badge. A person
 * has no presence, so an unpaused one renders nothing here.
 */
function Presence({ member }: { readonly member: Membership }) {
  const t = useTranslate();
  if (member.status === "PAUSED") return <Badge tone="warning">{t("squads.paused")}</Badge>;
  return (
    isWorker(member) && (
      <Badge dot tone={PRESENCE_TONES[member.presence]}>
        {t(`squads.presence.${member.presence}`)}
      </Badge>
    )
  );
}

interface SquadMembersProps {
  readonly squad: Squad;
  readonly options: SquadEditorOptions;
}

export function SquadMembers({ squad, options }: SquadMembersProps) {
  const t = useTranslate();
  const people = useMemberChoices();
  // Holds the member whose row was opened; `undefined` keeps the sheet unmounted.
  const [shown, setShown] = useState<SquadMember>();
  const [isCreating, setCreating] = useState(false);
  const addition = useSquadCommand<MemberCommandType>({ successMessage: t("squads.memberUpdated") });
  const mayManage = squad.allowedActions.includes("MANAGE_MEMBERS");
  const isLeader = (member: Membership) => isWorker(member) && member.role === "LEADER";
  // Spreading into a new array keeps `sort` from reordering the arrays inside the `squad` prop.
  // For a leader against a non-leader the comparator gives 0 - 1 = -1, so the leader comes first;
  // all other pairs give 0 and, as sorting is stable, keep their order with agents before people.
  const members = [...squad.members, ...squad.humanMembers].sort(
    (one, other) => Number(isLeader(other)) - Number(isLeader(one)),
  );
  // Agents and people carry their ids in different fields. This one key serves both the row keys
  // and the set that keeps present members out of the picker.
  const idOf = (member: Membership) => (isWorker(member) ? member.workerId : member.actorId);
  const memberIds = new Set(members.map(idOf));

  // The picker mixes agents and people but reports a bare id, so the kind is recovered by looking
  // the id up among the people; anything not found there is sent as a worker. No terms are passed,
  // so a newcomer gets the defaults of `membershipCommand`.
  function add(id: string) {
    const isPerson = people.some(({ value }) => value === id);
    addition.mutate(membershipCommand(squad, isPerson ? { actorId: id } : { workerId: id }));
  }
  // `false` for somebody who may not manage members. The picker's value stays `undefined` because
  // a pick is an action, not a selection to keep: it goes to `add` at once.
  const actions = mayManage && (
    <>
      <Button size="compact" icon={Plus} onClick={() => setCreating(true)}>
        {t("squads.createAgent")}
      </Button>
      <Combobox
        aria-label={t("squads.addMember")}
        trigger={
          <Button size="compact" icon={UserPlus} busy={addition.isPending}>
            {t("squads.addMember")}
          </Button>
        }
        value={undefined}
        onValueChange={add}
        choices={[
          ...workerChoices(options.agents, t),
          ...people.map((person) => ({ ...person, group: t("squads.humanMembers") })),
        ].filter(({ value }) => !memberIds.has(value))}
      />
    </>
  );
  // A row opens the sheet just for agents that are not `DELETED`; for people and deleted agents
  // `onOpen` is `undefined`.
  return (
    <Section title={t("squads.members")} actions={actions}>
      <ul className="divide-y divide-line rounded-lg border border-line">
        {members.map((member) => (
          <li key={idOf(member)} className="flex items-center gap-1 p-1">
            <ListRow
              className="min-w-0 grow"
              leading={
                isWorker(member) ? (
                  <SquadMemberAvatar member={member} />
                ) : (
                  <ProductMemberAvatar actorId={member.actorId} label={member.name} />
                )
              }
              title={
                <span className="flex items-center gap-2 font-medium">
                  <span className="truncate">{member.name}</span>
                  {isLeader(member) && <Badge tone="accent">{t("squads.leader")}</Badge>}
                </span>
              }
              description={member.responsibility}
              meta={<Presence member={member} />}
              onOpen={isWorker(member) && member.presence !== "DELETED" ? () => setShown(member) : undefined}
            />
            {mayManage && <MemberMenu squad={squad} member={member} />}
          </li>
        ))}
      </ul>
      {shown && <MemberSheet squad={squad} member={shown} onClose={() => setShown(undefined)} />}
      {isCreating && <NewAgentDialog squad={squad} onClose={() => setCreating(false)} />}
    </Section>
  );
}
