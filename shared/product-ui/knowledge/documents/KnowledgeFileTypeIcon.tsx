/*
 * Shows a file's type as an icon with a tooltip; the uppercased extension is also the accessible
 * name, since the span stands as an image.
 */
import type { ComponentProps } from "react";
import { ProductFileTypeIcon } from "../../components/files/ProductFileTypeIcon.tsx";
import { Tooltip } from "../../components/overlays/Tooltip.tsx";
import { cn } from "../../components/cn.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";

/** Titles stand without their extension, so the icon tells it. */
export function KnowledgeFileTypeIcon({
  filename,
  className,
  ...icon
}: ComponentProps<typeof ProductFileTypeIcon>) {
  const t = useTranslate();
  // "report.final.pdf" gives "PDF", as only what follows the last dot counts; "README" and
  // "notes." have no match and get the translated text for an unknown type.
  const type = /\.([^.]+)$/.exec(filename)?.[1]?.toUpperCase() ?? t("knowledgeCenter.fileUnknownType");
  return (
    <Tooltip content={t("knowledgeCenter.compareFileType", { type })}>
      <span role="img" aria-label={type} className={cn("shrink-0", className)}>
        <ProductFileTypeIcon filename={filename} {...icon} />
      </span>
    </Tooltip>
  );
}
