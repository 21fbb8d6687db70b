import { present } from "@corvane/client-sdk/validation/values.ts";
import type { MentionRoster, MentionRosterEntry } from "@corvane/client-sdk/workItems/collaboration.ts";
import type { WorkItemsCore } from "../context.ts";

const toEntries = (values: readonly MentionRosterEntry[]): MentionRosterEntry[] =>
  values
    .map(({ id, name, avatarObjectId, onlineState, roleTitle }) =>
      present({
        id,
        name: name.trim(),
        avatarObjectId: avatarObjectId?.trim() || undefined,
        onlineState,
        roleTitle: roleTitle?.trim() || undefined,
      }),
    )
    .filter(({ id, name }) => id !== "" && name !== "");

/** A source that fails leaves its list empty. */
const orNone = <Value>(read: Promise<readonly Value[]>) => read.catch((): readonly Value[] => []);

export async function loadMentionRoster(
  { client, context }: WorkItemsCore,
  workspaceId: string,
): Promise<MentionRoster> {
  const { bearer } = await context(workspaceId);
  const members = await orNone(client.listWorkspaceMembersV1(workspaceId, bearer));
  return {
    members: toEntries(members.map(({ actorId, displayName }) => ({ id: actorId, name: displayName }))),
    agents: [],
    digitalEmployees: [],
    squads: [],
    orchestrations: [],
  };
}
