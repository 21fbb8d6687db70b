import type { KnowledgePassage } from "@corvane/client-sdk/agents/knowledge.ts";
import type { ReactNode } from "react";
import { TextButton } from "../../components/buttons/TextButton.tsx";

interface PassageProps {
  readonly passage: KnowledgePassage;
  /** Before its headings, such as its number or its source. */
  readonly label: string;
  readonly end?: ReactNode;
  /** Makes the label a link, such as to the passage's file. */
  readonly onOpen?: (() => void) | undefined;
  /** In place of its text. */
  readonly children?: ReactNode;
}

export const Passage = ({ passage, label, end, onOpen, children }: PassageProps) => (
  <article className="shrink-0 rounded-lg border border-line px-4 pt-2 pb-3">
    <header className="mb-1 flex min-h-7 items-center gap-2 text-sm text-muted">
      {onOpen ? (
        <TextButton className="max-w-1/2 shrink-0 truncate" onClick={onOpen}>
          {label}
        </TextButton>
      ) : (
        <span className="max-w-1/2 shrink-0 truncate font-medium text-ink">{label}</span>
      )}
      <span className="mr-auto truncate">{passage.headingPath.join(" › ")}</span>
      {end}
    </header>
    {children ?? <p className="wrap-anywhere whitespace-pre-wrap">{passage.content}</p>}
  </article>
);
