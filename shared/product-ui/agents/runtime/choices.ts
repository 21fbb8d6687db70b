import type { FormChoices } from "@corvane/client-sdk/agents/pageData.ts";
import type { RunnerDevice } from "@corvane/client-sdk/controlPlane/operations/runnerDevices.ts";

export type RuntimeOptions = Pick<FormChoices, "actorId" | "runtimeDevices">;

/** The only runtime protocol that a workspace's policy lets agents use. */
export const AGENT_PROTOCOL = "CV_AGENT";

export const deviceLabel = ({ remark, deviceName }: RunnerDevice): string => remark || deviceName;

export const agentToolOf = ({ detectedTools }: RunnerDevice) =>
  detectedTools.find(({ protocol, health }) => protocol === AGENT_PROTOCOL && health !== "UNAVAILABLE");

/** A worker's computer matters only to its owner: everybody else's tasks run on their own. */
export const ownDevice = (
  options: RuntimeOptions | undefined,
  runtimeId: string | undefined,
): RunnerDevice | undefined =>
  runtimeId === undefined
    ? undefined
    : options?.runtimeDevices.find(
        ({ id, ownerActorId }) => id === runtimeId && ownerActorId === options.actorId,
      );
