import { createTranslator, type Locale, type MessageKey } from "@corvane/localization";
import { createClientUuid } from "../validation/identifiers.ts";
import type { ValueFlowBasics, ValueFlowDefinitionInput } from "./records.ts";
import type { ValueFlowAggregation } from "./vocabulary.ts";

interface TemplateStage {
  readonly name: MessageKey;
  readonly needsEvidence?: boolean;
  readonly operations: readonly MessageKey[];
}

interface Template {
  readonly name: MessageKey;
  readonly description: MessageKey;
  readonly stages: readonly TemplateStage[];
  readonly metrics: readonly (readonly [name: MessageKey, aggregation: ValueFlowAggregation])[];
}

const templates = {
  sales: {
    name: "valueFlowTemplate.sales",
    description: "valueFlowTemplate.sales.description",
    stages: [
      { name: "valueFlowTemplate.sales.qualify", operations: ["valueFlowTemplate.sales.needs"] },
      {
        name: "valueFlowTemplate.sales.offer",
        operations: ["valueFlowTemplate.sales.quote", "valueFlowTemplate.sales.terms"],
      },
      {
        name: "valueFlowTemplate.sales.contract",
        needsEvidence: true,
        operations: ["valueFlowTemplate.sales.sign"],
      },
    ],
    metrics: [["valueFlowTemplate.sales.amount", "SUM"]],
  },
  support: {
    name: "valueFlowTemplate.support",
    description: "valueFlowTemplate.support.description",
    stages: [
      { name: "valueFlowTemplate.support.record", operations: ["valueFlowTemplate.support.describe"] },
      {
        name: "valueFlowTemplate.support.solve",
        needsEvidence: true,
        operations: ["valueFlowTemplate.support.cause", "valueFlowTemplate.support.fix"],
      },
      { name: "valueFlowTemplate.support.confirm", operations: ["valueFlowTemplate.support.ask"] },
    ],
    metrics: [["valueFlowTemplate.support.rating", "AVERAGE"]],
  },
  purchase: {
    name: "valueFlowTemplate.purchase",
    description: "valueFlowTemplate.purchase.description",
    stages: [
      { name: "valueFlowTemplate.purchase.request", operations: ["valueFlowTemplate.purchase.reason"] },
      {
        name: "valueFlowTemplate.purchase.compare",
        operations: ["valueFlowTemplate.purchase.offers", "valueFlowTemplate.purchase.choose"],
      },
      {
        name: "valueFlowTemplate.purchase.receive",
        needsEvidence: true,
        operations: ["valueFlowTemplate.purchase.check"],
      },
    ],
    metrics: [["valueFlowTemplate.purchase.cost", "SUM"]],
  },
} as const satisfies Record<string, Template>;

export const VALUE_FLOW_TEMPLATES = Object.keys(templates) as readonly (keyof typeof templates)[];

export interface ValueFlowTemplate extends ValueFlowBasics {
  readonly key: string;
  readonly locale: Locale;
}

export function findValueFlowTemplate(
  key: string | undefined,
  locale: Locale,
): ValueFlowTemplate | undefined {
  const known = VALUE_FLOW_TEMPLATES.find((each) => each === key);
  if (!known) return undefined;
  const t = createTranslator(locale);
  const { name, description } = templates[known];
  return { key: known, locale, name: t(name), description: t(description), timeZone: "Asia/Shanghai" };
}

/** A new document: its stages, operations and metrics have ids of their own. */
export function buildValueFlowTemplateDocument({
  key,
  locale,
  name,
  description,
  timeZone,
}: ValueFlowTemplate): ValueFlowDefinitionInput {
  const t = createTranslator(locale);
  const template: Template = templates[key as keyof typeof templates];
  const stages = template.stages.map((stage, position) => ({
    id: createClientUuid(),
    name: t(stage.name),
    position,
    completionEvidenceRequired: stage.needsEvidence ?? false,
  }));
  return {
    name,
    description,
    timeZone,
    stages,
    bindings: [],
    metrics: template.metrics.map(([metric, aggregation]) => ({
      id: createClientUuid(),
      name: t(metric),
      aggregation,
    })),
    operations: stages.flatMap(({ id: stageId, position: stage }) =>
      (template.stages[stage]?.operations ?? []).map((operation, position) => ({
        id: createClientUuid(),
        stageId,
        name: t(operation),
        position,
        required: true,
      })),
    ),
  };
}
