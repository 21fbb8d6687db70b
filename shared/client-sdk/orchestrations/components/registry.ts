import type { ValueRecord } from "../../validation/values.ts";
import { aiWorker } from "./collaboration/aiWorker.ts";
import { digitalEmployee } from "./collaboration/digitalEmployee.ts";
import { member } from "./collaboration/member.ts";
import { memberInfo } from "./collaboration/memberInfo.ts";
import { squad } from "./collaboration/squad.ts";
import { group } from "./canvas/group.ts";
import { note } from "./canvas/note.ts";
import type { ConfigurationField, OrchestrationComponent } from "./component.ts";
import { httpRequest } from "./data/httpRequest.ts";
import { mockData } from "./data/mockData.ts";
import { sqlDatabase } from "./data/sqlDatabase.ts";
import { webCrawler } from "./data/webCrawler.ts";
import { webSearch } from "./data/webSearch.ts";
import { start } from "./entry/start.ts";
import { userInput } from "./entry/userInput.ts";
import { webhook } from "./entry/webhook.ts";
import { documentExtractor } from "./files/documentExtractor.ts";
import { file } from "./files/file.ts";
import { knowledge } from "./files/knowledge.ts";
import { condition } from "./flow/condition.ts";
import { end } from "./flow/end.ts";
import { join } from "./flow/join.ts";
import { loop } from "./flow/loop.ts";
import { output } from "./flow/output.ts";
import { subflow } from "./flow/subflow.ts";
import { llm } from "./models/llm.ts";
import { mcpCall } from "./models/mcpCall.ts";
import { mcpTools } from "./models/mcpTools.ts";

/**
 * The components that orchestrations are made of, the same for editor, control plane and run engine.
 *
 * To add one, write its file beside the others and list it below; types, ports, forms, defaults and checks follow
 * from it. To use them:
 * - `findComponent(node.componentKey)`: one component's data, undefined for an unknown key;
 * - `newNodeConfiguration(key)`: what a new node starts with;
 * - `../configuration.ts`: canonical form, effective values and problems of one node's configuration;
 * - `../ports.ts`: where edges can leave from and arrive, and what they carry, under a node's configuration;
 * - `../graphValidation.ts`: the problems of a whole graph, not to be asked for at every keystroke;
 * - `texts.ts`: names and descriptions in the user's language. A problem's sentence is the message
 *   `orchestration.problem.${code}`.
 */
const desktopComponents: readonly OrchestrationComponent[] = [
  start,
  userInput,
  output,
  end,
  aiWorker,
  squad,
  member,
  llm,
  mcpTools,
  condition,
  group,
  note,
  mockData,
  httpRequest,
  sqlDatabase,
  webCrawler,
  webSearch,
  documentExtractor,
  file,
  knowledge,
  webhook,
];

/** These come with the workspace's catalogue only. */
const workspaceComponents: readonly OrchestrationComponent[] = [
  loop,
  join,
  subflow,
  digitalEmployee,
  memberInfo,
  mcpCall,
];

export const orchestrationComponents = [...desktopComponents, ...workspaceComponents];

const byKey = new Map<string, OrchestrationComponent>(
  orchestrationComponents.map((component) => [component.key, component]),
);

export const findComponent = (key: string): OrchestrationComponent | undefined => byKey.get(key);

export type EmptyKind = "null" | "blank-string" | "empty-array" | "empty-object" | "false";

export interface OrchestrationComponentSchema extends Pick<OrchestrationComponent, "inputValues"> {
  readonly fields: Readonly<Record<string, ConfigurationField>>;
  readonly defaults: ValueRecord;
  readonly normalizationDefaults: ValueRecord;
  readonly aliases: Readonly<Record<string, readonly string[]>>;
  readonly aliasFirst: readonly string[];
  readonly emptyForbiddenFieldValues: Readonly<Record<string, readonly EmptyKind[]>>;
}

/** A cleared number or choice falls back to its default. */
const forbidsEmpty = ({ type, enum: choices }: ConfigurationField) =>
  type === "number" || type === "integer" || choices !== undefined;

function schemaOf({ name, fields, ...component }: OrchestrationComponent): OrchestrationComponentSchema {
  const all: Record<string, ConfigurationField> = { label: { type: "string", default: name }, ...fields };
  const entries = Object.entries(all);
  return {
    fields: all,
    defaults: Object.fromEntries(
      entries.flatMap(([path, field]) => ("default" in field ? [[path, field.default]] : [])),
    ),
    normalizationDefaults: component.normalizationDefaults ?? {},
    aliases: component.aliases ?? {},
    aliasFirst: component.aliasFirst ?? [],
    emptyForbiddenFieldValues: Object.fromEntries(
      entries.flatMap(([path, field]) => (forbidsEmpty(field) ? [[path, ["null", "blank-string"]]] : [])),
    ),
    inputValues: component.inputValues,
  };
}

const schemas = new Map(
  orchestrationComponents.map((component) => [component.key as string, schemaOf(component)]),
);

export const findComponentSchema = (key: string): OrchestrationComponentSchema | undefined =>
  schemas.get(key);

/** A copy of its own for each node. */
export const newNodeConfiguration = (key: string): ValueRecord =>
  structuredClone(findComponentSchema(key)?.defaults ?? {});

/** The components that the desktop offers in every workspace. */
export const DESKTOP_ORCHESTRATION_COMPONENTS = Object.freeze(
  desktopComponents.map(({ key, name, description, category, glyph }) =>
    Object.freeze({ key, name, description, category, glyph, defaultConfig: newNodeConfiguration(key) }),
  ),
);
