import { isExpression } from "@corvane/client-sdk/orchestrations/configuration.ts";
import type { GraphNode } from "@corvane/client-sdk/orchestrations/graph.ts";
import { graphStructure } from "@corvane/client-sdk/orchestrations/graphStructure.ts";
import { edgeOutcome } from "@corvane/client-sdk/orchestrations/ports.ts";
import type { ControlPlane } from "../../module.ts";
import { ANSWERING, DECIDING, isApproval } from "./component.ts";
import { RunPlan } from "./plan.ts";
import { findRun, loadNodes, runGraph, type StoredRun } from "./store.ts";

const INPUT_REFERENCE = /\{\{(?:[^{}]*[^\w.])?in(?:put)?\b/;

/**
 * Whether a later step goes on with what somebody answers: it names the answer, or it is a model's, which gets what comes
 * in. People who are asked next see for themselves whether they miss something.
 */
export function isAnswerRead(plane: ControlPlane, run: StoredRun, nodeId: string): boolean {
  const plan = new RunPlan(runGraph(plane, run));
  const { outgoing, loopsOf } = graphStructure(plan.graph);

  const namesValues = (node: GraphNode) => isExpression(JSON.stringify(plan.settingsOf(node)));
  const readsInput = (node: GraphNode) =>
    INPUT_REFERENCE.test(JSON.stringify(node.config)) ||
    (node.componentKey !== "native.member" && ANSWERING.includes(node.componentKey) && !namesValues(node));
  const passesOn = (node: GraphNode) =>
    DECIDING.includes(node.componentKey) ||
    isApproval({ config: plan.settingsOf(node) }) ||
    (["native.output", "native.end"].includes(node.componentKey) && !namesValues(node));

  let isResult = false;
  const carriers = new Set([nodeId]);
  for (const id of carriers) {
    const carrier = plan.byId.get(id);
    if (!carrier) continue;
    // An approval gives beside its comment what was approved.
    if (plan.isNamed(id, "out") || plan.isNamed(id, "approved")) return true;
    const next = (outgoing.get(id) ?? [])
      .filter((edge) => edgeOutcome(plan.portsOf(carrier), edge) !== "error")
      .flatMap(({ targetNodeId }) => plan.byId.get(targetNodeId) ?? []);
    if (next.some(readsInput)) return true;
    for (const node of next.filter(passesOn)) carriers.add(node.id);
    if (next.length > 0) continue;
    const [loop] = loopsOf(carrier);
    if (loop) carriers.add(loop.id);
    else isResult = true;
  }

  const caller = isResult && run.parentRunId ? findRun(plane, run.parentRunId) : undefined;
  const call = caller && loadNodes(plane, caller.id).find(({ wait }) => wait?.["childRunId"] === run.id);
  return caller !== undefined && call !== undefined && isAnswerRead(plane, caller, call.nodeId);
}
