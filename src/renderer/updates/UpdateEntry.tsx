/*
 * Shows an update popover in the navigation while there is something to offer. The entry reads the
 * updater's state and decides whether it is worth showing, and the inner component turns that
 * state into texts and actions.
 */
import { settingsTabRoute } from "@corvane/client-sdk/productSettings/tabs.ts";
import { useLocale, useTranslate } from "@corvane/product-ui/i18n/useTranslate.ts";
import { ProductDesktopUpdatePopover } from "@corvane/product-ui/updates/ProductDesktopUpdatePopover.tsx";
import type { DesktopUpdateSnapshot } from "../../shared/updates/types.ts";
import { useNavigation } from "../shell/context.ts";
import { hasFailedDownload, productUpdateViewModel } from "./texts.ts";
import { useUpdateAction, useUpdates } from "./useUpdates.ts";

/**
 * Kept apart from the entry so that the action and the translations are set up only when there is
 * an offer.
 */
function UpdateOffer({ snapshot }: { readonly snapshot: DesktopUpdateSnapshot }) {
  const t = useTranslate();
  const locale = useLocale();
  const { navigate } = useNavigation();
  const action = useUpdateAction({ errorText: () => t("desktop.shell.updateFailed") });
  return (
    <ProductDesktopUpdatePopover
      busy={action.isPending}
      model={productUpdateViewModel(snapshot, locale, t)}
      onAction={action.mutate}
      onOpenDetails={() => void navigate(settingsTabRoute("updates"))}
    />
  );
}

/** In the primary navigation, which every mode of the window shows. */
export function UpdateEntry() {
  // The notices load the state, which keeps it out of the window's start.
  const snapshot = useUpdates({ enabled: false }).data;
  // A failed state counts only if it was the download that failed. Before the state is loaded
  // there is no snapshot, and nothing is offered.
  const isOffered =
    snapshot &&
    (["available", "downloading", "ready"].includes(snapshot.state.kind) ||
      hasFailedDownload(snapshot.state));
  // An undefined or false value renders nothing.
  return isOffered && <UpdateOffer snapshot={snapshot} />;
}
