/*
 * Renders one message as a focusable article, with data attributes by which other code can find
 * it, and wraps it in a row when it has actions.
 */
import type { ReactNode } from "react";
import { cn } from "../../components/cn.ts";

interface LiveMessageProps {
  readonly role: "user" | "assistant";
  readonly sequence?: number | undefined;
  /** What the companion has said of its own accord. */
  readonly proactiveMessageId?: string | undefined;
  readonly attachmentOnly?: boolean | undefined;
  readonly actions?: ReactNode;
  readonly children: ReactNode;
}

/** One message of the companion's conversation. Code can put the focus on it. */
export function TodayHomeLiveMessage({
  role,
  sequence,
  proactiveMessageId,
  attachmentOnly,
  actions,
  children,
}: LiveMessageProps) {
  const isUser = role === "user";
  // React leaves out data attributes that are undefined but writes false as text. That is why a
  // false attachmentOnly is turned into undefined: a selector for the mere attribute would match
  // otherwise.
  const message = (
    <article
      tabIndex={-1}
      data-slot={isUser ? "user-message" : "companion-message"}
      data-message-sequence={sequence}
      data-proactive-message-id={proactiveMessageId}
      data-attachment-only={attachmentOnly || undefined}
      className={cn("max-w-full", isUser && "rounded-xl bg-fill px-3.5 py-2")}
    >
      {children}
    </article>
  );
  // Without actions there is no row around the article, and so no data-row-sequence either.
  if (!actions) return message;
  return (
    <div
      data-row-sequence={sequence}
      className={cn("flex w-full flex-col gap-1", isUser ? "items-end" : "items-start")}
    >
      {message}
      <footer className="flex gap-1">{actions}</footer>
    </div>
  );
}
