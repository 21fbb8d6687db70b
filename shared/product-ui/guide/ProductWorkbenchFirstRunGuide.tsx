/*
 * Shows one step of the first-run guide as a floating card, with a ring around the element that
 * the step is about. `usePageState` measures that element anew as the page changes, the ring is
 * rendered from the rectangle, and a layout effect gives the same rectangle to `cardPosition` and
 * writes the result to the card's style. The step belongs to the caller, which moves it through
 * the callbacks. While an agent asks something, ring and card are hidden but stay mounted.
 */
import * as Portal from "radix-ui/portal";
import { useEffect, useId, useLayoutEffect, useRef, useState } from "react";
import { Button } from "../components/buttons/Button.tsx";
import { useSaidText } from "../components/feedback/useSaidText.ts";
import { cn } from "../components/cn.ts";
import { useTranslate } from "../i18n/useTranslate.ts";
import { FIRST_HOME_STEP, LAST_HOME_STEP } from "./guideProgress.ts";
import { findVisible, guideStep } from "./guideSteps.ts";

/**
 * Pixels between card and target and to the window's left and top edges. The right and bottom
 * edges get twice as much.
 */
const GAP = 14;
/**
 * Has to match the width of the ring's `border-2`, as the ring is drawn around the target by this
 * much.
 */
const RING = 2;
const COMPOSER = '[data-guide="composer"]';
const MODEL_HINT = '[data-guide="model-hint"]';
const QUESTION = '[data-slot="permission-card"], [data-slot="question-card"]';

/** The target's rectangle and whether an agent asks something, both read again whenever the page changes. */
function usePageState(selector: string) {
  const [rectangle, setRectangle] = useState<DOMRect>();
  const [isAsked, setIsAsked] = useState(false);
  useEffect(() => {
    let frame = 0;
    function measure() {
      setIsAsked(findVisible(QUESTION) !== undefined);
      const next = findVisible(selector)?.getBoundingClientRect();
      // Each measurement gives a new DOMRect, so equal ones are recognised by their content and
      // the known object is kept. Otherwise every measurement would render the card again, even if
      // nothing had moved.
      setRectangle((known) => (JSON.stringify(known) === JSON.stringify(next) ? known : next));
    }
    // Many changes within one frame lead to a single measurement.
    function schedule() {
      cancelAnimationFrame(frame);
      frame = requestAnimationFrame(measure);
    }
    const listening = new AbortController();
    const observer = new MutationObserver(schedule);
    // Changes of `style` are left out, so moving the card doesn't itself cause another
    // measurement.
    observer.observe(document.body, { subtree: true, childList: true, attributeFilter: ["class", "hidden"] });
    // Scrolling inside an element doesn't bubble, so the window hears of it only in the capture
    // phase. The end of an animation matters because it can move a target without any change to
    // the document.
    for (const event of ["resize", "scroll", "animationend"]) {
      addEventListener(event, schedule, { capture: true, passive: true, signal: listening.signal });
    }
    // The first measurement comes with the next frame; until then a new card has no rectangle and
    // starts without a target.
    schedule();
    return () => {
      cancelAnimationFrame(frame);
      observer.disconnect();
      listening.abort();
    };
  }, [selector]);
  return { rectangle, isAsked };
}

interface Surroundings {
  readonly target: DOMRect | undefined;
  /** These have to stay usable where the card points at nothing. */
  readonly composer: DOMRect | undefined;
  readonly modelHint: DOMRect | undefined;
}

/** Beside a target at the window's left edge, else below or above it; in the corner without one. */
function cardPosition({ target, composer, modelHint }: Surroundings, width: number, height: number) {
  // Infinity asks for the far edge. In a window 1000 wide, a card of 320 gets at most 1000 - 320 -
  // 28 = 652. The minimum is applied last, so in a window that is too small the card's top left
  // stays visible.
  const clamp = (left: number, top: number) => ({
    left: Math.max(GAP, Math.min(left, innerWidth - width - 2 * GAP)),
    top: Math.max(GAP, Math.min(top, innerHeight - height - 2 * GAP)),
  });
  if (!target) {
    const corner = clamp(Infinity, Infinity);
    // The card in the corner reaches almost to the window's right and bottom edges, so a part
    // overlaps if it extends beyond the card's left and top.
    const covers = (part: DOMRect | undefined) =>
      part !== undefined && part.right > corner.left && part.bottom > corner.top;
    // Moves the card above the composer. In a window 800 high with a card of 200, the corner's top
    // is 572; a composer at 600 gives 600 - 200 - 14 = 386, so the card ends 14 above it.
    if (composer && covers(composer))
      return clamp(Infinity, Math.min(corner.top, composer.top - height - GAP));
    // Only a new task has the hint, and nothing to use above its composer.
    return covers(modelHint) ? clamp(Infinity, 0) : corner;
  }
  // Decided by the target's right edge: in a window 1200 wide, one that ends at 390 has the card
  // beside it at 404, level with the top of the ring.
  if (target.right < innerWidth / 3) return clamp(target.right + GAP, target.top - RING);
  // One gap lies between target and card, and two are what `clamp` keeps free at the bottom. With
  // both counted here, clamping never pushes the card up over its target.
  const fitsBelow = target.bottom + height + 3 * GAP <= innerHeight;
  return clamp(target.left - RING, fitsBelow ? target.bottom + GAP : target.top - height - GAP);
}

interface ProductWorkbenchFirstRunGuideProps {
  readonly step: number;
  /** The answer is being saved. */
  readonly busy: boolean;
  readonly onBack: () => void;
  readonly onNext: () => void;
  readonly onSkip: () => void;
}

/** A card that points at one part of the window after another. The window stays usable meanwhile. */
export function ProductWorkbenchFirstRunGuide(props: ProductWorkbenchFirstRunGuideProps) {
  return (
    <Portal.Root>
      <GuideCard {...props} />
    </Portal.Root>
  );
}

function GuideCard({ step, busy, onBack, onNext, onSkip }: ProductWorkbenchFirstRunGuideProps) {
  const t = useTranslate();
  const id = useId();
  const card = useRef<HTMLElement>(null);
  const { name, target: selector } = guideStep(step);
  // A step without a target measures the composer instead, because the card must not cover it.
  const { rectangle, isAsked } = usePageState(selector ?? COMPOSER);
  const target = selector === undefined ? undefined : rectangle;
  const isLast = step === LAST_HOME_STEP;

  const [title, body] = [t(`guide.${name}.title`), t(`guide.${name}.body`)];
  useSaidText(isAsked ? undefined : t("common.labelled", { label: title, text: body }));

  // Runs after every render, since another step's text can change the card's height, and before
  // painting, so that the card isn't seen in its old place.
  useLayoutEffect(() => {
    const element = card.current as HTMLElement;
    function place() {
      // With a target, `rectangle` isn't the composer's, but `cardPosition` looks at the composer
      // only without one.
      const { left, top } = cardPosition(
        { target, composer: rectangle, modelHint: findVisible(MODEL_HINT)?.getBoundingClientRect() },
        element.offsetWidth,
        element.offsetHeight,
      );
      // Written straight to the element: keeping it in state would render again and so run this
      // effect again.
      element.style.translate = `${Math.round(left)}px ${Math.round(top)}px`;
    }
    place();
    addEventListener("resize", place);
    return () => removeEventListener("resize", place);
  });

  // When the guide goes away while focus is inside it, focus moves to the composer's text box.
  // This needs a layout effect, whose cleanup runs while the card is still in the document; later
  // the focus would already be lost.
  useLayoutEffect(() => {
    const element = card.current;
    return () => {
      if (element?.contains(document.activeElement))
        (findVisible(`${COMPOSER} [role="textbox"]`) as HTMLElement | undefined)?.focus();
    };
  }, []);

  // The ring lets clicks through to what it surrounds. Back is absent at step 1 and at
  // `FIRST_HOME_STEP`, so the home's part doesn't lead back into the steps before it.
  return (
    <>
      {target && !isAsked && (
        <div
          aria-hidden="true"
          className="pointer-events-none fixed z-55 rounded-lg border-2 border-accent-ink"
          style={{
            left: target.left - RING,
            top: target.top - RING,
            width: target.width + 2 * RING,
            height: target.height + 2 * RING,
          }}
        />
      )}
      <section
        ref={card}
        aria-labelledby={id}
        data-slot="first-run-guide"
        data-step={step}
        // Above the dialog that it points into; without a target, menus open above it.
        className={cn(
          "pointer-events-auto fixed top-0 left-0 w-80 overflow-clip rounded-lg border border-line bg-raised shadow-overlay animate-fade",
          selector === undefined ? "z-45" : "z-55",
          // It would cover the buttons that answer.
          isAsked && "invisible",
        )}
        onKeyDown={({ key }) => key === "Escape" && onSkip()}
      >
        <div aria-hidden="true" className="h-0.75 bg-fill">
          <div
            className="h-full bg-accent transition-[width]"
            style={{ width: `${(100 * step) / LAST_HOME_STEP}%` }}
          />
        </div>
        <div className="p-4">
          <h2 id={id} className="font-semibold">
            {title}
          </h2>
          <p className="mt-1 text-sm text-muted">{body}</p>
          <div className="mt-4 flex gap-2">
            <Button
              size="compact"
              tone="ghost"
              className="mr-auto -ml-2.5 text-muted"
              disabled={busy}
              onClick={onSkip}
            >
              {t("guide.skip")}
            </Button>
            {step !== 1 && step !== FIRST_HOME_STEP && (
              <Button size="compact" disabled={busy} onClick={onBack}>
                {t("guide.back")}
              </Button>
            )}
            <Button size="compact" tone="primary" busy={busy} onClick={onNext}>
              {t(isLast ? "guide.finish" : step === 1 ? "guide.start" : "guide.next")}
            </Button>
          </div>
        </div>
      </section>
    </>
  );
}
