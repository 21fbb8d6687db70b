import { failureCode } from "@corvane/client-sdk/errors/failures.ts";
import { buildArtifactEditRequest } from "@corvane/client-sdk/messages/embeddedPayloads.ts";
import { artifactEditTargetLabel } from "@corvane/client-sdk/toolCalls/labels.ts";
import type { Locale } from "@corvane/localization/locales.ts";
import { forgetRequestId, requestIdOf } from "../../data/drafts.ts";
import type { RequestEdits } from "../../preview/types.ts";
import type { TranscriptHistory } from "../../transcript/history/transcriptHistory.ts";
import type { StagedAttachment } from "../types.ts";
import { selectedSession, type Screen } from "./screen.ts";
import { send, UNCONFIRMED } from "./sending.ts";
import { isActive } from "./sessions.ts";

const QUOTE_LENGTH = 40;

const quote = (text = "") =>
  text && ` “${text.replace(/\s+/g, " ").slice(0, QUOTE_LENGTH)}${text.length > QUOTE_LENGTH ? "…" : ""}”`;

/** The sandbox of another turn may not have the file any more. */
function sentAttachment(history: TranscriptHistory, id: string | undefined): readonly StagedAttachment[] {
  const sent = history
    .getSnapshot()
    .entries.flatMap((entry) => (entry.kind === "user-message" ? (entry.attachments ?? []) : []));
  return sent.filter((attachment) => attachment.id === id).slice(0, 1);
}

/** Sends the changes that the user has marked in a file as a message of its own; the composer's draft stays. */
export const requestArtifactEdits =
  (screen: Screen, locale: Locale, history: TranscriptHistory): RequestEdits =>
  async (request) => {
    const { t, actions } = screen;
    const lines = request.annotations.map(
      ({ target, comment }, index) =>
        `${index + 1}. ${artifactEditTargetLabel(target, locale, t)}${quote(target.text)}: ${comment}`,
    );
    const instruction = t("desktop.workbench.artifactEdits.prompt", { filename: request.file.name });
    const session = selectedSession(screen.state);
    const isInCloud = (session ?? screen.state).executionLocation === "cloud";
    const message = {
      text: buildArtifactEditRequest("", request, instruction, lines.join("\n")),
      // What is marked is the document's.
      userText: request.annotations.map(({ userText }) => userText).join("\n"),
      attachments: isInCloud ? sentAttachment(history, request.file.attachment?.id) : [],
    };
    const requestKey = `edits:${screen.props.projectMemoryScope}:${session?.id}`;
    const id = requestIdOf(requestKey, message);
    let errorMessage: string | undefined;
    const report = (error: unknown) => {
      errorMessage = actions.errorMessage?.(error);
      if (!UNCONFIRMED.has(failureCode(error))) forgetRequestId(requestKey);
    };
    const overrides = isActive(session) ? ({ delivery: "steer" } as const) : {};
    // The marks stay until the host has them, which a crash may have kept from this page.
    const received = await actions.receivedMessages?.(session?.id, [id]);
    if (!received?.includes(id) && !(await send(screen, session, { ...message, id }, overrides, report)))
      return errorMessage ? { errorMessage } : false;
    forgetRequestId(requestKey);
    screen.store.set({ previewOpen: false });
    return true;
  };
