import type { MessageKey } from "@corvane/localization";
import { failureField } from "../errors/failures.ts";

const keys = new Map<unknown, MessageKey>([
  ["OSTREL_AGENT_MODULE_DISABLED", "agents.governance.moduleDisabled"],
  ["OSTREL_AGENT_REGISTRATION_FAILED", "agents.governance.registerFailed"],
  ["OSTREL_AGENT_UNAVAILABLE", "agents.governance.unavailable"],
]);

/** The message for a failure of agent governance, if it has one of its own. */
export function agentGovernanceErrorKey(failure: unknown): MessageKey | undefined {
  const message = failureField(failure, "message");
  const told = typeof message === "string" ? /\bOSTREL_AGENT_[A-Z_]+\b/.exec(message)?.[0] : undefined;
  return keys.get(failureField(failure, "code") ?? told);
}
