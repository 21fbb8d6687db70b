/*
 * Lets the member act on a moment, either by handing a prompt to the companion or by drafting a
 * work item action. The companion path creates an action and then starts it in one mutation. The
 * work item path has two stages: the form is turned into a draft and sent for a preview, then the
 * kept draft is submitted with that preview's digest. In both, a request id stays with unchanged
 * content, so a repeated attempt carries the same id. Searchable choices for executors, targets
 * and attachments share one hook that remembers what earlier searches returned.
 */
import { ownText, withoutGaps } from "@corvane/client-sdk/text/ownText.ts";
import { trimText } from "@corvane/client-sdk/text/trimText.ts";
import { MAX_MOMENT_PROMPT, type TodayMomentsPost } from "@corvane/client-sdk/todayHome/moments/posts.ts";
import type {
  TodayMomentExecutorChoice,
  TodayMomentWorkItemActionDraft,
  TodayMomentWorkItemActionPreview,
} from "@corvane/client-sdk/todayHome/moments/workItemActions.ts";
import { createUuidV7 } from "@corvane/client-sdk/validation/uuid.ts";
import { executionOriginErrorKey } from "@corvane/client-sdk/workItems/errorKeys.ts";
import { MAX_WORK_DESCRIPTION, MAX_WORK_TITLE } from "@corvane/client-sdk/workItems/vocabulary.ts";
import { useRef, useState } from "react";
import { Actions } from "../../components/buttons/Actions.tsx";
import { Button } from "../../components/buttons/Button.tsx";
import type { Choice } from "../../components/forms/choice.tsx";
import { Combobox } from "../../components/forms/Combobox.tsx";
import { FormError } from "../../components/forms/FormError.tsx";
import { Input, Textarea } from "../../components/forms/Input.tsx";
import { SegmentedControl } from "../../components/forms/SegmentedControl.tsx";
import { writtenField } from "../../components/forms/whoWrote.ts";
import { errorMessage, type ErrorTexts } from "../../data/errorMessage.ts";
import { useMutation } from "../../data/useMutation.ts";
import { useQuery } from "../../data/useQuery.ts";
import { useLocale, useTranslate } from "../../i18n/useTranslate.ts";
import { useLeaveGuard } from "../../shell/tabs/useLeaveGuard.ts";
import { useTodayHome } from "../context.ts";
import { MOMENT_POSTS_KEY, momentDetailKey, MOMENTS_KEY } from "../keys.ts";
import type { MomentsSource } from "./port.ts";

/**
 * The order matters: MomentTask cuts this to its first entry for members who cannot create tasks,
 * so COMPANION has to stay in front.
 */
const WAYS = ["COMPANION", "CREATE", "CONTINUE"] as const;
type Way = (typeof WAYS)[number];

/**
 * Maps error codes to message keys; codes not listed take the fallback.
 */
const ERRORS = {
  TODAY_MOMENT_WORK_ITEM_PREVIEW_CHANGED: "todayMoments.task.changed",
  TODAY_MOMENTS_MODEL_REQUIRED: "todayMoments.task.modelRequired",
  fallback: "todayMoments.task.failed",
} as const;

/** An agent's work is signed by this computer, which may still be starting. */
const submissionErrors: ErrorTexts = (error, translate) => {
  // The origin errors are tried first, because ERRORS does not list them and its fallback would
  // hide the more specific message.
  const key = executionOriginErrorKey(error);
  return key ? translate(key) : errorMessage(error, ERRORS, translate);
};

interface MomentTaskProps {
  readonly post: TodayMomentsPost;
  readonly source: MomentsSource;
  /**
   * Called on cancel and also after success, so the parent needs no separate signal that the work
   * was handed over.
   */
  readonly onClose: () => void;
}

/** The companion does it here and now, in the conversation beside the page. */
function CompanionTask({ post, source, onClose }: MomentTaskProps) {
  const t = useTranslate();
  const locale = useLocale();
  // Holds more than the string: the text for display and validation is read from it, while
  // withoutGaps derives the userText that is sent beside the prompt.
  const [written, setWritten] = useState(ownText(""));
  const { text } = written;
  // Whitespace alone does not count as unsaved work, matching the test that disables the start
  // button.
  useLeaveGuard(text.trim() !== "");
  // Remembers what the last attempt sent. It is a ref because changing it must not cause a render.
  const draft = useRef({ prompt: "", userText: "", clientRequestId: "" });
  const start = useMutation(
    async () => {
      const prompt = trimText(text);
      const userText = withoutGaps(written);
      // A new id is made only if the prompt or the userText has changed. Pressing start again
      // after a failure with the same text repeats the same id; editing one word and pressing
      // again makes another. The first attempt gets its id here too, since the button requires a
      // text that is not blank.
      if (draft.current.prompt !== prompt || draft.current.userText !== userText)
        draft.current = { prompt, userText, clientRequestId: createUuidV7() };
      // The action must exist before it can be started. If starting fails, the whole mutation
      // fails, the form stays open with the error, and the next press runs both steps again.
      const action = await source.createWorkAction(post.id, { ...draft.current, locale });
      await source.startWork(action, post.body);
    },
    { invalidates: [MOMENT_POSTS_KEY], errors: ERRORS, inlineError: true, onSuccess: onClose },
  );
  return (
    <>
      <Textarea
        readOnly={start.isPending}
        autoGrow
        autoFocus
        {...writtenField(written, setWritten)}
        maxLength={MAX_MOMENT_PROMPT}
        aria-label={t("todayMoments.task.prompt")}
        placeholder={t("todayMoments.task.prompt")}
      />
      <FormError text={start.errorText} className="mt-2" />
      <Actions className="mt-3">
        <Button onClick={onClose}>{t("common.cancel")}</Button>
        <Button
          tone="primary"
          busy={start.isPending}
          disabled={text.trim() === ""}
          onClick={() => start.mutate()}
        >
          {t("todayMoments.task.start")}
        </Button>
      </Actions>
    </>
  );
}

/**
 * The load parameter of useChoices is typed with the literal 20, so this number and that type have
 * to change together.
 */
const SEARCH_SIZE = 20;

/** Choices that the control plane searches; what has been chosen stays among them. */
function useChoices<Item>(
  name: readonly string[],
  load: (query: { search: string; pageSize: 20 }) => Promise<{ readonly items: readonly Item[] }>,
  toChoice: (item: Item) => Choice,
  enabled = true,
) {
  const [search, setSearch] = useState("");
  // Created once and kept for the life of the component, whatever is searched. It is changed in
  // place, which causes no render by itself; it relies on the query's data to do that.
  const [known] = useState(() => new Map<string, Choice>());
  // The search is part of the key, so each term has its own entry, and the previous choices stay
  // visible while the next ones load.
  const { data, isFetching } = useQuery({
    key: [...MOMENTS_KEY, "choices", ...name, search],
    enabled,
    keepPrevious: true,
    load: async () => (await load({ search: search.trim(), pageSize: SEARCH_SIZE })).items.map(toChoice),
  });
  // Runs during render, before the caller can use including, so a choice that has just been listed
  // can already be found there. Setting the same value again merely replaces its entry.
  for (const choice of data ?? []) known.set(choice.value, choice);
  return {
    known,
    props: { choices: data ?? [], loading: isFetching, onSearch: setSearch },
    /** With what has been chosen, which a search may have left out. */
    including(values: readonly string[]) {
      // Chosen values that the current results lack go in front. With b and c found and a chosen
      // earlier, the list is a, b, c; with b chosen it stays b, c, so nothing is listed twice. A
      // value that was never loaded has no label to show and is skipped.
      const found = data ?? [];
      const missing = values.flatMap((value) => {
        const choice = found.some((each) => each.value === value) ? undefined : known.get(value);
        return choice ? [choice] : [];
      });
      return [...missing, ...found];
    },
  };
}

/**
 * The type is part of the key so that executors of different types with equal ids stay distinct.
 */
const executorKey = ({ type, id }: Pick<TodayMomentExecutorChoice, "type" | "id">) => `${type}:${id}`;

/**
 * Shows what the preview returned rather than the fields of the form, so the member confirms the
 * result as the other side understood it.
 */
function Preview({
  preview,
  onBack,
  onConfirm,
  busy,
}: {
  readonly preview: TodayMomentWorkItemActionPreview;
  readonly onBack: () => void;
  readonly onConfirm: () => void;
  readonly busy: boolean;
}) {
  const t = useTranslate();
  // Target, executor and text may be missing, and their lines then disappear. An executor is
  // described as starting or merely as assigned, depending on startsWork.
  const { type, title, text, target, executor, startsWork, attachments } = preview;
  const name = executor?.name ?? "";
  return (
    <div className="grid gap-1.5">
      <p className="text-sm text-muted">
        {t(`todayMoments.task.will.${type}`, { item: target?.identifier ?? "" })}
      </p>
      <p className="font-medium wrap-anywhere">{title}</p>
      {text && <p className="line-clamp-6 wrap-anywhere whitespace-pre-wrap">{text}</p>}
      {attachments.length > 0 && (
        <p className="text-sm text-muted">{attachments.map(({ fileName }) => fileName).join(" · ")}</p>
      )}
      {executor && (
        <p className="text-sm">{t(`todayMoments.task.${startsWork ? "starts" : "assigned"}`, { name })}</p>
      )}
      <Actions className="mt-2">
        <Button disabled={busy} onClick={onBack}>
          {t("common.back")}
        </Button>
        <Button autoFocus tone="primary" busy={busy} onClick={onConfirm}>
          {t("common.confirm")}
        </Button>
      </Actions>
    </div>
  );
}

/** A new work item, or one to go on with. What the member confirms is what they have been shown. */
function WorkItemTask({
  post,
  source,
  onClose,
  type,
}: MomentTaskProps & { readonly type: "CREATE" | "CONTINUE" }) {
  const t = useTranslate();
  const { id } = post;
  const [writtenTitle, setTitle] = useState(ownText(""));
  const [written, setWritten] = useState(ownText(""));
  const [{ text: title }, { text }] = [writtenTitle, written];
  useLeaveGuard(text.trim() !== "");
  // Holds the combined key from executorKey, not the bare id. Undefined means that nobody has been
  // chosen.
  const [executorId, setExecutorId] = useState<string>();
  const [targetId, setTargetId] = useState<string>();
  const [attachmentIds, setAttachmentIds] = useState<readonly string[]>([]);
  // Decides the stage: undefined shows the form, a value shows the preview. Draft, preview and
  // request id are kept together so that a submit cannot mix a draft with the digest of another
  // one.
  const [shown, setShown] = useState<{
    readonly draft: TodayMomentWorkItemActionDraft;
    readonly preview: TodayMomentWorkItemActionPreview;
    readonly clientRequestId: string;
  }>();

  // Leads from a combobox value back to the executor behind it, because the draft needs type and
  // id separately. It is filled as loaded choices are converted.
  const [executors] = useState(() => new Map<string, TodayMomentExecutorChoice>());
  const executorChoices = useChoices(
    ["executors", id],
    (query) => source.loadWorkExecutorChoices(id, query),
    (choice) => {
      executors.set(executorKey(choice), choice);
      return {
        value: executorKey(choice),
        label: choice.name,
        description: t(`todayMoments.task.executor.${choice.type}`),
      };
    },
  );
  // Hooks have to run in every render, so for CREATE this is switched off by its last argument
  // rather than left out.
  const targets = useChoices(
    ["targets", id],
    (query) => source.loadWorkItemChoices(id, query),
    (item) => ({ value: item.id, label: item.title, description: item.identifier }),
    type === "CONTINUE",
  );
  // The target is part of the name, so different work items never share cached attachments, and
  // nothing is loaded until a target is chosen.
  const attachments = useChoices(
    ["attachments", id, targetId ?? ""],
    (query) => source.loadWorkItemAttachmentChoices(id, targetId ?? "", query),
    (file) => ({ value: file.id, label: file.fileName }),
    targetId !== undefined,
  );

  const look = useMutation(
    async () => {
      const chosen = executors.get(executorId ?? "");
      // Stays undefined without a chosen executor. Spreading undefined adds nothing, so the draft
      // then has no executor property at all.
      const executor = chosen && { executor: { type: chosen.type, id: chosen.id } };
      // The two drafts name the same text differently: as a description when creating and as a
      // comment when continuing. Each also carries what withoutGaps makes of the written fields,
      // beside the trimmed strings.
      const draft: TodayMomentWorkItemActionDraft =
        type === "CREATE"
          ? {
              type,
              title: title.trim(),
              description: trimText(text),
              userTexts: { title: withoutGaps(writtenTitle), description: withoutGaps(written) },
              ...executor,
            }
          : {
              type,
              targetId: targetId ?? "",
              comment: trimText(text),
              userText: withoutGaps(written),
              attachmentIds: [...attachmentIds],
              ...executor,
            };
      // The preview has to arrive before shown is set. If it fails, the form stays as it was, with
      // the error below it. Each successful preview gets a fresh request id, and repeated confirms
      // of that preview reuse it.
      const preview = await source.loadWorkItemActionPreview(id, draft);
      setShown({ draft, preview, clientRequestId: createUuidV7() });
    },
    { errors: ERRORS, inlineError: true },
  );
  // Takes everything from the shown value passed in, not from the fields, so what is sent is
  // exactly the draft that was previewed.
  const submit = useMutation(
    async ({ draft, preview: { previewDigest }, clientRequestId }: NonNullable<typeof shown>) =>
      source.submitWorkItemAction(id, { draft, previewDigest, clientRequestId }),
    {
      invalidates: [momentDetailKey(id, "items")],
      errors: submissionErrors,
      inlineError: true,
      onSuccess: onClose,
    },
  );
  // The early return comes after all hooks, whose order must not change between renders. The
  // written fields live in this component, not in the form's markup, so going back finds them
  // filled.
  if (shown)
    return (
      <>
        <Preview
          preview={shown.preview}
          busy={submit.isPending}
          onBack={() => {
            // Clears the error of a failed submit; otherwise it would reappear under the next
            // preview.
            submit.reset();
            setShown(undefined);
          }}
          onConfirm={() => submit.mutate(shown)}
        />
        <FormError text={submit.errorText} className="mt-2" />
      </>
    );
  // A new item needs a title and may lack a text. Going on with one needs both a target and a text
  // that is not blank.
  const isComplete = type === "CREATE" ? title.trim() !== "" : targetId !== undefined && text.trim() !== "";
  return (
    <>
      <div className="grid gap-2">
        {type === "CREATE" ? (
          <Input
            readOnly={look.isPending}
            autoFocus
            {...writtenField(writtenTitle, setTitle)}
            maxLength={MAX_WORK_TITLE}
            aria-label={t("todayMoments.task.title")}
            placeholder={t("todayMoments.task.title")}
          />
        ) : (
          <Combobox
            {...targets.props}
            choices={targets.including(targetId === undefined ? [] : [targetId])}
            aria-label={t("todayMoments.task.target")}
            placeholder={t("todayMoments.task.target")}
            value={targetId}
            onValueChange={(next) => {
              // Attachment ids belong to the work item they were loaded for, so a new target
              // empties the selection.
              setTargetId(next);
              setAttachmentIds([]);
            }}
          />
        )}
        <Textarea
          readOnly={look.isPending}
          autoGrow
          {...writtenField(written, setWritten)}
          maxLength={MAX_WORK_DESCRIPTION}
          aria-label={t(`todayMoments.task.text.${type}`)}
          placeholder={t(`todayMoments.task.text.${type}`)}
        />
        <div className="flex flex-wrap gap-2">
          <Combobox
            {...executorChoices.props}
            choices={[
              ...(executorId ? [{ value: "", label: t("todayMoments.task.nobody") }] : []),
              ...executorChoices.including(executorId === undefined ? [] : [executorId]),
            ]}
            className="w-56"
            aria-label={t("todayMoments.task.executor")}
            placeholder={t("todayMoments.task.executor")}
            value={executorId}
            onValueChange={(next) => setExecutorId(next || undefined)}
          />
          {targetId !== undefined && (
            <Combobox
              {...attachments.props}
              multiple
              choices={attachments.including(attachmentIds)}
              className="w-56"
              aria-label={t("todayMoments.task.attachments")}
              placeholder={t("todayMoments.task.attachments")}
              value={attachmentIds}
              onValueChange={setAttachmentIds}
            />
          )}
        </div>
      </div>
      <FormError text={look.errorText} className="mt-2" />
      <Actions className="mt-3">
        <Button onClick={onClose}>{t("common.cancel")}</Button>
        <Button tone="primary" busy={look.isPending} disabled={!isComplete} onClick={() => look.mutate()}>
          {t("todayMoments.task.preview")}
        </Button>
      </Actions>
    </>
  );
}

/** Unfolds under a moment: who is to do something about it, and what. */
export function MomentTask(props: MomentTaskProps) {
  const t = useTranslate();
  // Only the presence of onCreateTask matters here; it is never called. The default name is
  // translated, so t has to be defined first.
  const { onCreateTask, partnerName = t("todayHome.partner") } = useTodayHome();
  const [way, setWay] = useState<Way>("COMPANION");
  // Whoever may only read has no work items to write.
  const ways = onCreateTask ? WAYS : WAYS.slice(0, 1);
  // The control is hidden when a single way is left, and way then keeps its initial COMPANION.
  // Switching between CREATE and CONTINUE changes the key, which remounts WorkItemTask with empty
  // fields, so a title or target from one does not leak into the other.
  return (
    <div data-slot="moment-task" className="mt-2 rounded-lg border border-line px-3 py-3">
      {ways.length > 1 && (
        <SegmentedControl
          aria-label={t("todayMoments.task.way")}
          className="mb-2.5"
          value={way}
          onValueChange={setWay}
          choices={ways.map((value) => ({
            value,
            label: t(`todayMoments.task.way.${value}`, { name: partnerName }),
          }))}
        />
      )}
      {way === "COMPANION" ? <CompanionTask {...props} /> : <WorkItemTask key={way} type={way} {...props} />}
    </div>
  );
}
