import type { WorkspaceApi } from "../controlPlane/workspaceApi.ts";
import type { SquadEditorOptions, SquadsRouteState } from "./records.ts";

const NO_OPTIONS: SquadEditorOptions = { agents: [], organizations: [], modelProviders: [] };

export async function loadSquadsRouteStateWithClient(
  api: WorkspaceApi,
  actorId: string,
  selectedSquadId: string | undefined,
  includeEditorOptions: boolean,
): Promise<SquadsRouteState> {
  async function loadOptions(): Promise<SquadEditorOptions> {
    const [agents, organizations, modelProviders] = await Promise.all([
      api.listSquadCandidatesV1(),
      api.listOrganizationsV1(),
      api.listAvailableModelsV1(),
    ]);
    return { agents, organizations, modelProviders };
  }

  async function loadSquads() {
    if (selectedSquadId === undefined) return { squads: await api.listSquadsV1() };
    const selected = await api.getSquadV1(selectedSquadId);
    return { squads: [selected], selected };
  }

  const [squads, options] = await Promise.all([
    loadSquads(),
    includeEditorOptions ? loadOptions() : NO_OPTIONS,
  ]);
  return { actorId, ...squads, ...options };
}
