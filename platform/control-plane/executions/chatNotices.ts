import type { Locale } from "@corvane/localization/locales.ts";
import { textExcerpt } from "@corvane/client-sdk/text/excerpt.ts";
import type { ControlPlane } from "../module.ts";
import { notifier } from "../notifications/services.ts";
import { COMPUTER_NOTES, type WaitingNotice } from "./services.ts";
import { REQUESTS } from "./waitingNotices.ts";

const MAX_ASKED_LENGTH = 500;

interface ChatNotice extends WaitingNotice {
  readonly workspaceId: string;
  readonly requesterId: string;
  readonly agent: string;
  /** The chat's name, or what was asked there. */
  readonly subject: string;
  readonly target: { readonly type: "GROUP_CHAT" | "DIRECT_CHAT"; readonly id: string };
  readonly locale?: Locale | undefined;
}

/** An agent waits in a chat, or has failed. */
export function notifyInChat(plane: ControlPlane, notice: ChatNotice): void {
  const { workspaceId, requesterId, agent, subject, target, about, body = "", key, locale } = notice;
  // A step stands as it would be taken.
  const note = COMPUTER_NOTES.get(about);
  const isPlain = about === "approval" || note !== undefined;
  const asked = (isPlain ? body : textExcerpt(body, "markdown")).slice(0, MAX_ASKED_LENGTH).toWellFormed();
  plane.service(notifier).notify({
    workspaceId,
    recipientIds: [requesterId],
    kind: "EXECUTION",
    source: "CHAT",
    title: (translate) =>
      translate(`workItems.notifications.${about}`, { name: agent, item: subject, computer: body }),
    body: note ? (translate) => translate(note) : asked,
    ...(locale && { fallbackLocale: locale }),
    target,
    // Desktops tell of it as of the chat's messages, but nothing is written there while it waits for a computer.
    context: { type: "CHAT", desktopEligible: note !== undefined },
    key,
    asks: REQUESTS[about],
  });
}
