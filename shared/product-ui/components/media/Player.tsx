/*
 * Draws the controls of a recording and a time line on which one can seek. It holds no playing
 * state of its own: buttons, menu, range and marks call methods of `playback`, and what is shown
 * comes back through selectors on `playback.store`. Times are in milliseconds throughout and
 * become percentages of the duration only for drawing.
 */
import Pause from "lucide-react/icons/pause";
import Play from "lucide-react/icons/play";
import RotateCcw from "lucide-react/icons/rotate-ccw";
import RotateCw from "lucide-react/icons/rotate-cw";
import type { ReactNode } from "react";
import { useStore } from "../../data/store.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { Button } from "../buttons/Button.tsx";
import { IconButton } from "../buttons/IconButton.tsx";
import { cn } from "../cn.ts";
import type { Icon } from "../icon.tsx";
import { decorativeIcon } from "../icon.tsx";
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuRadioGroup,
  DropdownMenuRadioItem,
  DropdownMenuTrigger,
} from "../overlays/DropdownMenu.tsx";
import { clockTime } from "./clockTime.ts";
import { PLAYBACK_RATES, type Playback } from "./playback.ts";

const SKIP_MS = 5000;
/**
 * The step of the range input, so an arrow key moves by it. Pointer seeks calculate their own
 * position and aren't bound to it.
 */
const KEY_STEP_MS = 5000;

/** A stretch of the time line in a colour of its own, such as a speaker's. */
export interface PlayerSpan {
  /**
   * Also the React key of the span, so no two spans of one player may start at the same
   * millisecond.
   */
  readonly startMs: number;
  readonly endMs: number;
  /** A background class. */
  readonly color: string;
}

/**
 * A small button above the time line at a moment of the recording. A click on it plays from there,
 * even if the sound was paused.
 */
export interface PlayerMark {
  readonly id: string;
  readonly atMs: number;
  readonly label: string;
  readonly icon: Icon;
}

interface PlayerProps {
  readonly playback: Playback;
  readonly spans?: readonly PlayerSpan[];
  readonly marks?: readonly PlayerMark[];
  /** At the right end. */
  readonly children?: ReactNode;
}

/**
 * `Required` because `Player` has already put empty lists in place of missing spans and marks.
 */
interface TimeLineProps extends Required<Omit<PlayerProps, "children">> {
  /** 0 until it is known. */
  readonly durationMs: number;
}

/**
 * The range input is transparent and only takes keys and pointer; the visible thumb is a separate
 * element placed by `position`. Without spans, a plain bar shows the progress instead.
 */
function TimeLine({ playback, durationMs, spans, marks }: TimeLineProps) {
  const t = useTranslate();
  // Milliseconds in spite of the name, cut to quarters of a second: 1730 becomes 1500. The
  // selector yields the same number within a quarter, so small advances of the time change nothing
  // here.
  const seconds = useStore(playback.store, ({ timeMs }) => Math.floor(timeMs / 250)) * 250;
  // The rounded time can't push the thumb past the end, and an unknown length leaves it at the
  // start instead of dividing by 0.
  const position = durationMs === 0 ? 0 : Math.min(1, seconds / durationMs);
  // Serves for places and for widths. 30000 of 120000 gives "25%", and what lies beyond the end
  // stays at "100%". While the length is 0, the divisor 1 makes it "0%" rather than NaN.
  const percent = (atMs: number) => `${(Math.min(atMs, durationMs) / (durationMs || 1)) * 100}%`;
  return (
    <div className="relative h-9">
      <div
        aria-hidden="true"
        className="absolute inset-x-0 top-5 h-1.5 overflow-clip rounded-full bg-fill-strong"
      >
        {spans.map(({ startMs, endMs, color }) => (
          <span
            key={startMs}
            className={cn(
              "absolute inset-y-0 rounded-full border-r border-canvas",
              color,
              startMs > seconds && "opacity-45",
            )}
            style={{ left: percent(startMs), width: percent(endMs - startMs) }}
          />
        ))}
        {spans.length === 0 && (
          <span className="absolute inset-y-0 left-0 bg-accent" style={{ width: `${position * 100}%` }} />
        )}
      </div>
      <input
        type="range"
        aria-label={t("common.player.position")}
        aria-valuetext={clockTime(seconds)}
        min={0}
        max={Math.max(1, durationMs)}
        step={KEY_STEP_MS}
        value={Math.min(seconds, durationMs)}
        // The range's own steps are for keys; a click goes where it points.
        onChange={({ target }) => playback.seek(Number(target.value))}
        onPointerDown={(event) => {
          event.preventDefault();
          // A fraction of an unknown length would be 0, and each click would throw the sound back
          // to its start.
          if (durationMs === 0) return;
          // Kept in a variable because `currentTarget` holds only while the event is handled, and
          // `seek` runs again for later moves.
          const line = event.currentTarget;
          const seek = ({ clientX }: { readonly clientX: number }) => {
            // Measured at each move, so a drag stays right if the line is resized or shifted
            // meanwhile.
            const { left, width } = line.getBoundingClientRect();
            // With the line from 100 to 500 pixels, a pointer at 300 is halfway, which is 30000 in
            // a recording of 60000. The limits matter because a captured pointer may go beyond
            // either end.
            playback.seek(Math.max(0, Math.min(1, (clientX - left) / width)) * durationMs);
          };
          // A click without any movement must seek too.
          seek(event);
          // From here on moves reach the line even when the pointer has left it, so a drag doesn't
          // break off.
          line.setPointerCapture(event.pointerId);
          line.onpointermove = seek;
          // Capture ends on release and on cancelling alike. Without this, mere hovering would go
          // on seeking. Both handlers are properties, so the next press replaces them instead of
          // adding more.
          line.onlostpointercapture = () => (line.onpointermove = null);
        }}
        className="peer absolute inset-x-0 top-3 h-6 cursor-pointer opacity-0"
      />
      <span
        aria-hidden="true"
        className="pointer-events-none absolute top-3.5 h-4.5 w-1 -translate-x-1/2 rounded-full bg-ink ring-2 ring-canvas peer-focus-visible:outline-2"
        style={{ left: `${position * 100}%` }}
      />
      {marks.map(({ id, atMs, label, icon }) => (
        <button
          key={id}
          type="button"
          aria-label={label}
          title={label}
          aria-description=""
          className="absolute top-0 grid size-4 -translate-x-1/2 place-items-center rounded-sm text-muted hover:text-ink"
          style={{ left: percent(atMs) }}
          onClick={() => playback.play(atMs)}
        >
          {decorativeIcon(icon, "size-3")}
        </button>
      ))}
    </div>
  );
}

/** Plays a recording below what was said in it. */
export function Player({ playback, spans = [], marks = [], children }: PlayerProps) {
  const t = useTranslate();
  const isPlaying = useStore(playback.store, (state) => state.isPlaying);
  // A failure puts an alert in place of the times and the time line. The play button stays, since
  // `play` loads the sound again after an error.
  const hasFailed = useStore(playback.store, (state) => state.hasFailed);
  // Whole seconds are enough for the clock; the time line selects its own finer steps.
  const seconds = useStore(playback.store, ({ timeMs }) => Math.floor(timeMs / 1000));
  // Read back from the sound by way of the store, so the menu marks the speed that is in force and
  // not merely the one last clicked.
  const rate = useStore(playback.store, (state) => state.rate);
  // While it is 0, the total is left out and the time line ignores the pointer.
  const length = useStore(playback.store, (state) => state.durationMs);
  return (
    <div
      role="group"
      aria-label={t("common.player.label")}
      className="@container shrink-0 border-t border-line bg-canvas"
    >
      {/* Where there is too little room, the time line has a row of its own. */}
      <div className="flex min-h-16 items-center gap-3 px-4 py-2 @max-lg:flex-wrap @max-lg:justify-between @max-lg:gap-y-0">
        <IconButton
          icon={RotateCcw}
          label={t("common.player.back")}
          onClick={() => playback.skip(-SKIP_MS)}
        />
        <Button
          tone="primary"
          iconOnly
          size="large"
          icon={isPlaying ? Pause : Play}
          aria-label={t(isPlaying ? "common.player.pause" : "common.player.play")}
          className="rounded-full [&_svg]:fill-current"
          onClick={playback.toggle}
        />
        <IconButton
          icon={RotateCw}
          label={t("common.player.forward")}
          onClick={() => playback.skip(SKIP_MS)}
        />
        {hasFailed ? (
          <p role="alert" className="min-w-0 grow text-danger-ink">
            {t("common.player.failed")}
          </p>
        ) : (
          <>
            <span className="w-12 shrink-0 text-right tabular-nums">{clockTime(seconds * 1000)}</span>
            <div className="min-w-24 grow @max-lg:order-first @max-lg:basis-full">
              <TimeLine playback={playback} durationMs={length} spans={spans} marks={marks} />
            </div>
            <span className="w-12 shrink-0 text-muted tabular-nums">
              {/* Of what a browser has recorded it must be found out first. */}
              {length > 0 && clockTime(length)}
            </span>
          </>
        )}
        <DropdownMenu>
          <DropdownMenuTrigger
            variant="text"
            aria-label={t("common.player.speed", { rate })}
            className="px-2"
          >
            {rate}×
          </DropdownMenuTrigger>
          <DropdownMenuContent align="end">
            <DropdownMenuRadioGroup
              value={String(rate)}
              onValueChange={(value) => playback.setRate(Number(value))}
            >
              {PLAYBACK_RATES.map((each) => (
                <DropdownMenuRadioItem key={each} value={String(each)}>
                  {each}×
                </DropdownMenuRadioItem>
              ))}
            </DropdownMenuRadioGroup>
          </DropdownMenuContent>
        </DropdownMenu>
        {children}
      </div>
    </div>
  );
}
