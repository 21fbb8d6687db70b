/*
 * Shows the minutes of one meeting, or the reason there are none together with the next step.
 * Minutes derives a status from the meeting, asks for the written result and picks one branch: the
 * text, a placeholder while it is generated, an empty notice, a missing requirement, or a button
 * that starts the analysis. WrittenMinutes lays out a loaded result, and its topics, decisions and
 * tasks all go through Statement, so playing from a moment works alike in each. The onPlay
 * callback is handed down unchanged from the caller and takes milliseconds.
 */
import { refusalText } from "@corvane/client-sdk/errors/refusals.ts";
import type {
  Meeting,
  MeetingMinutes,
  MeetingStatement,
  MeetingTopic,
} from "@corvane/client-sdk/meetings/records.ts";
import { isCalendarDate } from "@corvane/client-sdk/usage/reportQuery.ts";
import ListPlus from "lucide-react/icons/list-plus";
import type { ReactNode } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { IconButton } from "../../components/buttons/IconButton.tsx";
import { AsyncView } from "../../components/feedback/AsyncView.tsx";
import { Skeleton } from "../../components/feedback/Skeleton.tsx";
import { clockTime } from "../../components/media/clockTime.ts";
import { useMutation } from "../../data/useMutation.ts";
import { useFormat, useTranslate } from "../../i18n/useTranslate.ts";
import { SaveToWikiButton } from "../../personalWiki/dialogs/SaveToWikiButton.tsx";
import { useMeetings } from "../context.ts";
import {
  MEETINGS,
  meetingChangeErrorText,
  meetingErrorText,
  useMinutes,
  useScopedFocusLoader,
} from "../queries.ts";
import { groupDiscussionTopics } from "../rules/discussion.ts";
import { minutesNote } from "../rules/minutesNote.ts";
import { meetingSummaryStatus } from "../rules/status.ts";
import { MinutesDocument } from "./MinutesDocument.tsx";
import { Missing } from "./Missing.tsx";

type OnPlay = (atMs: number) => void;

interface StatementProps {
  readonly statement: MeetingStatement;
  /** Before the text, in a quieter colour. */
  readonly label?: string | undefined;
  /**
   * Follows the text in the same quieter colour; tasks put their due date here.
   */
  readonly after?: string | undefined;
  /**
   * Stands beside the play button and not inside it, because HTML allows no button within a
   * button.
   */
  readonly action?: ReactNode;
  readonly onPlay: OnPlay;
}

/**
 * Only a statement with a startMs becomes a button. The test is against undefined, since 0 is a
 * valid start and would fail a plain truth test.
 */
function Statement({ statement: { text, startMs }, label, after, action, onPlay }: StatementProps) {
  const t = useTranslate();
  const content = (
    <>
      {label && <span className="mr-2 text-muted">{label}</span>}
      {text}
      {after && <span className="ml-2 text-muted">{after}</span>}
    </>
  );
  // Dragging over the text to copy it also ends in a click, so the handler plays only when nothing
  // is selected. Where getSelection() returns null, the optional chain gives undefined, which is
  // not false, and the click still plays.
  return (
    <li className="relative py-0.5 pl-5 leading-6 break-words before:absolute before:top-3 before:left-1 before:size-1 before:rounded-full before:bg-muted">
      {startMs === undefined ? (
        content
      ) : (
        <button
          type="button"
          title={t("meetingClient.playFrom", { time: clockTime(startMs) })}
          className="rounded-sm text-left whitespace-pre-wrap select-text hover:bg-fill"
          onClick={() => getSelection()?.isCollapsed !== false && onPlay(startMs)}
        >
          {content}
        </button>
      )}
      {action}
    </li>
  );
}

/**
 * An empty title leaves out the heading and keeps the list, so ungrouped items need no component
 * of their own.
 */
const Group = ({ title, children }: { readonly title: string; readonly children: ReactNode }) => (
  <section className="mt-5">
    {title && <h3 className="mb-1 font-semibold">{title}</h3>}
    <ul>{children}</ul>
  </section>
);

interface RecapProps {
  readonly discussion: MeetingMinutes["discussion"];
  readonly onPlay: OnPlay;
}

/** What was talked about, by topic. */
export function MeetingDiscussionRecap({ discussion, onPlay }: RecapProps) {
  const t = useTranslate();
  // Without topics the labelled section is left out as a whole, so no empty region is announced.
  // The check has to stay below the hook, as hooks must run in the same order on each render.
  if (discussion.topics.length === 0) return undefined;
  // A topic's heading is shown only where it differs from the title of its group. In a group
  // "Budget", a topic headed "Budget" gets no label, while one headed "Travel" does. Positions
  // serve as keys, which is enough as long as the rows hold no state of their own.
  return (
    <section aria-label={t("meetingClient.delivery.lDiscussionRecap")}>
      <h2 className="sr-only">{t("meetingClient.delivery.lDiscussionRecap")}</h2>
      {groupDiscussionTopics(discussion).map(({ title, items }, index) => (
        <Group key={index} title={title}>
          {items.map((topic: MeetingTopic, position) => (
            <Statement
              key={position}
              statement={topic}
              label={topic.heading === title ? undefined : topic.heading}
              onPlay={onPlay}
            />
          ))}
        </Group>
      ))}
    </section>
  );
}

interface WrittenMinutesProps {
  readonly meeting: Meeting;
  readonly minutes: MeetingMinutes;
  readonly onPlay: OnPlay;
}

function WrittenMinutes({ meeting, minutes, onPlay }: WrittenMinutesProps) {
  const t = useTranslate();
  // Optional: without a handler the tasks are listed with no button to create them elsewhere.
  const { onCreateTask } = useMeetings();
  const format = useFormat();
  const { summary, discussion, decisions, tasks } = minutes;
  // Decisions and tasks drop their whole group, heading included, when the list is empty. A due
  // value that isCalendarDate accepts is formatted for the reader; one such as "next week" is
  // shown word for word.
  return (
    <>
      <p className="text-lg whitespace-pre-wrap">{summary}</p>
      <MeetingDiscussionRecap discussion={discussion} onPlay={onPlay} />
      {decisions.length > 0 && (
        <Group title={t("meetingClient.minutes.decisions")}>
          {decisions.map((decision, index) => (
            <Statement key={index} statement={decision} onPlay={onPlay} />
          ))}
        </Group>
      )}
      {tasks.length > 0 && (
        <Group title={t("meetingClient.minutes.tasks")}>
          {tasks.map((task, index) => (
            <Statement
              key={index}
              statement={task}
              label={task.owner}
              // It is told as it was said: a browser would put "May 3" into the year 2001.
              after={isCalendarDate(task.due) ? format.date(task.due) : task.due}
              action={
                onCreateTask && (
                  <IconButton
                    size="compact"
                    icon={ListPlus}
                    className="ml-1 align-middle"
                    label={t("meetingClient.minutes.createTask", { text: task.text })}
                    onClick={() => onCreateTask(task, meeting)}
                  />
                )
              }
              onPlay={onPlay}
            />
          ))}
        </Group>
      )}
    </>
  );
}

/**
 * Used both while the minutes load and while they are generated, so the two states look the same.
 * The widths double as keys and therefore have to differ from each other.
 */
const lines = (
  <div className="space-y-3">
    {["w-11/12", "w-3/5", "w-1/4", "w-4/5", "w-3/4"].map((width) => (
      <Skeleton key={width} className={width} />
    ))}
  </div>
);

/** The minutes, or why there are none and what to do about it. */
export function Minutes({ meeting, onPlay }: { readonly meeting: Meeting; readonly onPlay: OnPlay }) {
  const t = useTranslate();
  const format = useFormat();
  const { client, wikiSave } = useMeetings();
  const { id, title, resultVersion } = meeting;
  const status = meetingSummaryStatus(meeting);
  // Called in each state, even where no minutes are shown, because the early returns further down
  // must not skip a hook.
  const minutes = useMinutes(client, id, resultVersion);
  // A model that has been set up since can write what is missing.
  const capabilities = useScopedFocusLoader(() => client.capabilities(), client.cacheKey, status !== "ready");
  // Freshly loaded capabilities win over the list kept with the meeting, which may be outdated. An
  // empty fresh list wins too, since ?? falls back only on null or undefined; that is how a model
  // set up later brings the write button back.
  const missing = capabilities?.missing ?? meeting.missing;
  // The new status is not set here. Invalidating the meeting's detail makes it come from the
  // client again.
  const analyze = useMutation(() => client.analyze(id), {
    errors: meetingChangeErrorText,
    invalidates: [[MEETINGS, "detail", id]],
  });
  const writeButton = (
    <Button className="mt-3" busy={analyze.isPending} onClick={() => analyze.mutate()}>
      {t(status === "failed" ? "common.retry" : "meetingClient.minutes.write")}
    </Button>
  );

  // A result above version 0 stays readable while another run is under way or after one has
  // failed: "generating" at version 2 shows the text, at version 0 it falls through to the
  // placeholder. The save and document buttons ask for a version above 0 themselves, so a "ready"
  // meeting at version 0 shows its text without them. The wiki note is built only on saving, under
  // the name chosen in the dialog.
  if (status === "ready" || resultVersion > 0)
    return (
      <AsyncView query={minutes} errors={meetingErrorText} skeleton={lines}>
        {(written) => (
          <>
            {resultVersion > 0 && (
              <div className="float-right ml-4 flex gap-1">
                {wikiSave && (
                  <SaveToWikiButton
                    {...wikiSave}
                    name={title}
                    save={(destination, name) =>
                      wikiSave.saveNote(
                        { title: name, bodyMarkdown: minutesNote(meeting, written, t, format) },
                        destination,
                      )
                    }
                  />
                )}
                <MinutesDocument meeting={meeting} />
              </div>
            )}
            <WrittenMinutes meeting={meeting} minutes={written} onPlay={onPlay} />
          </>
        )}
      </AsyncView>
    );
  // Reached only when there is no earlier result to show.
  if (status === "generating")
    return (
      <div role="status">
        <p className="mb-4 text-muted">{t("meetingClient.minutes.generating")}</p>
        {lines}
      </div>
    );
  // Comes before the check for requirements, so an empty meeting is never told to set up a model,
  // nor offered the write button.
  if (status === "empty") return <p className="text-muted">{t("meetingClient.minutes.empty")}</p>;
  // Only the first requirement is named, even if several are missing. It takes the place of the
  // write button, after a failure as well.
  const [requirement] = missing;
  if (requirement) return <Missing requirement={requirement} />;
  // A failure is announced as an alert and its button says retry; what else arrives here reads as
  // not written yet.
  return (
    <div role={status === "failed" ? "alert" : undefined}>
      <p className="text-muted">
        {t(status === "failed" ? "meetingClient.minutes.failed" : "meetingClient.minutes.none")}{" "}
        {refusalText(meeting.failureCode, t)}
      </p>
      {writeButton}
    </div>
  );
}
