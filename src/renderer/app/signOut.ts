import type { Translate } from "@corvane/localization";
import { productToast } from "@corvane/product-ui/components/feedback/ProductToaster.tsx";
import type { DesktopFrame } from "./desktopFrame.ts";
import { mayLeaveWorkspace } from "./leaveGuards.ts";

const TOAST = { id: "desktop-logout", position: "top-right" } as const;
const FAILURE_SHOWN_MS = 8000;

/** Signs out and says how that goes. It can take a moment: running work ends first. */
export async function signOut(frame: DesktopFrame, translate: Translate): Promise<void> {
  if (!(await mayLeaveWorkspace(true)) || frame.state().logoutPending) return;
  productToast.loading(translate("desktop.shell.signingOut"), { ...TOAST, duration: Infinity });
  try {
    // The others are for the account that leaves. A screen that opens shows whatever is still there, at times for good.
    await frame.signOut(() => productToast.dismiss());
  } catch {
    // What was to be tidied up has failed, but nobody is signed in any more.
    if (!frame.state().auth?.authenticated) return void productToast.dismiss();
    productToast.error(translate("desktop.shell.signOutFailed"), { ...TOAST, duration: FAILURE_SHOWN_MS });
  }
}
