import type { MouseEvent } from "react";
import { Button } from "../components/buttons/Button.tsx";
import { useTranslate } from "../i18n/useTranslate.ts";

function focusPage({ currentTarget }: MouseEvent<HTMLElement>): void {
  const canvas = currentTarget.ownerDocument.querySelector<HTMLElement>('[data-slot="product-canvas"]');
  if (!canvas) return;
  // Only for the moment, or each click beside a control would focus the whole page.
  canvas.tabIndex = -1;
  canvas.addEventListener("blur", () => canvas.removeAttribute("tabindex"), { once: true });
  canvas.focus({ preventScroll: true });
}

/** Leads past the navigation to the page. It shows once the keyboard has reached it. */
export function SkipLink() {
  const t = useTranslate();
  return (
    <Button className="fixed top-1.5 left-1.5 z-50 shadow-overlay not-focus:sr-only" onClick={focusPage}>
      {t("nav.skipToPage")}
    </Button>
  );
}
