/*
 * Shows one of two assistant conversations, the local or the cloud one, next to a column of
 * channel cards that can be hidden. The host held in state picks both the render function and the
 * error flag, so switching hosts swaps the two together. Three things set the host: the initial
 * host, a search request and the user's own choice in the header. The header also holds an empty
 * toolbar element, which is passed to the conversation's render function as a target for its own
 * controls.
 */
import {
  ASSISTANT_CHANNEL_PROVIDERS,
  type AssistantExecutionHost,
} from "@corvane/client-sdk/assistantChannels/channels.ts";
import Smartphone from "lucide-react/icons/smartphone";
import { useEffect, useState, type ReactNode } from "react";
import { Button } from "../components/buttons/Button.tsx";
import { ErrorState, LoadingState } from "../components/feedback/AsyncView.tsx";
import type { InvalidationSource } from "../data/invalidation.ts";
import { useTranslate } from "../i18n/useTranslate.ts";
import type { AssistantChannelsApi } from "./api.ts";
import { ChannelCard } from "./ChannelCard.tsx";
import { HostControl } from "./HostControl.tsx";

type RenderConversation = (toolbarTarget: Element | null) => ReactNode;

export interface ProductAssistantWorkspaceProps {
  readonly controller: AssistantChannelsApi;
  readonly onChannelsChanged: InvalidationSource;
  /** Absent while it is being loaded. */
  readonly localConversation: RenderConversation | undefined;
  readonly cloudConversation: RenderConversation | undefined;
  readonly localError: boolean;
  readonly cloudError: boolean;
  readonly onRetry: () => void;
  /** Whose conversation is shown first. Until that is known this computer's is, unless the user begins there. */
  readonly initialHost?: AssistantExecutionHost | undefined;
  /** Undefined once no conversation is shown. */
  readonly onVisibleHostChange?: (host: AssistantExecutionHost | undefined) => void;
  /** Shows the conversation in which something was found. */
  readonly searchRequest?: { readonly request: number; readonly host: AssistantExecutionHost } | undefined;
}

/** The assistant that the user also reaches from their phone: its conversations, and its channels. */
export function ProductAssistantWorkspace(props: ProductAssistantWorkspaceProps) {
  const { controller, initialHost, onChannelsChanged, searchRequest, onRetry, onVisibleHostChange } = props;
  const t = useTranslate();
  const [host, setHost] = useState<AssistantExecutionHost>("LOCAL");
  // Kept in state and not in a ref, so that a render follows once the element exists. The first
  // call of the conversation's render function therefore gets null.
  const [toolbar, setToolbar] = useState<Element | null>(null);
  const [showsChannels, setShowsChannels] = useState(true);
  // Undefined at first, so a request that is already there on the first render counts as new.
  const [lastRequest, setLastRequest] = useState<number>();
  const [isSettled, setIsSettled] = useState(false);
  // The initial host may arrive late, and it is applied once at most. If it turns up as the cloud
  // while the user has touched nothing, the view switches; after a key or pointer press it is
  // ignored. Setting state during rendering makes React render again before it shows anything, and
  // the flag keeps that from looping.
  if (!isSettled && initialHost) {
    setIsSettled(true);
    setHost(initialHost);
  }
  // Compared by number and not by host, so a second search can lead back to the same host, while a
  // render with an old request doesn't undo a later switch by the user. It comes after the block
  // above so that the search's host wins when both apply in one render.
  if (searchRequest && searchRequest.request !== lastRequest) {
    setLastRequest(searchRequest.request);
    setIsSettled(true);
    setHost(searchRequest.host);
  }
  // The cleanup runs before the next effect, so a switch of hosts reports undefined first and then
  // the new host. The callback should keep its identity between renders, or this pair is reported
  // again each time.
  useEffect(() => {
    onVisibleHostChange?.(host);
    return () => onVisibleHostChange?.(undefined);
  }, [host, onVisibleHostChange]);
  // A conversation that is there is shown even if the error flag is set; without one, the flag
  // decides between the error and the loading state.
  const [conversation, failed] =
    host === "LOCAL"
      ? [props.localConversation, props.localError]
      : [props.cloudConversation, props.cloudError];
  // Called in the capture phase, so it takes effect before the handlers of the controls inside,
  // and even where one of them stops the event.
  const settle = () => setIsSettled(true);
  return (
    <div
      className="flex size-full min-h-0 flex-col bg-surface"
      onKeyDownCapture={settle}
      onPointerDownCapture={settle}
    >
      <header className="@container flex h-12 shrink-0 items-center gap-3 border-b border-line px-4">
        {/* The sidebar names the page too, where there is no room for both. */}
        <h1 className="shrink-0 font-semibold @max-3xl:sr-only">{t("assistantChannels.title")}</h1>
        <HostControl aria-label={t("assistantChannels.conversation")} value={host} onValueChange={setHost} />
        <div ref={setToolbar} className="flex min-w-0 grow items-center justify-end gap-1" />
        <Button
          icon={Smartphone}
          aria-pressed={showsChannels}
          onClick={() => setShowsChannels(!showsChannels)}
        >
          {t("assistantChannels.channels")}
        </Button>
      </header>
      <div className="flex min-h-0 grow">
        <div className="min-w-0 grow">
          {conversation ? (
            conversation(toolbar)
          ) : failed ? (
            <ErrorState message={t("assistantChannels.conversationFailed")} onRetry={onRetry} />
          ) : (
            <div className="p-6">
              <LoadingState />
            </div>
          )}
        </div>
        {showsChannels && (
          <aside
            aria-label={t("assistantChannels.channels")}
            className="flex w-80 shrink-0 flex-col gap-3 overflow-y-auto border-l border-line bg-canvas p-4"
          >
            <p className="text-sm text-muted">{t("assistantChannels.introduction")}</p>
            {ASSISTANT_CHANNEL_PROVIDERS.map((provider) => (
              <ChannelCard
                key={provider}
                provider={provider}
                api={controller}
                onChanged={onChannelsChanged}
              />
            ))}
          </aside>
        )}
      </div>
    </div>
  );
}
