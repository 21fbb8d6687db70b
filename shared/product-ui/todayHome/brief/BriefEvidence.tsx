/*
 * Shows the quotes that one brief card rests on, grouped by source, in a panel that can be closed.
 * The card's fact keys pick facts out of the edition, and the evidence of those facts is gathered
 * into a map from source to distinct quotes, which the list renders. A hidden marker finds the
 * card and the side column in the DOM. Where the column stands to the right of the card, the panel
 * is portalled into it at the card's height; otherwise it is rendered in place.
 */
import { todayBriefSourceTitle } from "@corvane/client-sdk/todayHome/brief/citedMaterials.ts";
import type { TodayBriefAnalysisCard } from "@corvane/client-sdk/todayHome/brief/document.ts";
import type { TodayBriefEdition } from "@corvane/client-sdk/todayHome/brief/edition/stored.ts";
import { todayBriefSourceKind } from "@corvane/client-sdk/todayHome/brief/sources.ts";
import X from "lucide-react/icons/x";
import { useLayoutEffect, useRef, useState } from "react";
import { createPortal } from "react-dom";
import { IconButton } from "../../components/buttons/IconButton.tsx";
import { SourceQuotes } from "../../components/text/SourceQuotes.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { useTodayHome } from "../context.ts";

const SIDE = "[data-slot=today-side]";

/** The place in the side column beside an element; none while the column stands below the stories. */
function useSidePlace() {
  const ref = useRef<HTMLSpanElement>(null);
  const [place, setPlace] = useState<{ readonly side: Element; readonly top: number }>();
  useLayoutEffect(() => {
    const mark = ref.current;
    const side = mark?.closest("[data-slot=today-section]")?.querySelector<HTMLElement>(SIDE);
    // The marker's parent is taken as the card to measure, so this component has to be rendered
    // directly inside that element.
    const card = mark?.parentElement;
    if (!side || !card) return undefined;
    const measure = () => {
      const [column, row] = [side.getBoundingClientRect(), card.getBoundingClientRect()];
      // A column that has wrapped below the stories starts left of the card's right edge, and one
      // that isn't displayed has no width; neither counts as beside.
      const isBeside = column.left >= row.right && column.width > 0;
      // A card at 340 px beside a column at 100 px gives 240; a card that starts above the column
      // gives 0.
      const top = Math.max(0, row.top - column.top);
      // Handing back the known object for a shift of less than a pixel lets React skip the render,
      // so measuring doesn't keep causing itself.
      setPlace((known) => {
        if (!isBeside) return undefined;
        return known?.side === side && Math.abs(known.top - top) < 1 ? known : { side, top };
      });
    };
    measure();
    const observer = new ResizeObserver(measure);
    observer.observe(card);
    observer.observe(side);
    return () => observer.disconnect();
  }, []);
  return { ref, place };
}

/** The words that a card rests on: beside it where there is room, else below its text. */
export function BriefEvidence({
  edition: { input, harnessFacts },
  card: { factKeys, title },
}: {
  readonly edition: TodayBriefEdition;
  readonly card: TodayBriefAnalysisCard;
}) {
  const t = useTranslate();
  const { briefView, openBrief } = useTodayHome();
  const { ref, place } = useSidePlace();
  // A source cited by two facts with the same quote shows it once, and sources keep the order in
  // which the facts first name them.
  const quotes = new Map<string, Set<string>>();
  for (const { key, evidence } of harnessFacts?.facts ?? [])
    if (factKeys.includes(key))
      for (const { sourceId, quote } of evidence)
        quotes.set(sourceId, (quotes.get(sourceId) ?? new Set()).add(quote));
  const content = (
    <section
      data-slot="brief-evidence"
      aria-label={t("todayBrief.evidence", { title })}
      className="rounded-lg border border-line bg-surface p-3"
    >
      <div className="flex items-center">
        <h4 className="grow text-sm font-semibold">{t("todayBrief.evidenceTitle")}</h4>
        <IconButton
          size="compact"
          icon={X}
          label={t("common.close")}
          onClick={() => openBrief({ ...briefView, cardId: undefined })}
        />
      </div>
      <ul className="mt-1 grid gap-3">
        {Array.from(quotes, ([id, texts]) => {
          // A source without a known title still gets its row and its quotes, with an empty name
          // and no link.
          const { title: name, url } = todayBriefSourceTitle(input, id) ?? { title: "" };
          const kind = todayBriefSourceKind(id) ?? "conversation";
          return (
            <li key={id} className="grid min-w-0 gap-1.5">
              <p className="truncate text-sm" title={name}>
                <span className="text-muted">{t(`todayBrief.kind.${kind}`)}</span>{" "}
                {url ? (
                  <a href={url} target="_blank" rel="noreferrer" className="text-accent-ink hover:underline">
                    {name}
                  </a>
                ) : (
                  name
                )}
              </p>
              <SourceQuotes quotes={[...texts]} />
            </li>
          );
        })}
      </ul>
    </section>
  );
  return (
    <>
      <span ref={ref} hidden />
      {place
        ? createPortal(
            <div className="absolute inset-x-0 z-10" style={{ top: place.top }}>
              {content}
            </div>,
            place.side,
          )
        : content}
    </>
  );
}
