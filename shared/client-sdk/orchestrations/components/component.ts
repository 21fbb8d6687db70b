import { isRecord, type ValueRecord } from "../../validation/values.ts";
import type { PortType } from "../portTypes.ts";
import type { OrchestrationValueSchema } from "../valueSchemas.ts";

/** Holds while the configuration, with its defaults, has one of the values in the field. */
export interface FieldCondition {
  readonly field: string;
  readonly in: readonly unknown[];
}

/** What a field's value identifies. */
export type ComponentResource =
  | "agent"
  | "digital-employee"
  | "squad"
  | "member"
  | "model"
  | "mcp-server"
  | "knowledge-base"
  | "orchestration";

export interface ConfigurationField extends OrchestrationValueSchema {
  /** What a new node starts with. */
  readonly default?: unknown;
  /** The node can't run without it. */
  readonly mandatory?: true | FieldCondition;
  /** Otherwise the field has no effect: forms hide it, and nothing checks it. */
  readonly visibleWhen?: FieldCondition;
  /** The first rule that holds replaces `enum`. */
  readonly enumWhen?: readonly (FieldCondition & { readonly enum: readonly unknown[] })[];
  readonly oneOf?: readonly { readonly const: unknown; readonly title: string }[];
  readonly minimum?: number;
  readonly maximum?: number;
  /** No two items of the list have the same value under this key. */
  readonly uniqueBy?: string;
  readonly resource?: ComponentResource;
  /** Never shown, copied or logged. */
  readonly sensitive?: true;
}

export interface InputPort {
  readonly name: string;
  readonly types: readonly PortType[];
}

export interface OutputPort extends InputPort {
  /** A function where it depends on the configuration. */
  readonly schema: OrchestrationValueSchema | ((configuration: ValueRecord) => OrchestrationValueSchema);
  /** Later nodes can refer to the value; the canvas shows the port only once an edge leaves from it. */
  readonly hidden?: true;
  readonly when?: FieldCondition;
}

/** One of the ways on from a node that decides. */
export interface BranchPort {
  readonly name: string;
  readonly label: string;
}

/** Each has its sentence under "orchestration.problem". */
export type ConfigurationProblem =
  | "REQUIRED"
  | "TYPE_INVALID"
  | "VALUE_NOT_ALLOWED"
  | "OUT_OF_RANGE"
  | "DUPLICATE"
  | "INCOMPLETE"
  | "FIELD_TYPE_UNKNOWN"
  | "CONDITION_INCOMPLETE"
  | "JOIN_POLICY_CONFLICT"
  | "CONNECTION_REQUIRED"
  | "HTTP_PARAMETER_ROWS_INVALID"
  | "HTTP_PARAMETER_CONFLICT"
  /** A hidden key that was entered for another server. */
  | "SECRET_ELSEWHERE"
  /** No part of the platform could run it. */
  | "NOT_SUPPORTED";

export interface ConfigurationIssue {
  /** The field's name. */
  readonly path: string;
  readonly code: ConfigurationProblem;
  readonly severity: "error" | "warning";
}

export type ComponentCategory =
  | "流程入口"
  | "流程控制"
  | "AI 与协作"
  | "工具与画布"
  | "数据处理"
  | "数据获取"
  | "文件与知识";

export interface OrchestrationComponent {
  readonly key: `native.${string}`;
  readonly name: string;
  readonly description: string;
  readonly category: ComponentCategory;
  readonly glyph: string;
  /**
   * "entry": runs start there. "provider": gives something to the nodes that it is connected to, and is no step
   * of its own. "decoration": for readers of the canvas only.
   */
  readonly role: "entry" | "step" | "provider" | "decoration";
  /** Other nodes can stand in it. */
  readonly isContainer?: true;
  readonly inputs: readonly InputPort[];
  readonly outputs: readonly OutputPort[];
  /**
   * Given a configuration with defaults. While there are any, edges leave from these (or from "error") and the
   * outputs are only referred to.
   */
  readonly branches?: (configuration: ValueRecord) => readonly BranchPort[];
  /** In their order; all components have a `label` before them. */
  readonly fields: Readonly<Record<string, ConfigurationField>>;
  /** Values that older configurations lack and new ones don't start with. */
  readonly normalizationDefaults?: ValueRecord;
  /** Older names of a field. */
  readonly aliases?: Readonly<Record<string, readonly string[]>>;
  /** Fields whose older names win. */
  readonly aliasFirst?: readonly string[];
  /** The last step towards the canonical form; may change what it is given. */
  readonly canonicalize?: (configuration: ValueRecord) => ValueRecord;
  /** What the fields' own schemas can't say. Given a configuration with defaults, and as it is stored. */
  readonly validate?: (
    configuration: ValueRecord,
    stored: ValueRecord,
  ) => readonly (Omit<ConfigurationIssue, "severity"> & Partial<Pick<ConfigurationIssue, "severity">>)[];
  /** Of a form's field types: how a typed value is read. */
  readonly inputValues?: { readonly types: Readonly<Record<string, { readonly parser: string }>> };
}

export const anyInput: readonly InputPort[] = [{ name: "in", types: [] }];
export const textInput: readonly InputPort[] = [{ name: "in", types: ["Message", "str"] }];
export const toolInput: InputPort = { name: "tools", types: ["Tool"] };

export const textOutput = (name: string): OutputPort => ({
  name,
  types: ["str", "Message"],
  schema: { type: "string" },
});

export const dataOutput = (name: string, schema: OutputPort["schema"] = { type: "any" }): OutputPort => ({
  name,
  types: ["Data", "JSON"],
  schema,
});

/** The schema that the configuration has in a field. */
export const schemaIn =
  (field: string, otherwise: OrchestrationValueSchema = { type: "any" }) =>
  ({ [field]: schema }: ValueRecord): OrchestrationValueSchema =>
    isRecord(schema) && Object.keys(schema).length > 0 ? schema : otherwise;

export const hidden = <Port extends OutputPort>(port: Port) => ({ ...port, hidden: true }) as const;

/** The way on when the node fails and `errorMode` is "branch". */
export const errorOutput: OutputPort = {
  ...dataOutput("error", {
    type: "object",
    properties: { code: { type: "string" }, message: { type: "string" } },
  }),
  when: { field: "errorMode", in: ["branch"] },
};

/** Of every node that has somebody do a task. */
export const taskOutputs: readonly OutputPort[] = [
  textOutput("out"),
  hidden(dataOutput("files", { type: "array" })),
  hidden(textOutput("status")),
  hidden(textOutput("task_id")),
];

/** Without a value, a failure ends the run. */
export const errorMode: ConfigurationField = { type: "string", enum: ["fail", "branch"] };
export const errorAliases = { errorMode: ["error_mode"] };

export const timeoutSeconds: ConfigurationField = {
  type: "number",
  default: 30,
  minimum: 1,
  maximum: 3600,
};

export const objectList = (uniqueBy: string, fields: readonly string[] = [uniqueBy]): ConfigurationField => ({
  type: "array",
  uniqueBy,
  items: { type: "object", required: fields },
});

export const textList: ConfigurationField = { type: "array", items: { type: "string" } };
