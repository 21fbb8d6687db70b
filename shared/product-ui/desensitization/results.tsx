import { TextButton } from "../components/buttons/TextButton.tsx";
import { Spinner } from "../components/feedback/Spinner.tsx";
import { useQuery } from "../data/useQuery.ts";
import { useTranslate } from "../i18n/useTranslate.ts";

export interface DesensitizationResultQuery {
  readonly section: string;
  readonly fileId?: string;
  readonly replacementId?: string;
  readonly page?: number;
  readonly pageSize?: number;
}

interface ResultPage {
  readonly items: readonly unknown[];
  readonly total: number;
}

const NO_RESULTS: ResultPage = { items: [], total: 0 };

interface ResultSource {
  readonly controller: {
    readonly fileResults?: (
      workspaceId: string,
      jobId: string,
      query: DesensitizationResultQuery,
    ) => Promise<ResultPage>;
  };
  readonly workspaceId: string;
  readonly job: { readonly id: string };
}

export function useDesensitizationResults(
  { controller, workspaceId, job }: ResultSource,
  query: DesensitizationResultQuery,
  enabled = true,
) {
  const asks = enabled && controller.fileResults !== undefined;
  const { data, error, isFetching, refetch } = useQuery({
    key: ["desensitization", "results", job.id, query],
    load: async () => controller.fileResults?.(workspaceId, job.id, query),
    enabled: asks,
  });
  return {
    data: asks ? data : NO_RESULTS,
    failed: asks && error !== undefined && !isFetching,
    retry: refetch,
  };
}

export function DesensitizationResultStatus({
  failed,
  retry,
}: {
  readonly failed: boolean;
  readonly retry: () => void;
}) {
  const t = useTranslate();
  return (
    <p role="status" className="flex items-center gap-2 text-sm text-muted">
      {!failed && <Spinner />}
      {t(`desensitization.result.${failed ? "loadFailed" : "loading"}`)}
      {failed && <TextButton onClick={retry}>{t("desensitization.result.retry")}</TextButton>}
    </p>
  );
}
