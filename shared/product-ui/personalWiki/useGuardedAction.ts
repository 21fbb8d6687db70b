import { useCallback } from "react";
import { productToast } from "../components/feedback/ProductToaster.tsx";
import { useTranslate } from "../i18n/useTranslate.ts";
import { wikiFailureText } from "./errors.ts";

/** Runs what the user asked for, and shows its failure as a notice. Resolves to whether it succeeded. */
export function useGuardedAction(): (action: () => unknown, successText?: string) => Promise<boolean> {
  const t = useTranslate();
  return useCallback(
    async (action, successText) => {
      try {
        await action();
        if (successText !== undefined) productToast.success(successText);
        return true;
      } catch (failure) {
        productToast.error(wikiFailureText(failure, t("personalWiki.actionFailed")));
        return false;
      }
    },
    [t],
  );
}
