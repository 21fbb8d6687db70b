import CircleAlert from "lucide-react/icons/circle-alert";
import type { ReactNode } from "react";
import { errorMessage, type ErrorTexts } from "../../data/errorMessage.ts";
import type { AsyncState } from "../../data/useQuery.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { Button } from "../buttons/Button.tsx";
import { Alert } from "./Alert.tsx";
import { EmptyState } from "./EmptyState.tsx";
import { SkeletonRows } from "./Skeleton.tsx";

export function ErrorState({
  message,
  onRetry,
}: {
  readonly message: string;
  readonly onRetry?: () => void;
}) {
  const t = useTranslate();
  return (
    <EmptyState
      role="alert"
      icon={CircleAlert}
      title={message}
      action={onRetry && <Button onClick={onRetry}>{t("common.retry")}</Button>}
    />
  );
}

/** Fades in late, so that a fast load shows no flash of placeholders. */
export function LoadingState({ children }: { readonly children?: ReactNode }) {
  const t = useTranslate();
  return (
    <div
      role="status"
      aria-busy="true"
      aria-label={t("common.loading")}
      className="animate-fade [animation-delay:120ms]"
    >
      {children ?? <SkeletonRows />}
    </div>
  );
}

interface AsyncViewProps<Data> {
  readonly query: AsyncState<Data>;
  readonly errors?: ErrorTexts;
  /** Placeholders in the final layout; rows by default. */
  readonly skeleton?: ReactNode;
  /** Usually an `EmptyState`. Without it, empty data is passed to `children` too. */
  readonly empty?: ReactNode;
  /** By default an empty array, or an object with empty `items`. */
  readonly isEmpty?: (data: NonNullable<Data>) => boolean;
  readonly children: (data: NonNullable<Data>) => ReactNode;
}

function hasNoItems(data: unknown): boolean {
  const items = Array.isArray(data) ? data : (data as { readonly items?: unknown }).items;
  return Array.isArray(items) && items.length === 0;
}

/** The four states of loaded content. A failed reload keeps the content and says so above it. */
export function AsyncView<Data>({
  query,
  errors,
  skeleton,
  empty,
  isEmpty = hasNoItems,
  children,
}: AsyncViewProps<Data>) {
  const t = useTranslate();
  const { data, error, isPending, isFetching, refetch } = query;
  const message = error === undefined ? undefined : errorMessage(error, errors, t);
  if (data === undefined || data === null) {
    if (message) return <ErrorState message={message} onRetry={refetch} />;
    return isPending ? <LoadingState>{skeleton}</LoadingState> : empty;
  }
  const retry = (
    <Button size="compact" busy={isFetching} onClick={refetch}>
      {t("common.retry")}
    </Button>
  );
  return (
    <>
      {message && (
        <Alert tone="warning" className="mb-3" action={retry}>
          {message}
        </Alert>
      )}
      {empty !== undefined && isEmpty(data) ? empty : children(data)}
    </>
  );
}
