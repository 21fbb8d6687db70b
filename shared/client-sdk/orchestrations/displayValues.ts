import { isRecord, isString, type ValueRecord } from "../validation/values.ts";

/** The names of what is a secret in a configuration, as a whole. */
export const SENSITIVE_KEY =
  /^(?:(?:proxy-)?authorization|(?:set-)?cookie|password|passwd|x-api-key|api[-_]?key|access[-_]?token|client[-_]?secret|secret)$/i;

const MASK = "••••";

/** A copy to show. Lists of named values, such as headers, are masked too. */
export function maskSensitiveValues(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(maskSensitiveValues);
  if (!isRecord(value)) return value;
  const { name } = value;
  const isNamedSecret = isString(name) && SENSITIVE_KEY.test(name);
  return Object.fromEntries(
    Object.entries(value).map(([key, inner]) => [
      key,
      SENSITIVE_KEY.test(key) || (key === "value" && isNamedSecret) ? MASK : maskSensitiveValues(inner),
    ]),
  );
}

interface PlanEdge extends ValueRecord {
  readonly controlPort?: string;
}

/** What the assistant plans, as a proposal for the graph; undefined while a node's place in it is open. */
export function planToGraphDiffProposal({
  nodes,
  edges,
}: {
  readonly nodes: readonly ValueRecord[];
  readonly edges: readonly PlanEdge[];
}) {
  const isPlaced = ({ action, existingNodeId }: ValueRecord) =>
    isString(action) && action !== "" && (action === "ADD" || Boolean(existingNodeId));
  if (nodes.length === 0 || !nodes.every(isPlaced)) return undefined;
  return {
    summary: "",
    requirements: [],
    nodes: nodes.map((node) => ({ ...node, existingNodeId: node["existingNodeId"] ?? null })),
    edges: edges.map((edge) => ({
      ...edge,
      mapping: {
        kind: "FIELD",
        sourcePath: "",
        targetPath: "",
        expression: "",
        transform: "NONE",
        ...(edge.controlPort && { controlPort: edge.controlPort }),
      },
    })),
    deleteEdgeIds: [],
    coverage: [],
    testCases: [],
  };
}
