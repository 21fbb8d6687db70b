import {
  REQUESTER_RECIPIENT,
  type WorkMessageSendRequest,
  type WorkMessageSendResult,
} from "@corvane/client-sdk/messages/workMessageSends.ts";
import { agentDirectory, employeeMessageCheck } from "../../agents/services.ts";
import { ApiError, type ControlPlane, type WorkspaceCaller } from "../../module.ts";
import { listMemberNames } from "../../workspaces/membership.ts";
import { postAsWorker } from "../messages.ts";
import { createRoom, ownGroups } from "../rooms.ts";

type Recipient =
  | { readonly type: "GROUP" | "MEMBER"; readonly id: string; readonly name: string }
  | { readonly type: "REQUESTER"; readonly name: string };

const folded = (name: string) => name.trim().toLowerCase();

/** Agents know chats and people by name, and may reach those that their user reaches. */
function findRecipient(plane: ControlPlane, caller: WorkspaceCaller, wanted: string): Recipient {
  const members = listMemberNames(plane, caller.workspaceId);
  const own = members.find(({ id }) => id === caller.actorId)?.name ?? "";
  if (folded(wanted) === REQUESTER_RECIPIENT) return { type: "REQUESTER", name: own };
  const found: Recipient[] = [
    ...ownGroups(plane, caller).map(({ id, title }) => ({ type: "GROUP" as const, id, name: title })),
    ...members.map(({ id, name }) =>
      id === caller.actorId ? { type: "REQUESTER" as const, name } : { type: "MEMBER" as const, id, name },
    ),
  ].filter(({ name }) => folded(name) === folded(wanted));
  const [recipient, ...others] = found;
  if (!recipient) throw new ApiError(404, "WORK_MESSAGE_RECIPIENT_NOT_FOUND");
  if (others.length > 0) throw new ApiError(409, "WORK_MESSAGE_RECIPIENT_AMBIGUOUS");
  return recipient;
}

/** People write with each other in one room, and the user's worker speaks there under its own name. */
export async function sendEmployeeMessage(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  message: WorkMessageSendRequest,
): Promise<WorkMessageSendResult> {
  const { employeeId, recipient: wanted, content, attachments, idempotencyKey } = message;
  const { id, workerKind } = plane.service(agentDirectory).require(caller, employeeId, "USE");
  if (workerKind === "DIGITAL_EMPLOYEE") await plane.service(employeeMessageCheck)(caller, id, message);
  return plane.transaction<WorkMessageSendResult>(() => {
    const worker = plane.service(agentDirectory).require(caller, employeeId, "USE");
    const recipient = findRecipient(plane, caller, wanted);
    const partner =
      recipient.type === "REQUESTER"
        ? { id: worker.id, type: worker.workerKind }
        : { id: recipient.id, type: "MEMBER" as const };
    const roomId =
      recipient.type === "GROUP"
        ? recipient.id
        : createRoom(plane, caller, {
            title: "-",
            description: "",
            visibility: "PRIVATE",
            invocationPolicy: "EXPLICIT_MENTION",
            kind: "DIRECT",
            participants: [partner],
          }).id;
    const { id: messageId } = postAsWorker(plane, caller, roomId, {
      type: worker.workerKind,
      id: worker.id,
      content,
      fileIds: attachments.map(({ id }) => id),
      key: idempotencyKey,
    });
    return { roomId, messageId, recipient: recipient.name };
  });
}
