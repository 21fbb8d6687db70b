import type { MentionRoster } from "@corvane/product-ui/composer/suggestions.ts";
import { useMemo } from "react";
import { useDesktopWorkbenchMentions } from "../../workbench/mentions.ts";

/** An orchestration's run belongs to a conversation, so none is offered before the first message to the companion. */
export function useHomeMentions(sessionId: string | undefined): MentionRoster {
  const roster = useDesktopWorkbenchMentions("home");
  const hasConversation = sessionId !== undefined;
  return useMemo(() => {
    const mentionGroups = roster.mentionGroups.filter(
      ({ type }) => hasConversation || type !== "ORCHESTRATION",
    );
    return { ...roster, mentionGroups };
  }, [roster, hasConversation]);
}
