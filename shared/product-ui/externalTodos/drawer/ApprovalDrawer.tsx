/*
 * Shows one to-do and lets the member decide on it. For the provider that delivers workflow
 * details, the drawer loads the detail, keeps opinion and form edits in a stored draft, and passes
 * all of it to useDecision; the foot then shows the allowed actions, an open step or the outcome.
 * How far the form has been read gates the actions that send at once. To-dos of other providers
 * get a short description and a link to their system.
 */
import { externalTodoActionOptions } from "@corvane/client-sdk/externalTodos/actionOptions.ts";
import { TODO_PENDING, type ExternalTodo } from "@corvane/client-sdk/externalTodos/records.ts";
import type {
  ExternalTodoWorkflowDetail,
  WorkflowActionOption,
} from "@corvane/client-sdk/externalTodos/workflow.ts";
import ChevronDown from "lucide-react/icons/chevron-down";
import CircleCheck from "lucide-react/icons/circle-check";
import CircleQuestionMark from "lucide-react/icons/circle-question-mark";
import ExternalLink from "lucide-react/icons/external-link";
import X from "lucide-react/icons/x";
import { useEffect, useEffectEvent, useRef, useState, type ReactNode } from "react";
import * as z from "zod/mini";
import { Button, type ButtonProps } from "../../components/buttons/Button.tsx";
import { IconButton } from "../../components/buttons/IconButton.tsx";
import { cn } from "../../components/cn.ts";
import { AsyncView } from "../../components/feedback/AsyncView.tsx";
import { productToast } from "../../components/feedback/ProductToaster.tsx";
import { FormError } from "../../components/forms/FormError.tsx";
import { decorativeIcon, type Icon } from "../../components/icon.tsx";
import { Avatar } from "../../components/identity/Avatar.tsx";
import { DescriptionItem, DescriptionList } from "../../components/layout/DescriptionList.tsx";
import { Tabs } from "../../components/layout/Tabs.tsx";
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuTrigger,
} from "../../components/overlays/DropdownMenu.tsx";
import { takeLostFocus } from "../../components/overlays/useReturnFocus.ts";
import { DecidedTextContext } from "../../components/text/decidedText.ts";
import { useDraft, writeDraft } from "../../data/drafts.ts";
import { useMutation } from "../../data/useMutation.ts";
import { useQuery } from "../../data/useQuery.ts";
import { useFormat, useTranslate } from "../../i18n/useTranslate.ts";
import { DecisionButton } from "../../permissions/DecisionButton.tsx";
import { useReading, type Reading } from "../../permissions/useReading.ts";
import { EXTERNAL_TODOS_KEY, type ExternalTodoSource } from "../source.ts";
import { useActionLabel } from "./actionLabel.ts";
import { DecisionSteps } from "./DecisionSteps.tsx";
import { SignatureOpinion } from "./SignatureOpinion.tsx";
import { SuggestionCard } from "./SuggestionCard.tsx";
import { readingErrors, todoErrors, useDecision, type Decision } from "./useDecision.ts";
import { WorkflowFormView } from "./WorkflowForm.tsx";
import { WorkflowHistory } from "./WorkflowHistory.tsx";

/**
 * Edits are optional, so a draft that holds nothing but an opinion is still valid. The schema is
 * lazy and gets built on first use, not on import.
 */
const draftSchema = z.lazy(() =>
  z.object({ opinion: z.string(), edits: z.optional(z.record(z.string(), z.string())) }),
);
/**
 * One shared object, so that edits keeps the same identity from render to render while nothing is
 * edited.
 */
const NO_EDITS: Readonly<Record<string, string>> = {};

/**
 * Actions beyond this number move into the "more" menu.
 */
const MAX_BUTTONS = 3;
/** They open a step, which is read before anything is sent. */
const ASKS_FIRST: readonly string[] = ["REJECT", "TRANSFER"];
/** The first one stands at the right end, where people look for the way on. */
const ORDER: readonly string[] = ["SUBMIT", "CONSUL_REPLY", "MARK_READ", "REJECT", "TRANSFER"];
/**
 * An action that ORDER doesn't list gets rank 5, after all that it does list. Sorting is stable,
 * so several such actions keep the order in which they came.
 */
const rank = ({ action }: WorkflowActionOption) =>
  ORDER.includes(action) ? ORDER.indexOf(action) : ORDER.length;

/**
 * REJECT is tested first, so it stays a danger button even when it is the leading or the only
 * action.
 */
const toneOf = ({ action }: WorkflowActionOption, isFirst: boolean): ButtonProps["tone"] =>
  action === "REJECT" ? "danger" : isFirst ? "primary" : "secondary";

/**
 * Splits the options into buttons and a menu. Both hold back an action that sends at once until
 * the form has been read: the menu by disabling the item, the row by using DecisionButton. Actions
 * in ASKS_FIRST skip this, since choosing one opens a step.
 */
function Actions({
  options,
  decision,
  reading,
}: {
  readonly options: readonly WorkflowActionOption[];
  readonly decision: Decision;
  readonly reading: Reading;
}) {
  const t = useTranslate();
  const labelOf = useActionLabel();
  // toSorted returns a copy, so the read-only options stay untouched. TRANSFER, REJECT, SUBMIT and
  // MARK_READ sort to SUBMIT, MARK_READ, REJECT, TRANSFER; the first three become buttons and
  // TRANSFER goes into the menu. The row is rendered in reverse, which puts SUBMIT at the right
  // end.
  const sorted = options.toSorted((one, other) => rank(one) - rank(other));
  const shown = sorted.slice(0, MAX_BUTTONS);
  const others = sorted.slice(MAX_BUTTONS);
  // Joins action and id, so that two options with the same action still have different keys.
  const keyOf = ({ id, action }: WorkflowActionOption) => `${action}:${id}`;
  return (
    <>
      {others.length > 0 && (
        <DropdownMenu>
          <DropdownMenuTrigger variant="text" disabled={decision.isSending}>
            {t("externalTodos.moreActions")}
            {decorativeIcon(ChevronDown, "size-3.5")}
          </DropdownMenuTrigger>
          <DropdownMenuContent align="end">
            {others.map((option) => (
              <DropdownMenuItem
                key={keyOf(option)}
                disabled={!reading.isRested && !ASKS_FIRST.includes(option.action)}
                onSelect={() => decision.choose(option)}
              >
                {labelOf(option)}
              </DropdownMenuItem>
            ))}
          </DropdownMenuContent>
        </DropdownMenu>
      )}
      {shown.toReversed().map((option) => {
        const props = {
          tone: toneOf(option, option === shown[0]),
          className: "min-w-16",
          sends: true,
          disabled: decision.isSending,
          onClick: () => decision.choose(option),
          children: labelOf(option),
        };
        return ASKS_FIRST.includes(option.action) ? (
          <Button key={keyOf(option)} {...props} />
        ) : (
          <DecisionButton key={keyOf(option)} reading={reading} {...props} />
        );
      })}
    </>
  );
}

/**
 * The line that replaces the actions once there is an outcome. Its status role makes screen
 * readers announce it without moving the focus; the children are the button for what comes next.
 */
function Result({
  icon,
  tone,
  text,
  children,
}: {
  readonly icon: Icon;
  readonly tone: string;
  readonly text: string;
  readonly children?: ReactNode;
}) {
  return (
    <>
      <p role="status" className="flex min-w-0 grow items-center gap-2 font-medium">
        {decorativeIcon(icon, cn("size-5", tone))}
        {text}
      </p>
      {children}
    </>
  );
}

interface FootProps extends Pick<ApprovalDrawerProps, "todo" | "source" | "onNext"> {
  /**
   * Undefined until the detail has been read. There are no options then, and the note that no
   * action is allowed stays away as well, because nothing is known yet.
   */
  readonly detail: ExternalTodoWorkflowDetail | undefined;
  readonly decision: Decision;
  readonly reading: Reading;
  readonly opinion: string;
  readonly onOpinionChange: (opinion: string) => void;
}

/** The opinion and exactly the allowed actions, or what has come of them. */
function Foot(props: FootProps) {
  const { todo, source, detail, decision, reading, opinion, onOpinionChange, onNext } = props;
  const t = useTranslate();
  const labelOf = useActionLabel();
  const [isChecking, setChecking] = useState(false);
  const { step } = decision;
  // The bar has tabIndex -1, so it can take the focus from code. The effect on step does its work
  // in the cleanup: it runs when a step closes or gives way to another, not when the first one
  // opens.
  const actions = useRef<HTMLDivElement>(null);
  // The button that had the focus has gone with what it did.
  useEffect(() => (step ? () => takeLostFocus(actions.current) : undefined), [step]);
  // An outcome removes the action buttons, perhaps with the focused one among them, so the bar
  // takes over the focus that was lost.
  useEffect(() => {
    if (decision.outcome) takeLostFocus(actions.current);
  }, [decision.outcome]);
  // Unknown either from this very decision or because the detail already reports it from before.
  const isUnknown = decision.outcome?.kind === "unknown" || detail?.handlingState === "UNKNOWN";
  // The to-do's own mark counts too, so a to-do that is no longer pending shows as handled even
  // before its detail is there.
  const isHandled = detail?.handlingState === "HANDLED" || todo.isRemark !== TODO_PENDING;
  // What was decided here comes first, then unknown, then handled. After a successful decision the
  // detail may read HANDLED, and the member still sees the action they took instead of the note
  // that it was already handled. If none applies the value is false or undefined, and the to-do is
  // open.
  const outcome = decision.outcome ?? (isUnknown ? { kind: "unknown" } : isHandled && { kind: "handled" });
  // Any outcome empties the options, which takes away the buttons and the opinion field together.
  const options = detail && !outcome ? externalTodoActionOptions(detail) : [];
  // One option that takes feedback is enough to show the field. MARK_READ doesn't count: if it is
  // the only option, there is no opinion field, whatever its feedback says.
  const takesOpinion = options.some(({ action, feedback }) => feedback !== "NONE" && action !== "MARK_READ");
  // Offered after a decision and for a to-do that was already handled. An unknown outcome offers
  // another check in its place.
  const next = onNext && (
    <Button tone="primary" onClick={onNext}>
      {t("externalTodos.next")}
    </Button>
  );
  // Two sticky areas: opinion, step and error above, the bar with actions or outcome below. An
  // open step hides the bar and moves down to the bottom edge, so that its own controls are the
  // only ones; an outcome brings the bar back even if the step is still set. Whichever area comes
  // first carries mt-auto and the top border, which pushes the foot to the bottom of a short
  // drawer.
  return (
    <>
      {(takesOpinion || step || decision.error) && (
        <div
          className={cn(
            "sticky mt-auto grid gap-3 border-t border-line bg-surface pt-3 pr-(--end) pl-5",
            step ? "bottom-0 max-h-[75vh] overflow-y-auto pb-3" : "bottom-13 pb-1 low:static",
          )}
        >
          {takesOpinion && (
            <SignatureOpinion
              value={opinion}
              onValueChange={onOpinionChange}
              disabled={decision.isSending}
              error={decision.lacksOpinion ? t("externalTodos.error.opinion") : undefined}
            />
          )}
          {step && (
            <DecisionSteps key={step.kind} todoId={todo.id} source={source} decision={decision} step={step} />
          )}
          <FormError text={decision.error} />
        </div>
      )}
      <div
        ref={actions}
        tabIndex={-1}
        hidden={step !== undefined && !outcome}
        data-slot="todo-actions"
        className={cn(
          "sticky bottom-0 flex min-h-13 shrink-0 items-center justify-end gap-2 bg-surface py-2.5 pr-(--end) pl-5 outline-none",
          !takesOpinion && !step && "mt-auto border-t border-line",
        )}
      >
        {!outcome && step === undefined && options.length > 0 && (
          <Actions options={options} decision={decision} reading={reading} />
        )}
        {!outcome && detail && options.length === 0 && (
          <p className="mr-auto text-muted">{t("externalTodos.noActions")}</p>
        )}
        {outcome && "option" in outcome && (
          <Result
            icon={CircleCheck}
            tone="text-success-ink"
            text={t("externalTodos.done", { action: labelOf(outcome.option) })}
          >
            {next}
          </Result>
        )}
        {outcome && outcome.kind === "handled" && (
          <Result icon={CircleCheck} tone="text-muted" text={t("externalTodos.alreadyHandled")}>
            {next}
          </Result>
        )}
        {outcome && outcome.kind === "unknown" && (
          <Result
            icon={CircleQuestionMark}
            tone="text-warning-ink"
            text={t("externalTodos.unknownOutcome", { system: todo.systemName })}
          >
            <Button
              busy={isChecking}
              onClick={() => {
                // Kept here and reset in finally, so the button becomes usable again even when the
                // check fails.
                setChecking(true);
                void decision.checkAgain().finally(() => setChecking(false));
              }}
            >
              {t("externalTodos.checkAgain")}
            </Button>
          </Result>
        )}
      </div>
    </>
  );
}

/** A to-do that its system has pushed: there is nothing to decide here. */
function PushedTodo({ todo }: { readonly todo: ExternalTodo }) {
  const t = useTranslate();
  const format = useFormat();
  return (
    <DescriptionList className="px-5">
      <DescriptionItem label={t("externalTodos.system")}>{todo.systemName}</DescriptionItem>
      {todo.workflowTypeName && (
        <DescriptionItem label={t("externalTodos.kind")}>{todo.workflowTypeName}</DescriptionItem>
      )}
      <DescriptionItem label={t("externalTodos.received")}>
        {format.dateTime(todo.receivedAt)}
      </DescriptionItem>
      {todo.dueAt && (
        <DescriptionItem label={t("externalTodos.due")}>{format.dateTime(todo.dueAt)}</DescriptionItem>
      )}
    </DescriptionList>
  );
}

export interface ApprovalDrawerProps {
  readonly todo: ExternalTodo;
  readonly source: ExternalTodoSource;
  /** Absent while no model could answer. */
  readonly onRequestSuggestion: (() => void) | undefined;
  readonly onClose: () => void;
  /** Offered after a decision, while there is another to-do. */
  readonly onNext?: (() => void) | undefined;
  /** The list may have changed. */
  readonly onDecided: () => void;
  /** Gets what the drawer shows of the form. */
  readonly onDetail?: ((detail: ExternalTodoWorkflowDetail) => void) | undefined;
}

/**
 * One to-do with its form, history and actions. It is as tall as its content and scrolls with the element
 * around it; the actions stay in view. Give it a key, so that each to-do has a state of its own.
 */
export function ApprovalDrawer({
  todo,
  source,
  onRequestSuggestion,
  onClose,
  onNext,
  onDecided,
  onDetail,
}: ApprovalDrawerProps) {
  const t = useTranslate();
  const format = useFormat();
  const { id, title, systemName, initiatorName, nodeName, workflowTypeName } = todo;
  // Only these to-dos have a detail to load, along with tabs, suggestion and foot. The hooks below
  // run for the others as well, because hooks can't depend on a condition; their detail query is
  // disabled.
  const isKelt = todo.providerType === "OSTREL_KELT";
  // The source version is part of the key, so a to-do that has changed at its source is read
  // again. The previous detail is kept meanwhile, so that the form doesn't vanish under the
  // reader.
  const detail = useQuery({
    key: [EXTERNAL_TODOS_KEY, "detail", id, todo.sourceVersion],
    keepPrevious: true,
    enabled: isKelt,
    load: () => source.loadDetail(id),
  });
  // An effect event sees the latest onDetail without being a dependency. The effect below thus
  // reports when the detail changes, not whenever the parent passes a new function.
  const report = useEffectEvent((read: ExternalTodoWorkflowDetail) => onDetail?.(read));
  useEffect(() => {
    if (detail.data) report(detail.data);
  }, [detail.data]);
  // Takes the focus when the drawer mounts and is scrolled to its start when the form has changed.
  // The empty dependency list relies on the drawer being mounted anew for another to-do.
  const root = useRef<HTMLElement>(null);
  // "Next" has gone with the to-do before.
  useEffect(() => takeLostFocus(root.current), []);
  const [tab, setTab] = useState<"form" | "history">("form");
  // Holds the source's key and the to-do's id, so the same id in two sources doesn't share a
  // draft. The version is left out, so a draft outlasts a change of the to-do.
  const draftKey = `externalTodo:${source.key}:${id}`;
  // Without a stored draft, the opinion is empty and there are no edits.
  const { opinion, edits = NO_EDITS } = useDraft(draftKey, draftSchema) ?? { opinion: "" };
  const isEdited = Object.keys(edits).length > 0;
  // Emptying the opinion deletes the draft only if no field is edited. Otherwise the edits are
  // written along with it, since the draft is stored as one value and would lose them.
  const setOpinion = (text: string) =>
    writeDraft(draftKey, text === "" && !isEdited ? undefined : { opinion: text, edits });
  const decision = useDecision({
    draftKey,
    todo,
    detail: detail.data,
    isLoading: detail.isFetching,
    source,
    opinion,
    edits,
    // The draft has done its work once the decision is sent; left in place, its opinion and edits
    // would come back when the to-do is opened again. The list is told in either case, the toast
    // appears only when isOver is false.
    onSent(isOver) {
      writeDraft(draftKey, undefined);
      if (!isOver) productToast.success(t("externalTodos.sent"));
      onDecided();
    },
    // What has changed may stand above what is in view.
    onFormChanged: () => root.current?.scrollIntoView({ block: "start" }),
  });
  const open = useMutation(() => source.openSource(id), { errors: todoErrors });
  // The loaded detail goes before what the list knew, which fills the gap until then. Missing
  // facts are filtered out before rendering, so the dots fall between those that exist: without a
  // creation date, two facts share one dot.
  const facts = [
    detail.data?.workflowName ?? workflowTypeName,
    detail.data?.createdAt && format.dateTime(detail.data.createdAt),
    detail.data?.nodeName ?? nodeName,
  ].filter(Boolean);
  const { form } = detail.data ?? {};
  // The key joins the to-do and the version of its form, so reading is tied to one version and not
  // to the to-do as a whole. On the history tab the rest of this reading is kept, but readOn leads
  // back to the form.
  const formReading = useReading(`${id} ${form?.version}`);
  // Nobody reads the form beside the history.
  const reading = tab === "form" ? formReading : { ...formReading, readOn: () => setTab("form") };
  // Fields can be edited only while an action could still send the edits. With an outcome, or
  // without allowed actions, the form gets no onEdit.
  const canEdit =
    !decision.outcome && detail.data !== undefined && externalTodoActionOptions(detail.data).length > 0;
  // The article is the positioned parent of the small marker at its end, to which reading.end is
  // attached. That marker exists only while the detail is loaded and the form tab is open, so the
  // end of the history can't pass for the end of the form.
  return (
    <article
      ref={root}
      tabIndex={-1}
      aria-label={title}
      data-slot="approval-drawer"
      data-read={reading.isRested || undefined}
      // Lines go on to the edge of a wide pane, what is read doesn't.
      className="@container/drawer relative flex min-h-full min-w-0 grow flex-col outline-none [--end:max(1.25rem,calc(100%_-_58.75rem))]"
    >
      <header className="pt-4 pr-(--end) pb-3 pl-5">
        <div className="flex items-start gap-1">
          <h2 className="min-w-0 grow py-0.5 text-lg leading-7 font-semibold wrap-anywhere">{title}</h2>
          <IconButton
            icon={ExternalLink}
            label={t("externalTodos.openSource", { system: systemName })}
            busy={open.isPending}
            onClick={() => open.mutate()}
          />
          <IconButton icon={X} label={t("common.close")} onClick={onClose} />
        </div>
        <p className="mt-1 flex flex-wrap items-center gap-x-1 text-muted">
          {/* A dot ends the part before it, so that no line begins with one. */}
          {initiatorName && (
            <span className="flex items-center gap-1 text-ink">
              <Avatar size="tiny" name={initiatorName} className="mr-1" />
              {initiatorName}
              {facts.length > 0 && <span aria-hidden>·</span>}
            </span>
          )}
          {facts.map((fact, index) => (
            <span key={fact}>
              {fact}
              {index < facts.length - 1 && <span aria-hidden> ·</span>}
            </span>
          ))}
        </p>
      </header>
      {isKelt ? (
        <>
          <div className="pr-(--end) pl-5 empty:hidden">
            <SuggestionCard todo={todo} onRequest={onRequestSuggestion} />
          </div>
          <Tabs
            aria-label={t("externalTodos.details")}
            value={tab}
            onValueChange={setTab}
            tabs={[
              { value: "form", label: t("externalTodos.form") },
              { value: "history", label: t("externalTodos.history") },
            ]}
            className="mt-2 grow-0"
            listClassName="px-3"
          >
            <div className="pt-2 pr-(--end) pb-5 pl-5">
              {tab === "history" ? (
                <WorkflowHistory todoId={id} systemName={systemName} source={source} />
              ) : (
                <AsyncView
                  query={detail}
                  errors={readingErrors(systemName, "externalTodos.workflowDetailFailed")}
                >
                  {({ workflowAuthorizationRequired }) =>
                    form ? (
                      <DecidedTextContext value>
                        <WorkflowFormView
                          form={form}
                          edits={edits}
                          onEdit={
                            canEdit
                              ? (key, value) =>
                                  writeDraft(draftKey, { opinion, edits: { ...edits, [key]: value } })
                              : undefined
                          }
                        />
                      </DecidedTextContext>
                    ) : (
                      <p className="text-muted">
                        {t(
                          workflowAuthorizationRequired
                            ? "externalTodos.formNeedsLogin"
                            : "externalTodos.formUnavailable",
                          { system: systemName },
                        )}
                      </p>
                    )
                  }
                </AsyncView>
              )}
            </div>
          </Tabs>
          <Foot
            todo={todo}
            source={source}
            detail={detail.data}
            decision={decision}
            reading={reading}
            opinion={opinion}
            onOpinionChange={setOpinion}
            onNext={onNext}
          />
          {detail.data && tab === "form" && (
            <div ref={reading.end} className="absolute right-0 bottom-2 size-px" />
          )}
        </>
      ) : (
        <>
          <PushedTodo todo={todo} />
          <div className="sticky bottom-0 mt-auto flex justify-end border-t border-line bg-surface py-2.5 pr-(--end) pl-5">
            <Button tone="primary" icon={ExternalLink} busy={open.isPending} onClick={() => open.mutate()}>
              {t("externalTodos.openSource", { system: systemName })}
            </Button>
          </div>
        </>
      )}
    </article>
  );
}
