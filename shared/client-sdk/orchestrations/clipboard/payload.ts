import { isRecord, parseGivenJson, type ValueRecord } from "../../validation/values.ts";
import { graphCommand } from "../commandRules.ts";
import { findComponentSchema } from "../components/registry.ts";
import type { OrchestrationEdge, OrchestrationNode } from "../graph.ts";
import { clipboardConfiguration } from "./secrets.ts";

const FORMAT = "corvane-orchestration-clipboard";
const VERSION = 1;

/** Pasting is for the same workspace only, and for as long as the components' settings are the same. */
export interface OrchestrationClipboardSource extends ValueRecord {
  readonly tenantId: string;
  readonly workspaceId: string;
}

export interface OrchestrationClipboardPayload {
  readonly format: typeof FORMAT;
  readonly version: typeof VERSION;
  readonly source: OrchestrationClipboardSource;
  /** By component: the identity of its configuration schema. */
  readonly schemas: Readonly<Record<string, string>>;
  readonly nodes: readonly OrchestrationNode[];
  readonly edges: readonly OrchestrationEdge[];
}

/** Equal as long as a component's configuration schema hasn't changed; undefined for an unknown component. */
export function componentSchemaIdentity(componentKey: string): string | undefined {
  const schema = findComponentSchema(componentKey);
  return schema && JSON.stringify(schema);
}

export function createOrchestrationClipboardPayload(
  source: OrchestrationClipboardSource,
  nodes: readonly OrchestrationNode[],
  edges: readonly OrchestrationEdge[],
): OrchestrationClipboardPayload {
  const ids = new Set(nodes.map(({ id }) => id));
  const schemas = nodes.flatMap(({ componentKey }) => {
    const identity = componentSchemaIdentity(componentKey);
    return identity === undefined ? [] : [[componentKey, identity] as const];
  });
  return structuredClone({
    format: FORMAT,
    version: VERSION,
    source,
    schemas: Object.fromEntries(schemas),
    nodes: nodes.map((node) => ({ ...node, config: clipboardConfiguration(node.componentKey, node.config) })),
    edges: edges.filter(({ sourceNodeId, targetNodeId }) => ids.has(sourceNodeId) && ids.has(targetNodeId)),
  });
}

/** Undefined for any text that isn't a payload with well-formed nodes and edges. */
export function readOrchestrationClipboardPayload(text: string): OrchestrationClipboardPayload | undefined {
  const payload = parseGivenJson(text);
  if (!isRecord(payload) || payload["format"] !== FORMAT || payload["version"] !== VERSION) return undefined;
  const { source, schemas, nodes, edges } = payload;
  if (!isRecord(source) || !isRecord(schemas)) return undefined;
  try {
    const graph = graphCommand({ type: "REPLACE_GRAPH", nodes, edges, viewport: { x: 0, y: 0, zoom: 1 } });
    if (graph.type !== "REPLACE_GRAPH") return undefined;
    return {
      ...(payload as unknown as OrchestrationClipboardPayload),
      nodes: graph.nodes,
      edges: graph.edges,
    };
  } catch {
    return undefined;
  }
}
