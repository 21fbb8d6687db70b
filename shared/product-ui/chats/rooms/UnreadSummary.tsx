/*
 * Has the unread messages of a room summed up on request and shows the result in a popover. A
 * click reads them from the timeline, turns them into plain texts with their context, and sends
 * these to the API in parts, one after the other. The answers are joined as Markdown, with a note
 * when older messages were left out. The text is kept in state, so later clicks just open and
 * close the popover.
 */
import { partNote } from "@corvane/client-sdk/text/shorten.ts";
import Sparkles from "lucide-react/icons/sparkles";
import { useState } from "react";
import { productToast } from "../../components/feedback/ProductToaster.tsx";
import { Button } from "../../components/buttons/Button.tsx";
import { Popover, PopoverContent, PopoverTrigger } from "../../components/overlays/Popover.tsx";
import { useMutation } from "../../data/useMutation.ts";
import { useLocale, useTranslate } from "../../i18n/useTranslate.ts";
import { AgentMarkdown } from "../../transcript/AgentMarkdown.tsx";
import { readableText } from "../messages/content.ts";
import { quotedText } from "../messages/MessageRow.tsx";
import { useRoomsScreen } from "./screen.ts";
import type { RoomTimeline } from "./useRoomTimeline.ts";

/** Who has missed more than that reads of the latest. */
const MAX_MESSAGES = 1000;
/** At once. */
const MAX_SUMMED_UP = 100;

/** "Sum up" beside the count of unread messages. */
export function UnreadSummary({ timeline }: { readonly timeline: RoomTimeline }) {
  const [t, locale] = [useTranslate(), useLocale()];
  const { api } = useRoomsScreen();
  const [summary, setSummary] = useState<string>();
  const [isOpen, setOpen] = useState(false);
  const summarize = useMutation(
    async () => {
      // Taken before the messages are read, for the sequence at which the unread ones begin. It is
      // compared below with the first message that was read.
      const { unread } = timeline.getSnapshot();
      const messages = await timeline.readUnread(MAX_MESSAGES);
      const texts = messages
        .filter(({ senderType }) => senderType !== "SYSTEM")
        .flatMap(
          ({ senderName, content, mentions, attachments, createdAt, writtenAt, quoted, forwardedFrom }) => {
            // Files count by their names, so a message that is nothing but an attachment still has
            // something to say.
            const said = [readableText(content, mentions, t), ...attachments.map(({ fileName }) => fileName)]
              .filter(Boolean)
              .join("\n");
            // A message with neither words nor files is dropped, even if it quotes another.
            if (said === "") return [];
            // "Yes, this one" is about that, whatever was said in between.
            const lead = [
              quoted && `> ${quotedText(quoted, t)}`,
              forwardedFrom !== undefined && t("groupChat.message.forwardedFrom", { name: forwardedFrom }),
            ].filter(Boolean);
            return { senderName, content: [...lead, said].join("\n"), createdAt: writtenAt ?? createdAt };
          },
        );
      const parts: string[] = [];
      // Each splice takes the next texts off the front, so 230 texts go as 100, 100 and 30. The
      // body runs before the check, so the API is called once even when no text is left.
      do parts.push(await api.summarizeUnread(locale, texts.splice(0, MAX_SUMMED_UP)));
      while (texts.length > 0);
      // The count of unread messages ends at a thousand, too.
      const missing =
        unread && messages.length >= MAX_MESSAGES ? (messages[0]?.sequence ?? 0) - unread.firstSequence : 0;
      // If unread messages begin at 21 and the 1,000 that were read begin at 321, then 300 are
      // missing and the note says 1,000 of 1,300. System messages count here, though they were not
      // summed up.
      return [
        ...parts,
        ...(missing > 0
          ? [partNote(messages.length, messages.length + missing, "messages", { locale })]
          : []),
      ].join("\n\n");
    },
    {
      errors: { fallback: "groupChat.unreadSummary.failed" },
      onSuccess(text) {
        setSummary(text);
        setOpen(true);
        productToast.success(t("groupChat.unreadSummary.generated"));
      },
    },
  );
  return (
    <Popover open={isOpen} onOpenChange={setOpen}>
      <PopoverTrigger>
        <Button
          tone="ghost"
          size="compact"
          icon={Sparkles}
          busy={summarize.isPending}
          className="-mx-2.5 -my-1 text-accent-ink"
          onClick={(event) => {
            // Without a summary the click starts the work instead, and success opens the popover.
            // A failure leaves the summary undefined, so the next click tries again.
            if (summary !== undefined) return;
            event.preventDefault();
            summarize.mutate();
          }}
        >
          {t("groupChat.unreadSummary.action")}
        </Button>
      </PopoverTrigger>
      <PopoverContent
        align="center"
        aria-label={t("groupChat.unreadSummary.action")}
        className="max-h-96 w-120 max-w-[90vw] overflow-y-auto p-4 text-ink"
      >
        <AgentMarkdown text={summary ?? ""} readOnly />
      </PopoverContent>
    </Popover>
  );
}
