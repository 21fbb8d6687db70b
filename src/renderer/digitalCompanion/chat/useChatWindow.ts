/*
 * Tells whether the chat window is maximized and offers the handlers for its buttons. The state
 * comes from a read at mount, from change events and from the answer to a toggle.
 */
import { productToast } from "@corvane/product-ui/components/feedback/ProductToaster.tsx";
import { useTranslate } from "@corvane/product-ui/i18n/useTranslate.ts";
import { useEffect, useState } from "react";
import { useBridge } from "../../data/pageContext.ts";
import { workbenchError } from "../../workbench/errors.ts";

/** The window that the chat stands in, with what its buttons do. */
export function useChatWindow() {
  const t = useTranslate();
  const { digitalCompanion } = useBridge();
  const [maximized, setMaximized] = useState(false);
  useEffect(() => {
    // A change event can overtake the answer to the first read; the flag then keeps that older
    // answer from replacing it. The cleanup sets it too, so an answer after unmounting changes
    // nothing.
    let isNewer = false;
    const stop = digitalCompanion.onChatWindowStateChanged((state) => {
      isNewer = true;
      setMaximized(state.maximized);
    });
    digitalCompanion.chatWindowState().then(
      (state) => isNewer || setMaximized(state.maximized),
      () => undefined,
    );
    return () => {
      isNewer = true;
      stop();
    };
  }, [digitalCompanion]);
  const report = (error: unknown) => void productToast.error(workbenchError(error, t));
  return {
    maximized,
    report,
    minimize: () => void digitalCompanion.minimizeChatWindow().catch(report),
    toggleMaximize: () =>
      void digitalCompanion.toggleChatMaximize().then((state) => setMaximized(state.maximized), report),
    close: () => void digitalCompanion.closeChat().catch(() => undefined),
  };
}
