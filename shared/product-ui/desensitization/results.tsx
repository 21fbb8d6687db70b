/*
 * Loads one query of a job's results and shows the loading or failed state of such a load. The
 * hook returns data, failed and retry; the status component takes the last two.
 */
import type {
  DesensitizationResultPage,
  DesensitizationResultQuery,
} from "@corvane/client-sdk/desensitization/results.ts";
import { TextButton } from "../components/buttons/TextButton.tsx";
import { Spinner } from "../components/feedback/Spinner.tsx";
import { useQuery } from "../data/useQuery.ts";
import { useTranslate } from "../i18n/useTranslate.ts";

const NO_RESULTS: DesensitizationResultPage = {
  total: 0,
  page: 1,
  pageSize: 0,
  files: [],
  replacements: [],
  checks: [],
  locations: [],
};

interface ResultSource {
  readonly controller: {
    readonly fileResults?: (
      jobId: string,
      query: DesensitizationResultQuery,
    ) => Promise<DesensitizationResultPage>;
  };
  readonly job: { readonly id: string };
}

export function useDesensitizationResults(
  { controller, job }: ResultSource,
  query: DesensitizationResultQuery,
  enabled = true,
) {
  // A controller without fileResults has nothing to ask, so callers get the empty page at once.
  const asks = enabled && controller.fileResults !== undefined;
  const { data, error, isFetching, refetch } = useQuery({
    key: ["desensitization", "results", job.id, query],
    load: async () => controller.fileResults?.(job.id, query),
    enabled: asks,
    keepPrevious: true,
  });
  // When a request is due, data is undefined until the first answer; NO_RESULTS stands only for no
  // request. During a retry isFetching turns failed off, so the status line goes back from the
  // retry button to the spinner.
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
