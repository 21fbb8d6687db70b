/*
 * Keeps the catalog of scenarios, prompts with a title that callers can search, in an order set by
 * rank. Each write runs in one transaction together with its audit entry. Saving a text or
 * deleting a scenario depends on the version that the caller has seen, while changes of visibility
 * and order pass no version. Ranks may have gaps after a deletion, which the next move closes.
 */
import type {
  AssistantScenario,
  ScenarioCatalogCommand,
  ScenarioInput,
} from "@corvane/client-sdk/orchestrations/assistant/scenarios.ts";
import { strongVersion } from "@corvane/client-sdk/validation/entityTag.ts";
import { foldText } from "../../agents/services.ts";
import { recordAudit } from "../../governance/services.ts";
import { ApiError, type ControlPlane, type WorkspaceCaller } from "../../module.ts";
import { fragment } from "../../storage/fragments.ts";
import type { NumberedPageRequest } from "../../storage/paging.ts";
import { field } from "../../storage/records.ts";
import { isAdministrator } from "../governance/policy.ts";
import { scenarioTable, type StoredScenario } from "./store.ts";

/**
 * Checked only when a scenario is created, so those that exist can still be edited at the limit.
 */
const MAX_SCENARIOS = 500;

/**
 * Leaves out the rank and the search text, which only serve storage.
 */
const presentScenario = ({ id, version, title, prompt, visible }: StoredScenario): AssistantScenario => ({
  id,
  version,
  title,
  prompt,
  visible,
});

/** Administrators also see those that they have hidden. */
export function pageScenarios(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  { query = "", ...paging }: NumberedPageRequest & { readonly query?: string },
) {
  // The query is folded in the same way as `searchText` was when it was saved, so that the two can
  // match.
  const found = scenarioTable.pageByNumber(plane, caller, paging, {
    where: { visible: isAdministrator(caller) ? undefined : true },
    filter: fragment`holds_words(${field("searchText")}, ${foldText(query)})`,
    orderBy: "rank",
  });
  return { ...found, items: found.items.map(presentScenario) };
}

function audit(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  change: string,
  { id, title }: Pick<StoredScenario, "id" | "title">,
) {
  recordAudit(plane, caller, {
    action: `orchestration.scenario-${change}`,
    targetType: "orchestration-scenario",
    targetId: id,
    targetDisplayName: title,
  });
}

export const saveScenario = (
  plane: ControlPlane,
  caller: WorkspaceCaller,
  { id, version, title, prompt }: ScenarioInput,
): AssistantScenario =>
  plane.transaction(() => {
    // The search text is derived from title and prompt, so it has to be written again with each
    // change of them.
    const fields = { title, prompt, searchText: foldText(`${title}\n${prompt}`) };
    // An id means an edit, which needs the version it is based on; without an id a new scenario is
    // created.
    if (id !== undefined) {
      if (version === undefined) throw new ApiError(422, "ORCHESTRATION_SCENARIO_VERSION_INVALID");
      const write = {
        id,
        tag: strongVersion(version, "REQUEST_INVALID"),
        eventType: "OrchestrationScenarioSaved",
      };
      const saved = scenarioTable.update(plane, caller, write, fields);
      audit(plane, caller, "saved", saved);
      return presentScenario(saved);
    }
    const scenarios = scenarioTable.list(plane, caller, { orderBy: "rank" });
    if (scenarios.length >= MAX_SCENARIOS) throw new ApiError(409, "ORCHESTRATION_SCENARIO_LIMIT");
    // Counts on from the last rank and not from the number of scenarios: with ranks 1, 2 and 4
    // left after a deletion, the new one gets 5, where counting would give 4 again.
    const rank = (scenarios.at(-1)?.rank ?? 0) + 1;
    const created = scenarioTable.create(plane, caller, "OrchestrationScenarioSaved", {
      ...fields,
      visible: true,
      rank,
    });
    audit(plane, caller, "saved", created);
    return presentScenario(created);
  });

export const changeCatalog = (
  plane: ControlPlane,
  caller: WorkspaceCaller,
  command: ScenarioCatalogCommand,
): void =>
  plane.transaction(() => {
    const { scenarioId } = command;
    // Read first in both cases, as the audit entry needs its title.
    const moved = scenarioTable.get(plane, caller, scenarioId);
    const eventType = "OrchestrationScenarioCatalogChanged";
    if (command.type === "SET_VISIBLE")
      scenarioTable.update(
        plane,
        caller,
        { id: scenarioId, tag: null, eventType },
        { visible: command.visible },
      );
    else {
      // The moved scenario is taken out first, so that the index counts places among the others.
      const others = scenarioTable
        .list(plane, caller, { orderBy: "rank" })
        .filter(({ id }) => id !== scenarioId);
      // Null puts it at the end. A `before` that is unknown, or the moved scenario itself, isn't
      // found and ends in the error.
      const index =
        command.before === null ? others.length : others.findIndex(({ id }) => id === command.before);
      if (index < 0) throw new ApiError(404, "ORCHESTRATION_SCENARIO_NOT_FOUND");
      // Numbers all from one and writes only ranks that change: moving C before B in A, B, C gives
      // C rank 2 and B rank 3, and A isn't touched.
      for (const [place, { id, rank }] of others.toSpliced(index, 0, moved).entries())
        if (rank !== place + 1)
          scenarioTable.update(plane, caller, { id, tag: null, eventType }, { rank: place + 1 });
    }
    audit(plane, caller, "catalog-changed", moved);
  });

export const deleteScenario = (plane: ControlPlane, caller: WorkspaceCaller, id: string, tag: string): void =>
  plane.transaction(() => {
    // Read before it is removed, since the audit entry still needs the title.
    const scenario = scenarioTable.get(plane, caller, id);
    scenarioTable.remove(plane, caller, { id, tag, eventType: "OrchestrationScenarioDeleted" });
    audit(plane, caller, "deleted", scenario);
  });
