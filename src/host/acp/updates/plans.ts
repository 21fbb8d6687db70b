/*
 * Reads a plan update: its entries, who made it and whether it is a fallback. One bad entry
 * refuses the whole plan, but extra keys on an entry are ignored and not copied.
 */
import { isOneOf, present, type ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import type { PlanUpdate } from "../../../main/agentRuntime/sessionUpdate.ts";
import {
  workbenchPlanPriorities,
  workbenchPlanStatuses,
  type WorkbenchPlanItem,
} from "@corvane/client-sdk/workbench/history.ts";
import { readProtocolBoolean, readProtocolString, refuse, requireRecord } from "../readers.ts";
import { parseCorvaneActor } from "./actors.ts";
import { corvaneExtensions } from "./extensions.ts";

const INVALID = "WORKBENCH_ACP_PLAN_INVALID";
const MAXIMUM_ITEMS = 1000;

function parseItem(value: unknown): WorkbenchPlanItem {
  const { content, priority, status } = requireRecord(value, INVALID);
  if (!isOneOf(priority, workbenchPlanPriorities) || !isOneOf(status, workbenchPlanStatuses)) {
    return refuse(INVALID);
  }
  return { content: readProtocolString(content, 65_536, INVALID), priority, status };
}

export function parsePlan({ entries, _meta: meta }: ValueRecord): PlanUpdate {
  // An empty plan is accepted, a missing list is not.
  if (!Array.isArray(entries) || entries.length > MAXIMUM_ITEMS) return refuse(INVALID);
  const actor = parseCorvaneActor(meta);
  const { planFallback } = corvaneExtensions(meta);
  // Only undefined counts as absent; null goes to the boolean reader and is refused.
  const isFallback = planFallback !== undefined && readProtocolBoolean(planFallback, INVALID);
  // A fallback of false becomes undefined, so the field is either true or left out.
  return present({
    kind: "plan",
    entries: entries.map(parseItem),
    fallback: isFallback || undefined,
    actor,
  });
}
