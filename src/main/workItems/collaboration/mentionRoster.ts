/*
 * Gathers everybody and everything that a comment in a workspace can mention, as five lists of one
 * entry shape. Four requests run together, since agents and digital employees come from the same
 * one. A failed request empties its own lists and leaves the others usable.
 */
import { present } from "@corvane/client-sdk/validation/values.ts";
import type { MentionRoster, MentionRosterEntry } from "@corvane/client-sdk/workItems/collaboration.ts";
import type { WorkItemsCore } from "../context.ts";

/**
 * Copies the named fields and drops the rest. Names are trimmed before the filter, so one of mere
 * spaces is left out.
 */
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
  // Not covered by orNone: without a valid context the whole roster fails.
  const { tenantId, bearer } = await context(workspaceId);
  const [members, summaries, squads, orchestrations] = await Promise.all([
    orNone(client.listWorkspaceMembersV1(workspaceId, bearer)),
    // Without their instructions, which are long: this is read with every work item and every "@".
    orNone(client.listWorkerSummariesV1(tenantId, workspaceId, bearer)),
    orNone(client.listSquadsV1(tenantId, workspaceId, bearer)),
    orNone(client.listExecutableOrchestrationsV1(tenantId, workspaceId, bearer)),
  ]);
  // Retired workers, and those that the user may not use, can't be offered.
  const workers = summaries.filter(
    ({ lifecycle, allowedActions }) => lifecycle === "ACTIVE" && allowedActions.includes("USE"),
  );
  // Members name their fields differently and are mapped first.
  return {
    members: toEntries(members.map(({ actorId, displayName }) => ({ id: actorId, name: displayName }))),
    agents: toEntries(workers.filter(({ workerKind }) => workerKind !== "DIGITAL_EMPLOYEE")),
    digitalEmployees: toEntries(workers.filter(({ workerKind }) => workerKind === "DIGITAL_EMPLOYEE")),
    squads: toEntries(squads.filter(({ allowedActions }) => allowedActions.includes("USE"))),
    orchestrations: toEntries(orchestrations),
  };
}
