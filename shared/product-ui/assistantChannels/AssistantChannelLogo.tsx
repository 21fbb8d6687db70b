/*
 * Draws a provider's icon in white on its own colour; it is hidden from assistive technology, so
 * the provider's name has to stand in text beside it.
 */
import type { AssistantChannelProvider } from "@corvane/client-sdk/assistantChannels/channels.ts";
import MessageCircle from "lucide-react/icons/message-circle";
import MessagesSquare from "lucide-react/icons/messages-square";
import Send from "lucide-react/icons/send";
import { cn } from "../components/cn.ts";

/**
 * Needs an entry for each provider that can be passed in: the lookup has no fallback, and
 * destructuring a missing entry would throw while rendering.
 */
const MARKS = {
  WECOM: { Mark: MessagesSquare, colour: "#2b6de5" },
  WEIXIN: { Mark: MessageCircle, colour: "#0a9f4d" },
  FEISHU: { Mark: Send, colour: "#0f8f9c" },
};

interface AssistantChannelLogoProps {
  readonly provider: AssistantChannelProvider;
  readonly className?: string;
}

export function AssistantChannelLogo({ provider, className }: AssistantChannelLogoProps) {
  const { Mark, colour } = MARKS[provider];
  return (
    <span
      aria-hidden="true"
      data-brand={provider}
      className={cn("grid size-9 shrink-0 place-items-center rounded-lg", className)}
      style={{ backgroundColor: colour, color: "#fff" }}
    >
      <Mark className="size-5" />
    </span>
  );
}
