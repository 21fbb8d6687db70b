import { TODAY_HOME_SECTIONS, type TodayHomeSection } from "@corvane/client-sdk/todayHome/sections.ts";
import { Suspense, useCallback, useMemo, useState } from "react";
import { RenderBoundary } from "../components/feedback/RenderBoundary.tsx";
import { Tabs } from "../components/layout/Tabs.tsx";
import { useTranslate } from "../i18n/useTranslate.ts";
import { TodayHomeContext } from "./context.ts";
import { homeSections } from "./sections.ts";
import type { ProductTodayHomeProps } from "./types.ts";

/** The front page of the product: what waits for the member, what is new, and somebody to ask. */
export function ProductTodayHome(props: ProductTodayHomeProps) {
  const { requestedSection, onSectionChange } = props;
  const t = useTranslate();
  const [chosen, setChosen] = useState<TodayHomeSection>();
  const [lastRequested, setLastRequested] = useState(requestedSection);
  if (requestedSection !== lastRequested) {
    setLastRequested(requestedSection);
    setChosen(undefined);
  }
  const isOffered = (name: TodayHomeSection) => {
    const section = homeSections[name];
    return section !== undefined && (section.isOffered?.(props) ?? true);
  };
  const wanted = chosen ?? requestedSection ?? "today";
  const section = isOffered(wanted) ? wanted : "today";
  const openSection = useCallback(
    (next: TodayHomeSection) => {
      setChosen(next);
      onSectionChange(next);
    },
    [onSectionChange],
  );
  const home = useMemo(() => ({ ...props, section, openSection }), [props, section, openSection]);
  const Content = homeSections[section]?.Content;
  const tabs = TODAY_HOME_SECTIONS.filter(isOffered).flatMap((value) => {
    const { label, icon, count, hasNoTab } = homeSections[value] ?? {};
    return label && icon && (!hasNoTab || value === section)
      ? { value, label: t(label), icon, count: count?.(props) }
      : [];
  });
  return (
    <TodayHomeContext value={home}>
      <div data-slot="today-home" className="flex h-full min-h-0 overflow-y-auto bg-surface">
        <Tabs
          aria-label={t("todayHome.sections")}
          value={section}
          onValueChange={openSection}
          tabs={tabs}
          className="px-7 pt-6"
          listClassName="px-0"
        >
          <RenderBoundary fallback={null}>
            <Suspense>{Content && <Content />}</Suspense>
          </RenderBoundary>
        </Tabs>
      </div>
    </TodayHomeContext>
  );
}
