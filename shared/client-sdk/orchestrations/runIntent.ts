import type { DesktopRequestIntent } from "../runtimeIdentity/canonical.ts";
import { canonicalJson } from "../validation/boundedJson.ts";
import type { ValueRecord } from "../validation/values.ts";

export type RunStartAction =
  | "ORCHESTRATION_RUN_START"
  | "ORCHESTRATION_NODE_RUN_START"
  | "ORCHESTRATION_DEBUG_RUN_START";

/** What the origin assertion of a start covers. Desktop and control plane both apply it, each with its own digest. */
export const orchestrationRunIntent = (
  digest: (values: DesktopRequestIntent) => string,
  workspaceId: string,
  action: RunStartAction,
  orchestrationId: string,
  nodeId: string | undefined,
  values: ValueRecord,
): string =>
  digest([
    workspaceId,
    digest([action, orchestrationId, nodeId, canonicalJson(values, "DESKTOP_ORCHESTRATION_INPUT_INVALID")]),
  ]);
