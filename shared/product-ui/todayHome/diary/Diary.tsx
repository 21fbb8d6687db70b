/*
 * Shows the member's diary as a list of day pages that is loaded in steps, and lets the member
 * write, edit or delete a page or have today's composed. Starting a blank page and composing one
 * both end in the same draft state, which puts an editor above the list; an existing page is
 * edited in its own row. A composed text is stored only when the editor's form is submitted.
 * Saving and deleting send the page's version along and then invalidate the one query key, so that
 * the list follows.
 */
import type { TodayDiaryContent, TodayDiaryEntry } from "@corvane/client-sdk/todayHome/diary.ts";
import BookOpen from "lucide-react/icons/book-open";
import PenLine from "lucide-react/icons/pen-line";
import Sparkles from "lucide-react/icons/sparkles";
import Trash2 from "lucide-react/icons/trash-2";
import { useState } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { IconButton } from "../../components/buttons/IconButton.tsx";
import { AsyncView } from "../../components/feedback/AsyncView.tsx";
import { FormError } from "../../components/forms/FormError.tsx";
import { Input, Textarea } from "../../components/forms/Input.tsx";
import { LoadMore } from "../../components/lists/LoadMore.tsx";
import { useConfirmDeletion } from "../../components/overlays/useConfirm.tsx";
import { PlainText } from "../../components/text/LiteralText.tsx";
import { useNow } from "../../components/text/useNow.ts";
import { useMutation } from "../../data/useMutation.ts";
import { useCursorQuery } from "../../data/useQuery.ts";
import { useSharedEdit } from "../../data/useSharedEdit.ts";
import { useFormat, useTranslate } from "../../i18n/useTranslate.ts";
import { useActivityText } from "../../myWork/activityText.ts";
import { useTodayHome } from "../context.ts";
import type { TodayWorkSource } from "../types.ts";
import type { TodayDiarySource } from "./port.ts";

/**
 * The list is loaded under this key, and the editor and the deletion invalidate the same one. If
 * they drifted apart, a saved or deleted page would leave the old list on screen.
 */
const DIARY_KEY = ["today", "diary"] as const;
const PAGE = 20;

/**
 * Gives the calendar day in the device's own time zone, because the getters read local time.
 * Cutting an ISO string instead would give the UTC day, which differs around midnight. Months
 * count from zero, so 5 March 2024 has month 2 and becomes "2024-03-05".
 */
const dateOf = (time: number | string) => {
  const day = new Date(time);
  const two = (value: number) => String(value).padStart(2, "0");
  return `${day.getFullYear()}-${two(day.getMonth() + 1)}-${two(day.getDate())}`;
};

/** Of each kind; a page is written from up to a hundred. */
const MAX_EVENTS = 50;

/** The member's own clock, which is the one that their diary tells. */
const clockOf = (time: string) => new Date(time).toTimeString().slice(0, 5);

/** The conversations of a day, and what was done on tasks, also by others. */
async function eventsOf(
  date: string,
  work: TodayWorkSource,
  describeLatest: ReturnType<typeof useActivityText>["describeLatest"],
) {
  // Both loads run side by side, and if either fails the whole composition fails, so no page is
  // written from half a day.
  const [conversations, { items }] = await Promise.all([
    work.loadConversations(MAX_EVENTS),
    work.loadActivity(MAX_EVENTS),
  ]);
  // Two kinds of record are brought into one shape so that they can be sorted together. An
  // activity item counts by its latest activity alone: a task touched on the day and again later
  // carries the later time.
  const events = [
    ...conversations.map(({ title, updatedAt }) => ({ title, time: updatedAt, text: undefined })),
    ...items.map((item) => ({
      title: item.title,
      time: item.latestActivity.occurredAt,
      text: describeLatest(item),
    })),
  ];
  // Sorting comes before the times are shortened, since "09:15" has lost the seconds that tell two
  // events of one minute apart. Comparing the times as text gives the order of time as long as
  // they are all ISO strings in the same form. An event without a describing text leaves out the
  // field instead of sending it empty.
  return events
    .filter(({ time, title }) => dateOf(time) === date && title.trim() !== "")
    .sort((one, other) => one.time.localeCompare(other.time))
    .map(({ title, time, text }) => ({
      title: title.slice(0, 300),
      time: clockOf(time),
      ...(text && { text }),
    }));
}

interface EditorProps {
  readonly source: TodayDiarySource;
  readonly date: string;
  /** The day's page, if it has one. */
  readonly entry: TodayDiaryEntry | undefined;
  /** What a new page begins with. */
  readonly draft?: TodayDiaryContent;
  readonly onClose: () => void;
}

const contentOf = (entry: TodayDiaryEntry | undefined): TodayDiaryContent => ({
  title: entry?.title ?? "",
  text: entry?.text ?? "",
});

/**
 * The draft, if there is one, wins over the stored page as the first content. That is read on the
 * first render only, so a later reload of the entry doesn't overwrite what is being typed.
 */
function Editor({ source, date, entry, draft, onClose }: EditorProps) {
  const t = useTranslate();
  const [content, setContent] = useState(draft ?? contentOf(entry));
  const write = useSharedEdit<TodayDiaryEntry | undefined, TodayDiaryContent>(entry, content, {
    fieldsOf: contentOf,
    // Another desktop may have written the day's page while this one was being composed.
    seen: draft && contentOf(undefined),
    reloads: [DIARY_KEY],
    labels: { title: t("todayDiary.title"), text: t("todayDiary.text") },
  });
  // The version comes from the newest page that the shared edit hands over, not from the entry of
  // this render; 0 stands for a day without a page. The editor closes on success alone, so a
  // failed save keeps the text in the fields and shows its error in the form.
  const save = useMutation(
    () => write((merged, newest) => source.store.save(date, merged, newest?.version ?? 0)),
    {
      invalidates: [DIARY_KEY],
      errors: { fallback: "todayDiary.saveFailed" },
      inlineError: true,
      onSuccess: onClose,
    },
  );
  return (
    <form
      data-slot="diary-form"
      className="grid gap-2"
      onSubmit={(event) => {
        // Without this the browser would submit the form itself and load the page anew.
        event.preventDefault();
        save.mutate();
      }}
    >
      <Input
        readOnly={save.isPending}
        autoFocus
        maxLength={200}
        value={content.title}
        aria-label={t("todayDiary.title")}
        placeholder={t("todayDiary.title")}
        onValueChange={(title) => setContent({ ...content, title })}
      />
      <Textarea
        readOnly={save.isPending}
        autoGrow
        rows={5}
        maxLength={20_000}
        value={content.text}
        aria-label={t("todayDiary.text")}
        placeholder={t("todayDiary.text")}
        onValueChange={(text) => setContent({ ...content, text })}
      />
      <FormError text={save.errorText} />
      <div className="flex gap-2">
        <Button type="submit" tone="primary" busy={save.isPending} disabled={content.text.trim() === ""}>
          {t("common.save")}
        </Button>
        <Button onClick={onClose}>{t("common.cancel")}</Button>
      </div>
    </form>
  );
}

/**
 * One day's row, which swaps its text for the editor while it is edited. The edit and delete
 * buttons are hidden during that time, so a page can't be deleted from under its own open editor.
 */
function Entry({ source, entry }: { readonly source: TodayDiarySource; readonly entry: TodayDiaryEntry }) {
  const t = useTranslate();
  const format = useFormat();
  const confirm = useConfirmDeletion();
  const [isEditing, setEditing] = useState(false);
  const { date, title, text, version } = entry;
  // The date is a bare calendar day, so it is placed at noon UTC and also formatted in UTC. In the
  // device's zone the day could shift: noon UTC on 5 March is already 02:00 on 6 March at UTC+14.
  const day = format.date(`${date}T12:00:00Z`, { dateStyle: "full", timeZone: "UTC" });
  // The version sent is the one this row shows, which ties the deletion to the page that the
  // member has seen.
  const remove = useMutation(() => source.store.delete(date, version), {
    invalidates: [DIARY_KEY],
    errors: { fallback: "todayDiary.saveFailed" },
  });
  const askAndRemove = async () => {
    if (await confirm(t("todayDiary.delete", { day }))) remove.mutate();
  };
  return (
    <li data-slot="diary-entry" className="grid gap-1 border-t border-line py-3 first:border-t-0">
      <div className="flex min-h-7 items-center gap-1">
        <h3 className="grow text-sm text-muted">{day}</h3>
        {!isEditing && (
          <>
            <IconButton
              size="compact"
              icon={PenLine}
              label={t("common.edit")}
              onClick={() => setEditing(true)}
            />
            <IconButton
              size="compact"
              icon={Trash2}
              label={t("common.delete")}
              busy={remove.isPending}
              onClick={() => void askAndRemove()}
            />
          </>
        )}
      </div>
      {isEditing ? (
        <Editor source={source} date={date} entry={entry} onClose={() => setEditing(false)} />
      ) : (
        <>
          {title && <p className="font-semibold wrap-anywhere">{title}</p>}
          <PlainText text={text} />
        </>
      )}
    </li>
  );
}

/** A page for each day, which the member writes or has written. */
export function Diary({ source }: { readonly source: TodayDiarySource }) {
  const t = useTranslate();
  const { describeLatest } = useActivityText();
  const { workSource, hasModel } = useTodayHome();
  // The draft carries its own date, because today may change while the editor is open. A page
  // begun at 23:58 is still saved under the day on which it was begun.
  const [draft, setDraft] = useState<TodayDiaryContent & { readonly date: string }>();
  const today = dateOf(useNow(60_000));
  const pages = useCursorQuery<TodayDiaryEntry>({
    key: DIARY_KEY,
    // The date of the last loaded page is the cursor for the next step. If 20 pages end with
    // "2024-02-14" and there are more, the next call asks for 20 before that date; an undefined
    // cursor ends the list.
    async load(before) {
      const { items, hasMore } = await source.store.list(PAGE, before);
      return { items, nextCursor: hasMore ? items.at(-1)?.date : undefined };
    },
  });
  // A day without events stops before the source is asked to compose. The error's message is the
  // key under which the errors below find the text to show, so the two must stay the same.
  const compose = useMutation(
    async () => {
      const events = await eventsOf(today, workSource, describeLatest);
      if (events.length === 0) throw new Error("TODAY_DIARY_EMPTY");
      return source.compose(today, events);
    },
    {
      errors: { TODAY_DIARY_EMPTY: "todayDiary.nothing", fallback: "todayDiary.composeFailed" },
      onSuccess: ({ title, text }) => setDraft({ date: today, title, text }),
    },
  );
  // The buttons for a new page appear only while no draft is open and the first entry isn't
  // today's. That relies on the source listing the newest day first; in another order they would
  // be offered although today has its page.
  return (
    <AsyncView query={pages} errors={{ fallback: "todayDiary.loadFailed" }}>
      {(entries) => (
        <div className="py-3">
          {draft ? (
            <Editor
              source={source}
              date={draft.date}
              entry={entries.find(({ date }) => date === draft.date)}
              draft={{ title: draft.title, text: draft.text }}
              onClose={() => setDraft(undefined)}
            />
          ) : (
            entries[0]?.date !== today && (
              <div className="flex flex-wrap items-center gap-2 pb-3">
                <Button icon={BookOpen} onClick={() => setDraft({ date: today, title: "", text: "" })}>
                  {t("todayDiary.write")}
                </Button>
                {hasModel && (
                  <Button icon={Sparkles} busy={compose.isPending} onClick={() => compose.mutate()}>
                    {t("todayDiary.compose")}
                  </Button>
                )}
              </div>
            )
          )}
          {entries.length === 0 && !draft && <p className="text-muted">{t("todayDiary.empty")}</p>}
          <ol>
            {entries.map((entry) => (
              <Entry key={entry.date} source={source} entry={entry} />
            ))}
          </ol>
          <LoadMore query={pages} />
        </div>
      )}
    </AsyncView>
  );
}
