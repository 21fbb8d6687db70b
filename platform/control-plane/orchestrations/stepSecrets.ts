import type { OrchestrationNode } from "@corvane/client-sdk/orchestrations/graph.ts";
import {
  changeStepSecrets,
  isSealed,
  sealedFor,
  sealedText,
} from "@corvane/client-sdk/orchestrations/stepSecrets.ts";
import { MASKED_VALUE } from "@corvane/client-sdk/validation/boundedJson.ts";
import type { ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import type { ControlPlane } from "../module.ts";
import type { WorkspaceScope } from "../storage/records.ts";
import { openSecret, sealSteadily } from "../storage/sealedSecrets.ts";

type Step = Pick<OrchestrationNode, "componentKey" | "config">;

const contextOf = ({ workspaceId }: Pick<WorkspaceScope, "workspaceId">, server: string) =>
  `step:${workspaceId}:${server}`;

/** The step as those get it who may change it. The client has just sent the `typed` keys itself. */
export const withSealedSecrets = <Node extends Step>(
  plane: ControlPlane,
  scope: Pick<WorkspaceScope, "workspaceId">,
  node: Node,
  typed?: ReadonlySet<string>,
): Node => ({
  ...node,
  config: changeStepSecrets(node.componentKey, node.config, (secret, server) =>
    isSealed(secret) || typed?.has(secret)
      ? secret
      : sealedText(server, sealSteadily(plane, contextOf(scope, server), secret)),
  ),
});

/**
 * The step as it is stored. What was sealed for another server stays sealed, and keeps the flow from running. The keys
 * that came in clear are added to `typed`.
 */
export const withOpenSecrets = <Node extends Step>(
  plane: ControlPlane,
  scope: Pick<WorkspaceScope, "workspaceId">,
  node: Node,
  typed: Set<string>,
): Node => ({
  ...node,
  config: changeStepSecrets(node.componentKey, node.config, (text, server) => {
    const found = sealedFor(server, text);
    if (!found) {
      typed.add(text);
      return text;
    }
    try {
      return openSecret(plane, contextOf(scope, found.server), found.sealed);
    } catch {
      // From another workspace: it has to be entered here.
      return "";
    }
  }),
});

/** What other steps and pages may read of a step's settings, without the keys that were typed into them. */
export function withoutOwnSecrets({ componentKey, config }: Step, resolved: ValueRecord): ValueRecord {
  const own = new Set<string>();
  changeStepSecrets(componentKey, config, (secret) => {
    own.add(secret);
    return secret;
  });
  return own.size === 0
    ? resolved
    : changeStepSecrets(componentKey, resolved, (value) => (own.has(value) ? MASKED_VALUE : value));
}
