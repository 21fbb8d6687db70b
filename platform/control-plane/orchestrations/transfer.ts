/*
 * Takes one request body, checks which of four operations it asks for, and exports orchestrations
 * as a bundle, lists choices for a binding, previews a bundle or imports it. Preview and import
 * share readBundle, so an import checks its bundle anew and relies on nothing that a preview
 * found. Dependencies in a preview are named by source id, node id and field, the same three that
 * a binding of an import uses to point a reference at something in this workspace. An import
 * writes variables and graphs in one transaction, under ids drawn before the first graph is
 * stored.
 */
import { graphCommand } from "@corvane/client-sdk/orchestrations/commandRules.ts";
import { clipboardConfiguration } from "@corvane/client-sdk/orchestrations/clipboard/secrets.ts";
import { graphOfFlow } from "@corvane/client-sdk/orchestrations/flowFile.ts";
import type { OrchestrationNode } from "@corvane/client-sdk/orchestrations/graph.ts";
import { copyOfGraph } from "@corvane/client-sdk/orchestrations/graphCopies.ts";
import { validateOrchestrationGraph } from "@corvane/client-sdk/orchestrations/graphValidation.ts";
import {
  TRANSFER_FORMAT,
  type BundleDependency,
  type OrchestrationBundle,
  type TransferPreview,
  type TransferRequest,
  type TransferResult,
} from "@corvane/client-sdk/orchestrations/productRecords.ts";
import {
  orchestrationDescription,
  orchestrationName,
} from "@corvane/client-sdk/orchestrations/recordRules.ts";
import { tryParse, type Schema } from "@corvane/client-sdk/validation/parse.ts";
import { boundedString, list, parsedBy, uniqueBy, uuid } from "@corvane/client-sdk/validation/schemas.ts";
import { isFilledText, isRecord, isString, valueAt } from "@corvane/client-sdk/validation/values.ts";
import type { Locale } from "@corvane/localization/locales.ts";
import { createTranslator } from "@corvane/localization/translator.ts";
import * as z from "zod/mini";
import { foldText } from "../agents/services.ts";
import { newId } from "../ids.ts";
import { placeServers } from "../mcpServers/services.ts";
import { ApiError, type ControlPlane, type WorkspaceCaller } from "../module.ts";
import { requireEditor, requirePresent } from "./access.ts";
import { createOrchestration } from "./definitions.ts";
import { optionsFor, referencesOf, resourceNames } from "./resources.ts";
import { loadGraph } from "./store.ts";
import { toolServersIn } from "./toolSteps.ts";
import {
  bundleVariables,
  exportedVariables,
  importVariables,
  missingVariables,
} from "./transferVariables.ts";

/**
 * Bounds the ids of an export as well as the items of a bundle, so an export never holds more
 * items than an import takes.
 */
const MAX_ITEMS = 100;
const MAX_OPTIONS = 100;

type BundleItem = OrchestrationBundle["items"][number];

/**
 * The graph is checked as a REPLACE_GRAPH command, so an item has to meet the rules of that
 * command. Reading basicsSchema inside the callback lets it be declared further down.
 */
const itemSchema: Schema<BundleItem> = z.lazy(() =>
  parsedBy((value) => {
    // A bundle without a viewport opens at the origin at zoom 1.
    const graph = graphCommand({
      type: "REPLACE_GRAPH",
      nodes: valueAt(value, "nodes"),
      edges: valueAt(value, "edges"),
      viewport: valueAt(value, "viewport") ?? { x: 0, y: 0, zoom: 1 },
    });
    // Narrows the command to the kind that has nodes, edges and a viewport.
    if (graph.type !== "REPLACE_GRAPH") throw new Error("ORCHESTRATION_TRANSFER_BUNDLE_INVALID");
    const { nodes, edges, viewport } = graph;
    return { ...z.parse(basicsSchema, value), nodes, edges, viewport };
  }),
);
const basicsSchema = z.lazy(() =>
  z.object({ sourceId: uuid, name: orchestrationName, description: orchestrationDescription }),
);
/**
 * Source ids must differ, because an import keys its new ids and its bindings by them.
 */
const bundleSchema = z.lazy(() =>
  z.object({
    format: z.literal(TRANSFER_FORMAT),
    items: list(itemSchema, MAX_ITEMS, 1).check(uniqueBy(({ sourceId }) => sourceId)),
    variables: z.optional(bundleVariables),
  }),
);
/**
 * The bundle stays unknown here, so a malformed one gets the 422 of readBundle and not the 400 of
 * a bad request. The two PREVIEW shapes are strict: a body with both bundle and legacyFile fits
 * neither.
 */
const requestSchema = z.lazy(() =>
  z.union([
    z.strictObject({
      operation: z.literal("EXPORT"),
      ids: list(uuid, MAX_ITEMS, 1).check(uniqueBy()),
    }),
    z.strictObject({
      operation: z.literal("OPTIONS"),
      options: z.strictObject({ type: boundedString(40, 1), query: z.optional(boundedString(200)) }),
    }),
    z.strictObject({ operation: z.literal("PREVIEW"), bundle: z.unknown() }),
    z.strictObject({ operation: z.literal("PREVIEW"), legacyFile: z.unknown() }),
    z.strictObject({
      operation: z.literal("IMPORT"),
      bundle: z.unknown(),
      bindings: z.optional(
        list(
          z.strictObject({
            sourceId: uuid,
            nodeId: uuid,
            field: boundedString(200, 1),
            targetId: boundedString(200),
          }),
          10_000,
        ),
      ),
    }),
  ]),
);

function invalid(): never {
  throw new ApiError(422, "ORCHESTRATION_TRANSFER_BUNDLE_INVALID");
}

const readBundle = (value: unknown): OrchestrationBundle => tryParse(bundleSchema, value) ?? invalid();

/** Earlier versions wrote a single graph. */
function readLegacyFile(file: unknown, locale: Locale): OrchestrationBundle {
  if (!isRecord(file)) return invalid();
  const { nodes, edges, viewport, unsupported } = graphOfFlow(file);
  // One unsupported node refuses the whole file, and the error carries the list.
  if (unsupported.length > 0)
    throw new ApiError(422, "ORCHESTRATION_TRANSFER_NODES_UNSUPPORTED", { nodes: unsupported });
  const { name, description } = file;
  // A bundle item needs a source id, so a fresh one is drawn; a missing name falls back to a
  // translated label in the caller's language.
  const item = {
    sourceId: newId(),
    name: isFilledText(name) ? name : createTranslator(locale)("nav.orchestrations"),
    description: isString(description) ? description : "",
  };
  // Going through readBundle puts the converted file under the same limits and rules as a bundle.
  return readBundle({ format: TRANSFER_FORMAT, items: [{ ...item, nodes, edges, viewport }] });
}

/**
 * The bundle is part of the answer because IMPORT accepts no legacy file: a converted one can be
 * sent back as the bundle.
 */
function preview(plane: ControlPlane, caller: WorkspaceCaller, bundle: OrchestrationBundle): TransferPreview {
  const namesOf = resourceNames(plane, caller);
  const dependencies = bundle.items.flatMap(({ sourceId, nodes }) =>
    nodes.flatMap((node) =>
      referencesOf(node).flatMap(({ field, type, originalId }): BundleDependency[] => {
        // A type for which there are no names yields no dependency; bind skips the same ones, so
        // such fields are imported unchanged.
        const names = namesOf(type);
        return names
          ? [{ type, originalId, sourceId, nodeId: node.id, field, available: names.has(originalId) }]
          : [];
      }),
    ),
  );
  const issues = bundle.items.flatMap(({ sourceId, ...graph }) =>
    validateOrchestrationGraph(graph).map((issue) => ({ ...issue, sourceId })),
  );
  return { bundle, dependencies, issues, missingVariables: missingVariables(plane, caller, bundle).left };
}

function importBundle(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  bundle: OrchestrationBundle,
  bindings: Extract<TransferRequest, { readonly operation: "IMPORT" }>["bindings"] = [],
): TransferResult {
  requireEditor(plane, caller);
  const namesOf = resourceNames(plane, caller);
  // Ids are drawn before anything is created, so items can refer to each other in either order. If
  // the first item calls the second, its reference already gets the second one's new id.
  const newIds = new Map(bundle.items.map(({ sourceId }) => [sourceId, newId()]));
  // JSON keeps the three parts apart, where plain joining could give two different triples the
  // same key.
  const keyOf = (sourceId: string, nodeId: string, field: string) =>
    JSON.stringify([sourceId, nodeId, field]);
  const targets = new Map(
    bindings.map(({ sourceId, nodeId, field, targetId }) => [keyOf(sourceId, nodeId, field), targetId]),
  );

  /** A value that means nothing here is left open, for the user to fill in. */
  function bind(sourceId: string, node: OrchestrationNode): OrchestrationNode {
    // Each reference is settled in a fixed order: an orchestration within the bundle wins, then
    // the binding, then the original id. With original "a" and a binding to "b", the result is "b"
    // if the workspace has it, otherwise the field is left open; it doesn't fall back to "a".
    const bound = referencesOf(node).flatMap(({ field, type, originalId }) => {
      const names = namesOf(type);
      if (!names) return [];
      const inBundle = type === "orchestration" ? newIds.get(originalId) : undefined;
      const wanted = targets.get(keyOf(sourceId, node.id, field)) ?? originalId;
      return [[field, inBundle ?? (names.has(wanted) ? wanted : "")]];
    });
    // Fields are top-level keys of the configuration, and the rest of it is kept as it came.
    return { ...node, config: { ...node.config, ...Object.fromEntries(bound) } };
  }

  return plane.transaction(() => {
    importVariables(plane, caller, bundle);
    const created = bundle.items.map(({ sourceId, name, description, nodes, edges, viewport }) => {
      // Binding has to come before the copy, because the bindings name nodes by the ids they have
      // in the bundle.
      const copy = copyOfGraph({ nodes: nodes.map((node) => bind(sourceId, node)), edges }, newId);
      const graph = { ...copy, viewport, selectedNodeIds: [] };
      // Must be the id drawn above, as other items may already refer to it.
      const options = { id: newIds.get(sourceId) };
      const { id } = createOrchestration(plane, caller, { name, description }, graph, options);
      // Read from the bound graph, so a server that bind left open isn't placed.
      placeServers(plane, caller, id, toolServersIn(graph.nodes));
      return { id, name, sourceId };
    });
    return { created };
  });
}

function exportBundle(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  ids: readonly string[],
): OrchestrationBundle {
  // The graph under the orchestration's own id is the one being edited, so unpublished changes are
  // exported too. Its id becomes the source id.
  const items = ids.map((id) => {
    const { name, description } = requirePresent(plane, caller, id);
    const { nodes, edges, viewport } = loadGraph(plane, id);
    return {
      sourceId: id,
      name,
      description,
      nodes: nodes.map((node) => ({
        ...node,
        config: clipboardConfiguration(node.componentKey, node.config),
      })),
      edges,
      viewport,
    };
  });
  return { format: TRANSFER_FORMAT, items, variables: exportedVariables(plane, caller, items) };
}

export function transfer(plane: ControlPlane, caller: WorkspaceCaller, body: unknown) {
  // A body of the wrong shape ends here with 400; what is wrong inside a bundle is reported later
  // with 422.
  const request = tryParse(requestSchema, body);
  if (!request) throw new ApiError(400, "REQUEST_INVALID");
  switch (request.operation) {
    case "EXPORT":
      return exportBundle(plane, caller, request.ids);
    case "OPTIONS": {
      const { type, query = "" } = request.options;
      const options = optionsFor(plane, caller, type) ?? [];
      // Filtering comes before the cut, so a match far down the list is still found.
      return options.filter(({ name }) => foldText(name).includes(foldText(query))).slice(0, MAX_OPTIONS);
    }
    case "PREVIEW":
      return preview(
        plane,
        caller,
        "bundle" in request ? readBundle(request.bundle) : readLegacyFile(request.legacyFile, caller.locale),
      );
    case "IMPORT":
      return importBundle(plane, caller, readBundle(request.bundle), request.bindings);
  }
}
