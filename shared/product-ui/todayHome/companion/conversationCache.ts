import { createPageDatabase, settled } from "../../data/pageDatabase.ts";

/**
 * The end of the companion's conversation as it was last read. It shows while the host can't read the
 * conversation itself.
 */

interface CachedEntry {
  readonly sequence: number;
}

export interface CachedConversation<Entry extends CachedEntry = CachedEntry> {
  readonly sessionId?: string;
  readonly history: readonly Entry[];
}

/** A conversation that was read, or the copy that stands in for it until it can be. */
export type ReadConversation<Conversation> = Conversation & { readonly isCopy?: true };

export const openConversationCacheDatabase = createPageDatabase("cvn.today-conversation", (database) => {
  database.createObjectStore("sessions", { keyPath: "scope" });
  database.createObjectStore("entries", { keyPath: ["scope", "sessionId", "sequence"] });
});

/** Every entry of a scope: an array sorts behind all texts. */
const entriesOf = (scope: string) => IDBKeyRange.bound([scope], [scope, []]);

/** Takes the place of what was kept before; a conversation that is gone leaves nothing behind. */
async function keep(scope: string, conversation: CachedConversation): Promise<void> {
  const { history, ...session } = conversation;
  const database = await openConversationCacheDatabase();
  const change = database.transaction(["sessions", "entries"], "readwrite");
  const [sessions, entries] = [change.objectStore("sessions"), change.objectStore("entries")];
  entries.delete(entriesOf(scope));
  sessions.delete(scope);
  if (session.sessionId === undefined) return;
  sessions.put({ ...session, scope });
  for (const entry of history) entries.put({ ...entry, scope, sessionId: session.sessionId });
}

async function recall(scope: string): Promise<CachedConversation | undefined> {
  const database = await openConversationCacheDatabase();
  const stores = database.transaction(["sessions", "entries"]);
  const [session, entries] = await Promise.all([
    settled<CachedConversation | undefined>(stores.objectStore("sessions").get(scope)),
    settled<CachedEntry[]>(stores.objectStore("entries").getAll(entriesOf(scope))),
  ]);
  return session && { ...session, history: entries };
}

/** Reads the end of a conversation, and gives what it was before when that fails. */
export async function readThroughCache<Conversation extends CachedConversation>(
  scope: string,
  read: () => Promise<Conversation>,
  isWorthKeeping: (conversation: Conversation) => boolean = () => true,
): Promise<ReadConversation<Conversation>> {
  try {
    const conversation = await read();
    if (isWorthKeeping(conversation)) void keep(scope, conversation).catch(() => undefined);
    return conversation;
  } catch (failure) {
    const known = await recall(scope).catch(() => undefined);
    if (!known) throw failure;
    return { ...(known as Conversation), isCopy: true };
  }
}
