/*
 * Translates both ways between an orchestration graph and the short form in which a model reads
 * and changes it. `describeGraph` gives each node a key by its position, masks secrets and
 * shortens what is too long; `proposalOf` resolves the same keys, so both need the nodes in the
 * same order. It turns a described change into edits, applies them once to find places for new
 * nodes and again to compare the errors before and after. What is wrong is collected as text
 * instead of thrown, so that one pass can report several problems.
 */
import {
  applyGraphCommand,
  type EditableGraph,
} from "@corvane/client-sdk/orchestrations/applyGraphCommand.ts";
import type { BindingSlot, PlanNode } from "@corvane/client-sdk/orchestrations/assistant/build.ts";
import {
  findComponent,
  findComponentSchema,
  newNodeConfiguration,
} from "@corvane/client-sdk/orchestrations/components/registry.ts";
import { isExpression, namesValues } from "@corvane/client-sdk/orchestrations/configuration.ts";
import { withMaskedSecrets } from "@corvane/client-sdk/orchestrations/configurationSecrets.ts";
import { referencedVariables } from "@corvane/client-sdk/orchestrations/governance/variables.ts";
import type { OrchestrationEdge, OrchestrationNode } from "@corvane/client-sdk/orchestrations/graph.ts";
import type { OrchestrationGraphCommand } from "@corvane/client-sdk/orchestrations/graphCommands.ts";
import { nodePorts } from "@corvane/client-sdk/orchestrations/ports.ts";
import { isBehindModels, missingName } from "@corvane/client-sdk/orchestrations/unnamedInput.ts";
import { portTypesCompatible } from "@corvane/client-sdk/orchestrations/portTypes.ts";
import { MASKED_VALUE } from "@corvane/client-sdk/validation/boundedJson.ts";
import { boundedString, list } from "@corvane/client-sdk/validation/schemas.ts";
import { isRecord, isString, ownValue, type ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import { createTranslator } from "@corvane/localization/translator.ts";
import * as z from "zod/mini";
import { newId } from "../../ids.ts";
import type { ControlPlane, WorkspaceCaller } from "../../module.ts";
import { graphErrors, restrictedComponents } from "../validation.ts";
import { placeNodes } from "./placement.ts";
import type { AssistantResources } from "./resources.ts";

/**
 * Given to the list of new steps and to that of changed steps separately, so one change may hold
 * up to this many of each.
 */
const MAX_STEPS = 80;
const MAX_LINKS = 300;

/**
 * "n12" and "s3" pass, "n12345" doesn't. The keys in `add` must begin with s, so a new step can't
 * take over the key of an existing node.
 */
const key = () => z.string().check(z.regex(/^[ns]\d{1,4}$/));
const settings = () => z.record(z.string(), z.unknown());
/**
 * `port` names the way out of `from` and `into` the input of `to`. For a new connection,
 * `proposalOf` picks a pair itself where they are left out.
 */
const link = () =>
  z.object({
    from: key(),
    to: key(),
    port: z.optional(boundedString(100)),
    into: z.optional(boundedString(100)),
  });

/** A change of a graph as the model describes it: "n1" is a node that exists, "s1" a new step. */
export const changeFields = () => ({
  add: z._default(
    list(
      z.object({
        key: z.string().check(z.regex(/^s\d{1,4}$/)),
        component: boundedString(80),
        settings: z._default(settings(), {}),
        in: z.optional(key()),
      }),
      MAX_STEPS,
    ),
    [],
  ),
  change: z._default(list(z.object({ key: key(), settings: settings() }), MAX_STEPS), []),
  remove: z._default(list(key(), 500), []),
  connect: z._default(list(link(), MAX_LINKS), []),
  disconnect: z._default(list(link(), MAX_LINKS), []),
});
/**
 * The fields are built on first use. In the output type, lists that were left out are already
 * empty arrays and missing settings of a new step an empty record, so `proposalOf` needs no checks
 * for them.
 */
const changeSchema = z.lazy(() => z.object(changeFields()));
export type DescribedChange = z.output<typeof changeSchema>;

/**
 * `graph` must hold its nodes in the order in which they were described: "n3" means the third
 * node, whichever that is now.
 */
export interface ProposalContext {
  readonly plane: ControlPlane;
  readonly caller: WorkspaceCaller;
  readonly graph: EditableGraph;
  readonly available: AssistantResources;
}

/**
 * The commands belong in this order on the graph of the context. `requiredBindings` holds the
 * fields that the user still has to fill in, which are therefore not reported as problems.
 */
export interface Proposal {
  readonly commands: readonly OrchestrationGraphCommand[];
  readonly nodes: readonly PlanNode[];
  readonly requiredBindings: readonly BindingSlot[];
}

/**
 * Counted from one: the node at index 0 is "n1".
 */
const keyOfIndex = (index: number) => `n${index + 1}`;

/**
 * Takes the short and the long way of writing: `{{s2.text}}` and `{{upstream.s2.outputs.text}}`
 * both give "s2" and "text". The path ends before spaces and can't hold braces.
 */
const NODE_REFERENCE = /\{\{\s*(?:upstream\.)?([ns]\d{1,4})(?:\.outputs)?\.([^{}]+?)\s*\}\}/g;
/**
 * Matches only up to the dot before the path, so the path and the closing braces stay as they are
 * when the id is replaced.
 */
const ID_REFERENCE =
  /\{\{\s*(?:upstream\.|nodes\.)?([0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12})(?:\.outputs)?\./gi;

/**
 * Goes down through lists and records and builds new ones, leaving the given value as it was.
 * Names of entries aren't changed, and numbers, booleans and null pass through.
 */
function mapTexts(value: unknown, change: (text: string) => string): unknown {
  if (isString(value)) return change(value);
  if (Array.isArray(value)) return value.map((item) => mapTexts(item, change));
  if (!isRecord(value)) return value;
  return Object.fromEntries(Object.entries(value).map(([name, inner]) => [name, mapTexts(inner, change)]));
}

/** The graph in the words of `DescribedChange`, without its secrets. */
export function describeGraph(
  { nodes, edges }: Pick<EditableGraph, "nodes" | "edges">,
  { resources }: AssistantResources,
  maxSettingsLength: number,
  focus: readonly string[],
) {
  const keys = new Map(nodes.map(({ id }, index) => [id, keyOfIndex(index)]));
  const refs = new Map(resources.map(({ id, ref }) => [id, ref]));
  // A text that is nothing but an id becomes the ref of a resource or the key of a node. Within a
  // longer text only references change: `{{upstream.<id>.outputs.text}}` becomes `{{n1.text}}`.
  // One to an unknown id is put together again as it was.
  const describe = (text: string) =>
    refs.get(text) ??
    keys.get(text) ??
    text.replace(
      ID_REFERENCE,
      (whole, id: string) => `{{${keys.get(id.toLowerCase()) ?? whole.slice(2, -1)}.`,
    );
  // Characters of settings that may still be shown, used up in the order of the nodes.
  let room = maxSettingsLength;
  const described = nodes.map((node) => {
    const shown = mapTexts(withMaskedSecrets(node).config, describe);
    const length = JSON.stringify(shown).length;
    // A step that doesn't fit is told by its label alone, and a shorter one after it may still
    // fit: with room for 100 and lengths of 60, 70 and 30, the first and third are shown. Steps in
    // focus are shown in any case and may take the room below zero, after which only others in
    // focus get their settings.
    const fits = length <= room || focus.includes(node.id);
    if (fits) room -= length;
    return {
      key: keys.get(node.id),
      component: node.componentKey,
      ...(fits ? { settings: shown } : { name: node.config["label"] }),
      ...(node.groupId !== undefined && { in: keys.get(node.groupId) }),
    };
  });
  // Where the mapping names a control port, that is the way out that the model sees. `proposalOf`
  // accepts this name as well as `sourcePort` when it disconnects.
  const connections = edges.map(({ sourceNodeId, sourcePort, targetNodeId, mapping }) => ({
    from: keys.get(sourceNodeId),
    to: keys.get(targetNodeId),
    port: isString(mapping?.["controlPort"]) ? mapping["controlPort"] : sourcePort,
  }));
  // Ids in focus that the graph doesn't have are left out.
  return { steps: described, connections, focus: focus.flatMap((id) => keys.get(id) ?? []) };
}

/** Without the entries that hold a secret. */
function withoutMasks(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(withoutMasks);
  if (!isRecord(value)) return value;
  return Object.fromEntries(
    Object.entries(value).flatMap(([name, inner]) =>
      inner === MASKED_VALUE ? [] : [[name, withoutMasks(inner)]],
    ),
  );
}

/**
 * Of a setting with several entries, such as headers, the model can't repeat those that it doesn't see. They stay
 * unless it gives null for them.
 */
function withHiddenEntries(next: unknown, kept: unknown): unknown {
  // Entries are only merged between two records; a text or a list replaces the former value as a
  // whole.
  if (!isRecord(next) || !isRecord(kept)) return next;
  // With a masked Authorization and a plain Accept kept, a new value of only X-Id gives
  // Authorization and X-Id: Accept was visible, so leaving it out removes it. Null for
  // Authorization removes that too, while null for an entry that wasn't masked stays as a value.
  const hidden = Object.entries(kept).filter(([, value]) => value === MASKED_VALUE);
  const entries = Object.entries({ ...Object.fromEntries(hidden), ...next });
  return Object.fromEntries(entries.filter(([name, value]) => value !== null || kept[name] !== MASKED_VALUE));
}

/** Where a node sends its data: with another address, its credentials would go to somebody else. */
const ADDRESS_FIELDS = ["url", "server", "connection_uri", "connectionUri"];

/** All before the path, as it is written: whatever a reference there stands for may name another server. */
const SERVER = /^https?:\/\/(?:\{\{[^{}]*\}\}|[^{}/?#\\])+(?=[/?#\\]|$)/;

/** Whether the second address is the first one or another of the same server. */
function leadsToSame(known: unknown, next: unknown): boolean {
  // Also holds where neither is set, and for equal values that aren't web addresses.
  if (known === next) return true;
  // Compares the text up to the path, including port and user part. Another path or query keeps
  // the server; another port, or a reference to another value in the host, doesn't. A value that
  // the pattern doesn't match is only the same if it is equal.
  const [server, other] = [known, next].map((url) => (isString(url) ? SERVER.exec(url)?.[0] : undefined));
  return server !== undefined && server === other;
}

/**
 * Tells an error that only the user can settle, such as a missing connection, resource or secret,
 * from one that the model should correct. The ending of the path counts as well: "agentId" and
 * "agent_ids" are left to the user if they are required and empty.
 */
const isLeftToUser = (componentKey: string, path: string, code: string) => {
  const fields = findComponent(componentKey)?.fields ?? {};
  const field = ownValue(fields, path);
  return (
    code === "CONNECTION_REQUIRED" ||
    (code === "REQUIRED" &&
      (field?.resource !== undefined ||
        field?.sensitive === true ||
        // The choice depends on another that is open.
        path === "participants" ||
        Object.values(fields).some(({ resource }) => resource === "mcp-server") ||
        /(?:Ids?|_ids?)$/.test(path)))
  );
};

/**
 * The problems written out below are in English too, whatever language the caller uses.
 */
const english = createTranslator("en-US");

/** Turns a described change into edits, and tells everything that keeps it from being offered. */
export function proposalOf(
  { plane, caller, graph, available }: ProposalContext,
  { add, change, remove, connect, disconnect }: DescribedChange,
): { readonly proposal: Proposal; readonly problems: readonly string[] } {
  const { resources, variables, defaultModel } = available;
  const problems: string[] = [];
  const ids = new Map(graph.nodes.map(({ id }, index) => [keyOfIndex(index), id]));
  // All new ids are handed out before any settings are read, so steps can refer to each other in
  // either order.
  for (const { key: name } of add) {
    if (ids.has(name)) problems.push(`Two steps are called ${name}.`);
    ids.set(name, newId());
  }
  // The way back, so that problems name a step by its key and not by its id.
  const names = new Map(Array.from(ids, ([name, id]) => [id, name]));
  const existing = new Map(graph.nodes.map((node) => [node.id, node]));
  const refs = new Map(resources.map(({ ref, id }) => [ref, id]));
  // Reports an unknown key at each call and returns undefined, so callers only have to skip the
  // entry.
  const idOf = (name: string) => {
    const id = ids.get(name);
    if (id === undefined) problems.push(`There is no step ${name}.`);
    return id;
  };

  /** Only the component's own fields, with real ids, and without secrets or things that don't exist. */
  function readSettings(componentKey: string, given: ValueRecord, former: ValueRecord = {}): ValueRecord {
    const fields = findComponentSchema(componentKey)?.fields ?? {};
    // Settings that the schema of the component doesn't have are dropped without a problem.
    const own = Object.fromEntries(Object.entries(given).filter(([path]) => Object.hasOwn(fields, path)));
    const texts = mapTexts(own, (text) => {
      // A text that is only a ref or a key becomes the id behind it. An unknown "n99" stays
      // ordinary text here, whereas a reference such as `{{n99.text}}` is reported.
      const known = refs.get(text) ?? (/^[ns]\d+$/.test(text) ? ids.get(text) : undefined);
      if (known !== undefined) return known;
      // `{{s1.text}}` becomes `{{upstream.<id of s1>.outputs.text}}`. With an unknown key, the
      // reference stays as it was written.
      return text.replace(NODE_REFERENCE, (whole, name: string, path: string) => {
        const id = idOf(name);
        return id === undefined ? whole : `{{upstream.${id}.outputs.${path}}}`;
      });
    }) as ValueRecord;
    // `withMaskedSecrets` takes a whole node, so the settings are wrapped in a makeshift one. What
    // it masks is then dropped: a secret that the model wrote doesn't get into the graph, and in a
    // changed node the former one can stay.
    const config = withoutMasks(
      withMaskedSecrets({
        id: "",
        componentKey,
        position: { x: 0, y: 0 },
        config: texts,
        frozen: false,
        minimized: false,
      }).config,
    ) as ValueRecord;
    // Variables that the node already names are accepted even if the caller may not use them, or
    // repeating an unchanged text would be a problem.
    const formerVariables = new Set(referencedVariables(former));
    for (const name of referencedVariables(config))
      if (!variables.has(name) && !formerVariables.has(name))
        problems.push(`There is no variable ${name} that you may use.`);
    return Object.fromEntries(
      Object.entries(config).map(([path, value]) => {
        const resource = fields[path]?.resource;
        // A field for a resource keeps its former value, an expression or the id of an available
        // resource of just that type. Everything else is emptied, so that an invented id can't
        // stay.
        const isKnown =
          resource === undefined ||
          value === former[path] ||
          isExpression(value) ||
          resources.some(({ type, id }) => type === resource && id === value);
        return [path, isKnown ? value : ""];
      }),
    );
  }

  const restricted = restrictedComponents(plane, caller);
  const added = add.flatMap(
    ({ key: name, component, settings: given, in: container }): OrchestrationNode[] => {
      // Unknown and restricted components get the same answer. The key of the step stays known, so
      // connections to it are skipped below without a second problem.
      const known = findComponent(component);
      if (!known || restricted.has(component)) {
        problems.push(`There is no component ${component}.`);
        return [];
      }
      // The given settings go over the defaults of the component.
      const config: ValueRecord = { ...newNodeConfiguration(component), ...readSettings(component, given) };
      // Comes after the settings are read, so it also fills a mandatory model field that was
      // emptied because its model isn't available.
      for (const [path, field] of Object.entries(known.fields))
        if (field.resource === "model" && field.mandatory === true && !config[path] && defaultModel)
          config[path] = defaultModel;
      const groupId = container === undefined ? undefined : idOf(container);
      return [
        {
          id: ids.get(name) ?? newId(),
          componentKey: component,
          position: { x: 0, y: 0 },
          config,
          ...(groupId !== undefined && { groupId }),
          frozen: false,
          minimized: false,
        },
      ];
    },
  );

  const changed = change.flatMap(({ key: name, settings: given }) => {
    const id = idOf(name);
    const node = id === undefined ? undefined : existing.get(id);
    if (!node) return [];
    // The former settings are passed along so that variables and resources already in use are
    // still accepted.
    const next = readSettings(node.componentKey, given, node.config);
    // The control plane puts the real values back where it finds the mask.
    const kept = withMaskedSecrets(node).config;
    // Only an address that the change gives counts; one that it leaves out stays as it is.
    const isSentElsewhere = ADDRESS_FIELDS.some(
      (path) => path in next && !leadsToSame(kept[path], next[path]),
    );
    // Works field by field: fields that aren't given keep their former value, masks included.
    const changes = Object.entries(next).map(([path, value]) => [path, withHiddenEntries(value, kept[path])]);
    const config = { ...kept, ...Object.fromEntries(changes) };
    // For another server the masks are removed, so there is nothing for the real credentials to be
    // put back into.
    return [{ node, config: isSentElsewhere ? (withoutMasks(config) as ValueRecord) : config }];
  });

  const removedIds = remove.flatMap((name) => idOf(name) ?? []);
  // Holds new and changed nodes with their new settings, because the ports below are read from
  // these and not from the former graph.
  const nodes = new Map([...graph.nodes, ...added].map((node) => [node.id, node]));
  for (const { node, config } of changed) nodes.set(node.id, { ...node, config });

  const connected = connect.flatMap(({ from, to, port, into }): OrchestrationEdge[] => {
    const source = nodes.get(idOf(from) ?? "");
    const target = nodes.get(idOf(to) ?? "");
    if (!source || !target) return [];
    const { outputs, branches } = nodePorts(source);
    const { inputs } = nodePorts(target);
    // An `into` that names no input falls back to the first one.
    const input = inputs.find(({ name }) => name === into) ?? inputs[0];
    // A node with branches is left through these and not through its outputs, unless `port` names
    // an output. A name that both have means the branch.
    const ways = branches.length > 0 ? branches.map(({ name }) => ({ name, types: [] })) : outputs;
    const named = port === undefined ? undefined : [...ways, ...outputs].find(({ name }) => name === port);
    if (port !== undefined && !named) {
      const possible = [...ways, ...outputs].map(({ name }) => name).join(", ");
      problems.push(`${from} has no port ${port}. It has: ${possible || "none"}.`);
      return [];
    }
    // The error way is only taken when `port` names it.
    const usual = ways.filter(({ name }) => name !== "error");
    // Without `into`, each way out is tried with each input. If there are no inputs, there is no
    // pair, and the connection is reported.
    const pairs = (named ? [named] : usual).flatMap((output) =>
      (into === undefined ? inputs : input ? [input] : []).map((entry) => ({ output, entry })),
    );
    // The first pair with compatible types wins: with outputs a and b and one input that only
    // takes b, b is chosen. If none fits, the first pair is used and its value is turned into text
    // by the mapping.
    const fitting = pairs.find(({ output, entry }) => portTypesCompatible(output.types, entry.types));
    const pair = fitting ?? pairs[0];
    if (!pair) {
      problems.push(`${from} can't be followed by ${to}.`);
      return [];
    }
    const mapping = {
      kind: "FIELD",
      transform: fitting ? "NONE" : "STRING",
      sourcePath: "",
      targetPath: "",
      expression: "",
    };
    return [
      {
        id: newId(),
        sourceNodeId: source.id,
        sourcePort: pair.output.name,
        targetNodeId: target.id,
        targetPort: pair.entry.name,
        mapping,
      },
    ];
  });
  // By itself, a program gets what the step before it has made, which may be a review of the letter.
  for (const id of new Set([
    ...added.map((node) => node.id),
    ...connected.map((edge) => edge.targetNodeId),
  ])) {
    const node = nodes.get(id);
    if (!node) continue;
    const { componentKey, config } = node;
    // The new connections are included, since what stands before a node decides whether it has to
    // name its values.
    const drawn = { nodes: [...nodes.values()], edges: [...graph.edges, ...connected] };
    if (!namesValues(config["instructions"]) && isBehindModels(drawn, node, config))
      problems.push(
        `${names.get(id) ?? ""}.instructions: Name all that they need, such as {{s2.text}}, and {{s1.out}}, {{s1.fields}} and {{s1.files}} of the request.`,
      );
    const field = missingName(componentKey, config);
    if (field !== undefined)
      problems.push(`${names.get(id) ?? ""}.${field}: Name the value that it gives on, such as {{s2.text}}.`);
  }
  // Without a port, all connections between the two steps are cut. Only those already in the graph
  // are searched, and no match changes nothing.
  const cut = disconnect.flatMap(({ from, to, port }) => {
    const [sourceId, targetId] = [idOf(from), idOf(to)];
    return graph.edges.filter(
      ({ sourceNodeId, targetNodeId, sourcePort, mapping }) =>
        sourceNodeId === sourceId &&
        targetNodeId === targetId &&
        (port === undefined || port === sourcePort || port === mapping?.["controlPort"]),
    );
  });

  // Deletions come first and connections last, so that both ends of a new connection are there
  // when it is added.
  const edits: OrchestrationGraphCommand[] = [
    ...(cut.length > 0 ? [{ type: "DELETE_EDGES", edgeIds: cut.map(({ id }) => id) } as const] : []),
    ...(removedIds.length > 0 ? [{ type: "DELETE_NODES", nodeIds: removedIds } as const] : []),
    // Containers come before what stands in them.
    ...added
      .toSorted((one, other) => Number(one.groupId !== undefined) - Number(other.groupId !== undefined))
      .map((node) => ({ type: "ADD_NODE", node }) as const),
    ...changed.map(({ node, config }) => ({ type: "UPDATE_NODE", nodeId: node.id, config }) as const),
    ...connected.map((edge) => ({ type: "ADD_EDGE", edge }) as const),
  ];
  // Starts from the original graph each time, so the second run below doesn't add the steps twice.
  const apply = (commands: readonly OrchestrationGraphCommand[]) =>
    commands.reduce((next, command) => applyGraphCommand(next, command as never), graph);
  // Placing needs the new connections, hence the first run. The result can also hold existing
  // nodes that had to make room.
  const places = placeNodes(apply(edits), new Set(added.map(({ id }) => id)));
  const moved = Object.fromEntries(Object.entries(places).filter(([id]) => existing.has(id)));
  // New nodes get their place within the command that adds them; existing ones are moved by one
  // command at the end.
  const commands = [
    ...edits.map((command) =>
      command.type === "ADD_NODE"
        ? {
            ...command,
            node: { ...command.node, position: places[command.node.id] ?? command.node.position },
          }
        : command,
    ),
    ...(Object.keys(moved).length > 0 ? [{ type: "MOVE_NODES", positions: moved } as const] : []),
  ];

  const result = apply(commands);
  // Two errors are the same if code, node and path agree.
  const keyOfError = ({ code, nodeId, path }: ReturnType<typeof graphErrors>[number]) =>
    JSON.stringify([code, nodeId, path]);
  // Errors that the graph already had don't count against the change: an empty field in n2 from
  // before is ignored, but the same error in a new step is reported.
  const former = new Set(graphErrors(plane, caller, graph).map(keyOfError));
  const errors = graphErrors(plane, caller, result).filter((error) => !former.has(keyOfError(error)));
  const requiredBindings: BindingSlot[] = [];
  for (const { code, nodeId, path, componentKey = "" } of errors) {
    // Without a node and a path there is no field that the user could fill in, so the error stays
    // a problem.
    if (nodeId !== undefined && path !== undefined && isLeftToUser(componentKey, path, code)) {
      const resource = findComponent(componentKey)?.fields[path]?.resource;
      requiredBindings.push({ slotId: `${nodeId}.${path}`, nodeId, path, ...(resource && { resource }) });
      continue;
    }
    // Gives "s2.url" for a field, "s2" for a whole step and "graph" where no known step is named.
    const where = [names.get(nodeId ?? "") ?? "graph", path].filter(Boolean).join(".");
    problems.push(`${where}: ${code}. ${english(`orchestration.problem.${code}`)}`);
  }
  const labelOf = ({ componentKey, config }: Pick<OrchestrationNode, "componentKey" | "config">) =>
    isString(config["label"]) ? config["label"] : componentKey;
  // Only nodes that the graph already has get an `existingNodeId`.
  const planned = (action: PlanNode["action"], node: OrchestrationNode, isNew = false): PlanNode => ({
    action,
    componentKey: node.componentKey,
    label: labelOf(node),
    ...(!isNew && { existingNodeId: node.id }),
  });
  // The proposal is built even when there are problems, so the caller has to look at these before
  // offering it.
  return {
    problems,
    proposal: {
      commands,
      requiredBindings,
      nodes: [
        ...commands.flatMap((command) =>
          command.type === "ADD_NODE" ? [planned("ADD", command.node, true)] : [],
        ),
        ...changed.map(({ node, config }) => planned("CHANGE", { ...node, config })),
        ...removedIds.flatMap((id) => {
          const node = existing.get(id);
          return node ? [planned("REMOVE", node)] : [];
        }),
      ],
    },
  };
}
