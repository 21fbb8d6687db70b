/*
 * Draws one story of the brief with its text, a suggested next step and, when open, the evidence
 * behind it. Which card is open lives in the shared `briefView` as a single id, so opening one
 * closes another. The menu entries and the next step go through `tell`, which opens the card and
 * then speaks to the companion. The body comes from `parts` if given, otherwise from the layout
 * stored with the edition.
 */
import type { TodayBriefEdition } from "@corvane/client-sdk/todayHome/brief/edition/stored.ts";
import Quote from "lucide-react/icons/quote";
import ThumbsDown from "lucide-react/icons/thumbs-down";
import ThumbsUp from "lucide-react/icons/thumbs-up";
import { useMemo } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { cn } from "../../components/cn.ts";
import { decorativeIcon } from "../../components/icon.tsx";
import { ActionMenu } from "../../components/overlays/ActionMenu.tsx";
import { DropdownMenuItem } from "../../components/overlays/DropdownMenu.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { todayHomeCreativePreparePrompt } from "../cards.ts";
import { useTodayHome } from "../context.ts";
import { clickableBriefGroupProps } from "./clickableGroup.ts";
import { BriefEvidence } from "./BriefEvidence.tsx";
import { BriefParts } from "./parts/BriefParts.tsx";
import type { BriefCardSpec } from "./parts/presentation.ts";
import { renderLayout } from "./parts/renderLayout.tsx";
import type { BriefCardEntry } from "./useBrief.ts";

interface BriefCardProps {
  readonly edition: TodayBriefEdition;
  readonly entry: BriefCardEntry;
  /** The first story of the page, with its only filled button. */
  readonly isLead: boolean;
  /** The content in parts, when no layout has arranged it. */
  readonly parts?: BriefCardSpec | undefined;
}

/** One story of the brief. A click shows what it rests on. */
export function BriefCard({ edition, entry: { card }, isLead, parts }: BriefCardProps) {
  const t = useTranslate();
  const { briefView, openBrief, say } = useTodayHome();
  const { id, title, eyebrow, summary, nextStep, sourceIds } = card;
  const isOpen = briefView.cardId === id;
  // The spread keeps the rest of the view, such as anything else the brief has selected. For card
  // "a", one click sets `cardId` to "a" and the next sets it back to undefined.
  const toggle = () => openBrief({ ...briefView, cardId: isOpen ? undefined : id });
  // What is said about a card comes with the card, so that the companion can read it.
  const tell = (text: string) => {
    // This has to come before `say`: `openBrief` updates at once what the conversation reads as
    // its context, so the message goes out with this card and not with the one open before. Unlike
    // `toggle`, it leaves an open card open.
    openBrief({ ...briefView, cardId: id });
    // A model has written what it names.
    say(text, "");
  };
  // An edition without a harness has no elements, and the body then stays empty unless there are
  // `parts`.
  const elements = edition.harness?.playground.spec.elements;
  // Given `parts` win over the layout, so the layout isn't rendered for them. The memo spares the
  // work when another card opens or closes.
  const content = useMemo(
    () => (elements && !parts ? renderLayout(elements, id, summary) : []),
    [elements, id, parts, summary],
  );
  // The lead story ranks one heading level above the others, below the `h1` of the page header.
  const Title = isLead ? "h2" : "h3";
  // The menu is placed absolutely in the top right corner, so the first line has to leave room for
  // it: the eyebrow if there is one, otherwise the title. An empty body is hidden, since it would
  // still take up a gap in the column.
  return (
    <article
      data-slot="brief-card"
      data-home-item=""
      className={cn(
        "relative -mx-2 flex min-w-0 cursor-default flex-col gap-2 rounded-md px-2 py-1",
        isOpen ? "bg-accent-soft/50" : "hover:bg-fill/40",
      )}
      {...clickableBriefGroupProps(title, toggle)}
    >
      {eyebrow && <p className="truncate pr-9 text-sm leading-7 text-accent-ink">{eyebrow}</p>}
      <Title
        className={cn(
          "font-semibold wrap-anywhere",
          isLead ? "text-xl leading-snug" : "text-base",
          !eyebrow && "pr-9",
        )}
      >
        {title}
      </Title>
      <div className="absolute top-1 right-2">
        <ActionMenu name={title}>
          <DropdownMenuItem icon={ThumbsUp} onSelect={() => tell(t("todayBrief.moreText", { title }))}>
            {t("todayBrief.more")}
          </DropdownMenuItem>
          <DropdownMenuItem icon={ThumbsDown} onSelect={() => tell(t("todayBrief.lessText", { title }))}>
            {t("todayBrief.less")}
          </DropdownMenuItem>
        </ActionMenu>
      </div>
      <div className="flex min-w-0 flex-col gap-3 wrap-anywhere empty:hidden">
        {parts ? <BriefParts {...parts} /> : content}
      </div>
      <div className="flex flex-wrap items-center gap-2 pt-1">
        {nextStep && (
          <Button
            tone={isLead ? "primary" : "secondary"}
            size={isLead ? "default" : "compact"}
            className="max-w-full shrink"
            onClick={() => tell(todayHomeCreativePreparePrompt({ title, nextStep }, t))}
          >
            <span className="truncate">{nextStep}</span>
          </Button>
        )}
        <button
          type="button"
          aria-expanded={isOpen}
          className="ml-auto flex items-center gap-1.5 rounded-sm text-sm text-muted hover:text-ink"
          onClick={toggle}
        >
          {t("todayBrief.sources", { count: sourceIds.length })}
          {decorativeIcon(Quote)}
        </button>
      </div>
      {isOpen && <BriefEvidence edition={edition} card={card} />}
    </article>
  );
}
