/*
 * Loads either a page of the to-do list or one opened to-do with the list beside it, and holds the
 * result as state. Loads start when the list query or the opened id changes, on workspace events,
 * on focus or visibility changes, and on a timer. Each load takes a number from the shared
 * generation counter and may write its results only while that number is the latest. Local edits
 * go through updateTodo and updateAuthorization, which patch the state without a request.
 */
import { isNetworkConnectionFailure } from "@corvane/client-sdk/controlPlane/failure.ts";
import { failureText } from "@corvane/client-sdk/errors/failures.ts";
import {
  isUsableAuthorization,
  type AuthorizedExternalTodoPage,
  type ExternalTodo,
  type ExternalTodoAuthorization,
  type ExternalTodoStatus,
} from "@corvane/client-sdk/externalTodos/records.ts";
import { payloadString } from "@corvane/client-sdk/realtime/events.ts";
import type { EventEnvelopeV1 } from "@corvane/client-sdk/realtime/realtimeMessage.ts";
import type { Paging } from "@corvane/product-ui/components/lists/NumberedPagination.tsx";
import { productToast } from "@corvane/product-ui/components/feedback/ProductToaster.tsx";
import { useLocale, useTranslate } from "@corvane/product-ui/i18n/useTranslate.ts";
import { useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from "react";
import { useWorkspace, useWorkspaceBridge } from "../data/pageContext.ts";
import { onWorkspaceEvents } from "../realtime/invalidation.ts";

const PAGE_SIZE = 10;
const SEARCH_PAUSE_MS = 250;
const POLL_MS = 10_000;

const EMPTY_PAGE: AuthorizedExternalTodoPage = {
  items: [],
  pendingCount: 0,
  completedCount: 0,
  authorizations: [],
  applicationCounts: [],
  total: 0,
  page: 1,
  pageSize: PAGE_SIZE,
};

/**
 * Looks for the code as a whole word within the failure's text. An underscore counts as part of a
 * word, so a longer code such as OSTREL_KELT_AUTH_EXPIRED_SOON doesn't match.
 */
const isLoginFailure = (failure: unknown) =>
  /\bOSTREL_KELT_AUTH_(?:EXPIRED|REQUIRED)\b/.test(failureText(failure));

interface ListQuery extends Paging {
  readonly status: ExternalTodoStatus;
  readonly query: string;
  readonly applicationId?: string;
}

/** What the page shows, kept current; a load that was overtaken is dropped with its failure. */
export function useTodoLoads(todoId: string | undefined, onLeave: () => void) {
  const t = useTranslate();
  const locale = useLocale();
  const { id: workspaceId } = useWorkspace();
  const { productSettings } = useWorkspaceBridge();
  const [page, setPage] = useState(EMPTY_PAGE);
  const [selected, setSelected] = useState<ExternalTodo>();
  const [list, setList] = useState<ListQuery>({
    status: "PENDING",
    query: "",
    page: 1,
    pageSize: PAGE_SIZE,
  });
  const [busy, setBusy] = useState(true);
  // Stays true until a page was shown or a load failed. Until then even a failed background load
  // is reported through hasFailed.
  const [isFirstLoad, setFirstLoad] = useState(true);
  const [hasFailed, setFailed] = useState(false);
  // Raised by each load, by change and by the cleanup of the loading effect. A ref and not state,
  // because running loads must see the new value at once.
  const generation = useRef(0);

  // shownFirst steps in only while the list has no application of its own, as when a to-do is
  // opened directly.
  async function loadList(isCurrent: () => boolean, isForced: boolean, shownFirst?: string): Promise<void> {
    const { applicationId = shownFirst, ...query } = list;
    const found = await productSettings.listExternalTodos({
      ...query,
      forceAuthorizationCheck: isForced,
      applicationId: applicationId ?? "",
    });
    if (!isCurrent()) return;
    const ids = found.applicationCounts.map((each) => each.applicationId);
    // Keeps the application asked for while it still has a count, else takes the first. With "b"
    // asked for and counts for "a" and "c", it becomes "a", this answer is dropped, and the
    // changed list loads again. Without any counts it is undefined, and the empty page is shown.
    const active = ids.find((id) => id === applicationId) ?? ids[0];
    if (active !== list.applicationId) {
      // The change starts the next load.
      const { applicationId: _gone, ...others } = list;
      return setList(active === undefined ? others : { ...others, applicationId: active });
    }
    setPage(found);
    setFirstLoad(false);
  }

  // The to-do comes first because it names the application whose authorization is checked. That
  // check goes through the list call, of which only the authorizations are used here.
  async function loadSelected(id: string, isCurrent: () => boolean, isForced: boolean): Promise<void> {
    const todo = await productSettings.getExternalTodo(id);
    if (isForced && todo.providerType === "OSTREL_KELT") {
      const { applicationId } = todo;
      const { authorizations } = await productSettings.listExternalTodos({
        status: "ALL",
        query: "",
        applicationId,
        page: 1,
        pageSize: PAGE_SIZE,
        forceAuthorizationCheck: true,
      });
      // Must come before onLeave, or an overtaken load would close a to-do that was opened since.
      if (!isCurrent()) return;
      if (
        !authorizations.some((each) => each.applicationId === applicationId && isUsableAuthorization(each))
      ) {
        setSelected(undefined);
        return onLeave();
      }
    }
    if (!isCurrent()) return;
    setSelected(todo);
    // The list stands beside it. Without it the to-do can still be decided on.
    await loadList(isCurrent, false, todo.applicationId).catch(() => undefined);
  }

  // A background load shows neither the busy state nor a toast. A forced one asks for a fresh
  // authorization check, and its failure may close the opened to-do or empty the list.
  async function load(isBackground = false, isForced = false): Promise<void> {
    const own = ++generation.current;
    const isCurrent = () => generation.current === own;
    if (!isBackground) setBusy(true);
    try {
      if (todoId === undefined) {
        setSelected(undefined);
        await loadList(isCurrent, isForced);
      } else await loadSelected(todoId, isCurrent, isForced);
      if (isCurrent()) setFailed(false);
    } catch (failure) {
      if (!isCurrent()) return;
      // Only a forced load leaves the to-do over a failed login. In any other load the to-do
      // already shown stays.
      if (isForced && todoId !== undefined && isLoginFailure(failure)) {
        setSelected(undefined);
        return onLeave();
      }
      // Without a connection nobody knows better than the list that is there.
      if (isForced && todoId === undefined && !isNetworkConnectionFailure(failure)) setPage(EMPTY_PAGE);
      // What was never loaded isn't empty.
      if (isForced || !isBackground || isFirstLoad) setFailed(true);
      setFirstLoad(false);
      if (!isBackground) productToast.error(t("externalTodos.loadFailed"), { id: "external-todos" });
    } finally {
      // A background load that overtook a visible one ends the busy state too, since the older
      // load is no longer allowed to.
      if (isCurrent()) setBusy(false);
    }
  }

  // Signing in takes minutes, in which the member may turn to another list.
  const latest = useRef(load);
  useLayoutEffect(() => void (latest.current = load));
  const start = useEffectEvent(() => void load());
  // Does nothing while the document is hidden, so neither the timer nor an event causes requests
  // then. Coming back into view triggers a forced refresh.
  const refresh = useEffectEvent((isForced: boolean) => {
    if (document.visibilityState === "visible") void load(true, isForced);
  });
  // On a slow connection it would overtake the load that is under way, again and again.
  const poll = useEffectEvent(() => {
    if (!busy) refresh(false);
  });
  const { status, query, applicationId } = list;
  // Each change restarts the timer: typing "abc" with less than 250 ms between the keys sends one
  // request, for "abc". The cleanup also raises the generation, so an answer to the old query
  // can't appear during the pause. The fields are listed instead of the list object, so an equal
  // copy of it starts no load.
  useEffect(() => {
    const timer = setTimeout(start, query === "" ? 0 : SEARCH_PAUSE_MS);
    return () => {
      clearTimeout(timer);
      generation.current += 1;
    };
  }, [productSettings, locale, todoId, status, query, applicationId, list.page, list.pageSize]);

  useEffect(() => {
    const isOurs = (event: EventEnvelopeV1) =>
      event.aggregateType === "external_todo" &&
      event.eventType === "EXTERNAL_TODO_UPDATED" &&
      payloadString(event, "workspaceId") === workspaceId;
    const unsubscribe = onWorkspaceEvents(workspaceId, isOurs)(() => refresh(false));
    const timer = setInterval(() => poll(), POLL_MS);
    // Returning to the window can fire both events. The second load then overtakes the first.
    // Hiding the document fires visibilitychange too, which refresh ignores.
    const verify = () => refresh(true);
    addEventListener("focus", verify);
    document.addEventListener("visibilitychange", verify);
    return () => {
      unsubscribe();
      clearInterval(timer);
      removeEventListener("focus", verify);
      document.removeEventListener("visibilitychange", verify);
    };
  }, [workspaceId]);

  /** A change by the member overtakes what is still loading. */
  function change(next: Partial<ListQuery>): void {
    generation.current += 1;
    // Since next is spread last, a new query on page 4 goes back to page 1, while a change to page
    // 3 keeps its 3.
    setList({ ...list, page: 1, ...next });
  }

  // The selected to-do is given out only if its id is the one asked for, so the previous one
  // doesn't show under a new id while that loads.
  return {
    page,
    selected: selected?.id === todoId ? selected : undefined,
    list,
    busy,
    isFirstLoad,
    hasFailed,
    // Goes through the ref, so a caller that kept this function from an earlier render still loads
    // the list of the latest one.
    load: (...options: Parameters<typeof load>) => latest.current(...options),
    change,
    /** Puts what is known of a to-do where it is shown. */
    updateTodo: (id: string, update: (todo: ExternalTodo) => ExternalTodo) => {
      // Both places are patched, as the opened to-do may also be in the list. Totals and counts
      // stay as loaded.
      setPage((shown) => ({
        ...shown,
        items: shown.items.map((todo) => (todo.id === id ? update(todo) : todo)),
      }));
      setSelected((todo) => (todo?.id === id ? update(todo) : todo));
    },
    updateAuthorization: (status: ExternalTodoAuthorization) =>
      setPage((shown) => {
        // Replaces the application's entry or adds a missing one, so there is one per application.
        // The updated entry moves to the end.
        const others = shown.authorizations.filter((each) => each.applicationId !== status.applicationId);
        return { ...shown, authorizations: [...others, status] };
      }),
  };
}
