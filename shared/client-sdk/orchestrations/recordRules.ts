import * as z from "zod/mini";
import { trimText } from "../text/trimText.ts";
import { boundedJsonRecord } from "../validation/boundedJson.ts";
import type { Schema } from "../validation/parse.ts";
import { withCode } from "../validation/parse.ts";
import {
  boundedString,
  compact,
  list,
  mapped,
  parsedBy,
  piped,
  uniqueBy,
  uuid,
  withFallback,
} from "../validation/schemas.ts";
import type { ValueRecord } from "../validation/values.ts";
import type { OrchestrationEdge, OrchestrationPoint, OrchestrationViewport } from "./graph.ts";

/** The fields that records and graph commands have in common. */

export const ORCHESTRATION_RESPONSE_INVALID = "DESKTOP_ORCHESTRATION_RESPONSE_INVALID";
export const CONFIGURATION_DEPTH = 32;
export const MAX_OPTIMIZED_PROMPT_LENGTH = 32_000;
const MAX_IDS = 500;
const MAX_COORDINATE = 1_000_000;

/** Null and a missing field both mean that there is none. */
export const absentIfNull = <Value>(schema: Schema<Value>) =>
  z.optional(
    z.pipe(
      z.transform((value: unknown): unknown => value ?? undefined),
      z.optional(schema),
    ),
  );

export const jsonRecord = (mask: boolean, maxDepth?: number): Schema<ValueRecord> =>
  parsedBy((value) => boundedJsonRecord(value, ORCHESTRATION_RESPONSE_INVALID, { mask, maxDepth }));

export const optionalText = (max: number) => withFallback(boundedString(max), "");

export const componentKey = /* @__PURE__ */ z.lazy(() =>
  z.string().check(z.regex(/^[A-Za-z0-9][A-Za-z0-9._:-]{0,159}$/)),
);
export const port = /* @__PURE__ */ z.lazy(() =>
  z.string().check(z.regex(/^[A-Za-z0-9][A-Za-z0-9._:-]{0,119}$/)),
);

export const orchestrationName = /* @__PURE__ */ z.lazy(() =>
  piped(
    boundedString(120, 1),
    withCode(z.string().check(z.trim(), z.minLength(1)), "DESKTOP_ORCHESTRATION_NAME_INVALID"),
  ),
);
export const orchestrationDescription = /* @__PURE__ */ z.lazy(() => mapped(optionalText(10_000), trimText));

export const idList = /* @__PURE__ */ z.lazy(() => list(uuid, MAX_IDS).check(uniqueBy()));

export const layoutDirection = /* @__PURE__ */ z.lazy(() => z.enum(["DOWN", "RIGHT"]));

const coordinate = /* @__PURE__ */ z.lazy(() =>
  z.number().check(z.gte(-MAX_COORDINATE), z.lte(MAX_COORDINATE)),
);
export const pointSchema: Schema<OrchestrationPoint> = /* @__PURE__ */ z.lazy(() =>
  z.object({ x: coordinate, y: coordinate }),
);
export const viewportSchema: Schema<OrchestrationViewport> = /* @__PURE__ */ z.lazy(() =>
  compact(
    z.object({
      x: coordinate,
      y: coordinate,
      zoom: z.number().check(z.gte(0.1), z.lte(4)),
      layoutDirection: absentIfNull(layoutDirection),
    }),
  ),
);

/** Masked for pages. The mapping of an edge in a command is what gets stored, and stays as it is. */
export const edgeSchema = (mask: boolean): Schema<OrchestrationEdge> =>
  compact(
    z.object({
      id: uuid,
      sourceNodeId: uuid,
      sourcePort: port,
      targetNodeId: uuid,
      targetPort: port,
      mapping: absentIfNull(jsonRecord(mask)),
    }),
  );

interface Graph {
  readonly nodes: readonly { readonly id: string }[];
  readonly edges: readonly Pick<OrchestrationEdge, "sourceNodeId" | "targetNodeId">[];
}

export function edgesEndAtNodes({ nodes, edges }: Graph): boolean {
  const ids = new Set(nodes.map(({ id }) => id));
  return edges.every(({ sourceNodeId, targetNodeId }) => ids.has(sourceNodeId) && ids.has(targetNodeId));
}
