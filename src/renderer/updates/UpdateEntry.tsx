import { settingsTabRoute } from "@corvane/client-sdk/productSettings/tabs.ts";
import { useLocale, useTranslate } from "@corvane/product-ui/i18n/useTranslate.ts";
import { ProductDesktopUpdatePopover } from "@corvane/product-ui/updates/ProductDesktopUpdatePopover.tsx";
import { useNavigation } from "../shell/context.ts";
import { productUpdateViewModel } from "./texts.ts";
import { useUpdateAction, useUpdates } from "./useUpdates.ts";

/** In the primary navigation, which every mode of the window shows. */
export function UpdateEntry() {
  const t = useTranslate();
  const locale = useLocale();
  const { navigate } = useNavigation();
  const snapshot = useUpdates().data;
  const action = useUpdateAction({ errorText: () => t("desktop.shell.updateFailed") });
  if (!snapshot || !["available", "downloading", "ready"].includes(snapshot.state.kind)) return undefined;
  return (
    <ProductDesktopUpdatePopover
      busy={action.isPending}
      model={productUpdateViewModel(snapshot, locale, t)}
      onAction={action.mutate}
      onOpenDetails={() => void navigate(settingsTabRoute("updates"))}
    />
  );
}
