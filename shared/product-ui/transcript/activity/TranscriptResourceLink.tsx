/*
 * Shows a path as a small icon and name, clickable when it is a file and an opener is available.
 * Folders, and paths shown where no opener exists, get the same content as plain text, with the
 * full path as the tooltip in both forms.
 */
import { resourceDisplayName } from "@corvane/client-sdk/toolCalls/labels.ts";
import Folder from "lucide-react/icons/folder";
import { Button } from "../../components/buttons/Button.tsx";
import { ProductFileTypeIcon } from "../../components/files/ProductFileTypeIcon.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { useFileOpener } from "../../preview/resourceScope.tsx";

export function TranscriptResourceLink({ path }: { readonly path: string }) {
  const t = useTranslate();
  const open = useFileOpener();
  const name = resourceDisplayName(path, t);
  // Judged by spelling alone: "src/", "src\" and "." count as folders, while "src" is treated as a
  // file.
  const isFolder = /[\\/]$/.test(path) || path === ".";
  const content = (
    <>
      {isFolder ? (
        <Folder aria-hidden="true" size={14} className="shrink-0 text-muted" />
      ) : (
        <ProductFileTypeIcon filename={name} size={14} />
      )}
      <span className="truncate">{name}</span>
    </>
  );
  const className =
    "local-workbench-resource-link inline-flex min-h-6 max-w-full items-center gap-1.5 px-1.5 text-sm font-normal";
  if (!open || isFolder) {
    return (
      <span title={path} className={className}>
        {content}
      </span>
    );
  }
  return (
    <Button
      tone="ghost"
      size="compact"
      title={path}
      aria-label={t("desktop.workbench.transcript.toolResult.open", { name })}
      className={className}
      onClick={() => open({ path })}
    >
      {content}
    </Button>
  );
}
