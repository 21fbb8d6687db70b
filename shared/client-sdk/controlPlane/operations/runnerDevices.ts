import * as z from "zod/mini";
import { MAX_CLAIM_WAIT_MS } from "../../executions/runnerProtocol.ts";
import { SKILL_UPLOAD_MAX_FILES } from "../../skills/files.ts";
import { boundedString, line, list } from "../../validation/schemas.ts";
import { body, operation } from "../operation.ts";
import { registrationCredentialHeader, registrationIdHeader } from "./runtimeIdentity.ts";
import { MAX_SKILL_REQUEST_BYTES, skillDescription, skillFileFields, skillName } from "./skills.ts";

const DEVICES = "/v1/tenants/{tenantId}/workspaces/{workspaceId}/runner-devices";
const REQUESTS = `${DEVICES}/{runtimeId}/requests` as const;
const RUNNER_REQUESTS = "/v2/tenants/{tenantId}/runners/{runnerId}/requests";

export const MAX_RUNTIME_SKILL_KEY_LENGTH = 240;
export const MAX_RUNTIME_SKILLS = 1000;

export interface DetectedTool {
  readonly protocol: string;
  /** Empty for anybody but the device's owner. */
  readonly executablePath: string;
  readonly version: string;
  readonly health: string;
  readonly models: readonly string[];
}

/** The computer behind a runtime, with the runtime's id. */
export interface RunnerDevice {
  readonly id: string;
  readonly tenantId: string;
  readonly workspaceId: string;
  readonly ownerActorId: string;
  readonly deviceName: string;
  readonly remark: string;
  readonly version: string;
  readonly timezone: string;
  readonly totalSlots: number;
  readonly availableSlots: number;
  readonly status: "ONLINE" | "OFFLINE" | "DEREGISTERED";
  readonly detectedTools: readonly DetectedTool[];
  readonly credentialGeneration: number;
  readonly registeredAt: string;
  readonly lastHeartbeatAt?: string | undefined;
  readonly versionNumber: number;
}

const resultSchema = z.lazy(() => {
  const about = { name: skillName, description: skillDescription, sourcePath: boundedString(4096) };
  const key = boundedString(MAX_RUNTIME_SKILL_KEY_LENGTH, 1);
  return z.object({
    errorMessage: z.optional(line(200)),
    skills: z.optional(list(z.object({ ...about, key }), MAX_RUNTIME_SKILLS)),
    bundle: z.optional(
      z.object({ ...about, files: list(z.object(skillFileFields()), SKILL_UPLOAD_MAX_FILES) }),
    ),
  });
});

export type RuntimeRequestResult = z.infer<typeof resultSchema>;

/** With a key it requests that skill's files, otherwise the list of skills. */
export interface RuntimeRequestTask {
  readonly id: string;
  readonly protocolFamily: string;
  readonly skillKey?: string | undefined;
}

export interface RuntimeLocalSkillRequest extends RuntimeRequestResult {
  readonly id: string;
  readonly status: "PENDING" | "RUNNING" | "COMPLETED" | "FAILED";
  readonly models?: readonly string[];
}

const runtime = ["tenantId", "workspaceId", "runtimeId"] as const;
const runner = ["tenantId", "runnerId", registrationIdHeader, registrationCredentialHeader] as const;

export const runnerDeviceOperations = {
  listRunnerDevicesV1: operation(`GET ${DEVICES}`, "tenantId", "workspaceId").returns<
    readonly RunnerDevice[]
  >(),
  requestRuntimeLocalSkillListV1: operation(
    `POST ${REQUESTS}:list-skills`,
    ...runtime,
    body(z.lazy(() => z.object({ protocolFamily: line(80) }))),
  ).returns<RuntimeLocalSkillRequest>(),
  requestRuntimeLocalSkillImportV1: operation(
    `POST ${REQUESTS}:import-skill`,
    ...runtime,
    body(
      z.lazy(() =>
        z.object({ protocolFamily: line(80), skillKey: boundedString(MAX_RUNTIME_SKILL_KEY_LENGTH, 1) }),
      ),
    ),
  ).returns<RuntimeLocalSkillRequest>(),
  requestRuntimeModelDiscoveryV1: operation(
    `POST ${REQUESTS}:discover-models`,
    ...runtime,
    body(z.lazy(() => z.object({ protocolFamily: line(80) }))),
  ).returns<RuntimeLocalSkillRequest>(),
  getRuntimeLocalSkillRequestV1: operation(
    `GET ${REQUESTS}/{requestId}`,
    ...runtime,
    "requestId",
  ).returns<RuntimeLocalSkillRequest>(),

  // Called only by the host program's worker.
  claimRuntimeRequestV2: operation(`POST ${RUNNER_REQUESTS}:claim`, ...runner)
    .public()
    .timeout(2 * MAX_CLAIM_WAIT_MS)
    .returns<{ readonly task?: RuntimeRequestTask | undefined }>(),
  completeRuntimeRequestV2: operation(
    `PUT ${RUNNER_REQUESTS}/{requestId}`,
    ...runner,
    "requestId",
    body(resultSchema),
  )
    .public()
    .maxBody(MAX_SKILL_REQUEST_BYTES),
};
