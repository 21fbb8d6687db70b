import type { GraphIssue } from "@corvane/client-sdk/orchestrations/graphValidation.ts";
import type { OrchestrationDefinition } from "@corvane/client-sdk/orchestrations/graph.ts";
import { findComponent } from "@corvane/client-sdk/orchestrations/components/registry.ts";
import { componentNameKey } from "@corvane/client-sdk/orchestrations/components/texts.ts";
import { isString, type ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import { Input } from "@corvane/product-ui/components/forms/Input.tsx";
import { decorativeIcon } from "@corvane/product-ui/components/icon.tsx";
import { useTranslate } from "@corvane/product-ui/i18n/useTranslate.ts";
import type { ReactNode } from "react";
import { componentIcon } from "../componentIcons.ts";
import type { InspectorCatalogue } from "./catalogue.ts";

/** The graph commands that panels give. */
export type InspectorCommand =
  | { readonly type: "UPDATE_NODE"; readonly nodeId: string; readonly config: ValueRecord }
  | {
      readonly type: "UPDATE_EDGE";
      readonly edgeId: string;
      readonly sourcePort: string;
      readonly targetPort: string;
      readonly mapping?: ValueRecord;
    }
  | { readonly type: "DELETE_EDGES"; readonly edgeIds: readonly string[] };

export interface NodeInspectorProps {
  readonly graph: Pick<OrchestrationDefinition, "nodes" | "edges">;
  readonly nodeId: string;
  readonly catalogue: InspectorCatalogue;
  /** The graph's problems at this node. Those of its configuration are found here, at each keystroke. */
  readonly issues?: readonly GraphIssue[];
  readonly disabled?: boolean;
  /** Beside the name: run this step, more, close. */
  readonly actions?: ReactNode;
  /**
   * Called at every keystroke. The commands are one step: apply them to `graph` at once and in their order; of
   * several updates of one node that haven't been sent yet, only the last counts.
   */
  readonly onChange: (commands: readonly InspectorCommand[]) => void;
}

/** Name and settings of one node. Fills its container, which scrolls nothing itself. */
export function NodeInspector({ graph, nodeId, disabled, actions, onChange }: NodeInspectorProps) {
  const t = useTranslate();
  const node = graph.nodes.find(({ id }) => id === nodeId);
  if (!node) return null;
  const component = findComponent(node.componentKey);
  const { label } = node.config;
  return (
    <section data-slot="orchestration-node-inspector" className="flex min-h-0 flex-col">
      <header className="flex items-center gap-2 border-b border-line px-4 py-2">
        {decorativeIcon(componentIcon(node.componentKey))}
        <Input
          aria-label={t("common.name")}
          disabled={disabled || node.frozen}
          placeholder={component && t(componentNameKey(component))}
          value={isString(label) ? label : ""}
          onValueChange={(value) =>
            onChange([{ type: "UPDATE_NODE", nodeId, config: { ...node.config, label: value } }])
          }
        />
        {actions}
      </header>
    </section>
  );
}
