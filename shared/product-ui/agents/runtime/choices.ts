import type { FormChoices } from "@corvane/client-sdk/agents/pageData.ts";
import type { RunnerDevice } from "@corvane/client-sdk/controlPlane/operations/runnerDevices.ts";
import { agentCliKindLabel } from "../../skills/list/agentCliKinds.ts";
import type { WorkerDraft } from "../form/draft.ts";

export type RuntimeOptions = Pick<FormChoices, "actorId" | "runtimeDevices" | "executionLocationPolicy">;

/** One agent tool on one computer. */
export interface RuntimeChoice {
  readonly value: string;
  readonly runtimeId: string;
  readonly provider: string;
  readonly label: string;
  readonly detail: string;
  readonly models: readonly string[];
}

const NAMED_AS_CLI = new Set(["CODEBUDDY", "CODEX", "HERMES", "OPENCLAW", "OPENCODE", "PI", "ANTIGRAVITY"]);

/** Otherwise work runs on its requester's own desktop, whatever runtime a worker was set to before. */
export const mayChooseRuntime = (options: RuntimeOptions | undefined): boolean =>
  options?.executionLocationPolicy?.allowCrossComputerExecution === true;

export const deviceLabel = ({ remark, deviceName }: RunnerDevice): string => remark || deviceName;

/** A worker's computer matters only to its owner: everybody else's tasks run on their own. */
export const ownDevice = (
  options: RuntimeOptions | undefined,
  runtimeId: string | undefined,
): RunnerDevice | undefined =>
  mayChooseRuntime(options)
    ? options?.runtimeDevices.find(
        ({ id, ownerActorId }) => id === runtimeId && ownerActorId === options.actorId,
      )
    : undefined;

export const runtimeChoices = ({ runtimeDevices, actorId }: RuntimeOptions): RuntimeChoice[] =>
  runtimeDevices
    .filter(({ status }) => status !== "DEREGISTERED")
    .filter(({ ownerActorId }) => !ownerActorId || ownerActorId === actorId)
    .flatMap((device) =>
      device.detectedTools
        .filter(({ health }) => health !== "UNAVAILABLE")
        .map(({ protocol, version, models }) => ({
          value: `${device.id}:${protocol}`,
          runtimeId: device.id,
          provider: protocol,
          label: agentCliKindLabel(protocol) + (NAMED_AS_CLI.has(protocol) ? " CLI" : ""),
          detail: [deviceLabel(device), version].filter(Boolean).join(" · "),
          models,
        })),
    );

/** The choice that is nearest to a worker's settings, or else the first. */
export function selectRuntimeChoice(
  choices: readonly RuntimeChoice[],
  { runtimeId, provider, model }: Pick<WorkerDraft, "runtimeId" | "provider" | "model">,
): RuntimeChoice | undefined {
  const ofRuntime = choices.filter((choice) => choice.runtimeId === runtimeId);
  const hasProvider = (choice: RuntimeChoice) => choice.provider === provider;
  return (
    ofRuntime.find(hasProvider) ??
    ofRuntime[0] ??
    choices.find(hasProvider) ??
    choices.find(({ models }) => model !== undefined && models.includes(model)) ??
    choices[0]
  );
}

/** The draft as the picker shows it, so that saving stores the runtime that the user saw. */
export function withChosenRuntime(draft: WorkerDraft, options: RuntimeOptions | undefined): WorkerDraft {
  if (!options || !mayChooseRuntime(options)) return draft;
  const choice = selectRuntimeChoice(runtimeChoices(options), draft);
  return choice ? { ...draft, runtimeId: choice.runtimeId, provider: choice.provider } : draft;
}
