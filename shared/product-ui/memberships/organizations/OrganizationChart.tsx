/*
 * Draws the organization tree as cards joined by lines on a surface that can be moved and zoomed.
 * The tree's rows, with the workspace put on top, are laid out into cards of the same order, so a
 * row and its card share an index. One viewport of offset and zoom is applied as a transform;
 * dragging, the wheel, the buttons, keyboard focus and resizing work by changing it. Collapsing is
 * kept in the tree state, and the view is shifted after the new layout.
 */
import Maximize from "lucide-react/icons/maximize";
import ZoomIn from "lucide-react/icons/zoom-in";
import ZoomOut from "lucide-react/icons/zoom-out";
import { useState, useRef, useLayoutEffect, useEffectEvent } from "react";
import { IconButton } from "../../components/buttons/IconButton.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";
import {
  CARD_HEIGHT,
  CARD_WIDTH,
  fitChart,
  layOutTree,
  LEVEL_GAP,
  type Point,
  type Viewport,
} from "./chartLayout.ts";
import type { OrganizationTreeState } from "./treeState.ts";

/**
 * Zooming in multiplies by this and zooming out divides, so one of each restores the zoom unless a
 * limit cut in.
 */
const ZOOM_STEP = 1.25;

interface OrganizationChartProps {
  readonly workspaceName: string;
  readonly tree: OrganizationTreeState;
  readonly focusId: string | undefined;
  readonly onOpen: (id: string) => void;
}

/**
 * Draws from the middle of the parent's lower edge down half the level gap, across to the child's
 * middle, then to the child's upper edge. Siblings share the height of the horizontal part, so
 * their lines merge into one.
 */
function connector(parent: Point, child: Point): string {
  const middle = CARD_WIDTH / 2;
  return `M${parent.x + middle} ${parent.y + CARD_HEIGHT}v${LEVEL_GAP / 2}H${child.x + middle}V${child.y}`;
}

/** The tree below the workspace, to be dragged, scrolled and zoomed. */
export function OrganizationChart({ workspaceName, tree, focusId, onOpen }: OrganizationChartProps) {
  const t = useTranslate();
  const view = useRef<HTMLDivElement>(null);
  const [viewport, setViewport] = useState<Viewport>({ x: 0, y: 0, zoom: 1 });
  // Presents the workspace as if it were an organization. Its child count of zero keeps the
  // collapse button off, and its id is what the rendering tests to draw a plain block instead of a
  // button.
  const root = { organization: { id: "", name: workspaceName, description: "" }, depth: 0, childCount: 0 };
  // Depths move down by one to make room for the workspace at 0.
  const rows = [root, ...tree.rows.map((row) => ({ ...row, depth: row.depth + 1 }))];
  // Has to come from the same array that is rendered: a card's parent is an index into the cards,
  // and the rendering reads cards by row index.
  const cards = layOutTree(rows);
  const size = () => ({ width: view.current?.clientWidth ?? 0, height: view.current?.clientHeight ?? 0 });
  // An id that is not among the rows gives -1 from the search, which the maximum turns into 0, the
  // workspace card.
  const cardOf = (id: string | undefined) =>
    cards[
      Math.max(
        0,
        rows.findIndex(({ organization }) => organization.id === id),
      )
    ] as Point;

  const fit = () => setViewport(fitChart(cards, cardOf(focusId), size().width, size().height));
  // Lets the observer, which is set up once, call the fit of the latest render, with its cards and
  // focus.
  const onResize = useEffectEvent(fit);
  // A resize observer also reports when it starts to observe, which gives the first fit. Later
  // size changes fit again and so replace a position the user had chosen.
  useLayoutEffect(() => {
    const observer = new ResizeObserver(() => onResize());
    if (view.current) observer.observe(view.current);
    return () => observer.disconnect();
  }, []);
  // Updates from the previous state, so several moves before a render add up.
  const pan = (dx: number, dy: number) => setViewport(({ x, y, zoom }) => ({ x: x + dx, y: y + dy, zoom }));
  function zoomBy(factor: number) {
    // Keeps the zoom between 0.2 and 2. The ratio below uses the limited value, so at a limit it
    // is 1 and the view stays put.
    const zoom = Math.min(2, Math.max(0.2, viewport.zoom * factor));
    const [centre, ratio] = [size().width / 2, zoom / viewport.zoom];
    // Holds the middle of the width and the upper edge in place. In a view 800 wide with x 100 and
    // zoom 1, one step in gives ratio 1.25 and x = 400 - 300 * 1.25 = 25.
    setViewport({ x: centre - (centre - viewport.x) * ratio, y: viewport.y * ratio, zoom });
  }
  /** For the keyboard, whose focus may land on a card outside the view. */
  function reveal(card: Point) {
    const { width, height } = size();
    const { x, y, zoom } = viewport;
    // The card's centre in view coordinates. If it lies outside, the card is brought to the
    // middle: in a view 800 wide, a centre at 900 pans by -500. A card whose centre is visible is
    // left alone, so clicking it does not make the chart jump.
    const [centreX, centreY] = [x + (card.x + CARD_WIDTH / 2) * zoom, y + (card.y + CARD_HEIGHT / 2) * zoom];
    if (centreX < 0 || centreX > width || centreY < 0 || centreY > height)
      pan(width / 2 - centreX, height / 2 - centreY);
  }

  // Collapsing moves the card that was clicked; the view follows so that it stays under the pointer.
  const anchor = useRef<{ id: string; x: number }>(undefined);
  // Pans by the card's shift in the layout, scaled to the screen: from 300 to 200 at zoom 0.5
  // gives 50 to the right. The anchor is then cleared, so a later change of rows from elsewhere
  // does not move the view again.
  const followAnchor = useEffectEvent(() => {
    if (anchor.current) pan((anchor.current.x - cardOf(anchor.current.id).x) * viewport.zoom, 0);
    anchor.current = undefined;
  });
  // A layout effect runs before the browser paints, so the card is not seen jumping away and back.
  useLayoutEffect(() => followAnchor(), [rows.length]);

  // A press on a button is left to the button. Elsewhere the pointer is captured, and its moves
  // pan just while that capture holds, even beyond the edge of the element.
  return (
    <div
      ref={view}
      role="group"
      aria-label={t("organizations.view.chart")}
      className="relative min-h-0 grow cursor-grab touch-none overflow-clip border-t border-line bg-canvas select-none"
      onWheel={({ deltaX, deltaY }) => pan(-deltaX, -deltaY)}
      onPointerDown={({ target, currentTarget, pointerId }) =>
        (target as Element).closest("button") ?? currentTarget.setPointerCapture(pointerId)
      }
      onPointerMove={({ currentTarget, pointerId, movementX, movementY }) =>
        currentTarget.hasPointerCapture(pointerId) && pan(movementX, movementY)
      }
    >
      <div
        className="absolute origin-top-left"
        style={{ transform: `translate(${viewport.x}px, ${viewport.y}px) scale(${viewport.zoom})` }}
      >
        <svg aria-hidden="true" className="absolute size-px overflow-visible fill-none stroke-edge">
          <path
            d={cards
              .map((card) => (card.parent === undefined ? "" : connector(cards[card.parent] as Point, card)))
              .join("")}
          />
        </svg>
        {rows.map(({ organization: { id, name, description }, childCount }, index) => {
          const card = cards[index] as Point;
          const { members, employees, squads } = tree.headcount(id);
          const isCollapsed = tree.isCollapsed(id);
          // The member count is shown even at zero; the other two become false at zero and are
          // filtered out before joining.
          const counts = [
            t("organizations.memberCount", { count: members }),
            employees > 0 && t("organizations.employeeCount", { count: employees }),
            squads > 0 && t("organizations.squadCount", { count: squads }),
          ];
          return (
            <div
              key={id}
              className="absolute"
              style={{ left: card.x, top: card.y, width: CARD_WIDTH, height: CARD_HEIGHT }}
              onFocus={() => reveal(card)}
            >
              {id === "" ? (
                <div className="grid size-full place-items-center rounded-lg bg-accent p-3.5 text-center font-semibold text-on-accent">
                  <span className="line-clamp-3">{name}</span>
                </div>
              ) : (
                <button
                  type="button"
                  className="flex size-full flex-col rounded-lg border border-edge/60 bg-surface px-3.5 py-3 text-left shadow-raised hover:border-accent-ink"
                  onClick={() => onOpen(id)}
                >
                  <span className="w-full shrink-0 truncate font-semibold">{name}</span>
                  <span className="line-clamp-2 text-xs text-muted">{description}</span>
                  <span className="mt-auto w-full shrink-0 truncate text-sm text-muted">
                    {counts.filter(Boolean).join(" · ")}
                  </span>
                </button>
              )}
              {childCount > 0 && (
                <button
                  type="button"
                  aria-expanded={!isCollapsed}
                  aria-label={t(isCollapsed ? "organizations.expand" : "organizations.collapse", { name })}
                  className="absolute -bottom-3 left-1/2 h-6 min-w-6 -translate-x-1/2 rounded-full border border-edge bg-surface px-1.5 text-xs text-muted hover:text-ink"
                  onClick={() => {
                    // Recorded before the collapse, while the card still has its old place, for
                    // the layout effect to compare with the new one.
                    anchor.current = { id, x: card.x };
                    tree.setCollapsed(id, !isCollapsed);
                  }}
                >
                  {isCollapsed ? childCount : "−"}
                </button>
              )}
            </div>
          );
        })}
      </div>
      <div className="absolute right-4 bottom-4 flex rounded-lg border border-line bg-surface p-0.5 shadow-raised">
        <IconButton icon={ZoomOut} label={t("organizations.zoomOut")} onClick={() => zoomBy(1 / ZOOM_STEP)} />
        <IconButton icon={ZoomIn} label={t("organizations.zoomIn")} onClick={() => zoomBy(ZOOM_STEP)} />
        <IconButton icon={Maximize} label={t("organizations.fit")} onClick={fit} />
      </div>
    </div>
  );
}
