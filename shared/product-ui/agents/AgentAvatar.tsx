/*
 * Draws a worker's picture by handing its fields to `IdentityAvatar`, with the avatar link taken
 * from the member directory context. A worker without a `workerKind` is drawn as an agent.
 */
import type { WorkerSummary } from "@corvane/client-sdk/agents/workers.ts";
import { use } from "react";
import { IdentityAvatar, type IdentityAvatarProps } from "../components/identity/IdentityAvatar.tsx";
import { WorkspaceMemberNamesProvider } from "../components/identity/memberDirectory.ts";

interface AgentAvatarProps extends Pick<IdentityAvatarProps, "size" | "className"> {
  /**
   * Only the id and name are required, so short records without a picture fit too.
   */
  readonly agent: Pick<WorkerSummary, "id" | "name"> &
    Partial<Pick<WorkerSummary, "workerKind" | "avatarUrl" | "avatarObjectId">>;
}

/** The picture of an agent or a digital employee, or the glyph of its kind. */
export function AgentAvatar({ agent, ...rest }: AgentAvatarProps) {
  return (
    <IdentityAvatar
      identityType={agent.workerKind ?? "AGENT"}
      stableId={agent.id}
      label={agent.name}
      avatarUrl={agent.avatarUrl}
      avatarObjectId={agent.avatarObjectId}
      avatarHref={use(WorkspaceMemberNamesProvider).memberAvatarHref}
      {...rest}
    />
  );
}
