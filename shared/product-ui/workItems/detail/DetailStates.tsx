/*
 * Shows the detail when there is no item to show, and the drawer that a related item opens in. The
 * loading and error views take the same frame callbacks as the loaded page and put them into the
 * same bar, so a viewer can go back or close in these states too. The drawer adds no bar, as its
 * content brings one. The column grid is shared with the loaded page, so the placeholders stand
 * where the real columns will.
 */
import SearchX from "lucide-react/icons/search-x";
import * as DialogPrimitive from "radix-ui/dialog";
import type { ReactNode } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { cn } from "../../components/cn.ts";
import { ErrorState, LoadingState } from "../../components/feedback/AsyncView.tsx";
import { EmptyState } from "../../components/feedback/EmptyState.tsx";
import { Skeleton, SkeletonRows } from "../../components/feedback/Skeleton.tsx";
import { keepOpenWhileComposing } from "../../components/forms/composition.ts";
import { Page } from "../../components/layout/Page.tsx";
import { Dialog, dialogOverlayClass, dialogSurfaceClass } from "../../components/overlays/Dialog.tsx";
import { useReturnFocus } from "../../components/overlays/useReturnFocus.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { HeaderBar, type FrameActions } from "./HeaderBar.tsx";
import { TabOverlay } from "../../components/overlays/TabOverlay.tsx";

export const DETAIL_GRID =
  "mx-auto grid w-full max-w-276 grid-cols-1 gap-x-10 px-5 @4xl:grid-cols-[minmax(0,1fr)_16rem] @4xl:px-8";

export const ProductWorkItemDetailLoading = (frame: FrameActions) => (
  <Page className="@container">
    <HeaderBar {...frame} />
    <LoadingState>
      <div className={cn(DETAIL_GRID, "pt-7")}>
        <div className="grid content-start gap-3">
          <Skeleton className="mb-3 h-6 w-3/5" />
          <Skeleton className="w-4/5" />
          <Skeleton className="w-1/2" />
        </div>
        <div>
          <SkeletonRows className="h-8" />
        </div>
      </div>
    </LoadingState>
  </Page>
);

interface DetailErrorProps extends FrameActions {
  readonly message: string;
  /** The item is gone or hidden, so trying again is pointless. */
  readonly unavailable: boolean;
  /**
   * Used only while `unavailable` is false; `onLeave` counts only when it is true.
   */
  readonly onRetry?: () => void;
  /** Leads to a list, where no list stands beside the detail. */
  readonly onLeave?: (() => void) | undefined;
  /**
   * Stands below the message in both cases.
   */
  readonly children?: ReactNode;
}

export function ProductWorkItemDetailError({
  message,
  unavailable,
  onRetry,
  onLeave,
  children,
  ...frame
}: DetailErrorProps) {
  const t = useTranslate();
  // `onOpenPage` is set after the spread so that it wins over the one in `frame`: an item that
  // could not be shown gets no button to open it as a page.
  return (
    <Page>
      <HeaderBar {...frame} onOpenPage={undefined} />
      {unavailable ? (
        <EmptyState
          role="alert"
          icon={SearchX}
          title={message}
          action={onLeave && <Button onClick={onLeave}>{t("nav.myWork")}</Button>}
        />
      ) : (
        <ErrorState message={message} onRetry={onRetry} />
      )}
      {children && <div className="shrink-0 px-5 pb-5">{children}</div>}
    </Page>
  );
}

/** A related item over the page. Its detail brings its own bar and close button. */
export function ProductWorkItemDetailDrawer({
  onClose,
  children,
}: {
  /**
   * The dialog is always rendered open, so this has to make the caller unmount the drawer. Without
   * that it stays.
   */
  readonly onClose: () => void;
  readonly children: ReactNode;
}) {
  const t = useTranslate();
  return (
    <Dialog open onOpenChange={onClose}>
      <TabOverlay>
        <DialogPrimitive.Portal>
          <DialogPrimitive.Overlay className={dialogOverlayClass} />
          <DialogPrimitive.Content
            aria-describedby={undefined}
            className={cn(
              dialogSurfaceClass,
              "mr-0 h-full max-h-none max-w-180 rounded-none border-y-0 border-r-0 bg-surface animate-slide-in",
            )}
            onCloseAutoFocus={useReturnFocus()}
            onEscapeKeyDown={(event) => {
              // Radix closes the dialog on Escape unless the event's default is prevented.
              // `EditableText` marks its editor with `data-editing`, so an Escape pressed in there
              // leaves the drawer open.
              keepOpenWhileComposing(event);
              // There it ends the edit.
              if ((event.target as Element).closest("[data-editing]")) event.preventDefault();
            }}
          >
            <DialogPrimitive.Title className="sr-only">{t("work.detail.related")}</DialogPrimitive.Title>
            {children}
          </DialogPrimitive.Content>
        </DialogPrimitive.Portal>
      </TabOverlay>
    </Dialog>
  );
}
