import type { DesktopRequestIntent } from "../runtimeIdentity/canonical.ts";
import type { OrchestrationEntryInputs } from "../messages/orchestrationInputs.ts";
import type { GroupChatSendBody } from "./records.ts";

/** What a desktop vouches for when it sends a message. The control plane builds the same from the body. */

const sorted = <Value>(record: Readonly<Record<string, Value>>) =>
  Object.entries(record).toSorted(([one], [other]) => (one < other ? -1 : 1));

function canonicalOrchestrationInputs(inputs: OrchestrationEntryInputs): string[] {
  const entries = sorted(inputs);
  if (entries.length === 0) return [];
  return [
    String(entries.length),
    ...entries.flatMap(([id, { snapshotId, input, fields, bodyFileReferences }]) => {
      const pairs = sorted(fields);
      const files = bodyFileReferences ? ["bodyFileReferences", JSON.stringify(bodyFileReferences)] : [];
      return [id, snapshotId, input, String(pairs.length), ...pairs.flat(), ...files];
    }),
  ];
}

export const groupChatMessageIntent = (
  digest: (values: DesktopRequestIntent) => string,
  workspaceId: string,
  roomId: string,
  { clientMessageId, content, replyTo, fileIds, orchestrationInputs }: GroupChatSendBody,
): string =>
  digest([
    workspaceId,
    digest([
      "GROUP_CHAT_MESSAGE_SEND",
      roomId,
      clientMessageId,
      content,
      replyTo,
      fileIds.join("|"),
      ...canonicalOrchestrationInputs(orchestrationInputs),
    ]),
  ]);

interface CollaborationIntent {
  readonly clientMessageId: string;
  readonly prompt: string;
  readonly coordinatorType: string;
  readonly coordinatorId: string;
  readonly maxTurns: number;
  readonly timeoutSeconds: number;
  readonly tokenBudget: number;
  readonly allowWriteTools: boolean;
  readonly allowedSkillIds: readonly string[];
}

export const groupChatCollaborationIntent = (
  digest: (values: DesktopRequestIntent) => string,
  workspaceId: string,
  roomId: string,
  collaboration: CollaborationIntent,
): string => {
  const { clientMessageId, prompt, coordinatorType, coordinatorId, maxTurns } = collaboration;
  const { timeoutSeconds, tokenBudget, allowWriteTools, allowedSkillIds } = collaboration;
  return digest([
    workspaceId,
    digest([
      "GROUP_CHAT_COLLABORATION_START",
      roomId,
      clientMessageId,
      prompt,
      coordinatorType,
      coordinatorId,
      maxTurns,
      timeoutSeconds,
      tokenBudget,
      allowWriteTools,
      allowedSkillIds.join("|"),
    ]),
  ]);
};
