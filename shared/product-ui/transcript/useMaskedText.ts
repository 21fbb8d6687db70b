import { transcriptRedaction } from "@corvane/client-sdk/text/redaction.ts";
import { useTranslate } from "../i18n/useTranslate.ts";

/** Conversations are stored with one mask for secrets; the user reads it in their own language. */
export function useMaskedText(text: string): string {
  const t = useTranslate();
  return text.replaceAll(transcriptRedaction.mask, t("desktop.workbench.transcript.masked"));
}
