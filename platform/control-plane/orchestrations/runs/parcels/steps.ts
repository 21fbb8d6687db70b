import type { GraphNode } from "@corvane/client-sdk/orchestrations/graph.ts";
import { graphStructure } from "@corvane/client-sdk/orchestrations/graphStructure.ts";
import { isString, recordsIn } from "@corvane/client-sdk/validation/values.ts";
import { ANSWERING, DECIDING, isApproval } from "../component.ts";
import { isNothing } from "../components/instructions.ts";
import type { Frame } from "../context.ts";
import type { RunPlan } from "../plan.ts";
import type { NodeState } from "../store.ts";

/** What a step does with what comes to it, as far as the flow's structure tells. */

export const ENTRIES = ["native.start", "native.user-input", "native.webhook"];
export const GIVING: readonly string[] = ["native.output", "native.end"];

/** What the run was started with, also where no step gives that. */
export const isStarted = ({ byId }: RunPlan, id: string): boolean =>
  id === "" || ENTRIES.includes(byId.get(id)?.componentKey ?? "");

/** Whether somebody has typed what the step gives. */
export const isPersons = (plan: RunPlan, id: string): boolean =>
  isStarted(plan, id) || plan.byId.get(id)?.componentKey === "native.member";

/** It only decides, or gives out what comes to it. */
export function passesOn(plan: RunPlan, node: GraphNode): boolean {
  const settings = plan.settingsOf(node);
  if (!GIVING.includes(node.componentKey))
    return DECIDING.includes(node.componentKey) || isApproval({ config: settings });
  const { template, output_variables: variables, file_sources: files } = settings;
  return [template, ...recordsIn(variables).map(({ value }) => value), ...[files].flat()].every(isNothing);
}

/** Nobody waits for an answer to it. */
export const isNotice = (plan: RunPlan, node: GraphNode): boolean => {
  const settings = plan.settingsOf(node);
  return (
    node.componentKey === "native.member" &&
    settings["pauseForResult"] === false &&
    !isApproval({ config: settings })
  );
};

/** Whether only ways that a condition hasn't taken make something of it. Where they meet again, all goes on. */
export function isMadeOtherwise(plan: RunPlan, state: NodeState): boolean {
  const behind = (isTaken: boolean) => {
    const next = plan.graph.edges.flatMap((edge) =>
      edge.sourceNodeId === state.nodeId && plan.traversed(edge, state) === isTaken ? edge.targetNodeId : [],
    );
    return new Set([...next, ...graphStructure(plan.graph).downstreamOf(next)]);
  };
  const [taken, others] = [behind(true), behind(false)];
  const makes = (node: GraphNode) => others.has(node.id) && !passesOn(plan, node);
  return ![...others].some((id) => taken.has(id)) && plan.graph.nodes.some(makes);
}

const isWritten = ({ byId }: RunPlan, id: string): boolean =>
  ANSWERING.includes(byId.get(id)?.componentKey ?? "");

/** Whether a model, an agent or another flow answers there, and no person. */
export const isModels = (plan: RunPlan, id: string): boolean => isWritten(plan, id) && !isPersons(plan, id);

/** Also by the steps of a loop, which write one section after the other, say. */
export const isWrittenWithin = (plan: RunPlan, id: string): boolean => {
  const node = plan.byId.get(id);
  const steps = node?.componentKey === "native.loop" ? graphStructure(plan.graph).bodyOf(node) : [];
  return isWritten(plan, id) || steps.some((step) => isWritten(plan, step.id));
};

const readsVariable = (text: string, name: string) => new RegExp(String.raw`\bloop\.${name}\b`).test(text);

/** Whether the loop ends by what the step says. Its condition may also read that as the turn's result, or have it noted. */
export function isEndedBy(plan: RunPlan, loop: GraphNode, id: string): boolean {
  const { exit_expression: exit, state_mapping: noted } = plan.settingsOf(loop);
  if (!isString(exit)) return false;
  const read = readsVariable(exit, "state") ? exit + JSON.stringify(noted) : exit;
  const isLast = graphStructure(plan.graph).downstreamOf([id]).size === 0;
  return read.includes(id) || (isLast && readsVariable(read, "result"));
}

const WORKING = [...ANSWERING.filter((key) => key !== "native.orchestration"), "native.loop"];

/** Whether others judge what the step makes, by which the turn's loop ends. Whoever sends what was approved is behind that. */
export function isJudged(plan: RunPlan, { loop, variables }: NonNullable<Frame["turn"]>, node: GraphNode) {
  const isAtWork =
    WORKING.includes(node.componentKey) &&
    !isApproval({ config: plan.settingsOf(node) }) &&
    !isNotice(plan, node);
  if (!isAtWork) return false;
  const { downstreamOf } = graphStructure(plan.graph);
  const isApproved = plan
    .steps(loop.id)
    .some((step) => isApproval({ config: plan.settingsOf(step) }) && downstreamOf([step.id]).has(node.id));
  if (isApproved) return false;
  const judges = (id: string) => isEndedBy(plan, loop, id);
  // Where a loop within another goes through a list, others judge all of it.
  return variables["item"] !== undefined || (!judges(node.id) && [...downstreamOf([node.id])].some(judges));
}
