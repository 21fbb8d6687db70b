/*
 * Sets up a squad for tests through the client, so it passes the same checks as a caller's. It is
 * read again at the end, because the answer to the create predates the members.
 */
import type { ControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import type { SquadSettings } from "@corvane/client-sdk/controlPlane/operations/squads.ts";
import type { Squad } from "@corvane/client-sdk/squads/records.ts";

/** A squad that every member may use. `members` maps worker ids to their responsibilities. */
export async function createTestSquad(
  client: ControlPlaneClient,
  {
    tenantId,
    workspaceId,
    accessToken,
  }: Readonly<Record<"tenantId" | "workspaceId" | "accessToken", string>>,
  settings: Pick<SquadSettings, "name" | "leaderId"> & Partial<SquadSettings>,
  members: Readonly<Record<string, string>> = {},
): Promise<Squad> {
  const { id, version } = await client.createSquadV1(
    tenantId,
    workspaceId,
    { description: "", instructions: "", routingStrategy: "PARALLEL", visibility: "WORKSPACE", ...settings },
    accessToken,
  );
  // One at a time and in order, since each change raises the version by one: created at version 1,
  // three members need the tags "1", "2" and "3".
  for (const [index, [workerId, responsibility]] of Object.entries(members).entries()) {
    const member = { role: "MEMBER", status: "ACTIVE", responsibility } as const;
    await client.setSquadMemberV1(
      tenantId,
      workspaceId,
      id,
      workerId,
      `"${version + index}"`,
      member,
      accessToken,
    );
  }
  return client.getSquadV1(tenantId, workspaceId, id, accessToken);
}
