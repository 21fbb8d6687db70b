import { joinTexts, ownText } from "@corvane/client-sdk/text/ownText.ts";
import { attachmentUploadMediaType } from "@corvane/client-sdk/files/mediaTypes.ts";
import CornerUpLeft from "lucide-react/icons/corner-up-left";
import Square from "lucide-react/icons/square";
import { useEffect, useEffectEvent, useState, useSyncExternalStore, type ReactNode } from "react";
import { IconButton } from "../../components/buttons/IconButton.tsx";
import { productToast } from "../../components/feedback/ProductToaster.tsx";
import { RemovableChip } from "../../components/feedback/RemovableChip.tsx";
import { useMutation } from "../../data/useMutation.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import type { ComposedMessage } from "../composer/ChatComposer.tsx";
import { changeChatDraft, readChatDraft, useChatDraft, type ChatDraft } from "../composer/drafts.ts";
import { keepFiles, readKeptFiles } from "../../attachments/keptFiles.ts";
import { sendDraft } from "../../data/drafts.ts";
import { useRoomsScreen } from "../rooms/screen.ts";
import type { RoomRuns, SteeredRun } from "./roomRuns.ts";

const isEmpty = ({ text, replyTo, fileNames }: ChatDraft) =>
  text.trim() === "" && replyTo === undefined && fileNames.length === 0;

interface RunComposer {
  /** Set while what is written answers an agent. */
  readonly answer:
    | {
        readonly draftKey: string;
        /** Who asks, when the run has told. */
        readonly name: string | undefined;
        readonly placeholder: string;
        readonly context: ReactNode;
        readonly send: (message: ComposedMessage) => Promise<boolean>;
      }
    | undefined;
  /** Stops the only run at work. */
  readonly stopButton: ReactNode;
}

/**
 * While one agent asks, the composer answers it. What somebody was writing to the room when the question
 * came goes to the room, and an answer has a draft of its own, so that neither ends up with the other.
 */
export function useRunComposer(runs: RoomRuns, roomDraftKey: string): RunComposer {
  const t = useTranslate();
  const { workError } = useRoomsScreen();
  const steered = useSyncExternalStore(runs.subscribe, runs.steered);
  const asking = steered?.asks ? steered : undefined;
  const [answered, setAnswered] = useState<SteeredRun>();
  const [decidedId, setDecidedId] = useState<string>();
  const draftKey = `${roomDraftKey}:answer:${answered?.sourceMessageId ?? ""}`;
  const hasAnswer = !isEmpty(useChatDraft(draftKey));
  const isReplying = useChatDraft(roomDraftKey).replyTo !== undefined;
  if (asking?.sourceMessageId !== decidedId) {
    setDecidedId(asking?.sourceMessageId);
    // An answer that comes too late stays until its writer has seen that.
    if (!hasAnswer) setAnswered(asking && isEmpty(readChatDraft(roomDraftKey)) ? asking : undefined);
  } else if (answered && !asking && !hasAnswer) setAnswered(undefined);
  const isAnswering = answered !== undefined;
  const replyInRoom = useEffectEvent(() => void writeToRoom());
  // Somebody who answers another message meanwhile writes to the room.
  useEffect(() => {
    if (isAnswering && isReplying) replyInRoom();
  }, [isAnswering, isReplying]);

  const stop = useMutation((sourceMessageId: string) => runs.command(sourceMessageId, { action: "stop" }), {
    errors: workError,
  });

  async function deliver(
    sourceMessageId: string,
    { content, userText, files }: ComposedMessage,
  ): Promise<void> {
    const staged =
      files.length === 0
        ? undefined
        : await runs.command(sourceMessageId, {
            action: "stageAttachments",
            files: await Promise.all(
              files.map(async (file) => ({
                name: file.name,
                mediaType: attachmentUploadMediaType(file.name, file.type || undefined),
                bytes: new Uint8Array(await file.arrayBuffer()),
              })),
            ),
          });
    const { attachments = [] } = (staged ?? {}) as { attachments?: readonly { readonly id: string }[] };
    await runs.command(sourceMessageId, {
      action: "answer",
      text: content || t("desktop.workbench.clarification.skipPrompt"),
      userText,
      attachmentIds: attachments.map(({ id }) => id),
    });
  }

  /** The answer stays in its field until the agent has it. */
  async function send({ sourceMessageId }: SteeredRun, message: ComposedMessage): Promise<boolean> {
    const delivered = await sendDraft(draftKey, () =>
      deliver(sourceMessageId, message).then(
        () => true,
        (failure: unknown) => void productToast.error(workError(failure)),
      ),
    );
    return delivered === true;
  }

  /** What is written already goes along, at once: another tab may show the same chat. */
  async function writeToRoom(): Promise<void> {
    const { text, userText = "", fileNames } = readChatDraft(draftKey);
    // A reply to an agent begins with its name.
    const { text: begun, userText: typed = "" } = readChatDraft(roomDraftKey);
    const written = joinTexts({ text: begun, userText: typed }, { text, userText });
    changeChatDraft(roomDraftKey, { ...written, ...(fileNames.length > 0 && { fileNames }) });
    changeChatDraft(draftKey, { ...ownText(""), fileNames: [] });
    setAnswered(undefined);
    if (fileNames.length === 0) return;
    await keepFiles(roomDraftKey, await readKeptFiles(draftKey));
    await keepFiles(draftKey, []);
  }

  return {
    answer: answered && {
      draftKey,
      name: answered.name,
      placeholder: t("groupChat.execution.answerHint"),
      context: (
        <div className="px-3 pt-3">
          <RemovableChip
            removeLabel={t("groupChat.execution.writeToRoom")}
            onRemove={() => void writeToRoom()}
          >
            <CornerUpLeft aria-hidden="true" className="size-3.5 shrink-0 text-muted" />
            <span className="truncate">
              {answered.name === undefined
                ? t("groupChat.execution.answerAgent")
                : t("groupChat.execution.answer", { name: answered.name })}
            </span>
          </RemovableChip>
        </div>
      ),
      send: (message) => send(answered, message),
    },
    stopButton: steered && !steered.asks && (
      <IconButton
        icon={Square}
        label={t("groupChat.execution.stop")}
        busy={stop.isPending}
        className="[&>svg]:size-3 [&>svg]:fill-current"
        onClick={() => stop.mutate(steered.sourceMessageId)}
      />
    ),
  };
}
