/*
 * Shows that the application is running, with its version and address, and offers to open the
 * documentation. Opening is the caller's job; the page keeps one flag that records whether the
 * last attempt failed.
 */
import { createTranslator, type Locale } from "@corvane/localization";
import ExternalLink from "lucide-react/icons/external-link";
import { useState } from "react";
import { Alert } from "../components/Alert.tsx";
import { Button } from "../components/Button.tsx";
import { StartLayout } from "./StartLayout.tsx";

export interface RunningPageProps {
  readonly locale: Locale;
  readonly version: string;
  readonly address: string;
  readonly onOpenDocumentation: () => Promise<void>;
}

/** Says what there is as long as nobody can sign in. */
export function RunningPage({ locale, version, address, onOpenDocumentation }: RunningPageProps) {
  const t = createTranslator(locale);
  const [documentationFailed, setDocumentationFailed] = useState(false);
  // The flag is cleared before the attempt, so an alert from an earlier failure disappears at once
  // and returns only if the new attempt is rejected as well. Catching the rejection here also
  // keeps it from ending up as an unhandled one.
  const open = () => {
    setDocumentationFailed(false);
    onOpenDocumentation().catch(() => setDocumentationFailed(true));
  };
  // The dot is decoration and hidden from assistive technology; `role="status"` sits on the
  // paragraph, whose text carries the message.
  return (
    <StartLayout>
      <div className="animate-appear">
        <p role="status" className="mt-4 flex items-center gap-2 font-medium">
          <span aria-hidden="true" className="size-2 rounded-full bg-success-ink" />
          {t("desktop.start.running")}
        </p>
        <p className="mt-1.5 text-muted">{t("desktop.start.signInLater")}</p>
        <Button className="mt-6" onClick={open}>
          {t("desktop.start.openDocumentation")}
          <ExternalLink aria-hidden="true" className="size-4 text-muted" />
        </Button>
        {documentationFailed && (
          <div className="mt-4">
            <Alert title={t("desktop.start.documentationFailed")} />
          </div>
        )}
        <dl className="mt-10 grid grid-cols-[auto_1fr] gap-x-5 gap-y-1.5 border-t border-line pt-5 text-sm">
          <dt className="text-muted">{t("desktop.start.version")}</dt>
          <dd>{version}</dd>
          <dt className="text-muted">{t("desktop.start.address")}</dt>
          <dd>{address}</dd>
        </dl>
      </div>
    </StartLayout>
  );
}
