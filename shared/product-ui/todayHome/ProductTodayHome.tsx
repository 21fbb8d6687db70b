/*
 * Lays out the home page: sections in tabs on one side, the conversation with the companion on the
 * other, or one at a time when there is little room. `useSections` settles which section shows,
 * `useControls` holds back what is to be said until the conversation is attached, and
 * `useOpenTodo` loads a to-do as the subject. These come together in the `TodayHomeContext` value
 * that the children use. `readContext` tells the conversation what the member is looking at,
 * reading it from a ref so that it is current at the time of the call.
 */
import { TODAY_HOME_SECTIONS, type TodayHomeSection } from "@corvane/client-sdk/todayHome/sections.ts";
import { shortenText } from "@corvane/client-sdk/text/shorten.ts";
import Columns2 from "lucide-react/icons/columns-2";
import {
  Activity,
  useCallback,
  useEffect,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
  type KeyboardEvent,
} from "react";
import { IconButton } from "../components/buttons/IconButton.tsx";
import { productToast } from "../components/feedback/ProductToaster.tsx";
import { SkeletonRows } from "../components/feedback/Skeleton.tsx";
import { Tabs } from "../components/layout/Tabs.tsx";
import { useStableCallback } from "../data/useStableCallback.ts";
import { DigitalCompanionAvatar } from "../digitalCompanion/DigitalCompanionAvatar.tsx";
import { useLocale, useTranslate } from "../i18n/useTranslate.ts";
import { useDocumentTabVisible } from "../shell/tabs/documentTab.ts";
import type { WorkbenchControls } from "../workbench/types.ts";
import { CompanionColumn } from "./companion/CompanionColumn.tsx";
import { FlyingMessage } from "./companion/FlyingMessage.tsx";
import { briefContext } from "./brief/useBrief.ts";
import { subscribeHomeConversation } from "./conversationRequests.ts";
import { TodayHomeContext, type TodayBriefView } from "./context.ts";
import { HomeHeader } from "./HomeHeader.tsx";
import { handleHomeKey } from "./homeKeys.ts";
import type { RequestedMoment } from "./moments/port.ts";
import { homeSections } from "./sections.ts";
import { todoSubject } from "./todos/unifiedTodos.ts";
import type { HomeSubject, ProductTodayHomeProps } from "./types.ts";

/** From here on page and conversation stand side by side. */
const TWO_COLUMNS_WIDTH = 874;
/** A moment rests on something that the companion remembers. */
const MEMORY_TOPIC_EVENT = "corvane:open-memory-topic";
/**
 * Limit for the page text that `readContext` passes along, given to `shortenText`.
 */
const MAX_VISIBLE_TEXT = 8000;

function useIsWide(width: number) {
  const ref = useRef<HTMLDivElement>(null);
  // A first guess, corrected by the layout effect before the browser paints, so a narrow page
  // doesn't flash two columns.
  const [isWide, setWide] = useState(true);
  useLayoutEffect(() => {
    const element = ref.current;
    if (!element) return undefined;
    const measure = () => {
      // A hidden tab has no width.
      if (element.clientWidth > 0) setWide(element.clientWidth >= width);
    };
    measure();
    const observer = new ResizeObserver(measure);
    observer.observe(element);
    return () => observer.disconnect();
  }, [width]);
  return { ref, isWide };
}

/**
 * What the member chose comes before what was requested, and "today" is the last resort. A changed
 * request clears the choice, so that the new request shows.
 */
function useSections(props: ProductTodayHomeProps) {
  const { requestedSection, requestedMoment, onSectionChange } = props;
  const t = useTranslate();
  const [chosen, setChosen] = useState<TodayHomeSection>();
  const [previous, setPrevious] = useState<TodayHomeSection>("today");
  const [lastRequested, setLastRequested] = useState(requestedSection);
  // Setting state while rendering makes React start over before it renders the children.
  // Remembering the last request keeps this from repeating.
  if (requestedSection !== lastRequested) {
    setLastRequested(requestedSection);
    setChosen(undefined);
  }
  const [lastMoment, setLastMoment] = useState<string>();
  const [moment, setMoment] = useState<RequestedMoment>();
  // The nonce tells a new request for the same moment from a mere rerender. This stands after the
  // reset above, so when both requests change together, "moments" wins.
  if (requestedMoment && requestedMoment.nonce !== lastMoment) {
    setLastMoment(requestedMoment.nonce);
    setMoment(requestedMoment);
    setChosen("moments");
  }
  // A section that exists and has no test of its own counts as offered.
  const isOffered = (name: TodayHomeSection) => {
    const section = homeSections[name];
    return section !== undefined && (section.isOffered?.(props) ?? true);
  };
  const section = chosen ?? requestedSection ?? "today";
  // A section that is still loading isn't ready but keeps its place, with skeleton rows for
  // content. One that is neither ready nor loading gives way to "today".
  const isReady = isOffered(section);
  // It stays there: a page that changes under the member's hands is a nuisance.
  if (!isReady && !homeSections[section]?.isLoading?.(props)) setChosen("today");
  const openSection = useCallback(
    (next: TodayHomeSection) => {
      // Opening the current section again must not record it as `previous`, or going back from
      // settings would lead to settings.
      if (next === section) return;
      setPrevious(section);
      setChosen(next);
      setMoment(undefined);
      onSectionChange(next);
    },
    [section, onSectionChange],
  );
  const openMoment = useCallback(
    (postId: string) => {
      // `openSection` clears the moment when it changes section, so the moment has to be set after
      // it. The fresh nonce marks a second opening of the same post as a new request.
      openSection("moments");
      setMoment({ postId, nonce: crypto.randomUUID() });
    },
    [openSection],
  );
  useEffect(() => {
    const openMemory = () => openSection("memory");
    addEventListener(MEMORY_TOPIC_EVENT, openMemory);
    return () => removeEventListener(MEMORY_TOPIC_EVENT, openMemory);
  }, [openSection]);
  // The current section keeps its tab even when it is no longer offered, and one marked `hasNoTab`
  // has a tab while it is open. The resulting order is also what the section shortcuts count by.
  const tabs = TODAY_HOME_SECTIONS.filter((name) => isOffered(name) || name === section).flatMap((value) => {
    const { label, icon, count, hasNoTab } = homeSections[value] ?? {};
    return label && icon && (!hasNoTab || value === section)
      ? { value, label: t(label), icon, count: count?.(props) }
      : [];
  });
  return { section, isReady, openSection, isOffered, tabs, previous, moment, openMoment };
}

/** The conversation, which may not be there yet when something is to be said in it. */
function useControls(open: () => void) {
  const controls = useRef<WorkbenchControls>(null);
  const waiting = useRef<((controls: WorkbenchControls) => void) | undefined>(undefined);
  const attach = useCallback((next: WorkbenchControls | null) => {
    controls.current = next;
    // What was waiting runs once and is then forgotten. Detaching passes null and leaves it in
    // place for the next conversation.
    if (next) waiting.current?.(next);
    if (next) waiting.current = undefined;
  }, []);
  const withControls = useCallback(
    (act: (controls: WorkbenchControls) => void) => {
      if (controls.current) return act(controls.current);
      // There is room for one action, so a later one replaces an earlier one. It is stored before
      // `open`, so that it is there when the conversation attaches.
      waiting.current = act;
      open();
    },
    [open],
  );
  return { attach, withControls };
}

/** Opens to-dos by their id, and that of a link as soon as its source is there. */
function useOpenTodo(
  { requestedTodoId, unifiedTodoSource }: ProductTodayHomeProps,
  open: (subject: HomeSubject) => void,
): (id: string) => void {
  const t = useTranslate();
  const latest = useRef<string>(undefined);
  const openTodo = useStableCallback(async (id: string) => {
    // Guards against answers that arrive out of order: if A loads slowly and B is asked for
    // meanwhile, A's answer no longer matches `latest` and is dropped.
    latest.current = id;
    try {
      const todo = await unifiedTodoSource?.todos.loadTodo(id);
      if (todo && latest.current === id) open(todoSubject(todo));
    } catch {
      productToast.error(t("todayHome.unifiedTodos.gone"));
    }
  });
  // The effect follows the key rather than the source object, so a new object with the same key
  // doesn't open the linked to-do again.
  const sourceKey = unifiedTodoSource?.key;
  useEffect(() => {
    if (requestedTodoId !== undefined && sourceKey !== undefined) void openTodo(requestedTodoId);
  }, [requestedTodoId, sourceKey, openTodo]);
  return useCallback((id) => void openTodo(id), [openTodo]);
}

/** The front page of the product: what waits for the member, what is new, and somebody to ask. */
export function ProductTodayHome(props: ProductTodayHomeProps) {
  const { partnerAvatar, partnerName, onExpandReport, briefSource } = props;
  const t = useTranslate();
  const locale = useLocale();
  const { ref, isWide } = useIsWide(TWO_COLUMNS_WIDTH);
  const paper = useRef<HTMLDivElement>(null);
  const { section, isReady, openSection, isOffered, tabs, previous, moment, openMoment } = useSections(props);
  const [expanded, setExpanded] = useState(false);
  const [subject, discuss] = useState<HomeSubject>();
  const openTodo = useOpenTodo(props, (todo) => {
    openSection("unified");
    discuss(todo);
  });
  const [briefView, setBriefView] = useState<TodayBriefView>({});
  const isShown = useDocumentTabVisible();
  // The conversation shows beside the page when there is room, or in its place when expanded.
  const hasColumn = isWide || expanded;
  // Where page and conversation stand side by side, it is open, and only has to load.
  const expandNarrow = useCallback(() => {
    // The width is read at the time of the call, which keeps this callback the same when the
    // layout changes.
    if (ref.current && ref.current.clientWidth < TWO_COLUMNS_WIDTH) setExpanded(true);
  }, [ref]);
  const { attach, withControls } = useControls(expandNarrow);

  // Mirrors the latest values for `readContext`, which can then stay one and the same function.
  // The layout effect renews the mirror after each render.
  const shown = useRef({ section, subject, locale, briefSource, briefView });
  useLayoutEffect(() => {
    shown.current = { section, subject, locale, briefSource, briefView };
  });
  // State arrives with the next render, but `BriefCard` speaks right after calling this. Writing
  // the ref at once lets `readContext` find the new card already.
  const openBrief = useCallback((view: TodayBriefView) => {
    // What is said next is about this already.
    shown.current = { ...shown.current, briefView: view };
    setBriefView(view);
  }, []);
  const home = useMemo(
    () => ({
      ...props,
      briefView,
      openBrief,
      section,
      openSection,
      requestedMoment: moment,
      openMoment,
      openTodo,
      isOffered,
      subject,
      discuss,
      // Both go through `withControls`, so in a narrow page they open the conversation first and
      // act once it is attached.
      say: (text: string, userText: string) => withControls(({ send }) => send(text, userText)),
      revealMessage: (sequence: number) => withControls(({ reveal }) => reveal(sequence)),
    }),
    [
      props,
      briefView,
      openBrief,
      section,
      openSection,
      moment,
      openMoment,
      openTodo,
      isOffered,
      subject,
      withControls,
    ],
  );

  const readContext = useCallback(() => {
    const {
      section: current,
      subject: todo,
      locale: language,
      briefSource: brief,
      briefView: view,
    } = shown.current;
    // A to-do under discussion takes the place of the page: no cards and no visible text go along.
    // The cut at 160 counts UTF-16 units and may split an emoji; `toWellFormed` replaces the lone
    // half with U+FFFD.
    if (todo)
      return {
        version: 2,
        section: "unified",
        locale: language,
        timeZone: "Asia/Shanghai",
        cards: [],
        analysisOnly: true,
        selected: { kind: "todo", id: todo.id, label: todo.title.slice(0, 160).toWellFormed() },
        ...(todo.readOnly && { todoReadOnly: true }),
        ...(todo.snapshot && { todoSnapshot: todo.snapshot }),
      };
    // Cards come along from the brief on "today"; elsewhere the list is empty. A page without text
    // leaves `visiblePage` out.
    return {
      version: 2,
      section: current,
      locale: language,
      timeZone: Intl.DateTimeFormat().resolvedOptions().timeZone,
      ...(brief && current === "today" ? briefContext(brief.archive, view, language) : { cards: [] }),
      ...(paper.current?.innerText && {
        visiblePage: shortenText(paper.current.innerText, MAX_VISIBLE_TEXT, { locale: "en-US" }),
      }),
    };
  }, []);

  // A wish for focus that stands until anything within the page receives it, when the root's
  // `onFocus` clears it.
  const [takesFocus, setTakesFocus] = useState(false);
  /** Leads to the text, which may still have to load. */
  function compose(): void {
    // A text box inside a hidden column can't take focus, so `activeElement` is compared
    // afterwards. If the attempt failed, the column is opened where it is narrow and the wish is
    // left to `takesFocus`.
    const text = ref.current?.querySelector<HTMLElement>("[data-slot=workbench-composer] [role=textbox]");
    text?.focus();
    if (text && text === document.activeElement) return;
    expandNarrow();
    setTakesFocus(true);
  }
  // Leaves a to-do under discussion for the general conversation; with no subject it just leads to
  // the text box.
  const openConversation = useStableCallback(() => {
    if (!subject) return compose();
    discuss(undefined);
    expandNarrow();
    setTakesFocus(true);
  });
  // Subscribed while the document tab is visible, so a home page in a hidden tab doesn't answer
  // the request.
  useEffect(
    () => (isShown ? subscribeHomeConversation(openConversation) : undefined),
    [isShown, openConversation],
  );
  const onKeyDown = (event: KeyboardEvent<HTMLElement>) =>
    handleHomeKey(event, {
      onSection: (index) => tabs[index] && openSection(tabs[index].value),
      onCompose: compose,
      // Goes back one layer at a time: the expanded conversation, then settings or partner, then
      // the subject, then the open card. With a card open under an expanded conversation, the
      // first call closes the conversation and the second the card. False reports that there was
      // nothing to leave.
      onBack() {
        if (expanded) setExpanded(false);
        else if (section === "settings" || section === "partner") openSection(previous);
        else if (subject) discuss(undefined);
        else if (section === "today" && briefView.cardId !== undefined)
          openBrief({ ...briefView, cardId: undefined });
        else return false;
        return true;
      },
    });

  const Content = homeSections[section]?.Content;
  const name = partnerName ?? t("todayHome.partner");
  return (
    <TodayHomeContext value={home}>
      {/* oxlint-disable-next-line jsx-a11y/no-static-element-interactions -- only shortcuts */}
      <div
        ref={ref}
        data-slot="today-home"
        className="flex h-full min-h-0 bg-surface"
        onKeyDown={onKeyDown}
        // It has arrived, or somebody has gone on.
        onFocus={() => setTakesFocus(false)}
      >
        <div hidden={expanded} className="flex min-w-0 grow flex-col">
          <div ref={paper} className="@container/paper min-h-0 grow overflow-y-auto">
            <div className="mx-auto flex min-h-full max-w-302 flex-col px-7 pt-5">
              <HomeHeader />
              <Tabs
                aria-label={t("todayHome.sections")}
                value={section}
                onValueChange={openSection}
                tabs={tabs}
                className="mt-1.5"
                listClassName="-mx-7 px-5 @max-2xl/paper:[&_svg]:hidden"
              >
                {isReady ? Content && <Content /> : <SkeletonRows />}
              </Tabs>
            </div>
          </div>
          {!hasColumn && (
            <div className="flex shrink-0 items-center gap-2 border-t border-line px-5 py-2.5">
              <button
                type="button"
                data-guide="companion"
                className="flex h-10 min-w-0 grow items-center gap-2.5 rounded-xl border border-edge/50 px-3 text-left text-muted hover:border-edge"
                onClick={compose}
              >
                <DigitalCompanionAvatar avatar={partnerAvatar} className="size-6" />
                <span className="truncate">{t("todayHome.companion.placeholder", { name })}</span>
              </button>
              <IconButton
                icon={Columns2}
                label={t("todayHome.companion.sideBySide")}
                onClick={() => void onExpandReport().catch(() => undefined)}
              />
            </div>
          )}
        </div>
        {/* What is half written there outlives a narrower window. */}
        <Activity mode={hasColumn ? "visible" : "hidden"}>
          <CompanionColumn
            controls={attach}
            readContext={readContext}
            takesFocus={takesFocus}
            expanded={expanded}
            onExpandedChange={setExpanded}
          />
        </Activity>
        {props.automaticMessageFlight && isShown && (
          <FlyingMessage key={props.automaticMessageFlight.id} {...props.automaticMessageFlight} />
        )}
      </div>
    </TodayHomeContext>
  );
}
