/*
 * Declares the step where branches meet, and moves its setting from the older name `policy` to
 * `join_policy`. One conflict test serves both `canonicalize` and `validate`: the first leaves a
 * conflicting configuration as it is, so that the second can still see both values and report
 * them.
 */
import type { ValueRecord } from "../../../validation/values.ts";
import { anyInput, dataOutput, hidden, type OrchestrationComponent } from "../component.ts";

export const JOIN_POLICIES = ["ALL_SUCCESS", "ALL_COMPLETED", "ANY_SUCCESS", "ANY_COMPLETED"] as const;

/** An older field of another value can't be told from a mistake. */
export const hasJoinPolicyConflict = ({ join_policy: policy, policy: older }: ValueRecord) =>
  (older ?? undefined) !== undefined && (policy ?? undefined) !== undefined && policy !== older;

export const join: OrchestrationComponent = {
  key: "native.join",
  name: "汇聚",
  description: "等待多个分支到达后再继续。",
  category: "流程控制",
  glyph: "汇",
  role: "step",
  inputs: anyInput,
  outputs: [
    { ...dataOutput("data"), types: [] },
    hidden({ ...dataOutput("out"), types: [] }),
    /** Which branch the data came from. */
    hidden(
      dataOutput("source", {
        type: "object",
        properties: { nodeId: { type: "string" }, port: { type: "string" }, status: { type: "string" } },
      }),
    ),
  ],
  fields: { join_policy: { type: "string", enum: JOIN_POLICIES, default: "ALL_COMPLETED" } },
  aliases: { join_policy: ["policy"] },
  /** Two different policies both stay, so that the node is reported. */
  canonicalize(configuration) {
    if (hasJoinPolicyConflict(configuration)) return configuration;
    // The older key is dropped from here on, even if it is null.
    const { policy: older, ...current } = configuration;
    // With conflicts ruled out, the older value is the only one or equals the current one: `{
    // policy: "ANY_SUCCESS" }` becomes `{ join_policy: "ANY_SUCCESS" }`.
    return (older ?? undefined) === undefined ? current : { ...current, join_policy: older };
  },
  validate: (configuration) =>
    hasJoinPolicyConflict(configuration) ? [{ path: "join_policy", code: "JOIN_POLICY_CONFLICT" }] : [],
};
