/*
 * Lays out the conversation with its composer and, beside it, either a preview or the outputs
 * panel. The selected session's id drives both the transcript history and the outputs query, whose
 * results feed the panels. Transcript, turn controls, composer and panels share one set of
 * resources, so a preview asked for in one of them goes through `onPreview`. A new task shows the
 * welcome instead of a transcript, unless the host supplies its own empty content.
 */
import { typedText } from "@corvane/client-sdk/workbench/history.ts";
import { isSameId } from "@corvane/client-sdk/validation/values.ts";
import { useCallback, useEffect, useState } from "react";
import { Group, Panel } from "react-resizable-panels";
import { cn } from "../../components/cn.ts";
import { CommandText } from "../../composer/CommandText.tsx";
import { FileDropZone } from "../../composer/FileDropZone.tsx";
import { ResizeHandle } from "../../components/layout/ResizeHandle.tsx";
import { useQuery } from "../../data/useQuery.ts";
import { useLocale } from "../../i18n/useTranslate.ts";
import { OutputsPanel } from "../../outputs/OutputsPanel.tsx";
import { useBrowserPreviewRequests } from "../../outputs/useBrowserPreviewRequests.ts";
import { PreviewPane } from "../../preview/PreviewPane.tsx";
import { ResourceScope } from "../../preview/resourceScope.tsx";
import type { PreviewTarget } from "../../preview/types.ts";
import { useHistorySelector, useTranscriptHistory } from "../../transcript/history/useTranscriptHistory.ts";
import { Transcript } from "../../transcript/Transcript.tsx";
import { ActorPictureContext } from "../../transcript/Turn.tsx";
import { Composer } from "../composer/Composer.tsx";
import { useCommandMenu } from "../composer/useCommandMenu.ts";
import { requestArtifactEdits } from "../state/artifactEdits.ts";
import { selectedSession, useScreen, useScreenState, workingDirectory } from "../state/screen.ts";
import { isActive, isHeldElsewhere } from "../state/sessions.ts";
import { retryTask } from "../state/turnControl.ts";
import { attachFiles } from "../state/workingDirectory.ts";
import { ConversationHeader } from "./ConversationHeader.tsx";
import { MemoryOffers } from "./MemoryOffers.tsx";
import { openQuestion } from "./openQuestion.ts";
import { SkillGuidanceCard } from "./SkillGuidanceCard.tsx";
import { TurnControls } from "./TurnControls.tsx";
import { ModelHint, Welcome } from "./Welcome.tsx";

/**
 * Loads a session's outputs and loads them again when the host signals that they changed. A host
 * without `subscribe` gets an empty function in place of the one that unsubscribes.
 */
function useOutputs(sessionId: string | undefined) {
  const { actions } = useScreen().props;
  return useQuery({
    key: ["workbench", "outputs", sessionId],
    enabled: sessionId !== undefined,
    staleMs: 0,
    // The fallback id only satisfies the types, as the query is disabled while there is no
    // session.
    load: async () => actions.outputs?.(sessionId ?? ""),
    invalidateOn: [
      (invalidate) =>
        actions.subscribe?.((signal) => {
          // Signals also name their session and areas, so those for another session or without
          // "outputs" cause no new read.
          if (signal.sessionId === sessionId && signal.areas.includes("outputs")) invalidate();
        }) ?? (() => {}),
    ],
  }).data;
}

/** Squads work with agents that the user may not know otherwise. */
function useActorPictures() {
  const { roster, actions } = useScreen().props;
  const groups = roster?.mentionGroups;
  // Memoized because it becomes a context value: a new function on each render would render all
  // its consumers again.
  return useCallback(
    (actorId: string, squadId: string | undefined) => {
      const known = groups?.flatMap(({ values }) => values).find(({ id }) => isSameId(id, actorId));
      // The roster comes first. An actor found there ends the search even without a picture, and
      // without a squad there is nobody else to ask.
      if (known || squadId === undefined) return known?.avatarUrl;
      return actions.squadMemberAvatarUrl?.(squadId, actorId);
    },
    [groups, actions],
  );
}

/** The welcome or the transcript above the composer, with outputs or a preview beside them. */
export function Conversation() {
  const locale = useLocale();
  const { screen, props } = useScreen();
  const { actions, conversationEmpty } = props;
  const sessionId = useScreenState((state) => state.selectedId);
  const sessionState = useScreenState((state) => selectedSession(state)?.state);
  const running = useScreenState((state) => isActive(selectedSession(state)));
  const pendingRun = useScreenState((state) => state.pendingRun);
  const directory = useScreenState(workingDirectory);
  const focus = useScreenState((state) => state.focus);
  // Outputs belong to a session, so the flag alone does not open the panel while none is selected.
  const outputsOpen = useScreenState((state) => state.outputsOpen && state.selectedId !== undefined);
  // Closing the preview resets only `previewOpen` and leaves the target in the state, so both have
  // to be read.
  const preview = useScreenState((state) => (state.previewOpen ? state.previewTarget : undefined));

  const isRemote = useScreenState((state) => isHeldElsewhere(selectedSession(state)));
  const history = useTranscriptHistory(actions, sessionId, isRemote);
  const findPicture = useActorPictures();
  // The transcript is searched for a question only while the session waits for input. In other
  // states the controls and the composer get none.
  const question = useHistorySelector(history, (snapshot) =>
    sessionState === "waiting_input" ? openQuestion(snapshot) : undefined,
  );
  // Once the run is accepted, the history is refreshed before the pending run is cleared. In the
  // other order the submitted message could disappear until the history had caught up.
  useEffect(() => {
    if (!pendingRun?.accepted) return;
    // Another run may have begun during the refresh. The comparison by identity clears only the
    // run that this effect started with.
    void history
      .refresh()
      .then(() => screen.state.pendingRun === pendingRun && screen.store.set({ pendingRun: undefined }));
  }, [screen, history, pendingRun]);

  const outputs = useOutputs(sessionId);
  const [previewOpener, setPreviewOpener] = useState<HTMLElement | null>(null);
  const showPreview = useCallback(
    (previewTarget: PreviewTarget) => {
      // Read at the time of the call, so the callback can stay the same for as long as `screen`
      // does.
      const { onPreviewRequest } = screen.props;
      // A host that handles previews itself gets the target and the working directory, and the
      // pane here is left as it is.
      if (onPreviewRequest) onPreviewRequest(previewTarget, workingDirectory(screen.state));
      else screen.store.set({ previewTarget, previewOpen: true });
    },
    [screen],
  );
  const onPreview = useCallback(
    (target: PreviewTarget) => {
      // Taken before the preview is shown, since focus may move once it opens.
      setPreviewOpener(document.activeElement as HTMLElement | null);
      showPreview(target);
    },
    [showPreview],
  );
  // These requests do not come from a control that the user pressed, so there is no opener.
  // Setting null also clears the one left by an earlier preview.
  useBrowserPreviewRequests(sessionId, outputs, (target) => {
    setPreviewOpener(null);
    showPreview(target);
  });
  const commandMenu = useCommandMenu(directory);
  // `useCommandMenu` returns a new object on each render, so the callback below depends on the
  // array inside it instead.
  const { commands } = commandMenu;
  const renderUserText = useCallback(
    (text: string) => <CommandText text={text} commands={commands} />,
    [commands],
  );
  // The snapshot is taken when `retryTask` calls the function, not when the callback is made, so
  // the message is the last one at that moment. A history without a user message gives undefined.
  const onRetry = useCallback(
    () =>
      retryTask(screen, () => {
        const last = history.getSnapshot().entries.findLast(({ kind }) => kind === "user-message");
        return last?.kind === "user-message"
          ? { text: last.text, userText: typedText(last), attachments: last.attachments ?? [] }
          : undefined;
      }),
    [screen, history],
  );

  const resources = { actions, directory, onPreview };
  // A pending run already counts as a conversation although no session may be selected yet, so the
  // transcript can show the submission.
  const isNew = sessionId === undefined && !pendingRun;
  const isWelcome = isNew && conversationEmpty === undefined;
  // The preview takes precedence: with both open only its panel is mounted, and closing it brings
  // the outputs back, as `outputsOpen` was not touched. The header's count skips deleted files, so
  // three files with one deleted count as 2. Retry is offered only for a failed session on a host
  // with `recover`, and stopping a command only while no turn is running.
  return (
    <Group>
      <Panel id="conversation" minSize={300}>
        <FileDropZone
          data-new-task={isNew || undefined}
          data-notification-session={sessionId}
          className={cn("@container flex h-full flex-col", isNew && "overflow-y-auto")}
          onFiles={actions.stageAttachments && ((files) => void attachFiles(screen, files))}
          givesOriginals
        >
          <ConversationHeader
            fileCount={outputs?.files.filter(({ change }) => change !== "deleted").length ?? 0}
          />
          {isWelcome && <SkillGuidanceCard />}
          {isWelcome ? (
            <Welcome />
          ) : (
            <ActorPictureContext value={findPicture}>
              <MemoryOffers sessionId={sessionId}>
                <Transcript
                  {...resources}
                  history={history}
                  running={running}
                  pendingSubmission={pendingRun}
                  outputs={outputs}
                  focus={focus}
                  empty={conversationEmpty}
                  renderUserText={renderUserText}
                  onRetry={actions.recover && sessionState === "failed" ? onRetry : undefined}
                  onConfigureModels={sessionState === "failed" ? props.onConfigureModels : undefined}
                />
              </MemoryOffers>
            </ActorPictureContext>
          )}
          <div
            className={cn(
              "mx-auto flex w-full max-w-208 shrink-0 flex-col gap-2 px-4 pb-4",
              !isNew && "max-h-3/4",
              // A question is read faster the more of it shows. A line of the conversation stays, below its header.
              "has-[[data-slot=permission-card]]:max-h-[calc(100%-3rem)] [header~&]:has-[[data-slot=permission-card]]:max-h-[calc(100%-6rem)]",
            )}
          >
            <ResourceScope {...resources}>
              <TurnControls question={question} />
            </ResourceScope>
            <Composer commandMenu={commandMenu} question={question} resources={resources} />
          </div>
          {isWelcome && <ModelHint />}
        </FileDropZone>
      </Panel>
      {(preview || outputsOpen) && <ResizeHandle />}
      {preview && (
        <Panel id="preview" minSize={280} defaultSize="50%">
          <PreviewPane
            {...resources}
            target={preview}
            opener={previewOpener}
            revision={
              outputs?.files.find(({ path }) => "path" in preview && path === preview.path)?.updatedAt
            }
            renderBrowserPage={props.renderBrowserPage}
            onRequestEdits={requestArtifactEdits(screen, locale, history)}
            draftKey={`marks:${props.projectMemoryScope}:${sessionId}`}
            onClose={() => screen.store.set({ previewOpen: false })}
          />
        </Panel>
      )}
      {!preview && outputsOpen && (
        <Panel id="outputs" minSize={240} defaultSize={320}>
          <OutputsPanel
            {...resources}
            outputs={outputs}
            onStopCommand={
              running || sessionId === undefined || !actions.stopCommand
                ? undefined
                : (commandId) => actions.stopCommand?.(sessionId, commandId) ?? Promise.resolve()
            }
            onClose={() => screen.store.set({ outputsOpen: false })}
          />
        </Panel>
      )}
    </Group>
  );
}
