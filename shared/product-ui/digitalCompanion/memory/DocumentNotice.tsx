/*
 * Warns about documents that are still waiting or can't be read, and lets the user retry the
 * waiting ones. The retry works through them request by request, then invalidates the memory
 * queries and announces the update.
 */
import { parseMemorySourceSyncState } from "@corvane/client-sdk/digitalCompanion/memoryResponses.ts";
import { Alert } from "../../components/feedback/Alert.tsx";
import { Button } from "../../components/buttons/Button.tsx";
import { useMutation } from "../../data/useMutation.ts";
import { useQuery } from "../../data/useQuery.ts";
import { useLocale, useTranslate } from "../../i18n/useTranslate.ts";
import { announceMemoryUpdate, MEMORY_KEY, useMemorySource } from "./memoryPort.ts";

/** Documents that the companion could not learn from yet. */
export function DocumentNotice() {
  const t = useTranslate();
  const locale = useLocale();
  const { key, request } = useMemorySource();
  const { data } = useQuery({
    key: [...MEMORY_KEY, "documents", key],
    load: async () => parseMemorySourceSyncState(await request({ operation: "source-sync-state", locale })),
  });
  const advance = useMutation(
    async (version: string) => {
      // The first request uses the version on display, each later one that of the answer before.
      // If the answers count 2, 1 and 0 waiting documents, it stops at 0; if they count 2 and 2,
      // it stops after the second, as nothing moved. Without that comparison a document that keeps
      // failing would loop forever.
      let state = parseMemorySourceSyncState(
        await request({ operation: "source-sync-advance", locale, version }),
      );
      // One document a request; one that fails again ends the attempt.
      for (let before = Infinity; state.pendingSourceCount > 0 && state.pendingSourceCount < before;) {
        before = state.pendingSourceCount;
        state = parseMemorySourceSyncState(
          await request({ operation: "source-sync-advance", locale, version: state.version }),
        );
      }
    },
    {
      invalidates: [MEMORY_KEY],
      errors: { fallback: "memoryHub.documentFailed" },
      onSuccess: announceMemoryUpdate,
    },
  );
  // Shows nothing before the data is there, while learning is off, or when both counts are zero.
  // With unsupported documents alone the notice appears without a retry button.
  if (!data?.learningEnabled || data.pendingSourceCount + data.unsupportedSourceCount === 0) return undefined;
  const { pendingSourceCount: waiting, unsupportedSourceCount: unsupported, version } = data;
  return (
    <Alert
      tone="warning"
      className="mt-3"
      action={
        waiting > 0 && (
          <Button size="compact" busy={advance.isPending} onClick={() => advance.mutate(version)}>
            {t("common.retry")}
          </Button>
        )
      }
    >
      {waiting > 0 && <p>{t("memoryHub.documentsWaiting", { count: waiting })}</p>}
      {unsupported > 0 && <p>{t("memoryHub.documentsUnsupported", { count: unsupported })}</p>}
    </Alert>
  );
}
