import type { InstructionPreviewRequest } from "@corvane/client-sdk/controlPlane/operations/orchestrations.ts";
import type { KnowledgeApi } from "@corvane/client-sdk/knowledge/client.ts";
import type { ComponentResource } from "@corvane/client-sdk/orchestrations/components/component.ts";
import type {
  OrchestrationCallContract,
  OrchestrationVariable,
} from "@corvane/client-sdk/orchestrations/productRecords.ts";
import type { ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import type { ReactNode } from "react";

/** The first part of the keys under which the panels' choices are cached. */
export const CHOICES = "orchestrationChoices";

/** Something of the workspace that a node can name. */
export interface ResourceChoice {
  /** As configurations hold it. */
  readonly value: string;
  readonly label: string;
  readonly description?: string;
  readonly icon?: ReactNode;
  /** It exists, but can't be used here. */
  readonly disabled?: boolean;
  /** At work for somebody: a run may have to wait. */
  readonly isBusy?: boolean;
  /** Where the user can look at it. */
  readonly route?: string;
}

export interface ToolDescription {
  readonly name: string;
  readonly description?: string;
  readonly inputSchema?: ValueRecord;
}

export interface DatabaseTable {
  readonly name: string;
  readonly columns: readonly string[];
}

/**
 * What the panels offer of the workspace. Everything is loaded when a panel first needs it. Pages take it from
 * `useInspectorCatalogue`.
 */
export interface InspectorCatalogue {
  /** Of what is cached: two workspaces never share it. */
  readonly scope: string;
  /** Undefined where the workspace has no list of them. */
  readonly loadChoices: (resource: ComponentResource) => Promise<readonly ResourceChoice[] | undefined>;
  /** Beside the editor, which stays open. */
  readonly openRoute?: (route: string, title: string) => void;
  readonly loadTools: (serverId: string) => Promise<readonly ToolDescription[]>;
  /** What an orchestration asks of whoever calls it. */
  readonly loadInputs?: (orchestrationId: string) => Promise<OrchestrationCallContract["inputs"]>;
  /** The values and database connections that the workspace's orchestrations share. */
  readonly loadVariables?: () => Promise<readonly OrchestrationVariable[]>;
  /** The libraries, folders and documents of the knowledge centre. */
  readonly knowledge?: KnowledgeApi;
  /** Of the database that a node connects to. */
  readonly loadTables?: (configuration: ValueRecord) => Promise<readonly DatabaseTable[]>;
  /** Rewrites a prompt with the given model, or else the workspace's own. */
  readonly optimizePrompt?: (prompt: string, model: string) => Promise<string>;
  /** The text as a run's model, agent or squad receives it. */
  readonly previewInstruction?: (
    prompt: string,
    model: string,
    context: InstructionPreviewRequest["instructionContext"],
  ) => Promise<string>;
  /** A dialog that makes a new one on the spot. */
  readonly renderCreation?: Partial<
    Record<
      ComponentResource,
      (props: { readonly onCreated: (value: string) => void; readonly onClose: () => void }) => ReactNode
    >
  >;
}
