import type { PublishedValueFlow, ValueFlowInstance } from "./records.ts";

/** What was done, said and submitted in one instance, readable without the platform. */
export function buildValueFlowEvidenceBundle(
  instance: ValueFlowInstance,
  flow: PublishedValueFlow | undefined,
  generatedAt: string,
) {
  const { events, operationLog, completionEvidence, publishedId, ...summary } = instance;
  const stageNames = new Map(flow?.stages.map(({ id, name }) => [id, name]));
  const operations = new Map(flow?.operations.map((operation) => [operation.id, operation]));
  return {
    schemaVersion: 1,
    generatedAt,
    flow: {
      publishedId,
      ...(flow && {
        name: flow.name,
        definitionId: flow.definitionId,
        definitionVersion: flow.definitionVersion,
        timeZone: flow.timeZone,
        publishedAt: flow.publishedAt,
        stages: flow.stages,
      }),
    },
    instance: summary,
    operations: operationLog.map((entry) => {
      const operation = operations.get(entry.operationId);
      return {
        ...entry,
        ...(operation && { name: operation.name, stage: stageNames.get(operation.stageId) }),
      };
    }),
    evidence: completionEvidence.map((entry) => ({ ...entry, stage: stageNames.get(entry.stageId) })),
    events,
  };
}

export const serializeValueFlowEvidenceBundle = (
  bundle: ReturnType<typeof buildValueFlowEvidenceBundle>,
): string => `${JSON.stringify(bundle, undefined, 2)}\n`;

export const valueFlowEvidenceFileName = (instanceId: string): string =>
  `value-flow-evidence-${instanceId}.json`;
