/*
 * Shows a picture from the workflow if it is an embedded bitmap of limited length, and a short
 * text if it isn't or can't be displayed.
 */
import type { WorkflowImage } from "@corvane/client-sdk/externalTodos/workflow.ts";
import { useState } from "react";
import { useTranslate } from "../../i18n/useTranslate.ts";

/**
 * Counts characters of the whole data URL. Base64 takes 4 characters for 3 bytes, so this allows
 * pictures of about 2.1 million bytes.
 */
const MAX_LENGTH = 2_800_000;
/**
 * Anchored at the start, so web addresses and SVG data URLs don't match.
 */
const SAFE_PICTURE = /^data:image\/(?:png|jpeg|gif|webp);base64,/;

const isShowable = (dataUrl: string | undefined): dataUrl is string =>
  dataUrl !== undefined && dataUrl.length <= MAX_LENGTH && SAFE_PICTURE.test(dataUrl);

export function WorkflowImageView({ image: { dataUrl, alt } }: { readonly image: WorkflowImage }) {
  const t = useTranslate();
  // Holds the data URL that failed rather than a flag, so another picture gets its own try.
  const [failed, setFailed] = useState<string>();
  if (!isShowable(dataUrl) || failed === dataUrl)
    return <p className="text-sm text-muted">{t("externalTodos.workflowImageUnavailable")}</p>;
  return (
    <img
      src={dataUrl}
      alt={alt}
      loading="lazy"
      decoding="async"
      className="max-h-60 max-w-full rounded-md border border-line object-contain"
      onError={() => setFailed(dataUrl)}
    />
  );
}
