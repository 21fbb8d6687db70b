import { ProductFileTypeIcon } from "../../../components/files/ProductFileTypeIcon.tsx";
import { useQuery } from "../../../data/useQuery.ts";
import { useTranslate } from "../../../i18n/useTranslate.ts";
import { useOrchestrationsScreen } from "../../context.ts";
import { filesOfExecution } from "./outputFiles.ts";

/** What an agent has changed on its way, beside the files that it has handed over. */
export function ChangedFiles({ attemptId }: { readonly attemptId: string }) {
  const t = useTranslate();
  const { executions } = useOrchestrationsScreen();
  const detail = useQuery({ key: ["runs", "detail", attemptId], load: () => executions.detail(attemptId) });
  const files = filesOfExecution(detail.data?.messages ?? []);
  if (files.length === 0) return undefined;
  return (
    <details>
      <summary className="cursor-pointer text-sm text-muted">
        {t("orchestration.run.changedFiles", { count: files.length })}
      </summary>
      <ul className="mt-1">
        {files.map(({ id, path, change }) => (
          <li key={id} className="flex h-8 items-center gap-2">
            <ProductFileTypeIcon filename={path} />
            <span className="min-w-0 grow truncate" title={path}>
              {path}
            </span>
            <span className="text-sm text-muted">{t(`orchestration.run.fileChange.${change}`)}</span>
          </li>
        ))}
      </ul>
    </details>
  );
}
