/*
 * Shows the assistant's local and cloud conversations, each as a workbench page that is fixed to
 * one session. AssistantSection hands the workspace component one render function per conversation
 * that is known, and that component supplies the place for the toolbar. A search hit takes two
 * ways: its host goes to the workspace component, and its position in the conversation goes to the
 * page of that host, which scrolls there through its controls.
 */
import type { AssistantExecutionHost } from "@corvane/client-sdk/assistantChannels/channels.ts";
import { ProductAssistantWorkspace } from "@corvane/product-ui/assistantChannels/ProductAssistantWorkspace.tsx";
import { EmptyState } from "@corvane/product-ui/components/feedback/EmptyState.tsx";
import { useTranslate } from "@corvane/product-ui/i18n/useTranslate.ts";
import { ProductLocalWorkbenchPage } from "@corvane/product-ui/workbench/ProductLocalWorkbenchPage.tsx";
import type {
  ProductLocalWorkbenchPageProps,
  SearchResult,
  WorkbenchActions,
} from "@corvane/product-ui/workbench/types.ts";
import Cloud from "lucide-react/icons/cloud";
import Monitor from "lucide-react/icons/monitor";
import { useCallback, useRef } from "react";
import type { WorkbenchControls } from "@corvane/product-ui/workbench/types.ts";
import { useAccount, useBridge, useWorkspace, useWorkspaceBridge } from "../data/pageContext.ts";
import {
  useConversationActions,
  type AssistantConversation,
  type AssistantConversations,
} from "./useAssistantConversations.ts";
import { useOncePer } from "@corvane/product-ui/data/useOncePer.ts";

/**
 * The number tells one request from the next, even where both lead to the same conversation.
 */
export interface AssistantSearchRequest {
  readonly request: number;
  readonly result: SearchResult;
}

interface AssistantSectionProps {
  readonly conversations: AssistantConversations;
  readonly actions: WorkbenchActions;
  readonly searchRequest: AssistantSearchRequest | undefined;
  /** Where the assistant waits for the user; this computer if nowhere, and nothing before that is known. */
  readonly initialHost: AssistantExecutionHost | undefined;
  /**
   * Undefined when neither conversation is visible.
   */
  readonly onVisibleHostChange: (host: AssistantExecutionHost | undefined) => void;
  /** What both conversations share with the workbench. */
  readonly shared: Omit<ProductLocalWorkbenchPageProps, "actions" | "projectMemoryScope">;
}

/**
 * All that the section has, and what differs between the two conversations.
 */
interface ConversationProps extends AssistantSectionProps {
  readonly host: AssistantExecutionHost;
  readonly conversation: AssistantConversation;
  readonly toolbarTarget: Element | null;
}

function Conversation(props: ConversationProps) {
  const { host, conversation, toolbarTarget, actions, searchRequest, shared } = props;
  const { actorId } = useAccount();
  const { id: workspaceId } = useWorkspace();
  const t = useTranslate();
  const controls = useRef<WorkbenchControls>(null);
  // A hit counts only for its own conversation: one with assistantHost "CLOUD" is undefined here
  // for "LOCAL", so the local page stays where it is.
  const found = searchRequest?.result.assistantHost === host ? searchRequest : undefined;
  useOncePer(found, ({ result: { sequence } }) => {
    // Compared with undefined so that a position of 0 is still revealed. A hit without a position
    // leaves the conversation where it is.
    if (sequence !== undefined) controls.current?.reveal(sequence);
  });
  // Decides the texts, the only place where the session may run, and the memory scope, which
  // starts with "assistant:local:" or "assistant:cloud:" and goes on with account and workspace,
  // so neither shares its memory with the other. Approvals differ as well: "on-request" is the
  // default on this computer, "never" in the cloud.
  const location = host === "LOCAL" ? "local" : "cloud";
  return (
    <ProductLocalWorkbenchPage
      {...shared}
      controls={controls}
      actions={useConversationActions(actions, conversation)}
      projectMemoryScope={`assistant:${location}:${actorId}:${workspaceId}`}
      layout="conversation"
      assistantConversation
      fixedSessionId={conversation.sessionId}
      initialSessionId={conversation.sessionId}
      initialDirectory={conversation.directory}
      conversationToolbarTarget={toolbarTarget}
      defaultApprovalPolicy={host === "LOCAL" ? "on-request" : "never"}
      defaultExecutionLocation={location}
      executionLocations={[location]}
      conversationEmpty={
        <EmptyState
          icon={host === "LOCAL" ? Monitor : Cloud}
          title={t(`assistantChannels.${location}Empty.title`)}
          description={t(`assistantChannels.${location}Empty.description`)}
        />
      }
    />
  );
}

/** The assistant as a section of the workbench. */
export function AssistantSection(props: AssistantSectionProps) {
  const { conversations, searchRequest } = props;
  const { local, cloud, localError, cloudError, retry } = conversations;
  // Changes are heard through the bridge itself, which has to be told the workspace; requests go
  // through the workspace's own bridge.
  const { assistantChannels: pushes } = useBridge();
  const { assistantChannels } = useWorkspaceBridge();
  const { id: workspaceId } = useWorkspace();
  // Stays the same function until the bridge or the workspace changes, so that a subscription made
  // in an effect needn't be renewed with every render.
  const onChannelsChanged = useCallback(
    (notify: () => void) => pushes.subscribe(workspaceId, notify),
    [pushes, workspaceId],
  );
  // Undefined as long as the conversation isn't known, which leaves it to the workspace component
  // to show an error or a wait. The key keeps the two pages apart, so that neither takes over the
  // other's state.
  const conversationOf = (host: AssistantExecutionHost, conversation: AssistantConversation | undefined) =>
    conversation &&
    ((toolbarTarget: Element | null) => (
      <Conversation
        key={host}
        {...props}
        host={host}
        conversation={conversation}
        toolbarTarget={toolbarTarget}
      />
    ));
  // Hits in ordinary tasks have no host; then no search request is passed on at all.
  const host = searchRequest?.result.assistantHost;
  return (
    <ProductAssistantWorkspace
      controller={assistantChannels}
      onChannelsChanged={onChannelsChanged}
      localConversation={conversationOf("LOCAL", local)}
      cloudConversation={conversationOf("CLOUD", cloud)}
      localError={localError}
      cloudError={cloudError}
      onRetry={retry}
      initialHost={props.initialHost}
      onVisibleHostChange={props.onVisibleHostChange}
      searchRequest={searchRequest && host && { request: searchRequest.request, host }}
    />
  );
}
