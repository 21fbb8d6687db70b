/*
 * Shows a toned notice with an icon, a text and an optional action, and sees that screen readers
 * learn of it. A danger relies on `role="alert"`; the other tones are status regions, which are
 * often not read when they appear already filled. For a warning or success the first text is
 * therefore passed to `announce` after mounting, while an info stays quiet.
 */
import CircleAlert from "lucide-react/icons/circle-alert";
import CircleCheck from "lucide-react/icons/circle-check";
import Info from "lucide-react/icons/info";
import TriangleAlert from "lucide-react/icons/triangle-alert";
import { useEffect, useRef, type ReactNode } from "react";
import { cn } from "../cn.ts";
import { decorativeIcon } from "../icon.tsx";
import { announce } from "./announce.ts";

const tones = {
  info: { icon: Info, surface: "bg-accent-soft", ink: "text-accent-ink" },
  success: { icon: CircleCheck, surface: "bg-success-soft", ink: "text-success-ink" },
  warning: { icon: TriangleAlert, surface: "bg-warning-soft", ink: "text-warning-ink" },
  danger: { icon: CircleAlert, surface: "bg-danger-soft", ink: "text-danger-ink" },
};

interface AlertProps {
  readonly tone?: keyof typeof tones;
  readonly title?: string;
  readonly action?: ReactNode;
  readonly className?: string;
  readonly children?: ReactNode;
}

/** A notice inside a page. Screen readers announce a dangerous one at once. */
export function Alert({ tone = "danger", title, action, className, children }: AlertProps) {
  const { icon, surface, ink } = tones[tone];
  const text = useRef<HTMLDivElement>(null);
  const isSaid = useRef(false);
  const isNews = tone === "warning" || tone === "success";
  // The text is read from the page because `children` can be any node; the ref leaves out the
  // action, so its button isn't read along.
  useEffect(() => {
    // Only later changes of its text are said by themselves.
    if (isNews && !isSaid.current) announce(crypto.randomUUID(), text.current?.textContent ?? "");
    // Set for every tone, so that an alert which later turns from info to warning isn't announced
    // a second way besides its status region.
    isSaid.current = true;
  }, [isNews]);
  return (
    <div
      role={tone === "danger" ? "alert" : "status"}
      data-slot="alert"
      className={cn("flex shrink-0 gap-2.5 rounded-lg px-3.5 py-2.5 animate-appear", surface, className)}
    >
      {decorativeIcon(icon, cn("mt-0.75", ink))}
      {/* Where there is little room, the action stands below the text. */}
      <div className="flex min-w-0 grow flex-wrap gap-x-2.5 gap-y-2">
        <div ref={text} className="min-w-0 grow basis-48">
          {title && <p className="font-semibold">{title}</p>}
          {children}
        </div>
        {action && <div className="-my-0.75 max-w-full self-center">{action}</div>}
      </div>
    </div>
  );
}
