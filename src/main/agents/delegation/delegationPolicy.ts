import { isCount } from "@corvane/client-sdk/validation/values.ts";
import { sleep } from "../../../shared/async/sleep.ts";
import { desktopAgentReadTimeoutMs } from "../context.ts";

const desktopAgentDelegationCancelTimeoutMs = 2000;

/** By default a delegated run is followed until the control plane says that it has ended. */
export interface DelegationPolicy {
  readonly now?: () => number;
  readonly sleep?: typeof sleep;
  readonly pollTimeoutMs?: number;
  readonly cancelTimeoutMs?: number;
  /** The longest silence after a message. */
  readonly resultTimeoutMs?: number;
  readonly overallTimeoutMs?: number;
}

const positivePolicyDuration = (value: number | undefined, fallback: number) =>
  isCount(value) && value > 0 ? value : fallback;

export const resolveDelegationPolicy = (policy: DelegationPolicy): Required<DelegationPolicy> => ({
  now: policy.now ?? (() => Date.now()),
  sleep: policy.sleep ?? sleep,
  pollTimeoutMs: positivePolicyDuration(policy.pollTimeoutMs, desktopAgentReadTimeoutMs),
  cancelTimeoutMs: positivePolicyDuration(policy.cancelTimeoutMs, desktopAgentDelegationCancelTimeoutMs),
  resultTimeoutMs: positivePolicyDuration(policy.resultTimeoutMs, Infinity),
  overallTimeoutMs: positivePolicyDuration(policy.overallTimeoutMs, Infinity),
});
