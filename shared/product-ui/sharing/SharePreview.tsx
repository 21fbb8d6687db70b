/*
 * Renders share messages as a read-only conversation, a page at a time. User messages become plain
 * text in a bubble on the right, while all others get the brand icon, an optional list of work
 * steps and Markdown. Attachments appear by name only. The brand and process parts are exported
 * for use elsewhere.
 */
import type { ConversationShareMessage, ConversationShareStep } from "@corvane/client-sdk/sharing/types.ts";
import Dot from "lucide-react/icons/dot";
import ListChecks from "lucide-react/icons/list-checks";
import Paperclip from "lucide-react/icons/paperclip";
import TriangleAlert from "lucide-react/icons/triangle-alert";
import { useState } from "react";
import darkLogo from "../brand/corvane-logo-dark.svg?inline";
import lightLogo from "../brand/corvane-logo-light.svg?inline";
import { Button } from "../components/buttons/Button.tsx";
import { Badge } from "../components/feedback/Badge.tsx";
import { DecidedTextContext, useVisibleText } from "../components/text/decidedText.ts";
import { useTranslate } from "../i18n/useTranslate.ts";
import { ActivityRow, OutputBox } from "../transcript/activity/ActivityRow.tsx";
import { AgentMarkdown } from "../transcript/AgentMarkdown.tsx";

/**
 * Both the initial number of messages and the step by which it grows.
 */
const MESSAGES_PER_PAGE = 20;

export function ConversationShareBrand({ iconOnly = false }: { readonly iconOnly?: boolean }) {
  // As an icon the brand is mere decoration, so it gets an empty alt text and is hidden from
  // assistive technology.
  const alt = iconOnly ? "" : "Corvane";
  // Both logos are in the markup, and the `dark:` classes decide which one is displayed.
  return (
    <span
      aria-hidden={iconOnly || undefined}
      className={`${iconOnly ? "conversation-share-avatar" : "conversation-share-brand"} flex shrink-0 items-center gap-2 self-start`}
    >
      <img src={lightLogo} alt={alt} className="conversation-share-logo-light size-5 dark:hidden" />
      <img src={darkLogo} alt={alt} className="conversation-share-logo-dark hidden size-5 dark:block" />
      {!iconOnly && <strong>Corvane</strong>}
    </span>
  );
}

export function ConversationShareProcess({
  process,
}: {
  readonly process: readonly ConversationShareStep[];
}) {
  const t = useTranslate();
  // Each step is a row that may hold its input and output in one box. `filter(Boolean)` drops a
  // missing part, so an input without output gets no trailing blank lines.
  return (
    <div className="conversation-share-process -mt-1">
      <ActivityRow icon={ListChecks} label={t("conversationShare.processTitle")}>
        <div className="conversation-share-process-content local-workbench-agent-flow">
          {process.map(({ label, failed, input, output }, index) => (
            <ActivityRow key={index} icon={failed ? TriangleAlert : Dot} label={label}>
              {(input ?? output) && <OutputBox>{[input, output].filter(Boolean).join("\n\n")}</OutputBox>}
            </ActivityRow>
          ))}
        </div>
      </ActivityRow>
    </div>
  );
}

function SharedMessage({ role, text, attachments, process }: ConversationShareMessage) {
  // Called before the branch on `role`, because hooks must run in the same order on every render.
  // Only the user's bubble shows the result; AgentMarkdown receives the original text.
  const visible = useVisibleText(text);
  const files = attachments.map(({ name }, index) => (
    <Badge key={index} icon={Paperclip} className="mt-1 mr-1">
      {name}
    </Badge>
  ));
  if (role === "user") {
    return (
      <div className="ml-auto max-w-[85%] text-right">
        <p className="rounded-xl bg-fill px-3 py-1.5 text-left whitespace-pre-wrap">{visible}</p>
        {files}
      </div>
    );
  }
  return (
    <div className="flex gap-2.5">
      <ConversationShareBrand iconOnly />
      <div className="min-w-0 grow">
        {process && <ConversationShareProcess process={process} />}
        <AgentMarkdown readOnly text={text} />
        {files}
      </div>
    </div>
  );
}

/** Exactly what will be published. */
export function SharePreview({ messages }: { readonly messages: readonly ConversationShareMessage[] }) {
  const t = useTranslate();
  // Limits the display only; ShareDialog still publishes every message. With 45 messages, 20 are
  // shown, then 40, then all 45, and the button goes because 45 is not above 60.
  const [limit, setLimit] = useState(MESSAGES_PER_PAGE);
  return (
    <div className="flex flex-col gap-3 text-sm">
      <DecidedTextContext value>
        {messages.slice(0, limit).map((message, index) => (
          <SharedMessage key={index} {...message} />
        ))}
      </DecidedTextContext>
      {messages.length > limit && (
        <Button tone="ghost" size="compact" onClick={() => setLimit(limit + MESSAGES_PER_PAGE)}>
          {t("common.loadMore")}
        </Button>
      )}
    </div>
  );
}
