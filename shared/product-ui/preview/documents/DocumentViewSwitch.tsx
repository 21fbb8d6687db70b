/*
 * Offers the choice between a document's text and its original look. It keeps no state: the caller
 * passes the current view in, gets the picked one through `onChange` and must pass it back to move
 * the selection.
 */
import { SegmentedControl } from "../../components/forms/SegmentedControl.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";

/** Its text, in which nothing hides, or the file's own look. */
export type DocumentView = "text" | "original";

export function DocumentViewSwitch({
  view,
  onChange,
}: {
  readonly view: DocumentView;
  readonly onChange: (view: DocumentView) => void;
}) {
  const t = useTranslate();
  return (
    <SegmentedControl
      aria-label={t("knowledgeCenter.view")}
      value={view}
      onValueChange={onChange}
      choices={[
        { value: "text", label: t("knowledgeCenter.view.text") },
        { value: "original", label: t("knowledgeCenter.view.original") },
      ]}
    />
  );
}
