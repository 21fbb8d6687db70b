/*
 * Gathers everything an inspector panel can ask for into one memoized object: choices by kind of
 * resource, variables, database tables, tools, inputs, prompt help and dialogs for creating
 * workers. Choices for the kinds in choicesIn come from the page's resources through
 * loadResources, the others from requests of their own. The same table yields the names by id, so
 * a panel and the canvas label a thing alike.
 */
import { canManageWorkspace } from "@corvane/client-sdk/identity/workspaceRules.ts";
import { createKnowledgeApi } from "@corvane/client-sdk/knowledge/client.ts";
import { DISPLAY_NAMES } from "@corvane/client-sdk/modelProviders/catalog.ts";
import { OFFLINE_ASSISTANT_MODEL } from "@corvane/client-sdk/modelProviders/options.ts";
import type { ComponentResource } from "@corvane/client-sdk/orchestrations/components/component.ts";
import { referencedVariable } from "@corvane/client-sdk/orchestrations/governance/variables.ts";
import type {
  OrchestrationActorOption,
  OrchestrationResources,
  OrchestrationVariable,
} from "@corvane/client-sdk/orchestrations/productRecords.ts";
import { ownValue, type ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import { useMemo } from "react";
import { ProductMemberAvatar } from "../../components/identity/ProductMemberAvatar.tsx";
import { isLocalConnection, isOfFormerMember } from "../../connectors/records.ts";
import { useLocale } from "../../i18n/useTranslate.ts";
import { modelChoiceValue, parseModelChoice } from "../../models/modelChoices.tsx";
import { useOrchestrationsScreen } from "../context.ts";
import { loadPublishedOrchestrations } from "../publishedOrchestrations.ts";
import type { DatabaseTable, InspectorCatalogue, ResourceChoice } from "./catalogue.ts";
import { loadLibraries } from "./knowledge/libraries.ts";

type Resources = Partial<OrchestrationResources>;

/**
 * Missing actors give an empty list. A description or busy mark is left out altogether when there
 * is none, and the id is encoded because it becomes a part of the route.
 */
const actorChoices = (
  directory: string,
  actors: readonly OrchestrationActorOption[] = [],
): ResourceChoice[] =>
  actors.map(({ id, name, roleTitle, isBusy }) => ({
    value: id,
    label: name,
    route: `${directory}/${encodeURIComponent(id)}`,
    ...(roleTitle && { description: roleTitle }),
    ...(isBusy && { isBusy }),
  }));

/**
 * Read in two ways: loadChoices looks up one kind, and resourceNames runs through all of them. A
 * kind added here is therefore also named, and loadChoices serves it from the page's resources
 * before it tries any other source.
 */
const choicesIn: Partial<Record<ComponentResource, (resources: Resources) => readonly ResourceChoice[]>> = {
  agent: ({ agents }) => actorChoices("/agents", agents),
  "digital-employee": ({ digitalEmployees }) => actorChoices("/digital-employees", digitalEmployees),
  squad: ({ squads }) => actorChoices("/squads", squads),
  member: ({ members = [] }) =>
    members.map(({ id, name, avatarUrl }) => ({
      value: id,
      label: name,
      icon: <ProductMemberAvatar actorId={id} label={name} avatarUrl={avatarUrl} size="tiny" />,
    })),
  model: ({ modelOptions = [] }) =>
    modelOptions.map(({ provider, model, displayName }) => ({
      value: modelChoiceValue(provider, model),
      label: displayName,
      // People have named their own connections' models; the provider's key says nothing to them.
      ...(provider !== "CUSTOM" && { description: ownValue(DISPLAY_NAMES, provider) ?? provider }),
    })),
};

/** The names of what configurations refer to by id. */
export const resourceNames = (resources: Resources = {}): ReadonlyMap<string, string> =>
  new Map(
    Object.values(choicesIn).flatMap((choicesOf) =>
      choicesOf(resources).map(({ value, label }) => [value, label] as const),
    ),
  );

/**
 * Variables requested at a time.
 */
const PAGE_SIZE = 100;

/**
 * What the panels offer, through the bridge. People, workers and models come with the page's own data;
 * `reloadResources` loads that again after a panel has added to it. Both functions keep their identity.
 */
export function useInspectorCatalogue(
  scope: string,
  loadResources: () => Promise<Resources>,
  reloadResources: () => Promise<unknown>,
): InspectorCatalogue {
  const {
    api,
    connectors,
    requestKnowledge,
    actorId,
    tenantId,
    workspaceId,
    role,
    openNewTab,
    SquadCreation,
    WorkerCreation,
  } = useOrchestrationsScreen();
  const locale = useLocale();
  // Kept in a memo of its own, so a change of role or language doesn't make a new client.
  const knowledge = useMemo(
    () => createKnowledgeApi({ tenantId, workspaceId, actorId }, requestKnowledge),
    [tenantId, workspaceId, actorId, requestKnowledge],
  );
  // The catalogue is built anew when a dependency changes. A caller that passes a fresh
  // loadResources or reloadResources on each render would get a new catalogue each time.
  return useMemo((): InspectorCatalogue => {
    async function loadVariables(): Promise<OrchestrationVariable[]> {
      const variables: OrchestrationVariable[] = [];
      // Total starts at 1 only to let the first request through; each page then brings the real
      // one. With 250 variables the pages hold 100, 100 and 50, and the loop stops after three
      // requests.
      for (let page = 1, total = 1; variables.length < total; page += 1) {
        const found = await api.loadVariablePage({ page, pageSize: PAGE_SIZE }, locale);
        variables.push(...found.items);
        ({ total } = found);
        // Ends the loop if the total promises more than the pages deliver; otherwise it would go
        // on asking forever.
        if (found.items.length === 0) break;
      }
      return variables;
    }
    // Starts from the connection's setting, which must refer to a variable. Without such a
    // reference, without the right to manage the workspace, or when no variable has that name, the
    // list is empty and no schema is requested.
    async function loadTables({ connection_uri: uri }: ValueRecord): Promise<readonly DatabaseTable[]> {
      const name = referencedVariable(uri);
      // Only administrators may look into the databases.
      if (name === undefined || !canManageWorkspace(role)) return [];
      // The setting knows the variable by name, but the schema is requested by id, so all pages
      // are loaded to find it.
      const variable = (await loadVariables()).find((each) => each.name === name);
      return variable ? (await api.loadDatabaseSchema(variable.id, locale)).tables : [];
    }
    // Undefined means that there is no list for this kind of resource, unlike an empty list, which
    // means there is nothing to choose.
    async function loadChoices(resource: ComponentResource): Promise<readonly ResourceChoice[] | undefined> {
      const choicesOf = choicesIn[resource];
      if (choicesOf) {
        // Models are taken out so that only the filtered ones go back in. resourceNames works on
        // unfiltered resources, so a step that already refers to the offline assistant can still
        // be named.
        const { modelOptions = [], ...resources } = await loadResources();
        // The offline assistant only follows an agent's rules: it can't write what a step asks for.
        const writers = modelOptions.filter(({ model }) => model !== OFFLINE_ASSISTANT_MODEL);
        return choicesOf({ ...resources, modelOptions: writers });
      }
      if (resource === "orchestration") return loadPublishedOrchestrations(api, locale);
      // Libraries without a description get no such key.
      if (resource === "knowledge-base")
        return (await loadLibraries(knowledge)).map(({ id, name, description }) => ({
          value: id,
          label: name,
          ...(description && { description }),
        }));
      if (resource !== "mcp-server") return undefined;
      // A connector that passes the filter but doesn't allow "USE" stays in the list, disabled, so
      // it can be seen but not chosen.
      return (
        (await connectors.listMcpConnectors())
          // Orchestrations reach what the control plane knows.
          .filter(
            (connector) =>
              connector.lifecycle === "ACTIVE" &&
              !isOfFormerMember(connector) &&
              !isLocalConnection(connector),
          )
          .map(({ id, name, allowedActions }) => ({
            value: id,
            label: name,
            disabled: !allowedActions.includes("USE"),
          }))
      );
    }
    // Reports the new id only once the reload has settled, so that the fresh resources can already
    // contain it when the panel selects it. As this hangs on finally, a failed reload still
    // reports the id, and the created worker isn't lost to the panel.
    const afterReload = (onCreated: (id: string) => void) => (id: string) =>
      void reloadResources().finally(() => onCreated(id));
    // Viewers get a catalogue without this entry, so a panel has to expect that it is missing.
    const creation: InspectorCatalogue["renderCreation"] = {
      agent: ({ onCreated, onClose }) => (
        <WorkerCreation kind="AGENT" onCreated={afterReload(onCreated)} onClose={onClose} />
      ),
      "digital-employee": ({ onCreated, onClose }) => (
        <WorkerCreation kind="DIGITAL_EMPLOYEE" onCreated={afterReload(onCreated)} onClose={onClose} />
      ),
      squad: ({ onCreated, onClose }) => (
        <SquadCreation onCreated={afterReload(onCreated)} onClose={onClose} />
      ),
    };
    return {
      scope,
      loadChoices,
      loadVariables,
      loadTables,
      knowledge,
      openRoute: openNewTab,
      loadTools: (serverId) => api.discoverMcpTools(serverId),
      loadInputs: async (id) => (await api.loadCallContract(id, locale)).inputs,
      // A choice is one string holding provider and model. Where it yields no model, `model &&
      // provider` holds the provider back as well, so the api never receives a provider alone.
      optimizePrompt(prompt, choice) {
        const { provider, model } = parseModelChoice(choice);
        return api.optimizePrompt(prompt, model && provider, model, locale);
      },
      // Takes the choice apart as optimizePrompt does, and passes on just the instruction from the
      // preview.
      async previewInstruction(prompt, choice, context) {
        const { provider, model } = parseModelChoice(choice);
        const preview = await api.previewInstruction(prompt, model && provider, model, locale, context);
        return preview.instruction;
      },
      ...(role !== "VIEWER" && { renderCreation: creation }),
    };
  }, [
    api,
    connectors,
    knowledge,
    scope,
    role,
    locale,
    openNewTab,
    loadResources,
    reloadResources,
    SquadCreation,
    WorkerCreation,
  ]);
}
