import {
  isUsableAuthorization,
  TODO_PENDING,
  todoStatuses,
  type ExternalTodo,
  type ExternalTodoStatus,
} from "@corvane/client-sdk/externalTodos/records.ts";
import Bot from "lucide-react/icons/bot";
import ExternalLink from "lucide-react/icons/external-link";
import ListChecks from "lucide-react/icons/list-checks";
import RefreshCw from "lucide-react/icons/refresh-cw";
import { useEffect, useEffectEvent, useRef, useState } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { IconButton } from "../../components/buttons/IconButton.tsx";
import { TextButton } from "../../components/buttons/TextButton.tsx";
import { cn } from "../../components/cn.ts";
import { AsyncView } from "../../components/feedback/AsyncView.tsx";
import { Badge } from "../../components/feedback/Badge.tsx";
import { EmptyState } from "../../components/feedback/EmptyState.tsx";
import { productToast } from "../../components/feedback/ProductToaster.tsx";
import { SearchField } from "../../components/forms/SearchField.tsx";
import { SegmentedControl } from "../../components/forms/SegmentedControl.tsx";
import { Select } from "../../components/forms/Select.tsx";
import { NumberedPagination } from "../../components/lists/NumberedPagination.tsx";
import { useNow } from "../../components/text/useNow.ts";
import { useInvalidate } from "../../data/invalidation.ts";
import { useMutation } from "../../data/useMutation.ts";
import { useQuery } from "../../data/useQuery.ts";
import { useFormat, useTranslate } from "../../i18n/useTranslate.ts";
import { useDocumentTabVisible } from "../../shell/tabs/documentTab.ts";
import { useTodayHome } from "../context.ts";
import { TODOS_KEY } from "../keys.ts";
import { AutoApprovalSheet } from "../../externalTodos/autoApproval/AutoApprovalSheet.tsx";
import { AUTO_APPROVAL_KEY } from "../../externalTodos/autoApproval/source.ts";
import { ApprovalDrawer } from "../../externalTodos/drawer/ApprovalDrawer.tsx";
import { readingErrors } from "../../externalTodos/drawer/useDecision.ts";
import { LoginNotices } from "../../externalTodos/LoginNotices.tsx";
import { externalTodoSuggestionLabel } from "../../externalTodos/suggestions.ts";
import { ApprovalDesktop } from "../todos/ApprovalDesktop.tsx";
import type { UnifiedTodoSource } from "../todos/port.ts";
import {
  loadUnifiedTodoPage,
  synchronizeUnifiedTodosOnce,
  todoSubject,
  unifiedTodoAuthorizationFor,
} from "../todos/unifiedTodos.ts";

/**
 * Sent with the query and used again by the pagination, so that both count pages alike.
 */
const PAGE_SIZE = 20;
const MINUTE_MS = 60_000;
const ERRORS = { fallback: "todayHome.unifiedTodos.failed" } as const;

/**
 * There are two ways into one synchronisation: a silent one on opening and a spoken one from the
 * button. Just the second sets isRunning, so the button isn't busy during the first.
 */
function useSynchronisation(source: UnifiedTodoSource, reload: () => void) {
  const t = useTranslate();
  const [isRunning, setRunning] = useState(false);
  // On opening the list, without a word: a failure only leaves it as it was.
  const onOpen = useEffectEvent(
    () => void synchronizeUnifiedTodosOnce(source)?.then(reload, () => undefined),
  );
  // Depends on the key, so a new source object with the same key doesn't start another run. The
  // effect event still sees the latest source and reload. If no promise comes back, nothing is
  // reloaded.
  useEffect(() => onOpen(), [source.key]);

  // Failures are caught inside, which lets the caller drop the promise. The busy state ends and
  // the list is reloaded after success and failure alike.
  async function synchronize(): Promise<void> {
    const onStart = () => productToast.info(t("todayHome.unifiedTodos.syncStarted"));
    setRunning(true);
    try {
      // The notice of the start is passed as a callback, so it is shown when the synchronisation
      // calls it and not at the click. A falsy result ends without a word of success.
      if (await synchronizeUnifiedTodosOnce(source, onStart, true))
        productToast.success(t("todayHome.unifiedTodos.syncCompleted"));
    } catch {
      // Failures of one source share one id, which marks them as the same notice.
      productToast.error(t("todayHome.unifiedTodos.syncFailed"), { id: `today-todo-sync:${source.key}` });
    }
    setRunning(false);
    reload();
  }
  return { isRunning, synchronize: () => void synchronize() };
}

/**
 * A row has three actions that don't depend on each other: its text makes the to-do the subject,
 * the text button asks for a suggestion, and the icon opens the source.
 */
function TodoRow({ todo, source }: { readonly todo: ExternalTodo; readonly source: UnifiedTodoSource }) {
  const t = useTranslate();
  const format = useFormat();
  const { discuss, subject } = useTodayHome();
  const { id, title, workflowTypeName, nodeName, initiatorName, receivedAt, dueAt, isRemark } = todo;
  // Decides whether the due time is shown, whether the row can be late and whether a suggestion
  // can be asked for.
  const isPending = isRemark === TODO_PENDING;
  const errors = readingErrors(todo.systemName, ERRORS.fallback);
  const open = useMutation(() => source.openSource(id), { errors });
  const suggest = useMutation(() => source.requestSuggestion(id), { invalidates: [TODOS_KEY], errors });
  const now = useNow(MINUTE_MS);
  // The to-do must be pending, have a due time and be past it: at 10:00, one due at 09:59 is late
  // and one due at 10:00 isn't. A date that can't be parsed gives NaN, which compares as false, so
  // the row isn't marked.
  const isLate = isPending && dueAt !== undefined && Date.parse(dueAt) < now;
  // The list finds a row by its data-home-item when it returns the focus, so the attribute has to
  // hold the to-do's id. The suggestion button is also disabled while the to-do itself says
  // GENERATING, which covers a request that this row didn't make. A to-do that is no longer
  // pending has a label there if it already has a suggestion, but can't ask for another.
  return (
    <li
      className={cn(
        "flex items-center gap-3 py-2",
        subject?.id === id && "-mx-2 rounded-md bg-accent-soft px-2",
      )}
    >
      <button
        type="button"
        data-home-item={id}
        aria-current={subject?.id === id || undefined}
        className="min-w-0 grow rounded-sm text-left hover:text-accent-ink"
        onClick={() => discuss(todoSubject(todo))}
      >
        <span className="block truncate font-medium" title={title}>
          {title}
        </span>
        <span className="block truncate text-sm text-muted">
          {[workflowTypeName, nodeName, initiatorName].filter(Boolean).join(" · ")}
        </span>
      </button>
      <span className="shrink-0 text-right text-sm">
        <span className={cn("block", isLate ? "text-danger-ink" : "text-muted")}>
          {isPending && dueAt !== undefined
            ? t("todayHome.waiting.due", { time: format.dateTime(dueAt) })
            : format.relativeTime(receivedAt)}
        </span>
        <TextButton
          className="font-normal"
          disabled={!isPending || suggest.isPending || todo.aiSuggestionStatus === "GENERATING"}
          onClick={() => suggest.mutate()}
        >
          {(isPending || todo.aiApprovalSuggestion !== undefined) &&
            externalTodoSuggestionLabel(todo, suggest.isPending, t)}
        </TextButton>
      </span>
      <IconButton
        icon={ExternalLink}
        label={t("todayHome.unifiedTodos.open", { system: todo.systemName })}
        busy={open.isPending}
        onClick={() => open.mutate()}
      />
    </li>
  );
}

/** Says how many questions wait, or that nothing is handled any more, since that happens without the member. */
function AutoApprovalButton({
  source,
  onClick,
}: {
  readonly source: UnifiedTodoSource;
  readonly onClick: () => void;
}) {
  const t = useTranslate();
  // Loaded while the document tab is visible, and again when the source reports a change.
  const overview = useQuery({
    key: [AUTO_APPROVAL_KEY, "overview"],
    enabled: useDocumentTabVisible(),
    invalidateOn: [source.onChanged],
    load: source.autoApproval.getAutoApprovals,
  });
  // Applications that are switched off count neither for the warning nor for the sum. Before the
  // data is there the list is empty, and no badge is shown.
  const used = overview.data?.applications.filter(({ enabled }) => enabled) ?? [];
  // One enabled application with a reason is enough, and the warning then replaces the number.
  // With 2 and 3 questions the badge says 5, but if either application is unavailable it says
  // stopped.
  const isStopped = used.some(({ unavailableReason }) => unavailableReason !== undefined);
  const count = used.reduce((sum, { questionCount }) => sum + questionCount, 0);
  return (
    <Button tone="ghost" icon={Bot} onClick={onClick}>
      {t("autoApproval.title")}
      {isStopped ? (
        <Badge tone="warning">{t("autoApproval.stopped")}</Badge>
      ) : (
        count > 0 && <Badge tone="accent">{t("autoApproval.asks", { count })}</Badge>
      )}
    </Button>
  );
}

interface TodosProps {
  readonly source: UnifiedTodoSource;
  /** The to-do that has just been closed; its row gets the focus. */
  readonly closedId: string | undefined;
}

function Todos({ source, closedId }: TodosProps) {
  const t = useTranslate();
  // The filters and the page belong to this component, so they start afresh when the list is
  // mounted again after an open to-do.
  const [status, setStatus] = useState<ExternalTodoStatus>("PENDING");
  const [applicationId, setApplicationId] = useState<string>();
  const [search, setSearch] = useState("");
  const [page, setPage] = useState(1);
  const [isAutomating, setAutomating] = useState(false);
  const { openTodo } = useTodayHome();
  // Serves as part of the key and as the request, so each combination of filters and page is a
  // query of its own. The application is left out altogether until one is chosen.
  const query = {
    status,
    query: search,
    page,
    pageSize: PAGE_SIZE,
    ...(applicationId !== undefined && { applicationId }),
  };
  const todos = useQuery({
    key: [...TODOS_KEY, source.key, query],
    enabled: useDocumentTabVisible(),
    keepPrevious: true,
    invalidateOn: [source.onChanged],
    load: () => loadUnifiedTodoPage(source, query),
  });
  const { isRunning, synchronize } = useSynchronisation(source, todos.refetch);
  const loaded = todos.data?.page;
  const list = useRef<HTMLUListElement>(null);
  // Takes the id from the first render and holds it until it has been used. As a ref it can be
  // cleared without another render.
  const returnsTo = useRef(closedId);
  useEffect(() => {
    // The rows don't exist before a page has loaded, so the id is kept until then.
    if (!loaded || returnsTo.current === undefined) return;
    // The id is escaped because quotes or backslashes in it would break the selector.
    list.current?.querySelector<HTMLElement>(`[data-home-item="${CSS.escape(returnsTo.current)}"]`)?.focus();
    // Cleared even if the row isn't on this page, so a later page or filter doesn't draw the focus
    // away from where the member is.
    returnsTo.current = undefined;
  }, [loaded]);
  // Read from the query that came back with the data and not from the state above, so the select
  // and the login notice belong to the list on screen while another one loads.
  const shownId = todos.data?.query.applicationId;
  const authorization = loaded && unifiedTodoAuthorizationFor(loaded, shownId);
  /** Another filter begins at its first page. */
  const filter =
    <Value,>(set: (value: Value) => void) =>
    (value: Value) => {
      // React puts both updates into one render, so the new filter isn't requested with the old
      // page: on page 4, choosing another system asks for its page 1.
      set(value);
      setPage(1);
    };
  // The first status goes to the end of the choices, so a, b, c is offered as b, c, a. The select
  // for systems needs at least two of them, and adds the pending count to a name when it is above
  // 0. Pagination begins with the 21st to-do, as 20 fit on one page.
  return (
    <>
      <div className="flex flex-wrap items-center gap-2 pb-2">
        <SegmentedControl
          aria-label={t("common.status")}
          value={status}
          onValueChange={filter(setStatus)}
          choices={[...todoStatuses.slice(1), todoStatuses[0]].map((value) => ({
            value,
            label: t(`todayHome.unifiedTodos.status.${value}`),
          }))}
        />
        {loaded && loaded.applicationCounts.length > 1 && (
          <Select
            className="w-44"
            aria-label={t("todayHome.unifiedTodos.system")}
            value={shownId}
            onValueChange={filter(setApplicationId)}
            choices={loaded.applicationCounts.map((each) => ({
              value: each.applicationId,
              label: each.pendingCount > 0 ? `${each.systemName} ${each.pendingCount}` : each.systemName,
            }))}
          />
        )}
        <SearchField
          className="max-w-48 grow basis-40"
          placeholder={t("externalTodos.search")}
          value={search}
          onValueChange={filter(setSearch)}
        />
        <div className="ml-auto flex items-center gap-2">
          {loaded?.applicationCounts.some(({ providerType }) => providerType === "OSTREL_KELT") && (
            <AutoApprovalButton source={source} onClick={() => setAutomating(true)} />
          )}
          {source.synchronize && (
            <IconButton
              icon={RefreshCw}
              label={t("todayHome.unifiedTodos.sync")}
              busy={isRunning}
              onClick={synchronize}
            />
          )}
        </div>
      </div>
      {authorization && (
        <LoginNotices
          authorizations={[authorization]}
          className="mb-2"
          onAuthorize={async (id, origin) => {
            const login = await source.authorize(id, origin);
            // A login that can be used starts a synchronisation, which also reloads the list;
            // after any other result the list stays as it is.
            if (isUsableAuthorization(login)) synchronize();
          }}
        />
      )}
      <ApprovalDesktop source={source} />
      <AsyncView
        query={todos}
        errors={ERRORS}
        isEmpty={({ page: { items } }) => items.length === 0}
        empty={
          // Whoever isn't signed in learns nothing from an empty list.
          authorization && (authorization.isUnreachable || !isUsableAuthorization(authorization)) ? (
            <></>
          ) : (
            <EmptyState icon={ListChecks} title={t("todayHome.unifiedTodos.empty")} />
          )
        }
      >
        {({ page: { items } }) => (
          <ul ref={list} className="divide-y divide-line">
            {items.map((todo) => (
              <TodoRow key={todo.id} todo={todo} source={source} />
            ))}
          </ul>
        )}
      </AsyncView>
      {loaded && loaded.total > PAGE_SIZE && (
        <NumberedPagination
          page={page}
          pageSize={PAGE_SIZE}
          pageSizes={[]}
          total={loaded.total}
          onChange={(paging) => setPage(paging.page)}
        />
      )}
      {isAutomating && (
        <AutoApprovalSheet
          source={source.autoApproval}
          onOpenTodo={(id) => {
            setAutomating(false);
            openTodo(id);
          }}
          onClose={() => setAutomating(false)}
        />
      )}
    </>
  );
}

/** One to-do, in place of the list. The companion beside it talks about the same one. */
function OpenTodo({ source, todoId }: { readonly source: UnifiedTodoSource; readonly todoId: string }) {
  const { discuss } = useTodayHome();
  // The key contains "open" and the id, which keeps it apart from the list queries, while its
  // beginning lets the same invalidation reach it.
  const todo = useQuery({
    key: [...TODOS_KEY, source.key, "open", todoId],
    enabled: useDocumentTabVisible(),
    invalidateOn: [source.onChanged],
    load: () => source.todos.loadTodo(todoId),
  });
  const invalidate = useInvalidate();
  // Declared before the to-do has loaded, but called from the drawer, which is drawn from loaded
  // data. By then the system's name is there for the messages.
  const suggest = useMutation(() => source.requestSuggestion(todoId), {
    invalidates: [TODOS_KEY],
    errors: readingErrors(todo.data?.systemName ?? "", ERRORS.fallback),
  });
  // While a suggestion is being requested, a copy of the to-do says GENERATING, so the drawer
  // shows it without waiting for a reload and the loaded record stays unchanged. Detail from the
  // drawer is added to the subject, and closing clears the subject, which brings the list back.
  return (
    <AsyncView query={todo} errors={ERRORS}>
      {(shown) => (
        <ApprovalDrawer
          todo={suggest.isPending ? { ...shown, aiSuggestionStatus: "GENERATING" } : shown}
          source={source.todos}
          onRequestSuggestion={() => suggest.mutate()}
          onClose={() => discuss(undefined)}
          onDecided={() => void invalidate(TODOS_KEY)}
          onDetail={(detail) => discuss(todoSubject(shown, detail))}
        />
      )}
    </AsyncView>
  );
}

/** The member's to-dos of other systems. */
export function TodosSection() {
  const { unifiedTodoSource, subject } = useTodayHome();
  const opened = useRef<HTMLDivElement>(null);
  const subjectId = subject?.id;
  // Outlives the subject, so that the list knows which row to return to.
  const [lastId, setLastId] = useState(subjectId);
  // Set during the render, before the list can need it. Opening to-do 7 stores 7; closing makes
  // the subject undefined, which is passed over, and 7 stays. The comparison keeps the render from
  // repeating without end.
  if (subjectId !== undefined && subjectId !== lastId) setLastId(subjectId);
  // Whoever opens a to-do reads on in it.
  useEffect(() => {
    // On closing, the focus is left to the list.
    if (subjectId === undefined) return;
    // Until an article is drawn the wrapper takes the focus, which its tabIndex of -1 allows. The
    // effect depends on the id, so new detail for the same to-do doesn't move the focus.
    (opened.current?.querySelector("article") ?? opened.current)?.focus({ preventScroll: true });
  }, [subjectId]);
  // Stands below the hooks, which have to run whether or not there is a source.
  if (!unifiedTodoSource) return undefined;
  // The key gives each to-do a component of its own, so the state of a request doesn't carry over
  // to the next one.
  if (subject)
    return (
      <div ref={opened} tabIndex={-1} className="-mx-5 flex max-w-210 grow flex-col outline-none">
        <OpenTodo key={subject.id} source={unifiedTodoSource} todoId={subject.id} />
      </div>
    );
  // If no to-do has been open, closedId is undefined and the list leaves the focus alone.
  return (
    <div className="w-full max-w-200 pt-3 pb-10">
      <Todos key={unifiedTodoSource.key} source={unifiedTodoSource} closedId={lastId} />
    </div>
  );
}
