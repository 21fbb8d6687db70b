import type { OrchestrationDefinition } from "@corvane/client-sdk/orchestrations/graph.ts";
import { graphDraftStore, type DraftOwner } from "./draftStore.ts";
import { GraphSession, type GraphSessionPorts } from "./session.ts";

/** Open ones, and those that are still sending: a page that is opened again meanwhile goes on with them. */
const sessions = new Map<string, { readonly session: GraphSession; users: number }>();

const keyOf = ({ actorId, workspaceId, orchestrationId }: DraftOwner) =>
  JSON.stringify([actorId, workspaceId, orchestrationId]);

/** All pages that show an orchestration share its session. */
export function graphSession(
  owner: DraftOwner,
  definition: OrchestrationDefinition,
  ports: Omit<GraphSessionPorts, "drafts">,
): GraphSession {
  const known = sessions.get(keyOf(owner));
  if (known) {
    known.session.receive({ definition }, true);
    return known.session;
  }
  const session = new GraphSession(definition, { ...ports, drafts: graphDraftStore(owner) });
  sessions.set(keyOf(owner), { session, users: 0 });
  return session;
}

/** Call the result when the page closes: what is unsent is sent then, or kept until the next opening. */
export function retainGraphSession(owner: DraftOwner, session: GraphSession): () => void {
  const key = keyOf(owner);
  const retained = sessions.get(key) ?? { session, users: 0 };
  sessions.set(key, retained);
  retained.users += 1;
  session.queue.resume();
  return () => {
    retained.users -= 1;
    void session.queue.flush().then(() => {
      if (retained.users > 0) return;
      session.queue.pause();
      if (sessions.get(key) === retained) sessions.delete(key);
    });
  };
}
