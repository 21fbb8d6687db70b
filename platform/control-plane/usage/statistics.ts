/*
 * Answers with the usage of a workspace over a range of days, optionally for a single project:
 * totals, days, and shares by worker, runtime, project and model. The totals are added up from the
 * days, the shares from the subjects, with the same filter on both.
 */
import type { ControlPlane } from "../module.ts";
import { fragment } from "../storage/fragments.ts";
import type { WorkspaceScope } from "../storage/records.ts";
import { PRICE_CURRENCY } from "./services.ts";
import {
  addUp,
  entityOf,
  selectUsage,
  totalTokens,
  type Range,
  type SubjectSums,
  type Sums,
} from "./sums.ts";

/**
 * One call without a price makes the cost incomplete; it is then the sum of the others.
 */
const worth = (used: Sums) => ({
  totalTokens: totalTokens(used),
  cost: used.cost,
  currency: PRICE_CURRENCY,
  unpricedTokens: used.unpricedTokens,
  costComplete: used.unpricedCalls === 0,
  unknownFields: [],
});

const details = (used: Sums) => ({
  ...worth(used),
  inputTokens: used.inputTokens,
  outputTokens: used.outputTokens,
  cacheReadTokens: used.cacheReadTokens,
  cacheWriteTokens: used.cacheWriteTokens,
  cacheSavings: used.cacheSavings,
});

function pricingStatus({ calls, unpricedCalls, cost }: Sums) {
  // Has to be asked first, since these calls would pass for PARTIAL too. Of 3 calls, 3 unpriced
  // give UNPRICED and 1 gives PARTIAL.
  if (unpricedCalls === calls) return "UNPRICED";
  if (unpricedCalls > 0) return "PARTIAL";
  return cost > 0 ? "PRICED" : "FREE";
}

/** The totals of a range of days, and what they are made of. */
export async function workspaceUsage(
  plane: ControlPlane,
  scope: WorkspaceScope,
  range: Range,
  projectId: string,
) {
  const usage = await selectUsage(plane, scope, range);
  // SQL compares the ids exactly, so an id in capitals would otherwise find nothing.
  const filter = projectId === "" ? undefined : fragment`project_id = ${projectId.toLowerCase()}`;
  const days = usage.byDay(filter);
  const subjects = usage.bySubject(filter);
  const total = addUp(days);
  const dimension = (kind: "AGENT" | "RUNTIME" | "PROJECT") =>
    [...Map.groupBy(subjects, entityOf[kind])].flatMap(([dimensionId, parts]) => {
      const used = addUp(parts);
      // Usage without an agent, runtime or project is left out, so these shares can add up to less
      // than the total.
      return dimensionId === "" ? [] : { dimensionId, elapsedMillis: used.elapsedMillis, ...worth(used) };
    });
  // The days are those with usage; gaps are not filled with zeros here.
  return {
    zone: range.zone,
    range: { fromInclusive: range.from, toExclusive: range.to },
    ...details(total),
    elapsedMillis: total.elapsedMillis,
    daily: days.map((day) => ({ localDate: day.date, ...details(day), elapsedMillis: day.elapsedMillis })),
    byWorker: dimension("AGENT"),
    byRuntime: dimension("RUNTIME"),
    byProject: dimension("PROJECT"),
    byModel: [...Map.groupBy(subjects, entityOf.MODEL).values()].map((parts) => {
      const [{ provider, model }] = parts as [SubjectSums];
      const used = addUp(parts);
      return { provider, model, ...details(used), pricingStatus: pricingStatus(used) };
    }),
  };
}
