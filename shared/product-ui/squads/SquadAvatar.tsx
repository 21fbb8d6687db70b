/*
 * Draws the pictures for squads and their members by mapping each record onto the shared avatar
 * components.
 */
import type { Squad, SquadMember } from "@corvane/client-sdk/squads/records.ts";
import { use } from "react";
import { AgentAvatar } from "../agents/AgentAvatar.tsx";
import { IdentityAvatar, type IdentityAvatarProps } from "../components/identity/IdentityAvatar.tsx";
import { WorkspaceMemberNamesProvider } from "../components/identity/memberDirectory.ts";

interface SquadAvatarProps extends Pick<IdentityAvatarProps, "size" | "avatarUrl"> {
  readonly squad: Pick<Squad, "id" | "name" | "avatarObjectId">;
}

/**
 * The spread comes last, so a caller's `avatarUrl` and `size` are added to the values taken from
 * the record.
 */
export function SquadAvatar({ squad, ...rest }: SquadAvatarProps) {
  return (
    <IdentityAvatar
      identityType="SQUAD"
      stableId={squad.id}
      label={squad.name}
      avatarObjectId={squad.avatarObjectId}
      avatarHref={use(WorkspaceMemberNamesProvider).memberAvatarHref}
      {...rest}
    />
  );
}

/**
 * `id` is set after the spread so that the worker's id is what the agent avatar receives, whatever
 * id the membership itself carries.
 */
export const SquadMemberAvatar = ({
  member,
  size,
}: Pick<IdentityAvatarProps, "size"> & { readonly member: SquadMember }) => (
  <AgentAvatar agent={{ ...member, id: member.workerId }} size={size} />
);
