/*
 * Opens what a search result points to: assistant results go to the page's callback, others to
 * their session, which is first requested if not listed.
 */
import type { SearchResult } from "../types.ts";
import type { Screen } from "./screen.ts";
import { refreshSessions } from "./sync.ts";
import { openTask, showUnlisted, showView } from "./tasks.ts";

export async function activateSearchResult(screen: Screen, result: SearchResult): Promise<void> {
  const { onActivateAssistantSearchResult } = screen.props;
  if (result.assistantHost && onActivateAssistantSearchResult) {
    screen.store.set({ outputsOpen: false, previewOpen: false });
    showView(screen, "assistant");
    return onActivateAssistantSearchResult(result);
  }
  // Kept from before the await: if the user leaves the conversation meanwhile, the late result
  // must not change their view.
  const { generation } = screen;
  const wasRead =
    screen.session(result.sessionId) !== undefined ||
    (await refreshSessions(screen, new Set([result.sessionId])));
  if (generation !== screen.generation) return;
  const session = screen.session(result.sessionId);
  if (session) openTask(screen, session, result.sequence);
  else showUnlisted(screen, result.sessionId, wasRead);
}
