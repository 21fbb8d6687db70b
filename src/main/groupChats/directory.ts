import type { ParticipantType } from "@corvane/client-sdk/groupChats/records.ts";
import { responseId, responseText } from "@corvane/client-sdk/groupChats/responses.ts";
import type { GroupChatCandidate } from "@corvane/client-sdk/groupChats/views.ts";
import { parse } from "@corvane/client-sdk/validation/parse.ts";
import { isString, present } from "@corvane/client-sdk/validation/values.ts";
import type { WorkspaceApiScope } from "../identity/workspaceScope.ts";
import { groupChatCode } from "./context.ts";

const TYPE_LABELS: Readonly<Record<ParticipantType, string>> = {
  MEMBER: "成员",
  AGENT: "智能体",
  DIGITAL_EMPLOYEE: "数字员工",
  SQUAD: "小队",
  ORCHESTRATION: "编排",
};
const ROLE_LABELS = new Map<string, string>([
  ["OWNER", "所有者"],
  ["ADMIN", "管理员"],
  ["MEMBER", "成员"],
]);

export const unnamedLabel = (type: ParticipantType, id: string) => `${TYPE_LABELS[type]} ${id.slice(0, 8)}`;

const RESPONSE_INVALID = groupChatCode("RESPONSE_INVALID");

interface DirectoryRecord {
  readonly id?: unknown;
  readonly actorId?: unknown;
  readonly name?: unknown;
  readonly displayName?: unknown;
  readonly role?: unknown;
  readonly lifecycle?: unknown;
  readonly onlineState?: unknown;
  readonly workerKind?: unknown;
}

const shortText = (value: unknown, fallback?: string) =>
  parse(responseText(32, fallback), value, RESPONSE_INVALID);

export function parseCandidate(record: DirectoryRecord, listed: ParticipantType): GroupChatCandidate {
  const isMember = listed === "MEMBER";
  const type = listed === "AGENT" && record.workerKind === "DIGITAL_EMPLOYEE" ? "DIGITAL_EMPLOYEE" : listed;
  const name = isMember ? record.displayName : record.name;
  const onlineState = shortText(record.onlineState);
  const role = isMember ? shortText(record.role, "MEMBER") : "";
  const states = [
    shortText(record.lifecycle),
    ...(listed === "SQUAD" || listed === "ORCHESTRATION" ? [onlineState] : []),
  ];
  return present({
    type,
    id: parse(responseId, isMember ? record.actorId : record.id, RESPONSE_INVALID),
    label: isString(name) ? parse(responseText(200), name, RESPONSE_INVALID) : `未命名${TYPE_LABELS[listed]}`,
    description:
      (isMember ? (ROLE_LABELS.get(role) ?? role) : states.filter(Boolean).join(" · ")) || TYPE_LABELS[type],
    onlineState: listed === "AGENT" ? onlineState || "ONLINE" : undefined,
  });
}

/** Everybody who could take part in a room. */
export async function loadDirectory({ api }: WorkspaceApiScope): Promise<GroupChatCandidate[]> {
  const [workers, squads, orchestrations, members] = await Promise.all([
    api.listWorkerSummariesV1(),
    api.listSquadsV1(),
    api.listExecutableOrchestrationsV1().catch(() => []),
    api.listWorkspaceMembersV1(),
  ]);
  return [
    ...workers.map((each) => parseCandidate(each, each.workerKind)),
    ...squads.map((each) => parseCandidate(each, "SQUAD")),
    ...orchestrations.map((each) => parseCandidate(each, "ORCHESTRATION")),
    ...members.map((each) => parseCandidate(each, "MEMBER")),
  ];
}

const collator = /* @__PURE__ */ new Intl.Collator("zh-CN");

export const compareCandidates = (one: GroupChatCandidate, other: GroupChatCandidate): number =>
  collator.compare(TYPE_LABELS[one.type], TYPE_LABELS[other.type]) ||
  collator.compare(one.label, other.label);
