import Check from "lucide-react/icons/check";
import Copy from "lucide-react/icons/copy";
import { useEffect, useState } from "react";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { productToast } from "../feedback/ProductToaster.tsx";
import { copyTextToClipboard } from "../text/copyText.ts";
import { IconButton, type IconButtonProps } from "./IconButton.tsx";

const CONFIRMATION_MS = 1500;

interface CopyButtonProps extends Partial<Omit<IconButtonProps, "icon" | "onClick">> {
  /** A function defers building a long text until the click. */
  readonly text: string | (() => string);
}

export function CopyButton({ text, label, ...rest }: CopyButtonProps) {
  const t = useTranslate();
  const [copied, setCopied] = useState(false);
  useEffect(() => {
    if (!copied) return;
    const timer = setTimeout(() => setCopied(false), CONFIRMATION_MS);
    return () => clearTimeout(timer);
  }, [copied]);

  const copy = async () => {
    try {
      await copyTextToClipboard(typeof text === "string" ? text : text());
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
