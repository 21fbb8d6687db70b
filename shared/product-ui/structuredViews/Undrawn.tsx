import { undrawnTexts } from "@corvane/client-sdk/structuredViews/undrawnTexts.ts";
import { use, useMemo } from "react";
import { DecidedTextContext } from "../components/text/decidedText.ts";

/** Stands below a view. Whoever decides sees all of its data there anyway. */
export function Undrawn({ code, drawn }: { readonly code: string; readonly drawn: unknown }) {
  const isDecided = use(DecidedTextContext);
  const texts = useMemo(() => (isDecided ? [] : undrawnTexts(code, drawn)), [code, drawn, isDecided]);
  return (
    texts.length > 0 && (
      <small data-left-out="" className="mt-2 block">
        {texts.join(" · ")}
      </small>
    )
  );
}
