/*
 * Draws the updates tab of the settings from the shared updater snapshot and sends changes back in
 * two ways. An update step goes through useUpdateAction, which stores the resulting state before
 * the callback here turns some of its kinds into toasts. A change of preferences goes through
 * updates.configure, whose answer replaces the whole snapshot. While either is pending the page is
 * marked busy.
 */
import { THIRD_PARTY_NOTICES } from "@corvane/client-sdk/updates/notices.ts";
import { productToast } from "@corvane/product-ui/components/feedback/ProductToaster.tsx";
import { useMutation } from "@corvane/product-ui/data/useMutation.ts";
import { useLocale, useTranslate } from "@corvane/product-ui/i18n/useTranslate.ts";
import {
  ProductSettingsPanel,
  SettingsLoadState,
} from "@corvane/product-ui/productSettings/ProductSettingsPanel.tsx";
import {
  ProductDesktopUpdatePage,
  type AutomaticUpdateFlags,
} from "@corvane/product-ui/updates/ProductDesktopUpdatePage.tsx";
import { useBridge } from "../data/pageContext.ts";
import { productUpdateViewModel, updateErrorText, updateFailureText } from "./texts.ts";
import { showUpdateFailure, useUpdateAction, useUpdates } from "./useUpdates.ts";

/** The build puts it beside the pages. */
const loadNotices = async () => (await fetch(`./${THIRD_PARTY_NOTICES}`)).text();

export function UpdatesSection() {
  const t = useTranslate();
  const locale = useLocale();
  const { updates } = useBridge();
  const query = useUpdates();
  const action = useUpdateAction({
    errorText: updateErrorText,
    onState(state) {
      // A step can end badly in two ways: it resolves with a failed state, which is handled here,
      // or it rejects, and then errorText words it instead.
      if (state.kind === "failed") showUpdateFailure(updateFailureText(state.reason, t));
      if (state.kind === "up-to-date") productToast.success(t("desktop.settings.upToDate"));
      if (state.kind === "available") {
        productToast.success(t("desktop.settings.versionFound", { version: state.version }));
      }
    },
  });
  // The flags go out together with the fixed channel. Only a success reaches query.setData, so
  // after a refusal the switches still show the values of the last snapshot.
  const configure = useMutation(
    (flags: AutomaticUpdateFlags) => updates.configure({ ...flags, channel: "stable" }),
    {
      errors: updateErrorText,
      successMessage: t("desktop.settings.updatePreferencesSaved"),
      onSuccess: query.setData,
    },
  );
  return (
    <ProductSettingsPanel title={t("desktop.settings.updateTab")}>
      <SettingsLoadState query={query} fallback="desktop.settings.updateLoadFailed">
        {(snapshot) => (
          <ProductDesktopUpdatePage
            busy={action.isPending || configure.isPending}
            model={productUpdateViewModel(snapshot, locale, t)}
            onAction={action.mutate}
            onConfigure={configure.mutate}
            loadNotices={loadNotices}
          />
        )}
      </SettingsLoadState>
    </ProductSettingsPanel>
  );
}
