/*
 * Finds the models that the nodes of orchestrations name, reports them as references and puts
 * another model in their place. A node's settings yield names, either "provider model" or a bare
 * model name, and records and versions hold these in their models field. Listing turns the names
 * into pairs of provider and model. Replacing rewrites each graph concerned and stores the names
 * read from the result, so that the models field keeps matching the graph.
 */
import type { EditableGraph } from "@corvane/client-sdk/orchestrations/applyGraphCommand.ts";
import { findComponentSchema } from "@corvane/client-sdk/orchestrations/components/registry.ts";
import {
  effectiveConfiguration,
  holds,
  isExpression,
} from "@corvane/client-sdk/orchestrations/configuration.ts";
import { setOrchestrationConfigurationField } from "@corvane/client-sdk/orchestrations/configurationEdits.ts";
import type { OrchestrationNode } from "@corvane/client-sdk/orchestrations/graph.ts";
import { PROVIDERS } from "@corvane/client-sdk/modelProviders/catalog.ts";
import { isFilledText, isOneOf } from "@corvane/client-sdk/validation/values.ts";
import { listOfferings, type Offering } from "../models/offerings.ts";
import type { ModelReference, ModelReferenceSource } from "../models/references.ts";
import type { ControlPlane } from "../module.ts";
import type { WorkspaceScope } from "../storage/records.ts";
import { triggerTable, usageAccessTable } from "./governance/store.ts";
import { loadGraph, orchestrationTable, saveGraph, versionTable, type StoredOrchestration } from "./store.ts";

type Nodes = Pick<EditableGraph, "nodes">;

/** The settings by which the node names models. */
function modelSettings({ componentKey, config }: OrchestrationNode) {
  const fields = Object.entries(findComponentSchema(componentKey)?.fields ?? {}).filter(
    ([, { resource }]) => resource === "model",
  );
  if (fields.length === 0) return [];
  // Visibility and value are both judged on the effective configuration, so a setting whose
  // condition doesn't hold there names no model, even if its field still has text.
  const effective = effectiveConfiguration(componentKey, config);
  return fields.flatMap(([name, { visibleWhen }]) => {
    const value = effective[name];
    const isNamed = holds(visibleWhen, effective) && isFilledText(value) && !isExpression(value);
    // Trimmed here because the names are later compared exactly, in meant, withModel and replace.
    return isNamed ? [{ name, value: value.trim() }] : [];
  });
}

/** As its nodes name them. */
export const modelsIn = ({ nodes }: Nodes): string[] => [
  ...new Set(nodes.flatMap((node) => modelSettings(node).map(({ value }) => value))),
];

/** Records written before they held their models have them in their graphs only. */
const modelsOf = (plane: ControlPlane, { id, models }: { readonly id: string; models?: readonly string[] }) =>
  models ?? modelsIn(loadGraph(plane, id));

/** What a node's text stands for. One that names no provider runs on any that offers the model. */
function meant(choice: string, offerings: readonly Offering[]) {
  // If CUSTOM is in PROVIDERS, "CUSTOM swift mini" gives that provider and the model "swift mini",
  // its spaces put back. "swift" leaves nothing after the first word and counts as a bare name, as
  // does a text whose first word is no known provider.
  const [provider = "", ...name] = choice.split(" ");
  if (name.length > 0 && isOneOf(provider, PROVIDERS)) return [{ provider, model: name.join(" ") }];
  const offering = offerings.filter((each) => each.name === choice);
  // A provider is kept only if each offering of that name is its own. Offered by one provider, the
  // name means that one; offered by two, it means neither, since either can go while the other
  // remains. With no offering at all, every() holds for the empty list and the name counts for
  // each provider.
  return PROVIDERS.filter((each) =>
    offering.every(({ configuration }) => configuration.provider === each),
  ).map((each) => ({ provider: each, model: choice }));
}

/** Those that start by themselves or by hand: the draft, the active version and what triggers keep to. */
function usedBy(plane: ControlPlane, record: StoredOrchestration, pinned: readonly string[]): string[] {
  // A trigger may be pinned to the active version, so the ids are made unique before the lookup.
  // An id without a stored version is dropped.
  const snapshotIds = new Set([record.activeVersion?.snapshotId ?? [], pinned].flat());
  const versions = [...snapshotIds].flatMap((id) => versionTable.find(plane, record, id) ?? []);
  return [...new Set([record, ...versions].flatMap((each) => modelsOf(plane, each)))];
}

/** Nothing for one that everybody may use. */
function audienceOf(plane: ControlPlane, { id, createdBy, ...scope }: StoredOrchestration) {
  const access = usageAccessTable.find(plane, scope, id);
  if (!access || access.scope === "WORKSPACE") return undefined;
  // The creator belongs to the audience under any narrower access; the listed members join under
  // SPECIFIED only.
  return { actorIds: [createdBy, ...(access.scope === "SPECIFIED" ? access.memberIds : [])] };
}

/**
 * Returns a copy of the graph in which settings with one of the former names hold the next one; a
 * node without such a setting stays the same object.
 */
function withModel<Graph extends Nodes>(graph: Graph, former: readonly string[], next: string): Graph {
  const nodes = graph.nodes.map((node) => {
    const settings = modelSettings(node).filter(({ value }) => former.includes(value));
    if (settings.length === 0) return node;
    const change = (config: OrchestrationNode["config"], { name }: { readonly name: string }) =>
      setOrchestrationConfigurationField(node.componentKey, config, name, next);
    // Each edit starts from the config that the one before returned, so a node with two matching
    // fields gets both changes.
    return { ...node, config: settings.reduce(change, node.config) };
  });
  return { ...graph, nodes };
}

/** A model that an orchestration runs on can't be taken away before there is another for it. */
export const orchestrationModelReferences = (plane: ControlPlane): ModelReferenceSource => ({
  list(scope: WorkspaceScope): ModelReference[] {
    const offerings = listOfferings(plane, scope, "CHAT");
    const pinned = Map.groupBy(triggerTable.list(plane, scope), ({ orchestrationId }) => orchestrationId);
    return orchestrationTable.list(plane, scope, { where: { deletedAt: null } }).flatMap((record) => {
      // Triggers without a snapshot pin nothing and fall out here.
      const snapshotIds = (pinned.get(record.id) ?? []).flatMap(({ snapshotId }) => snapshotId ?? []);
      const named = usedBy(plane, record, snapshotIds).flatMap((choice) => meant(choice, offerings));
      // A full and a bare name can mean the same pair; keyed by it, they make one reference for
      // the orchestration instead of two.
      const byModel = new Map(named.map((each) => [`${each.provider} ${each.model}`, each]));
      const common = { id: record.id, type: "ORCHESTRATION", name: record.name };
      return [...byModel.values()].map((each) => ({ ...common, ...each, ...audienceOf(plane, record) }));
    });
  },

  /** In published versions too: they would otherwise start and fail. */
  replace(caller, id, { provider, model }, former) {
    // Nodes may hold either spelling, so both are sought. A bare name becomes a full one and is
    // bound to the new provider from then on.
    const names = [`${former.provider} ${former.model}`, former.model];
    // Saves the rewritten graph and returns the names now in it, which the caller has to store as
    // models.
    const change = (graphId: string) => {
      const graph = withModel(loadGraph(plane, graphId), names, `${provider} ${model}`);
      saveGraph(plane, caller, graphId, graph);
      return modelsIn(graph);
    };
    const isConcerned = (record: Parameters<typeof modelsOf>[1]) =>
      modelsOf(plane, record).some((each) => names.includes(each));
    const write = { tag: null, eventType: "OrchestrationModelReplaced" };
    // Covers all versions of the orchestration, more than usedBy counts. It comes before the draft
    // because the check after it returns early when the draft doesn't name the model.
    for (const version of versionTable.list(plane, caller, { where: { orchestrationId: id } }))
      if (isConcerned(version))
        versionTable.update(plane, caller, { ...write, id: version.id }, { models: change(version.id) });
    if (!isConcerned(orchestrationTable.get(plane, caller, id))) return;
    orchestrationTable.update(plane, caller, { ...write, id }, (record) => {
      const graphVersion = record.version + 1;
      // A draft that equals its published graph must not look changed afterwards. With version,
      // graphVersion and publishedGraphVersion all 7, both graph numbers become 8; a
      // publishedGraphVersion of 5 stays 5.
      const isPublished = record.publishedGraphVersion === record.graphVersion;
      return {
        models: change(id),
        graphVersion,
        publishedGraphVersion: isPublished ? graphVersion : record.publishedGraphVersion,
        updatedBy: caller.actorId,
      };
    });
  },
});
