import type { WorkItemFullText } from "@corvane/client-sdk/workItems/records.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { useOrchestrationsScreen } from "../../orchestrations/context.ts";

/** Stands where a text breaks off that is too long for the page. */
export function FullTextNote({ file }: { readonly file: WorkItemFullText }) {
  const t = useTranslate();
  const { FileCards } = useOrchestrationsScreen();
  return (
    <div data-slot="full-text" className="mt-3 grid gap-2">
      <p className="font-semibold">{t("work.detail.textCut", { count: file.missing })}</p>
      <FileCards files={[file]} />
    </div>
  );
}
