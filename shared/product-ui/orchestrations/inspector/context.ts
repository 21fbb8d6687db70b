import type { OrchestrationDefinition, OrchestrationNode } from "@corvane/client-sdk/orchestrations/graph.ts";
import type { OrchestrationGraphCommand } from "@corvane/client-sdk/orchestrations/graphCommands.ts";
import type { ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import { createContext, use } from "react";
import type { InspectorCatalogue } from "./catalogue.ts";

export type InspectorCommand = Extract<
  OrchestrationGraphCommand,
  { readonly type: "UPDATE_NODE" | "UPDATE_EDGE" | "DELETE_EDGES" }
>;

/** What every field of a panel knows. */
export interface Inspector {
  readonly graph: Pick<OrchestrationDefinition, "nodes" | "edges">;
  readonly node: OrchestrationNode;
  /** The configuration with its defaults, under the fields' names of today. */
  readonly values: ValueRecord;
  readonly catalogue: InspectorCatalogue;
  readonly disabled: boolean;
  /** The sentence about a field's problem; quiet ones are only hints. */
  readonly problemOf: (field: string) => { readonly text: string; readonly isQuiet: boolean } | undefined;
  readonly set: (field: string, value: unknown) => void;
  /** Several fields in one step. */
  readonly patch: (fields: ValueRecord) => void;
  /** The node's new configuration together with what follows from it. */
  readonly run: (commands: readonly InspectorCommand[]) => void;
}

export const InspectorContext = createContext<Inspector | undefined>(undefined);

export function useInspector(): Inspector {
  const inspector = use(InspectorContext);
  if (!inspector) throw new Error("INSPECTOR_CONTEXT_MISSING");
  return inspector;
}
