/*
 * Draws one bar for each level in the capture's snapshot, and labels the whole as heard or silent
 * for screen readers. One level above 0.05 is enough for "heard", and the same limit colours the
 * single bar. A level is a share of the height: 0.4 gives 40%.
 */
import { cn } from "../../components/cn.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import type { MeetingCaptureView } from "../capture/view.ts";
import { useCapture } from "../context.ts";

/** Shows people that they are heard. */
export function LevelMeter({ capture }: { readonly capture: MeetingCaptureView }) {
  const t = useTranslate();
  const levels = useCapture(capture, (snapshot) => snapshot.levels);
  const isHeard = levels.some((level) => level > 0.05);
  return (
    <div
      role="img"
      aria-label={t(isHeard ? "meetingClient.level.heard" : "meetingClient.level.silent")}
      className="flex h-7 w-36 shrink-0 items-center justify-between"
    >
      {levels.map((level, index) => (
        <span
          key={index}
          className={cn("min-h-1 w-1 rounded-full", level > 0.05 ? "bg-accent-ink" : "bg-edge/60")}
          style={{ height: `${level * 100}%` }}
        />
      ))}
    </div>
  );
}
