import { hasLocalGrant } from "@corvane/client-sdk/workbench/directory.ts";
import { useQuery } from "../../data/useQuery.ts";
import { useLocale } from "../../i18n/useTranslate.ts";
import { selectedSession, useScreen, useScreenState } from "../state/screen.ts";

/** Opening an old task must not cost a model call. */
const RECENT_MS = 60_000;

/** What the user might ask next, once for each turn that has just ended. */
export function usePromptSuggestion(wanted: boolean): string | undefined {
  const locale = useLocale();
  const { actions } = useScreen().props;
  const session = useScreenState((state) => (wanted ? selectedSession(state) : undefined));
  const enabled = session?.state === "completed" && hasLocalGrant(session.directory);
  const { data } = useQuery({
    key: ["workbench", "suggestion", session?.id, session?.prompt, locale],
    enabled,
    staleMs: Infinity,
    async load() {
      if (!session || Date.now() - session.updatedAt > RECENT_MS) return null;
      const {
        id: sessionId,
        directory: { path, authorizationId },
        model,
      } = session;
      return actions
        .suggestPrompt?.({ sessionId, directory: { path, authorizationId }, locale, ...(model && { model }) })
        .catch(() => null);
    },
  });
  return (enabled && data) || undefined;
}
