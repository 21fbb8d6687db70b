import { focusPage, focusQuietly } from "@corvane/product-ui/shell/focusPage.ts";

/** Dialogs and menus give the focus back a moment after they have gone, and some pages place it themselves. */
const SETTLE_MS = 50;
/** Many controls are disabled only while they work. */
const BUSY_MS = 500;

/** What stands elsewhere in the tree than the control that it was opened from. */
const TOASTS = "[data-sonner-toaster]";
const LAYER = `[role=dialog], [role=alertdialog], [data-radix-popper-content-wrapper], ${TOASTS}`;
const DIALOG_FOOTER = "[data-slot=dialog-footer]";
const PAGE = "[data-slot=page]";
const CANVAS = "[data-slot=product-canvas]";
/** What shows one record: a row or card, wherever it stands, or a list's detail, which shows another later. */
const RECORDS = ["data-work-row", "data-session-id", "data-chat-id", "data-shown"];
const CONTROL = "a[href], button, input, textarea, select, [contenteditable=true], [tabindex]";
const COMPOSER = "[data-slot$=composer]";
/** Where the user writes, or reads what is asked. */
const PREFERRED = `[data-slot=action-text], ${COMPOSER} [role=textbox]`;
/** A key that was meant for another control must not carry anything out. */
const ACTS = "[data-tone=primary], [data-tone=danger], [data-option], [type=submit]";
const PASSED_OVER = `${ACTS}, [tabindex='-1'], [data-slot=skip-link]`;

interface Surrounding {
  readonly element: Element;
  readonly parent: Element;
  readonly before: Element | null;
  readonly after: Element | null;
}

/** Where a control stands, so that its neighbours are found once it has gone. */
interface Place {
  readonly control: HTMLElement;
  /** From the control outwards, up to its layer. */
  readonly surroundings: readonly Surrounding[];
  readonly record: { readonly row: Element; readonly selector: string; readonly index: number } | undefined;
  readonly layer: HTMLElement | null;
}

const canFocus = (control: HTMLElement) =>
  control.isConnected &&
  !control.matches(":disabled") &&
  !control.closest("[inert], [aria-hidden=true]") &&
  control.checkVisibility({ visibilityProperty: true });

const controlsIn = (root: Element) => [...root.querySelectorAll<HTMLElement>(CONTROL)];

function recordOf(control: HTMLElement): Place["record"] {
  for (const name of RECORDS) {
    const row = control.closest(`[${name}]`);
    const selector = `[${name}="${CSS.escape(row?.getAttribute(name) ?? "")}"]`;
    if (row) return { row, selector, index: controlsIn(row).indexOf(control) };
  }
  return undefined;
}

function placeOf(control: HTMLElement): Place {
  const layer = control.closest<HTMLElement>(LAYER);
  const surroundings: Surrounding[] = [];
  let element: Element = control;
  while (element.parentElement && element !== layer) {
    const { parentElement: parent, previousElementSibling: before, nextElementSibling: after } = element;
    surroundings.push({ element, parent, before, after });
    element = parent;
  }
  return { control, surroundings, record: recordOf(control), layer };
}

function firstIn(root: Element): HTMLElement | undefined {
  const own = root.matches(CONTROL) ? [root as HTMLElement] : [];
  return [...own, ...controlsIn(root)].find((control) => !control.matches(PASSED_OVER) && canFocus(control));
}

/** The same control of the same record, which stands elsewhere now. */
function movedControl({ row, selector, index }: NonNullable<Place["record"]>): HTMLElement | undefined {
  if (row.isConnected && row.matches(selector)) return undefined;
  for (const moved of document.querySelectorAll(selector)) {
    const same = controlsIn(moved)[index];
    const found = same && canFocus(same) && !same.matches(ACTS) ? same : firstIn(moved);
    if (found) return found;
  }
  return undefined;
}

const isGone = ({ selector }: NonNullable<Place["record"]>) => !document.querySelector(selector);

/** What took the place, else what follows, else what stands before. */
function nearestIn({ parent, before, after }: Surrounding): HTMLElement | undefined {
  const preferred = [...parent.querySelectorAll<HTMLElement>(PREFERRED)].find(canFocus);
  if (preferred) return preferred;
  const siblings = [...parent.children];
  const next =
    before && siblings.includes(before) ? siblings.indexOf(before) + 1 : siblings.indexOf(after as Element);
  const start = Math.max(0, next);
  for (const sibling of [...siblings.slice(start), ...siblings.slice(0, start).toReversed()]) {
    const found = firstIn(sibling);
    if (found) return found;
  }
  return undefined;
}

/** What stands exactly where a control has gone. Beside it there may be any other, so that is left to the dialog. */
function replacementIn({ surroundings }: Place): HTMLElement | undefined {
  const around = surroundings.find(({ parent }) => parent.isConnected);
  // Its buttons lead on, to what begins at the top.
  if (!around || around.parent.closest(DIALOG_FOOTER)) return undefined;
  const { parent, before, after } = around;
  if ([before, after].some((neighbour) => neighbour && neighbour.parentElement !== parent)) return undefined;
  let next = before ? before.nextElementSibling : parent.firstElementChild;
  for (; next && next !== after; next = next.nextElementSibling) {
    const found = firstIn(next);
    if (found) return found;
  }
  return undefined;
}

/**
 * The focus is never lost in this window: when the control that has it goes, is hidden or disabled, it moves on to
 * what took the control's place, or to the next one of that region. A card that moves keeps it. When a record has gone,
 * the next key may still be meant for it, so the focus goes where keys change nothing.
 */
export function keepFocus(): void {
  /** From where each dialog or menu was opened. */
  const openers = new WeakMap<Element, Place | undefined>();
  let left: Place | undefined;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let isPressed = false;

  function leaveRecord(record: NonNullable<Place["record"]>, surroundings: Place["surroundings"]): void {
    const around = surroundings.find(({ parent }) => parent.isConnected && !parent.closest("[data-shown]"));
    const region = around?.parent as HTMLElement | undefined;
    if (region?.closest(PAGE)) focusQuietly(region);
    else focusPage();
    const resting = document.activeElement;
    // A list draws what is far away a little later.
    const until = performance.now() + BUSY_MS;
    const follow = () => {
      if (document.activeElement !== resting) return;
      const moved = movedControl(record);
      if (moved) moved.focus();
      else if (performance.now() < until) timer = setTimeout(follow, SETTLE_MS);
    };
    timer = setTimeout(follow, SETTLE_MS);
  }

  function moveOn({ control, surroundings, record, layer }: Place): void {
    if (canFocus(control)) return control.focus();
    const isLeft = layer && (!layer.isConnected || layer.matches(TOASTS));
    const opener = isLeft && openers.get(layer);
    if (opener) return moveOn(opener);
    // An open dialog takes back itself what its controls lose.
    if (layer && !isLeft) layer.focus();
    if (layer && document.activeElement === layer) return;
    const moved = record && movedControl(record);
    if (moved) return moved.focus();
    if (record && isGone(record)) return leaveRecord(record, surroundings);
    for (const surrounding of surroundings) {
      const { element } = surrounding;
      const parent = surrounding.parent as HTMLElement;
      // Around the text there are many buttons, and one wants to write on.
      if (parent.closest(COMPOSER) && !parent.matches(COMPOSER)) continue;
      const isWholePage = element.matches(PAGE) && !parent.closest(PAGE);
      if (isWholePage || parent.matches(CANVAS)) return focusPage();
      if (!parent.isConnected) continue;
      // A region that can have the focus itself keeps it while its content loads.
      const next = nearestIn(surrounding) ?? (parent.matches("[tabindex]") && parent);
      if (next) return next.focus({ preventScroll: true });
    }
  }

  function check(place: Place, until: number): void {
    if (document.activeElement !== document.body) return;
    if (place.control.matches(":disabled") && place.control.isConnected && performance.now() < until)
      timer = setTimeout(() => check(place, until), SETTLE_MS);
    else moveOn(place);
  }

  addEventListener(
    "focusout",
    ({ target, relatedTarget }) => {
      if (!(target instanceof HTMLElement)) return;
      const place = (left = placeOf(target));
      clearTimeout(timer);
      // Who clicks beside all controls wants none.
      if (relatedTarget || isPressed || document.activeElement !== document.body) return;
      const wasBlocked = !canFocus(target);
      timer = setTimeout(() => {
        if (wasBlocked || !canFocus(target)) check(place, performance.now() + BUSY_MS);
      }, SETTLE_MS);
    },
    { capture: true },
  );
  addEventListener(
    "focusin",
    ({ target }) => {
      clearTimeout(timer);
      const lost = left;
      // An open dialog takes itself what its controls lose. One that was only replaced gets it back.
      if (lost?.layer && target === lost.layer && !lost.control.isConnected)
        timer = setTimeout(() => {
          if (document.activeElement === target) replacementIn(lost)?.focus({ preventScroll: true });
        }, SETTLE_MS);
      const layer = (target as Element).closest?.(LAYER);
      // Only the first time: later the focus also comes back from what the layer itself has opened.
      if (layer && !openers.has(layer)) openers.set(layer, left?.layer === layer ? undefined : left);
    },
    { capture: true },
  );
  addEventListener("pointerdown", () => (isPressed = true), { capture: true });
  for (const type of ["pointerup", "pointercancel"])
    addEventListener(type, () => (isPressed = false), { capture: true });
}
