import { present } from "../validation/values.ts";

/** Lists that show each worker once, whichever sources name it. */

interface ListedWorker {
  readonly id: string;
  readonly workerKind: string;
}

const isEmployee = ({ workerKind }: ListedWorker) => workerKind === "DIGITAL_EMPLOYEE";

/** An employee is listed as an agent too: its own record says more, and the other fills the gaps. */
export function mergeWorkersById<Worker extends ListedWorker>(workers: readonly Worker[]): Worker[] {
  const merged = new Map<string, Worker>();
  for (const worker of workers) {
    const key = worker.id.toLowerCase();
    const known = merged.get(key);
    if (!known) merged.set(key, worker);
    else if (isEmployee(known) !== isEmployee(worker)) {
      const [employee, other] = isEmployee(worker) ? [worker, known] : [known, worker];
      merged.set(key, { ...other, ...present(employee) });
    }
  }
  return [...merged.values()];
}

interface ListedConversation {
  readonly id: string;
  readonly workerId?: string | undefined;
  readonly updatedAt: string;
}

interface ListedChat {
  readonly kind: string;
  readonly avatarTargets: readonly { readonly type: string; readonly id: string }[];
}

/** Of each worker the conversation that was last written in, unless the member has a direct chat with it. */
export function latestConversationPerWorker<Conversation extends ListedConversation>(
  conversations: readonly Conversation[],
  chats: readonly ListedChat[],
): Conversation[] {
  const inChats = new Set(
    chats.flatMap(({ kind, avatarTargets }) =>
      kind === "DIRECT"
        ? avatarTargets.flatMap(({ type, id }) =>
            type === "AGENT" || type === "DIGITAL_EMPLOYEE" ? id.toLowerCase() : [],
          )
        : [],
    ),
  );
  const latest = new Map<string, Conversation>();
  for (const conversation of conversations) {
    const workerId = conversation.workerId?.toLowerCase();
    if (workerId !== undefined && inChats.has(workerId)) continue;
    const key = workerId === undefined ? `conversation:${conversation.id}` : `worker:${workerId}`;
    const known = latest.get(key);
    const newer = known ? Date.parse(conversation.updatedAt) - Date.parse(known.updatedAt) : 1;
    if (!known || newer > 0 || (newer === 0 && conversation.id > known.id)) latest.set(key, conversation);
  }
  return [...latest.values()];
}
