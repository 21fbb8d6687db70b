import type { ControlPlaneClient } from "../controlPlane/client.ts";
import type { SquadEditorOptions, SquadsRouteState } from "./records.ts";

const NO_OPTIONS: SquadEditorOptions = { agents: [], organizations: [], modelProviders: [] };

export async function loadSquadsRouteStateWithClient(
  client: ControlPlaneClient,
  scope: Readonly<Record<"bearer" | "tenantId" | "workspaceId" | "actorId", string>>,
  selectedSquadId: string | undefined,
  includeEditorOptions: boolean,
): Promise<SquadsRouteState> {
  const { bearer, tenantId, workspaceId, actorId } = scope;

  async function loadOptions(): Promise<SquadEditorOptions> {
    const [agents, organizations, modelProviders] = await Promise.all([
      client.listSquadCandidatesV1(tenantId, workspaceId, bearer),
      client.listOrganizationsV1(workspaceId, bearer),
      client.listAvailableModelsV1(tenantId, workspaceId, bearer),
    ]);
    return { agents, organizations, modelProviders };
  }

  async function loadSquads() {
    if (selectedSquadId === undefined)
      return { squads: await client.listSquadsV1(tenantId, workspaceId, bearer) };
    const selected = await client.getSquadV1(tenantId, workspaceId, selectedSquadId, bearer);
    return { squads: [selected], selected };
  }

  const [squads, options] = await Promise.all([
    loadSquads(),
    includeEditorOptions ? loadOptions() : NO_OPTIONS,
  ]);
  return { actorId, ...squads, ...options };
}
