/*
 * Builds the catalogue from which the inspector's panels take their choices, tools, inputs and
 * creation forms, on top of the workspace bridge. Agents, digital employees, squads, members and
 * models are cut from one shared product list, while flows and connectors have requests of their
 * own. The catalogue is memoised together with that shared list, so both are made anew when the
 * bridge's parts, the workspace, the role or the locale change.
 */
import type { ComponentResource } from "@corvane/client-sdk/orchestrations/components/component.ts";
import type {
  OrchestrationActorOption,
  OrchestrationListData,
} from "@corvane/client-sdk/orchestrations/productRecords.ts";
import { createWorkbenchInitializationResource } from "@corvane/client-sdk/workbench/initializationResource.ts";
import { ProductMemberAvatar } from "@corvane/product-ui/components/identity/ProductMemberAvatar.tsx";
import { useLocale } from "@corvane/product-ui/i18n/useTranslate.ts";
import { lazy, Suspense, useMemo } from "react";
import { useWorkspace, useWorkspaceBridge } from "../../data/pageContext.ts";
import type { InspectorCatalogue, ResourceChoice } from "./catalogue.ts";

/**
 * `lazy` wants a module with a default export, so the named component is wrapped as one. The
 * import waits until the component is first rendered.
 */
const WorkerCreation = lazy(async () => ({ default: (await import("./creation.tsx")).WorkerCreation }));
const SquadCreation = lazy(async () => ({ default: (await import("./creation.tsx")).SquadCreation }));

/**
 * A missing list gives no choices, and an empty role title leaves `description` out altogether.
 */
const actorChoices = (actors: readonly OrchestrationActorOption[] = []): ResourceChoice[] =>
  actors.map(({ id, name, roleTitle }) => ({
    value: id,
    label: name,
    ...(roleTitle && { description: roleTitle }),
  }));

const PAGE_SIZE = 100;

/** What this workspace offers to the panels, through the bridge. */
export function useInspectorCatalogue(): InspectorCatalogue {
  const { orchestrations, skills } = useWorkspaceBridge();
  const { id: workspaceId, role } = useWorkspace();
  const locale = useLocale();
  return useMemo((): InspectorCatalogue => {
    // People, agents and models come in one answer, and a panel may ask for several of them at once.
    const shared = createWorkbenchInitializationResource<OrchestrationListData>(() => false);
    const loadResources = () => shared.load(() => orchestrations.loadProductList(locale));

    // Collects the published flows page by page. `total` starts at 1 just to enter the loop, and
    // the first answer replaces it: with 250 flows the list grows to 100, 200 and 250, and then
    // the condition fails.
    async function loadOrchestrations(): Promise<ResourceChoice[]> {
      const choices: ResourceChoice[] = [];
      for (let page = 1, total = 1; choices.length < total; page += 1) {
        const found = await orchestrations.loadDefinitionPage(
          { page, pageSize: PAGE_SIZE, status: "PUBLISHED" },
          locale,
        );
        choices.push(
          ...found.items.map(({ id, name, description }) => ({ value: id, label: name, description })),
        );
        ({ total } = found);
        // An empty page ends the walk even if fewer than `total` flows have come. Without this the
        // loop would go on asking when the count and the pages disagree.
        if (found.items.length === 0) break;
      }
      return choices;
    }
    async function loadChoices(resource: ComponentResource): Promise<readonly ResourceChoice[] | undefined> {
      switch (resource) {
        case "agent":
          return actorChoices((await loadResources()).agents);
        case "digital-employee":
          return actorChoices((await loadResources()).digitalEmployees);
        case "squad":
          return actorChoices((await loadResources()).squads);
        case "member":
          return (await loadResources()).members?.map(({ id, name, avatarUrl }) => ({
            value: id,
            label: name,
            icon: <ProductMemberAvatar actorId={id} label={name} avatarUrl={avatarUrl} size="tiny" />,
          }));
        case "model": {
          const models = (await loadResources()).modelOptions ?? [];
          // Keeps one option for a model name that several providers offer. Filling the map in
          // reverse lets the first option overwrite later ones, but a key keeps the place where it
          // was first set. So `a` from P, `b`, `a` from Q becomes `b`, `a` from P.
          const byName = new Map(models.toReversed().map((option) => [option.model, option]));
          return [...byName.values()].reverse().map(({ model, displayName, provider }) => ({
            value: model,
            label: displayName,
            description: provider,
          }));
        }
        case "mcp-server":
          // Connectors that aren't active are left out, while active ones that the viewer may not
          // use are still listed, but disabled.
          return (await skills.listMcpConnectors())
            .filter(({ lifecycle }) => lifecycle === "ACTIVE")
            .map(({ id, name, allowedActions }) => ({
              value: id,
              label: name,
              disabled: !allowedActions.includes("USE"),
            }));
        case "orchestration":
          return loadOrchestrations();
        // This kind has no list here; `undefined` keeps that apart from a list that is empty.
        case "knowledge-base":
          return undefined;
      }
    }
    // Keyed by the kind of resource. Each form brings its own `Suspense`, so loading its code
    // doesn't suspend the panel around it.
    const creation: InspectorCatalogue["renderCreation"] = {
      agent: (props) => (
        <Suspense>
          <WorkerCreation kind="AGENT" {...props} />
        </Suspense>
      ),
      "digital-employee": (props) => (
        <Suspense>
          <WorkerCreation kind="DIGITAL_EMPLOYEE" {...props} />
        </Suspense>
      ),
      squad: (props) => (
        <Suspense>
          <SquadCreation {...props} />
        </Suspense>
      ),
    };
    // `scope` goes into the query keys of the panels, which keeps the answers of one workspace
    // apart from those of another. A viewer gets no `renderCreation` at all, rather than an empty
    // one.
    return {
      scope: workspaceId,
      loadChoices,
      loadTools: (serverId) => orchestrations.discoverMcpTools(serverId),
      loadInputs: async (id) => (await orchestrations.loadCallContract(id, locale)).inputs,
      ...(role !== "VIEWER" && { renderCreation: creation }),
    };
  }, [orchestrations, skills, workspaceId, role, locale]);
}
