/*
 * Finds the sessions that belong to the assistant and fits the workbench's actions to them. One
 * hook loads both conversations and falls back to a stored id for the cloud's. The other two wrap
 * the same actions in opposite ways: useRegularActions marks the assistant's sessions as not
 * listed and reports them to its caller, while useConversationActions leaves nothing but a single
 * session.
 */
import type { WorkbenchDirectory } from "@corvane/client-sdk/workbench/directory.ts";
import { cloudWorkbenchSessionDirectory } from "@corvane/client-sdk/workbench/cloudSessions.ts";
import { useInvalidate } from "@corvane/product-ui/data/invalidation.ts";
import { useQuery } from "@corvane/product-ui/data/useQuery.ts";
import type { LocalWorkbenchSession, WorkbenchActions } from "@corvane/product-ui/workbench/types.ts";
import { useCallback, useMemo } from "react";
import { useAccount, useWorkspace, useWorkspaceBridge } from "../data/pageContext.ts";

export interface AssistantConversation {
  readonly sessionId: string;
  readonly directory: WorkbenchDirectory;
}

/**
 * Both queries' keys start with this, and retry passes it alone to invalidate, so that it means
 * both.
 */
const KEY = ["assistantConversations"] as const;

/**
 * Needs nothing but the id, so a stored one is enough to open the conversation without a request.
 */
function cloudConversation(sessionId: string): AssistantConversation {
  const directory = {
    path: cloudWorkbenchSessionDirectory(sessionId),
    authorizationId: `corvane-web-cloud:${sessionId}`,
    binding: "conversation",
  } as const;
  return { sessionId, directory };
}

function remember(key: string, sessionId: string): void {
  try {
    localStorage.setItem(key, sessionId);
  } catch {
    // With a full storage, it is asked for again.
  }
}

/** The assistant's two conversations: one on this computer, one in the cloud. */
export function useAssistantConversations() {
  const { assistantChannels } = useWorkspaceBridge();
  const { actorId } = useAccount();
  const { id: workspaceId } = useWorkspace();
  const invalidate = useInvalidate();
  // Offline only this tells the assistant's conversation from the ordinary ones.
  const cloudIdKey = `corvane:cloud-assistant:${actorId}:${workspaceId}`;
  const local = useQuery({
    key: [...KEY, "LOCAL"],
    async load(): Promise<AssistantConversation> {
      const { sessionId, directory } = await assistantChannels.localConversation();
      // The host's bookmark for the folder serves as the authorization that the workbench expects.
      const { path, bookmark: authorizationId } = directory;
      return { sessionId, directory: { path, authorizationId, binding: "project" } };
    },
  });
  const cloud = useQuery({
    key: [...KEY, "CLOUD"],
    async load(): Promise<string> {
      const { cloudSessionId } = await assistantChannels.snapshot("WEIXIN");
      // Made an error so that the section can offer a retry, and so that only an id that exists is
      // stored.
      if (cloudSessionId === undefined) throw new Error("ASSISTANT_CLOUD_CONVERSATION_UNAVAILABLE");
      remember(cloudIdKey, cloudSessionId);
      return cloudSessionId;
    },
  });
  // The loaded id wins; the stored one bridges the time until it is there, or a load that fails.
  // Nothing stored gives null, which becomes undefined here.
  const cloudId = cloud.data ?? localStorage.getItem(cloudIdKey) ?? undefined;
  const retry = useCallback(() => void invalidate(KEY), [invalidate]);
  // The cloud's directory is built anew with each call, so without the memo useConversationActions
  // would make new actions on every render. The cloud's error is told only while there is no id at
  // all: with a stored one the conversation opens in spite of a failed load.
  return {
    local: local.data,
    cloud: useMemo(() => (cloudId === undefined ? undefined : cloudConversation(cloudId)), [cloudId]),
    localError: local.error !== undefined,
    cloudError: cloudId === undefined && cloud.error !== undefined,
    retry,
  };
}

export type AssistantConversations = ReturnType<typeof useAssistantConversations>;

/** The tasks of the ordinary screen, which leave out the assistant's; what is found in those opens there. */
export function useRegularActions(
  actions: WorkbenchActions,
  localId: string | undefined,
  cloudId: string | undefined,
  /** Only some lists have those that the cloud holds. */
  onAssistantSessions: (sessions: readonly LocalWorkbenchSession[], hasCloud: boolean) => unknown,
): WorkbenchActions {
  return useMemo(() => {
    const { list, listPage } = actions;
    // An id that isn't known yet matches no session, so until then the assistant's may pass for
    // ordinary ones.
    const isAssistants = (id: string) => id === localId || id === cloudId;
    const report = (listed: readonly LocalWorkbenchSession[], hasCloud = false) =>
      void onAssistantSessions(
        listed.filter(({ id }) => isAssistants(id)),
        hasCloud,
      );
    return {
      ...actions,
      // The lists below come back whole; what is to be left out is told here.
      isListed: (id) => !isAssistants(id),
      async list(...request) {
        const listed = await list(...request);
        // Only a list that was asked for without a session counts as having the cloud's: list()
        // reports true, list("a") reports false.
        report(listed, request[0] === undefined);
        return listed;
      },
      ...(listPage && {
        // Added only if the original has it, so that its absence still shows. Pages are reported
        // as lists without the cloud's.
        async listPage(page: number, pageSize: number) {
          const listed = await listPage(page, pageSize);
          report(listed.items);
          return listed;
        },
      }),
      ...(actions.search && {
        // Marks the assistant's hits with their host, by which AssistantSection finds the right
        // conversation. Other hits pass unchanged.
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
    // Taken out because a page of the list would bring in other sessions past the filter below,
    // and a conversation keeps its folder.
    const { createConversationDirectory: _unused, listPage: _others, ...rest } = actions;
    return {
      ...rest,
      async list(): Promise<readonly LocalWorkbenchSession[]> {
        // Asks for the session by its id and still filters, as the answer may hold others too.
        return (await actions.list(sessionId)).filter(({ id }) => id === sessionId);
      },
      // Answers with the fixed folder at once, without asking the user.
      pickDirectory: async () => directory,
    };
  }, [actions, sessionId, directory]);
}
