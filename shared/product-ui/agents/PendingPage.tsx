/*
 * Shows a page frame with either placeholders or an error that can be retried, depending on
 * `error`. Only undefined means loading, so an empty message still brings up the error state.
 */
import { ErrorState, LoadingState } from "../components/feedback/AsyncView.tsx";
import { Skeleton } from "../components/feedback/Skeleton.tsx";
import { Page, PageBody, PageHeader } from "../components/layout/Page.tsx";

interface PendingPageProps {
  readonly error: string | undefined;
  readonly onRetry: (() => void) | undefined;
  readonly onBack: () => void;
}

/** A detail page that is loading, or could not be loaded. */
export const PendingPage = ({ error, onRetry, onBack }: PendingPageProps) => (
  <Page>
    <PageHeader title={error === undefined && <Skeleton className="h-5 w-48" />} onBack={onBack} />
    <PageBody>
      {error === undefined ? <LoadingState /> : <ErrorState message={error} onRetry={onRetry} />}
    </PageBody>
  </Page>
);
