import { readTextRecord, refusePayload } from "../ipc/payload.ts";

export function readWorkItemMemberAssignee(payload: unknown): {
  readonly type: "MEMBER";
  readonly id: string;
} {
  const { type, id } = readTextRecord(payload, "type", "id");
  return type === "MEMBER" ? { type, id } : refusePayload();
}
