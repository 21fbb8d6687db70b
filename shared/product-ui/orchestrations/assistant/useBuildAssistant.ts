/*
 * Connects an AssistantConversation to React and chooses the graph that the canvas shows. The
 * conversation gets its ports from the screen's api, and its proposal is read back from the store.
 * While the panel is open and the proposal has commands, they are applied to the current graph and
 * shown in a session of their own; otherwise the real session is shown.
 */
import { useMemo, useRef, useState } from "react";
import { useStore } from "../../data/store.ts";
import { useStableCallback } from "../../data/useStableCallback.ts";
import { useLocale, useTranslate } from "../../i18n/useTranslate.ts";
import { useOrchestrationsScreen } from "../context.ts";
import type { EditorTools } from "../editor/context.ts";
import { GraphSession } from "../editor/session/session.ts";
import { AssistantConversation, type AssistantPorts } from "./conversation.ts";
import { assistantFeed } from "./feed.ts";
import { previewProposal } from "./preview.ts";

/**
 * A preview must neither save nor load anything, so its requests stay pending for good.
 */
const never = () => new Promise<never>(() => undefined);

/** The assistant of an open orchestration, and the graph that the canvas shows: its own, or a proposal. */
export function useBuildAssistant(session: GraphSession) {
  const t = useTranslate();
  const locale = useLocale();
  const { api, subscribeBuilds } = useOrchestrationsScreen();
  const { id } = session.definition;
  const [isOpen, setOpen] = useState(false);
  /** Of the editor on screen. */
  const tools = useRef<EditorTools>(undefined);
  // Made once, so that a wait already begun isn't lost when the component renders again.
  const [feed] = useState(() => assistantFeed((changed) => subscribeBuilds(id, changed)));
  // Keeps its identity across renders, yet gives the ports with the latest api, translator and
  // locale.
  const ports = useStableCallback((): AssistantPorts => ({
    build: (request) => api.buildAssistant(id, request, locale),
    resume: (version) => api.resumeAssistant(id, version, [], locale),
    stop: (clientRequestId) =>
      api.assistantWorkspace({ type: "STOP", orchestrationId: id, clientRequestId }, locale),
    repair: (request) => api.repairAssistant(id, request, locale),
    bind: (request) => api.bindAssistant(id, request, locale),
    store: (request) => api.assistantSession(id, request, locale),
    feed,
    t,
    locale,
  }));
  // Holds on to the session of the first render; another session needs the hook mounted anew.
  const [conversation] = useState(() => new AssistantConversation(session, ports));
  const proposal = useStore(conversation.store, (state) => state.proposal);
  const commands = useMemo(() => proposal && [...proposal.response.commands, ...proposal.layout], [proposal]);
  // The editor isn't drawn again for each edit unless a proposal stands on it.
  const isPreviewing = isOpen && commands !== undefined && commands.length > 0;
  const definition = useStore(session.store, (state) => (isPreviewing ? state.definition : undefined));
  // Each edit of the graph and each change of the proposal gives a new session and id, and the new
  // key replaces the editor.
  const preview = useMemo(() => {
    if (!definition || !commands) return undefined;
    const changes = previewProposal(definition, commands);
    return {
      ...changes,
      id: crypto.randomUUID(),
      session: new GraphSession(changes.definition, { send: never, loadLatest: never }),
    };
  }, [commands, definition]);

  const inspect = (nodeId: string, incompleteNodeId?: string, focusField?: string) => {
    const { canvas, view } = tools.current ?? {};
    canvas?.select([nodeId]);
    // The count rises with each call, so that asking for the same field twice is still seen as a
    // new request.
    view?.set({
      isInspecting: true,
      incompleteNodeId,
      focusField,
      focusRequest: view.get().focusRequest + 1,
    });
  };
  return {
    conversation,
    isOpen,
    setOpen,
    preview,
    tools,
    showNode: (nodeId: string) => inspect(nodeId),
    /** Also says at each setting what it lacks. */
    setUpNode: (nodeId: string, field?: string) => inspect(nodeId, nodeId, field),
    selectedNodeIds: () => tools.current?.canvas.store.get().selectedNodeIds ?? [],
    shown: {
      /** Another session needs another editor. */
      key: preview?.id ?? "graph",
      session: preview?.session ?? session,
      /** Where somebody has looked at the proposal. */
      viewport: preview && `:proposal:${proposal?.response.planId}:${proposal?.layout.length}`,
    },
  };
}

export type BuildAssistant = ReturnType<typeof useBuildAssistant>;
