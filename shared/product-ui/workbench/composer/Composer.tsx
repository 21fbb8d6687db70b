/*
 * Draws the message box for the selected draft and sends what is in it. Text, attachments and the
 * state of the run live in the shared screen under a draft key, so the component itself holds only
 * handles to the editor and to dictation. Typing, speech, pasted files and accepted suggestions
 * end up in that draft. Submitting first lets dictation finish, then reads the draft afresh and
 * either stops the work or passes the message on to be sent.
 */
import { othersText } from "@corvane/client-sdk/text/ownText.ts";
import { endsWork, stopsAll, stopsFirst } from "@corvane/client-sdk/workbench/followups.ts";
import type { ToolEntry } from "@corvane/client-sdk/workbench/history.ts";
import ArrowUp from "lucide-react/icons/arrow-up";
import FolderUp from "lucide-react/icons/folder-up";
import ListPlus from "lucide-react/icons/list-plus";
import Paperclip from "lucide-react/icons/paperclip";
import Plus from "lucide-react/icons/plus";
import Square from "lucide-react/icons/square";
import { useEffect, useRef } from "react";
import { ComposerAttachmentList } from "../../attachments/ComposerAttachmentList.tsx";
import { pickFolderFiles } from "../../attachments/pickFiles.ts";
import { IconButton } from "../../components/buttons/IconButton.tsx";
import { cn } from "../../components/cn.ts";
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuTrigger,
} from "../../components/overlays/DropdownMenu.tsx";
import { Tooltip } from "../../components/overlays/Tooltip.tsx";
import { MessageEditor, type MessageEditorHandle } from "../../composer/MessageEditor.tsx";
import type { CommandMenu } from "../../composer/suggestions.ts";
import { DictationButton, type DictationHandle } from "../../dictation/DictationButton.tsx";
import { useDraftFocus } from "../../composer/useDraftFocus.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import type { ResourceProps } from "../../preview/types.ts";
import { useDocumentTabVisible } from "../../shell/tabs/documentTab.ts";
import { NEW_TASK_DRAFT, withoutFiles } from "../state/drafts.ts";
import { chooseAgain, markMissingFiles } from "../state/missingFiles.ts";
import { draftKeyOf, selectedSession, useDraft, useScreen, useScreenState } from "../state/screen.ts";
import { answerOverrides, submitDraft } from "../state/sending.ts";
import { isActive, isActiveHere } from "../state/sessions.ts";
import { decidePermission, stopTask } from "../state/turnControl.ts";
import { attachFiles } from "../state/workingDirectory.ts";
import { OptimizePromptButton } from "./OptimizePromptButton.tsx";
import { PlaceMenus } from "./PlaceMenus.tsx";
import { PendingFiles, RedactionToggle } from "./redaction.tsx";
import { ApprovalMenu, ConnectorMenu, ContextMeter, ModelMenu, ModeMenu } from "./settingMenus.tsx";
import { SpeechControl } from "./SpeechControl.tsx";
import { usePromptSuggestion } from "./usePromptSuggestion.ts";

/**
 * Offers files, a folder or both, depending on which actions the host provides, and renders
 * nothing when it provides neither.
 */
function AttachMenu({ busy }: { readonly busy: boolean }) {
  const t = useTranslate();
  const { screen, props } = useScreen();
  // Picking files needs `pickAttachments`. A folder is picked here in the page, so it needs
  // `stageAttachments` to take the files; a picker that yields nothing counts as an empty list.
  const { pickAttachments, stageAttachments } = props.actions;
  const label = t(`desktop.workbench.composer.${busy ? "attaching" : "attach"}`);
  if (!pickAttachments && !stageAttachments) return undefined;
  return (
    <DropdownMenu>
      <Tooltip content={label}>
        <DropdownMenuTrigger
          data-guide="attachments"
          icon={Plus}
          aria-label={label}
          busy={busy}
          className="text-muted hover:text-ink"
        />
      </Tooltip>
      <DropdownMenuContent align="start">
        {pickAttachments && (
          <DropdownMenuItem icon={Paperclip} onSelect={() => void attachFiles(screen)}>
            {t("desktop.workbench.composer.attachFiles")}
          </DropdownMenuItem>
        )}
        {stageAttachments && (
          <DropdownMenuItem
            icon={FolderUp}
            onSelect={() =>
              void attachFiles(
                screen,
                pickFolderFiles(t).then((files) => files ?? []),
              )
            }
          >
            {t("desktop.workbench.composer.attachFolder")}
          </DropdownMenuItem>
        )}
      </DropdownMenuContent>
    </DropdownMenu>
  );
}

interface ComposerProps {
  readonly commandMenu: CommandMenu;
  /** The question that the next message answers. */
  readonly question: ToolEntry | undefined;
  /**
   * Passed on to the attachment list. The path of its directory also decides when focus and
   * missing files are looked at again.
   */
  readonly resources: ResourceProps;
}

/**
 * Works on whichever draft the store has selected, so one mounted composer serves a new task and
 * every conversation in turn.
 */
export function Composer({ commandMenu, question, resources }: ComposerProps) {
  const t = useTranslate();
  const { screen, props } = useScreen();
  const { actions, dictation, composerAutoFocus = true, compact = false } = props;
  const editor = useRef<MessageEditorHandle>(null);
  // Stays null without a dictation controller, in which case submitting has nothing to wait for.
  const speech = useRef<DictationHandle>(null);
  // Names the draft being edited. Callbacks that go on after an await compare it with the store's
  // current key, since the user may have switched conversations meanwhile.
  const key = useScreenState(draftKeyOf);
  const { text, userText, attachments, meetingId, editorId } = useDraft(key, (draft) => draft);
  const Recording = actions.meetingRecording?.Indicator;
  // True from the moment a run is pending, before it is accepted, so the button already says queue
  // rather than send in that gap. It also disables the mode and connector menus.
  const running = useScreenState(
    (state) =>
      isActiveHere(selectedSession(state)) || (state.pendingRun !== undefined && !state.pendingRun.accepted),
  );
  // The task is active, but not from here: stop is offered, while a message is still sent rather
  // than queued.
  const runningElsewhere = useScreenState((state) => isActive(selectedSession(state))) && !running;
  const busy = useScreenState((state) => state.busy);
  const stopping = useScreenState((state) => selectedSession(state)?.state === "stopping");
  // Compared with the key, so files being attached to another draft don't block sending this one.
  const attaching = useScreenState((state) => state.attaching === key);
  const replaced = useScreenState((state) => state.replacedAttachments);
  // Affects only the placeholder. A paused task in goal mode falls through to the ordinary
  // wording.
  const isGoal = useScreenState(
    (state) => state.mode === "GOAL" && selectedSession(state)?.state !== "paused",
  );
  const isShown = useScreenState((state) => state.view === "task");
  const directoryPath = resources.directory?.path;
  const isVisible = useDocumentTabVisible();
  useEffect(() => {
    // Who goes from tab to tab with the arrow keys stays there.
    const isInTabs = document.activeElement?.closest("[role=tablist]");
    if (composerAutoFocus && isShown && isVisible && !isInTabs) editor.current?.focus();
  }, [composerAutoFocus, isShown, isVisible, key, directoryPath]);

  const fileCount = attachments.length;
  useEffect(() => {
    // Looks again whenever the composer comes back into view, the directory changes or the number
    // of files does. A failed look is ignored and leaves the draft usable.
    if (isShown && isVisible && fileCount > 0) markMissingFiles(screen, key).catch(() => undefined);
  }, [screen, key, directoryPath, fileCount, isShown, isVisible]);

  // Used as a React key: a new `editorId` remounts the editor and dictation even within the same
  // draft. For key "a", going from 1 to 2 turns "a:1" into "a:2", and an editor with an id focuses
  // itself on mounting.
  const editorKey = `${key}:${editorId}`;
  const focusEvents = useDraftFocus(editor, editorKey);
  const isNew = key === NEW_TASK_DRAFT;
  // Spaces alone count as empty, but one attachment is enough to send. While running, an empty
  // draft leaves only the stop button; with text or files the stop button turns secondary and the
  // queue button joins it.
  const isEmpty = text.trim() === "" && attachments.length === 0;
  // Stricter than `isEmpty`: a single space already withdraws the suggestion, since accepting it
  // would mix it with typed text.
  const suggestion = usePromptSuggestion(text === "");
  // The first match wins: while a task runs, an open question doesn't change the wording. A
  // suggestion takes precedence over all of these, and a new task may bring its own placeholder.
  const invitation = running
    ? "whileRunning"
    : question
      ? "answer"
      : isGoal
        ? "goal"
        : isNew
          ? "placeholder"
          : "followUp";
  const hasPlaceMenus = isNew && props.layout !== "conversation";
  // Shared by the send button and the editor's own submit, so both go through the same checks.
  async function submit() {
    editor.current?.focus();
    // Dictation may still hold words that aren't in the draft. If it can't finish, nothing is sent
    // and the draft stays.
    if (speech.current && !(await speech.current.finish())) return;
    // While dictation was finishing, another conversation may have been opened; its draft must not
    // be sent in place of this one.
    if (draftKeyOf(screen.state) !== key) return;
    // Taken from the store, because the `text` of this render lacks what dictation has just added.
    const { text: message, attachments: files } = screen.draft(key);
    const said = { text: message, files };
    // In its turn it would come when all is done.
    if (running && actions.stop && endsWork(said)) {
      // Tells a message that only stops from one that stops and then goes on. The first is used up
      // by the stop, so its text is cleared here; the second stays in the draft to be submitted
      // below.
      const saysMore = stopsFirst(said, []);
      if (!saysMore) screen.changeDraft(key, { text: "", userText: "" });
      // Only the first pending permission is considered. `key` serves as the session's key here,
      // and a draft without requests gives an empty list.
      const [request] = screen.state.permissions[key] ?? [];
      const refusal = request?.options.find(({ kind }) => kind === "reject_once");
      // With a permission waiting, a plain stop refuses that one request and leaves the task
      // itself running. It takes a one-time refusal among the options and a message that doesn't
      // ask to stop everything; otherwise the whole task is stopped.
      if (request && refusal && !stopsAll(message)) return decidePermission(screen, request, refusal);
      void stopTask(screen);
      // A bare stop ends here and is never sent as a message.
      if (!saysMore) return;
    }
    // Reached by ordinary messages and by those that go on after a stop. An open question makes
    // the message its answer.
    await submitDraft(screen, answerOverrides(screen, question), question !== undefined);
  }
  /** Another conversation may have been opened since it was said. */
  function insertSpoken(spoken: string) {
    // The editor's handle belongs to the draft on screen, so it may be used only while that is
    // still the draft that was dictated into. Inserting there puts the words where the editor
    // wants them.
    if (editor.current && draftKeyOf(screen.state) === key) editor.current.insert(spoken);
    else {
      // Otherwise the words go to the end of the draft they were spoken for. They are added to
      // both texts because they are the user's own.
      const draft = screen.draft(key);
      screen.changeDraft(key, { text: draft.text + spoken, userText: draft.userText + spoken });
    }
  }

  return (
    <div
      data-slot="workbench-composer"
      {...focusEvents}
      className={cn("shrink-0 rounded-xl", hasPlaceMenus && "bg-fill/60")}
    >
      {Recording && meetingId !== undefined && (
        <Recording meetingId={meetingId} onRemove={() => screen.changeDraft(key, { meetingId: undefined })} />
      )}
      {hasPlaceMenus && <PlaceMenus />}
      <div
        data-guide="composer"
        className="rounded-xl border border-edge/50 bg-raised shadow-raised transition-colors has-[[role=textbox]:focus]:border-accent-ink"
      >
        <div className="flex max-h-32 flex-wrap gap-2 overflow-y-auto px-3 pt-3 empty:hidden">
          <ComposerAttachmentList
            {...resources}
            attachments={withoutFiles(attachments, replaced)}
            renderControls={(attachment) => <SpeechControl attachment={attachment} draftKey={key} />}
            onChooseAgain={(missing) => void chooseAgain(screen, key, missing)}
            onRemove={(ids) =>
              screen.changeDraft(key, { attachments: attachments.filter(({ id }) => !ids.includes(id)) })
            }
          />
          <PendingFiles draftKey={key} />
        </div>
        <MessageEditor
          key={editorKey}
          ref={editor}
          autoFocus={editorId !== undefined}
          label={t("desktop.workbench.composer.label")}
          placeholder={
            suggestion
              ? t("desktop.workbench.composer.suggestion", { text: suggestion })
              : (isNew && props.composerPlaceholder) || t(`desktop.workbench.composer.${invitation}`)
          }
          className={cn(
            "max-h-[min(16rem,30vh)] px-3.5 pt-3 pb-1",
            isNew && !compact ? "min-h-20" : "min-h-11",
          )}
          value={text}
          userText={userText}
          onValueChange={(value, own) => screen.changeDraft(key, { text: value, userText: own })}
          sendBehavior={props.sendBehavior}
          roster={props.roster}
          commandMenu={commandMenu}
          onSubmit={() => void submit()}
          onPasteFiles={actions.stageAttachments && ((files) => void attachFiles(screen, files))}
          pastesOriginals
          onKeyDown={(event) => {
            // Tab takes the suggestion only when there is one. Without it, and with Shift, the key
            // keeps moving the focus, so keyboard users can leave the editor.
            if (event.key !== "Tab" || event.shiftKey || !suggestion) return;
            // Without this, the focus would move on as the suggestion is inserted.
            event.preventDefault();
            // The second argument is the part that counts as the user's own, here taken from
            // `othersText` rather than being the suggestion itself.
            editor.current?.insert(suggestion, othersText(suggestion).userText);
          }}
        />
        <div className="flex items-center gap-0.5 p-2 pt-1">
          <AttachMenu busy={attaching} />
          {props.composerTools}
          {!compact && <ModeMenu disabled={running} />}
          {!compact && <ApprovalMenu />}
          {actions.mcpConnectors && <ConnectorMenu disabled={running} />}
          <RedactionToggle disabled={attaching} />
          <div className="grow" />
          {!compact && (
            <OptimizePromptButton key={`optimize:${key}`} draftKey={key} commands={commandMenu.commands} />
          )}
          {!compact && <ContextMeter />}
          <ModelMenu />
          {dictation && (
            <DictationButton
              key={editorKey}
              ref={speech}
              controller={dictation}
              onText={insertSpoken}
              onConfigureSpeech={props.onConfigureSpeech}
            />
          )}
          {(running || runningElsewhere) && actions.stop && (
            <IconButton
              tone={isEmpty ? "primary" : "secondary"}
              icon={Square}
              label={t("desktop.workbench.composer.stop")}
              busy={stopping}
              className="ml-1 rounded-full [&>svg]:size-3 [&>svg]:fill-current"
              onClick={() => void stopTask(screen)}
            />
          )}
          {!(running && isEmpty) && (
            <IconButton
              tone="primary"
              icon={running ? ListPlus : ArrowUp}
              label={t(`desktop.workbench.composer.${running ? "queue" : "send"}`)}
              disabled={isEmpty || attaching}
              busy={busy && !isEmpty}
              className="ml-1 rounded-full"
              onClick={() => void submit()}
            />
          )}
        </div>
      </div>
    </div>
  );
}
