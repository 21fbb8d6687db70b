/*
 * Makes an inspector catalogue from plain functions, without React, and a map from ids to names
 * for what configurations refer to. Both rest on one table that says how to pick the choices of a
 * kind out of the loaded resources, so a kind added there reaches both. Flows and connectors
 * aren't part of those resources and are asked of the bridge when needed.
 */
import type { ComponentResource } from "@corvane/client-sdk/orchestrations/components/component.ts";
import type { OrchestrationResources } from "@corvane/client-sdk/orchestrations/productRecords.ts";
import { modelChoiceValue } from "@corvane/product-ui/models/modelChoices.tsx";
import type { WorkspaceBridgeApi } from "../../../bridge/api.ts";
import type { Locale } from "@corvane/localization";
import type { InspectorCatalogue, ResourceChoice } from "../inspector/catalogue.ts";

/**
 * Lists may be missing here, so the functions that read them default to an empty one.
 */
type Resources = Partial<OrchestrationResources>;

const named = (items: readonly { readonly id: string; readonly name: string }[] = []): ResourceChoice[] =>
  items.map(({ id, name }) => ({ value: id, label: name }));

/**
 * The order matters to `resourceNames`: its map is filled in this order, so if two kinds shared a
 * value, the label of the later kind would win.
 */
const inResources: Partial<Record<ComponentResource, (resources: Resources) => readonly ResourceChoice[]>> = {
  agent: ({ agents }) => named(agents),
  "digital-employee": ({ digitalEmployees }) => named(digitalEmployees),
  squad: ({ squads }) => named(squads),
  member: ({ members }) => named(members),
  // The value is made from the provider and the model together, so a name has to be looked up by
  // that combined value and not by the model alone.
  model: ({ modelOptions = [] }) =>
    modelOptions.map((option) => ({
      value: modelChoiceValue(option.provider, option.model),
      label: option.displayName,
      description: option.provider,
    })),
};

/** The names of what configurations refer to by id. */
export const resourceNames = (resources: Resources | undefined): ReadonlyMap<string, string> =>
  new Map(
    Object.values(inResources).flatMap((choicesOf) =>
      resources ? choicesOf(resources).map(({ value, label }) => [value, label] as const) : [],
    ),
  );

/** What the panels offer; `loadResources` is asked once, by the first that needs it. */
export function inspectorCatalogue(
  { orchestrations, skills }: Pick<WorkspaceBridgeApi, "orchestrations" | "skills">,
  scope: string,
  locale: Locale,
  loadResources: () => Promise<Resources>,
): InspectorCatalogue {
  const others: Partial<Record<ComponentResource, () => Promise<readonly ResourceChoice[]>>> = {
    orchestration: async () =>
      named(
        (await orchestrations.loadDefinitionPage({ page: 1, pageSize: 100, status: "PUBLISHED" }, locale))
          .items,
      ),
    "mcp-server": async () => named(await skills.listMcpConnectors()),
  };
  return {
    scope,
    async loadChoices(resource) {
      // The table is tried first, so `loadResources` isn't called for flows or connectors. A kind
      // that neither table knows gives an empty list.
      const choicesOf = inResources[resource];
      return choicesOf ? choicesOf(await loadResources()) : ((await others[resource]?.()) ?? []);
    },
    // Passes on just these three properties, and leaves out a description or schema that is empty
    // instead of setting it to `undefined`.
    async loadTools(serverId) {
      const tools = await orchestrations.discoverMcpTools(serverId);
      return tools.map(({ name, description, inputSchema }) => ({
        name,
        ...(description && { description }),
        ...(inputSchema && { inputSchema }),
      }));
    },
  };
}
