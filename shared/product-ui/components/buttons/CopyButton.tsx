/*
 * Copies a text to the clipboard on a click and confirms it in place. The click resolves the text
 * and writes it, and only a finished write sets `copied`, which swaps icon and label until a timer
 * resets it. Any failure on the way, also in building the text or loading the Markdown converter,
 * ends in one error toast.
 */
import Check from "lucide-react/icons/check";
import Copy from "lucide-react/icons/copy";
import { useEffect, useState } from "react";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { productToast } from "../feedback/ProductToaster.tsx";
import { copyFormattedText, copyTextToClipboard } from "../text/copyText.ts";
import { IconButton, type IconButtonProps } from "./IconButton.tsx";

const CONFIRMATION_MS = 1500;

interface CopyButtonProps extends Partial<Omit<IconButtonProps, "icon" | "onClick">> {
  /** A function defers building a long text until the click. */
  readonly text: string | (() => string);
  /** Also copies what the Markdown stands for, so that a spreadsheet gets a table. */
  readonly isMarkdown?: boolean | undefined;
}

export function CopyButton({ text, isMarkdown, label, ...rest }: CopyButtonProps) {
  const t = useTranslate();
  const [copied, setCopied] = useState(false);
  // Copying again while the confirmation shows sets the same state, so this effect doesn't rerun
  // and the first timer still ends it after 1500 ms. The cleanup stops the timer when the button
  // unmounts.
  useEffect(() => {
    if (!copied) return;
    const timer = setTimeout(() => setCopied(false), CONFIRMATION_MS);
    return () => clearTimeout(timer);
  }, [copied]);

  const copy = async () => {
    try {
      const given = typeof text === "string" ? text : text();
      if (isMarkdown) {
        // Loaded on the first Markdown copy, so that pages with plain copy buttons don't pay for
        // the converter.
        const { copiedMarkdown, copiedText } =
          await import("@corvane/client-sdk/structuredViews/markdownHtml.ts");
        await copyFormattedText(copiedText(given), copiedMarkdown(given));
      } else await copyTextToClipboard(given);
      setCopied(true);
    } catch {
      productToast.error(t("common.copyFailed"));
    }
  };
  return (
    <IconButton
      size="compact"
      icon={copied ? Check : Copy}
      label={copied ? t("common.copied") : (label ?? t("common.copy"))}
      onClick={() => void copy()}
      {...rest}
    />
  );
}
