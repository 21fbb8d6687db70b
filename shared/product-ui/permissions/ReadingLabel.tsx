import ArrowDown from "lucide-react/icons/arrow-down";
import type { ReactNode } from "react";
import { cn } from "../components/cn.ts";
import { useTranslate } from "../i18n/useTranslate.ts";
import type { Reading } from "./useReading.ts";

/** What a decision does, or, until all of it has been in view, how much is left to read. It keeps its width. */
export function ReadingLabel({
  reading: { isLong, longest, linesBelow },
  children,
}: {
  readonly reading: Reading;
  readonly children: ReactNode;
}) {
  const t = useTranslate();
  return (
    <span className="grid justify-items-center *:[grid-area:1/1]">
      <span className={cn(isLong && "invisible")}>{children}</span>
      {longest > 0 && (
        <span className={cn("flex items-center gap-1.5", !isLong && "invisible")}>
          <ArrowDown aria-hidden="true" className="size-4" />
          {t("toolPermission.moreLines", { count: isLong ? Math.max(linesBelow, 1) : longest })}
        </span>
      )}
    </span>
  );
}
