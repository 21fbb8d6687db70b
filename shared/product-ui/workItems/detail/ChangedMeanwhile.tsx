/*
 * Warns that a record has changed during an edit and shows the other text, leaving the overwriting
 * itself to the caller.
 */
import { Button } from "../../components/buttons/Button.tsx";
import { Alert } from "../../components/feedback/Alert.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";

/** What somebody else saved during an edit. Only this button overwrites it. */
export function ChangedMeanwhile({
  text,
  onOverwrite,
}: {
  /**
   * Shown with its line breaks, in a box of limited height that can take focus, so that the
   * keyboard can scroll it.
   */
  readonly text: string;
  readonly onOverwrite: () => void;
}) {
  const t = useTranslate();
  return (
    <Alert tone="warning" title={t("work.detail.changedMeanwhile")} className="text-sm">
      <p tabIndex={0} className="max-h-32 overflow-y-auto whitespace-pre-wrap">
        {text}
      </p>
      <Button size="compact" className="mt-2" onClick={onOverwrite}>
        {t("work.detail.overwrite")}
      </Button>
    </Alert>
  );
}
