/*
 * Renders to-dos as a list of linked rows, with the title and time received above and the
 * workflow, initiator and markers below. For each to-do it works out whether it is pending,
 * whether it is late and whether its suggestion is worth showing, and the markup follows from
 * these flags. The list holds no state of its own apart from the clock it reads.
 */
import { TODO_PENDING, type ExternalTodo } from "@corvane/client-sdk/externalTodos/records.ts";
import Sparkles from "lucide-react/icons/sparkles";
import { cn } from "../components/cn.ts";
import { decorativeIcon } from "../components/icon.tsx";
import { useNow } from "../components/text/useNow.ts";
import { useFormat, useTranslate } from "../i18n/useTranslate.ts";
import { WorkItemFrame } from "../workItems/lists/WorkListArea.tsx";
import { externalTodoPath } from "./paths.ts";
import { suggestionView } from "./suggestions.ts";

const MINUTE_MS = 60_000;

interface TodoListProps {
  readonly "aria-label": string;
  readonly todos: readonly ExternalTodo[];
}

/** Two lines for each to-do. It stands in a `WorkListArea`, which handles links and keys. */
export function TodoList({ todos, ...rest }: TodoListProps) {
  const t = useTranslate();
  const format = useFormat();
  // One reading of the clock serves the whole list, so lateness and the listed times agree within
  // a render.
  const now = useNow(MINUTE_MS);
  return (
    <ul {...rest}>
      {todos.map((todo) => {
        const { id, title, workflowTypeName, initiatorName, receivedAt, dueAt, isRemark } = todo;
        // Despite its name, `isRemark` is not a boolean here but a value compared with a constant.
        const isPending = isRemark === TODO_PENDING;
        // Only a pending to-do can be late, and one without a due time never is. The comparison is
        // strict: due one second ago is late, due exactly now is not. An unreadable date parses to
        // NaN, which compares as false, so it shows no marker.
        const isLate = isPending && dueAt !== undefined && Date.parse(dueAt) < now;
        const { label, tone, isFinished } = suggestionView(todo, t);
        // A finished suggestion is shown even on a to-do that is no longer pending, whereas one
        // still being generated is shown only while the to-do waits for a decision.
        const showsSuggestion = isFinished || (isPending && todo.aiSuggestionStatus === "GENERATING");
        return (
          <li key={id}>
            <WorkItemFrame
              itemId={id}
              className="rounded-md px-3 py-2.5 hover:bg-fill/60 has-[a:focus-visible]:-outline-offset-2"
            >
              <div className="flex items-baseline gap-2">
                <a
                  href={externalTodoPath(id)}
                  data-work-item={id}
                  draggable={false}
                  title={title}
                  className={cn(
                    "min-w-0 grow scroll-my-14 truncate outline-none after:absolute after:inset-0",
                    isPending ? "font-medium" : "text-muted",
                  )}
                >
                  {title}
                </a>
                <time dateTime={receivedAt} className="shrink-0 text-sm text-muted tabular-nums">
                  {format.listTime(receivedAt, now)}
                </time>
              </div>
              <div className="mt-0.5 flex items-center gap-2 text-sm text-muted">
                <span className="min-w-0 grow truncate">
                  {[workflowTypeName, initiatorName].filter(Boolean).join(" · ")}
                </span>
                {isLate && (
                  <span className="shrink-0 text-danger-ink" title={format.dateTime(dueAt)}>
                    {t("externalTodos.overdue")}
                  </span>
                )}
                {showsSuggestion && (
                  <span className={cn("flex shrink-0 items-center gap-1", tone)}>
                    {decorativeIcon(Sparkles, "size-3.5")}
                    {label}
                  </span>
                )}
              </div>
            </WorkItemFrame>
          </li>
        );
      })}
    </ul>
  );
}
