import type { TextKind } from "@corvane/client-sdk/text/textKind.ts";
import { LiteralText } from "../components/text/LiteralText.tsx";
import { AgentMarkdown } from "./AgentMarkdown.tsx";

interface ReadTextProps {
  readonly text: string;
  readonly kind: TextKind;
  readonly className?: string;
}

/** A text that people only read, whoever has written it. */
export const ReadText = ({ kind, ...text }: ReadTextProps) =>
  kind === "markdown" ? <AgentMarkdown readOnly {...text} /> : <LiteralText {...text} />;
