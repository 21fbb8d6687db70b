/*
 * Lays out one titled section: a heading row whose muted middle span grows to push the actions to
 * the right, and the content below; span and actions box are there even when empty.
 */
import type { ReactNode } from "react";

interface DetailSectionProps {
  readonly title: string;
  readonly meta?: ReactNode;
  readonly actions?: ReactNode;
  readonly children?: ReactNode;
}

export const DetailSection = ({ title, meta, actions, children }: DetailSectionProps) => (
  <section>
    <div className="flex min-h-8 flex-wrap items-center gap-x-2">
      <h2 className="shrink-0 font-semibold">{title}</h2>
      <span className="grow text-sm text-muted tabular-nums">{meta}</span>
      <div className="-mr-2 ml-auto flex flex-wrap items-center *:font-normal *:text-muted *:hover:text-ink">
        {actions}
      </div>
    </div>
    {children}
  </section>
);
