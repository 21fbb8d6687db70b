import type { WorkbenchDirectory } from "@corvane/client-sdk/workbench/directory.ts";
import { cloudWorkbenchSessionDirectory } from "@corvane/client-sdk/workbench/cloudSessions.ts";
import { useInvalidate } from "@corvane/product-ui/data/invalidation.ts";
import { useQuery } from "@corvane/product-ui/data/useQuery.ts";
import type { LocalWorkbenchSession, WorkbenchActions } from "@corvane/product-ui/workbench/types.ts";
import { useCallback, useMemo } from "react";
import { useWorkspaceBridge } from "../data/pageContext.ts";

export interface AssistantConversation {
  readonly sessionId: string;
  readonly directory: WorkbenchDirectory;
}

const KEY = ["assistantConversations"] as const;

/** The assistant's two conversations: one on this computer, one in the cloud. */
export function useAssistantConversations() {
  const { assistantChannels } = useWorkspaceBridge();
  const invalidate = useInvalidate();
  const local = useQuery({
    key: [...KEY, "LOCAL"],
    async load(): Promise<AssistantConversation> {
      const { sessionId, directory } = await assistantChannels.localConversation();
      const { path, bookmark: authorizationId } = directory;
      return { sessionId, directory: { path, authorizationId, binding: "project" } };
    },
  });
  const cloud = useQuery({
    key: [...KEY, "CLOUD"],
    async load(): Promise<AssistantConversation> {
      const { cloudSessionId: sessionId } = await assistantChannels.snapshot("WEIXIN");
      if (sessionId === undefined) throw new Error("ASSISTANT_CLOUD_CONVERSATION_UNAVAILABLE");
      const directory = {
        path: cloudWorkbenchSessionDirectory(sessionId),
        authorizationId: `corvane-web-cloud:${sessionId}`,
        binding: "conversation",
      } as const;
      return { sessionId, directory };
    },
  });
  const retry = useCallback(() => void invalidate(KEY), [invalidate]);
  return {
    local: local.data,
    cloud: cloud.data,
    localError: local.error !== undefined,
    cloudError: cloud.error !== undefined,
    retry,
  };
}

export type AssistantConversations = ReturnType<typeof useAssistantConversations>;

/** The tasks of the ordinary screen, which leave out the assistant's; what is found in those opens there. */
export function useRegularActions(
  actions: WorkbenchActions,
  localId: string | undefined,
  cloudId: string | undefined,
  onAssistantSessions: (sessions: readonly LocalWorkbenchSession[]) => void,
): WorkbenchActions {
  return useMemo(() => {
    const isAssistants = (id: string) => id === localId || id === cloudId;
    return {
      ...actions,
      async list(...request) {
        const listed = await actions.list(...request);
        onAssistantSessions(listed.filter(({ id }) => isAssistants(id)));
        return listed.filter(({ id }) => !isAssistants(id));
      },
      ...(actions.search && {
        search: async (query: string) =>
          ((await actions.search?.(query)) ?? []).map((result) =>
            isAssistants(result.sessionId)
              ? { ...result, assistantHost: result.sessionId === localId ? "LOCAL" : "CLOUD" }
              : result,
          ),
      }),
    };
  }, [actions, localId, cloudId, onAssistantSessions]);
}

/** Only the one conversation, in its own folder. */
export function useConversationActions(
  actions: WorkbenchActions,
  { sessionId, directory }: AssistantConversation,
): WorkbenchActions {
  return useMemo(() => {
    const { createConversationDirectory: _unused, ...rest } = actions;
    return {
      ...rest,
      async list(): Promise<readonly LocalWorkbenchSession[]> {
        return (await actions.list(sessionId)).filter(({ id }) => id === sessionId);
      },
      pickDirectory: async () => directory,
    };
  }, [actions, sessionId, directory]);
}
