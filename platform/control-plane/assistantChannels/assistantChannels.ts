import {
  ASSISTANT_CHANNEL_PROVIDERS,
  type AssistantChannelCommand,
  type AssistantChannelProvider,
  type AssistantChannelSnapshot,
} from "@corvane/client-sdk/assistantChannels/channels.ts";
import { CLOUD_ASSISTANT_ORIGIN } from "@corvane/client-sdk/cloud/sessionRecords.ts";
import { assistantChannelOperations } from "@corvane/client-sdk/controlPlane/operations/assistantChannels.ts";
import { createTranslator } from "@corvane/localization/translator.ts";
import { findSession } from "../cloud/sessions/records.ts";
import { sessionWriteObservers } from "../cloud/sessions/services.ts";
import { executionObservers } from "../executions/services.ts";
import { requireReadableFile } from "../files/fileStore.ts";
import { recordAudit } from "../governance/services.ts";
import { ApiError, controlPlaneModule, type ControlPlane, type WorkspaceCaller } from "../module.ts";
import { provide, serviceKey } from "../services.ts";
import { requireMembership } from "../workspaces/membership.ts";
import { hasSandbox, requireSandbox } from "../workspaces/sandbox.ts";
import { CloudAssistantChannels, credentialMigration } from "./channels.ts";
import { appendToConversation, cloudAssistantSessionId } from "./conversation.ts";
import { ChannelHosts, hostCountMigration, hostMigration, type ChannelHost } from "./hosts.ts";
import { messageMigration, receivedFilesMigration } from "./workbench/journal.ts";

export const assistantChannelHosting = serviceKey<{
  readonly hosts: ChannelHosts;
  readonly cloud: CloudAssistantChannels;
}>("assistant channel hosting");

function requireProvider(provider: string): AssistantChannelProvider {
  const found = ASSISTANT_CHANNEL_PROVIDERS.find((each) => each === provider);
  if (!found) throw new ApiError(404, "ASSISTANT_PROVIDER_INVALID");
  return found;
}

/** The conversation exists as soon as a desktop may show it. */
function openConversation(plane: ControlPlane, caller: WorkspaceCaller): string {
  const sessionId = cloudAssistantSessionId(caller);
  if (!findSession(plane, caller, sessionId))
    appendToConversation(plane, caller, caller.locale, [], "completed");
  return sessionId;
}

async function describe(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  provider: AssistantChannelProvider,
  host: ChannelHost | undefined,
  answer?: AssistantChannelSnapshot,
): Promise<AssistantChannelSnapshot> {
  const shared = {
    cloudAvailable: caller.role !== "VIEWER" && hasSandbox(plane, caller.workspaceId),
    cloudSessionId: openConversation(plane, caller),
  };
  const { hosts, cloud } = plane.service(assistantChannelHosting);
  if (!host) {
    const unclaimed = { provider, state: "DISCONNECTED", executionHost: "LOCAL", unclaimed: true } as const;
    return { ...unclaimed, ...(hosts.isReleased(caller, provider) && { released: true }), ...shared };
  }
  if (host.sessionId === caller.sessionId) {
    const isLeased = host.handoffUntil > plane.now();
    return {
      provider,
      state: "DISCONNECTED",
      executionHost: "LOCAL",
      hostCount: host.hostCount,
      ...(isLeased && { handoffUntil: host.handoffUntil }),
      ...shared,
    };
  }
  if (host.sessionId !== null)
    return { provider, state: "CONNECTED", executionHost: "CLOUD", hostedElsewhere: true, ...shared };
  return { ...(answer ?? (await cloud.snapshot(caller, provider))), executionHost: "CLOUD", ...shared };
}

async function carryOut(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  provider: AssistantChannelProvider,
  request: AssistantChannelCommand,
): Promise<AssistantChannelSnapshot> {
  const { hosts, cloud } = plane.service(assistantChannelHosting);
  const host = hosts.read(caller, provider);
  if (request.operation === "disconnect" && host?.sessionId === caller.sessionId) {
    hosts.release(caller, provider, host);
    return describe(plane, caller, provider, undefined);
  }
  const isForCloud = request.operation !== "host" || request.executionHost === "CLOUD";
  if (isForCloud) requireMembership(plane, caller, caller.workspaceId, "MEMBER");
  if (isForCloud && request.operation !== "disconnect") requireSandbox(plane, caller.workspaceId);
  if (request.operation === "host") {
    const next = plane.transaction(() =>
      request.executionHost === "LOCAL"
        ? hosts.moveToDesktop(caller, provider)
        : hosts.moveToCloud(caller, provider),
    );
    // From here on the desktop may receive.
    if (next.sessionId !== null) await cloud.stop(caller, provider);
    return describe(plane, caller, provider, next);
  }
  if (host?.sessionId !== null) throw new ApiError(409, "ASSISTANT_CHANNEL_HOST_NOT_CLOUD");
  if (request.operation === "disconnect")
    return describe(plane, caller, provider, host, await cloud.disconnect(caller, provider));
  hosts.setLocale(caller, provider);
  const answer =
    request.operation === "begin"
      ? await cloud.begin(caller, provider)
      : await cloud.verify(caller, provider, request.verificationCode);
  return describe(plane, caller, provider, host, answer);
}

async function command(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  provider: AssistantChannelProvider,
  request: AssistantChannelCommand,
): Promise<AssistantChannelSnapshot> {
  const { hosts } = plane.service(assistantChannelHosting);
  const before = hosts.placeOf(caller, provider);
  const snapshot = await carryOut(plane, caller, provider, request);
  const after = request.operation === "disconnect" ? null : hosts.placeOf(caller, provider);
  if (before !== after)
    recordAudit(plane, caller, {
      action: `assistant-channel.${after === null ? "disabled" : before === null ? "enabled" : "updated"}`,
      targetType: "assistant-channel",
      targetId: provider,
      targetDisplayName: createTranslator(caller.locale)(`assistantChannels.provider.${provider}`),
      riskLevel: "MEDIUM",
      changes: [{ what: "place", before, after }],
    });
  return snapshot;
}

/** Runs the channels of members who want to be answered while their desktops are off. */
export const assistantChannels = controlPlaneModule({
  name: "assistantChannels",
  dependsOn: ["cloudSessions", "executions", "skills"],
  operations: assistantChannelOperations,
  migrations: {
    "create-hosts": hostMigration,
    "create-credentials": credentialMigration,
    "create-messages": messageMigration,
    "count-hosts": hostCountMigration,
    "keep-received-files": receivedFilesMigration,
  },
  provides: [
    provide(assistantChannelHosting, (plane: ControlPlane) => {
      const hosts = new ChannelHosts(plane);
      return { hosts, cloud: new CloudAssistantChannels(plane, hosts) };
    }),
    provide(sessionWriteObservers, (plane: ControlPlane) => (owner, { id, origin, state }) => {
      const isAtWorkHere = origin === CLOUD_ASSISTANT_ORIGIN && state !== "cancelled";
      if (id === cloudAssistantSessionId(owner) && !isAtWorkHere)
        plane.service(assistantChannelHosting).cloud.workbench.stop(owner);
    }),
    provide(executionObservers, (plane: ControlPlane) => (execution, previous) => {
      if (previous !== undefined) plane.service(assistantChannelHosting).cloud.workbench.follow(execution);
    }),
  ],
  start(plane) {
    const { cloud } = plane.service(assistantChannelHosting);
    cloud.startAll();
    return () => cloud.close();
  },
  handlers: (plane) => ({
    getAssistantChannelV1(caller, _tenantId, _workspaceId, given) {
      const provider = requireProvider(given);
      const host = plane.service(assistantChannelHosting).hosts.read(caller, provider);
      return describe(plane, caller, provider, host);
    },
    commandAssistantChannelV1: (caller, _tenantId, _workspaceId, provider, request) =>
      command(plane, caller, requireProvider(provider), request),
    answerAssistantClarificationV1(caller, _tenantId, _workspaceId, sessionId, requestId, answer) {
      const { fileIds } = answer;
      for (const fileId of fileIds) requireReadableFile(plane, caller, fileId);
      const { workbench } = plane.service(assistantChannelHosting).cloud;
      const isOwn = sessionId.toLowerCase() === cloudAssistantSessionId(caller);
      const answered = isOwn ? workbench.answerHere(caller, requestId, answer) : undefined;
      return {
        session: answered ? { id: answered.id, state: "running", updatedAt: answered.updatedAt } : null,
      };
    },
  }),
});
