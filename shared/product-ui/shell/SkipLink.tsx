import { Button } from "../components/buttons/Button.tsx";
import { useTranslate } from "../i18n/useTranslate.ts";
import { focusPage } from "./focusPage.ts";

/** Leads past the navigation to the page. It shows once the keyboard has reached it. */
export function SkipLink() {
  const t = useTranslate();
  return (
    <Button
      data-slot="skip-link"
      className="fixed top-1.5 left-1.5 z-50 shadow-overlay not-focus:sr-only"
      onClick={focusPage}
    >
      {t("nav.skipToPage")}
    </Button>
  );
}
