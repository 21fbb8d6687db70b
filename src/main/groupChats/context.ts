import type { ControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import type { GroupChatReferenceData } from "@corvane/client-sdk/groupChats/workspaceView.ts";
import type { ListedRoom, ParticipantRecord, RoomMessage } from "@corvane/client-sdk/groupChats/records.ts";
import { trimText } from "@corvane/client-sdk/text/trimText.ts";
import { strongVersion } from "@corvane/client-sdk/validation/entityTag.ts";
import { isPlainText, isString, isUuid } from "@corvane/client-sdk/validation/values.ts";
import type { Lazy } from "../../shared/async/lazy.ts";
import { sleep } from "../../shared/async/sleep.ts";
import type { ExecutionOrigin } from "../hostProgram/executionOrigin.ts";
import { workspaceScope, type ScopeIdentity, type WorkspaceApiScope } from "../identity/workspaceScope.ts";
import type { DesktopMessageWorkbench } from "../messageWorkbench/rooms/messageWorkbench.ts";
import { ReadCache } from "./readCache.ts";

export const groupChatCode = (reason: string): string => `DESKTOP_GROUP_CHAT_${reason}`;

export interface GroupChatServiceOptions {
  readonly client: ControlPlaneClient;
  readonly identity: ScopeIdentity;
  readonly baseUrl: string;
  readonly fetchImpl?: typeof fetch;
  /** Without it, messages go without an assertion of their origin. */
  readonly executionOrigin?: ExecutionOrigin;
  readonly createMessageId?: () => string;
  /** Without it, agents that messages mention don't work on this computer. */
  readonly messageWorkbench?: Lazy<DesktopMessageWorkbench>;
}

export function requireId(id: unknown, reason: string): void {
  if (!isUuid(id)) throw new Error(groupChatCode(reason));
}

/** Trimmed; tabs and line breaks are its only control characters. */
export function requireText(
  value: unknown,
  max: number,
  reason: string,
  min = 1,
  code = groupChatCode,
): string {
  const text = isString(value) ? trimText(value) : undefined;
  if (text === undefined || text.length < min || text.length > max || !isPlainText(text))
    throw new Error(code(reason));
  return text;
}

export const strongTag = ({ version }: { readonly version: number }): string =>
  strongVersion(version, groupChatCode("RESPONSE_INVALID"));

const AVATARS_KEPT = 256;
const PARTICIPANT_LISTS_KEPT = 256;
const PARTICIPANTS_LIFETIME_MS = 10_000;
const REFERENCE_DATA_KEPT = 32;
const REFERENCE_DATA_LIFETIME_MS = 30_000;

const MENTIONS_KEPT = 256;

const ROOMS_GATHERING_MS = 30;

/**
 * A window asks for the rooms twice at once, for their list and for the unread counts, and both get one answer.
 * Nobody joins a read that has begun, since it may miss what they were told of.
 */
function gatherRoomReads(client: ControlPlaneClient): ControlPlaneClient {
  const awaited = new Map<string, Promise<readonly ListedRoom[]>>();
  return {
    ...client,
    listGroupChatsV1(...values) {
      const key = JSON.stringify(values);
      const known = awaited.get(key);
      if (known) return known;
      const rooms = sleep(ROOMS_GATHERING_MS).then(() => {
        awaited.delete(key);
        return client.listGroupChatsV1(...values);
      });
      awaited.set(key, rooms);
      return rooms;
    },
  };
}

/** What the parts of the service share. */
export function createGroupChatContext(options: GroupChatServiceOptions) {
  const client = gatherRoomReads(options.client);
  const rules = {
    invalid: groupChatCode("WORKSPACE_INVALID"),
    denied: groupChatCode("WORKSPACE_SCOPE_DENIED"),
  };
  const scopeOf = workspaceScope(options.identity, rules, client);

  async function context(workspaceId: string): Promise<WorkspaceApiScope> {
    const scope = await scopeOf(workspaceId);
    requireId(scope.tenantId, "TENANT_INVALID");
    requireId(scope.actorId, "ACTOR_INVALID");
    return scope;
  }

  return {
    ...options,
    client,
    fetchImpl: options.fetchImpl ?? ((...request: Parameters<typeof fetch>) => fetch(...request)),
    createMessageId: options.createMessageId ?? (() => crypto.randomUUID()),
    context,
    /** For what the user is told while they are in another workspace. */
    anyContext: workspaceScope(options.identity, { ...rules, isForAll: true }, client),
    avatars: new ReadCache<string>(AVATARS_KEPT),
    participants: new ReadCache<readonly ParticipantRecord[]>(
      PARTICIPANT_LISTS_KEPT,
      PARTICIPANTS_LIFETIME_MS,
    ),
    mentions: new ReadCache<RoomMessage | undefined>(MENTIONS_KEPT),
    referenceData: new ReadCache<GroupChatReferenceData>(REFERENCE_DATA_KEPT, REFERENCE_DATA_LIFETIME_MS),
  };
}

export type GroupChatContext = ReturnType<typeof createGroupChatContext>;

/** What one member reads is never served to another. */
export const cacheKey = (
  { tenantId, workspaceId, actorId }: Pick<WorkspaceApiScope, "tenantId" | "workspaceId" | "actorId">,
  ...rest: readonly string[]
): string => [tenantId, workspaceId, actorId, ...rest].join(":");
