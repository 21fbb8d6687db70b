/*
 * Tells the reader that a file can't be displayed and, where possible, offers to open it outside
 * the preview. Viewers fall back on it when a file can't be read or converted.
 */
import FileQuestion from "lucide-react/icons/file-question-mark";
import { Button } from "../../components/buttons/Button.tsx";
import { EmptyState } from "../../components/feedback/EmptyState.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { useResourceReport, useResources } from "../resourceScope.tsx";
import type { ViewerProps } from "./types.ts";

export function NoPreview({ file }: Pick<ViewerProps, "file">) {
  const t = useTranslate();
  const report = useResourceReport();
  const { actions, directory } = useResources();
  const { openResource } = actions;
  // Needs both a directory and an `openResource` action. Without either, the message stands alone.
  const action = directory && openResource && (
    <Button onClick={() => report(openResource(directory, file.path, file.attachment))}>
      {t("desktop.workbench.preview.openExternally")}
    </Button>
  );
  return (
    <EmptyState icon={FileQuestion} title={t("desktop.workbench.preview.unsupported")} action={action} />
  );
}
