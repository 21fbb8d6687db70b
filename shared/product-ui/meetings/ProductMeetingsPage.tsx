/*
 * Shows the meetings page: a searchable list beside the chosen meeting, or the meeting alone. The
 * parent holds the choice; rows, the way back and a deletion only report through onSelect, and the
 * new meetingId returns as a prop. The list draws on two sources from useMeetings: the client for
 * stored meetings and capabilities, and the capture for the state of a recording. The capture can
 * be absent, and the recording controls are then left out.
 */
import type { Meeting } from "@corvane/client-sdk/meetings/records.ts";
import Mic from "lucide-react/icons/mic";
import { useDeferredValue, useState } from "react";
import { AsyncView } from "../components/feedback/AsyncView.tsx";
import { ChoiceState, EmptyState } from "../components/feedback/EmptyState.tsx";
import { SearchField } from "../components/forms/SearchField.tsx";
import { ListHeader } from "../components/layout/Page.tsx";
import { SplitView } from "../components/layout/SplitView.tsx";
import { ListRow } from "../components/lists/ListRow.tsx";
import { LoadMore } from "../components/lists/LoadMore.tsx";
import { VirtualList } from "../components/lists/VirtualList.tsx";
import { Badge } from "../components/feedback/Badge.tsx";
import { useFormat, useTranslate } from "../i18n/useTranslate.ts";
import type { MeetingCaptureView } from "./capture/view.ts";
import { useCapture, useMeetings } from "./context.ts";
import { MeetingDetail } from "./detail/MeetingDetail.tsx";
import { meetingErrorText, useMeetingList, useScopedFocusLoader } from "./queries.ts";
import { MeetingStartRecordingButton } from "./recording/MeetingStartRecordingButton.tsx";
import { CaptureNotices, SavedRecordingActions, WaitingRecording } from "./recording/RecordingBar.tsx";

const LIST_WIDTH = 280;
/**
 * Given to VirtualList as an estimate only, so a row may turn out taller or shorter.
 */
const ROW_HEIGHT = 56;
const LIST_TIME = { month: "short", day: "numeric", hour: "2-digit", minute: "2-digit" } as const;

/** What an earlier run has left comes first: it wants a decision. */
function SavedRecording({ capture }: { readonly capture: MeetingCaptureView }) {
  const t = useTranslate();
  return (
    <section className="mx-3 mb-2 rounded-lg bg-warning-soft p-3">
      <p className="font-medium">{t("meetingClient.recovery.title")}</p>
      <p className="text-sm text-muted">{t("meetingClient.recovery.hint")}</p>
      <div className="mt-2 flex justify-end gap-2">
        <SavedRecordingActions capture={capture} />
      </div>
    </section>
  );
}

function MeetingRow({
  meeting,
  isActive,
  onOpen,
}: {
  readonly meeting: Meeting;
  readonly isActive: boolean;
  readonly onOpen: () => void;
}) {
  const t = useTranslate();
  const format = useFormat();
  const { capture } = useMeetings();
  // Compares inside the selector, so the row works with a plain yes or no for its own meeting and
  // not with the id of whichever one is syncing.
  const isOver = useCapture(capture, ({ syncingMeetingId }) => syncingMeetingId === meeting.id);
  const { title, createdAt, durationMs } = meeting;
  // The syncing capture outranks the record. If the record still says RECORDING, the row shows a
  // neutral STOPPING badge and not the red one.
  const captureState = isOver ? "STOPPING" : meeting.captureState;
  // A duration under a second, 0 included, is shown as one second. A STOPPED meeting gets no
  // badge, so the badges mark just the meetings that are still in progress.
  return (
    <ListRow
      title={title}
      description={`${format.date(createdAt, LIST_TIME)} · ${format.duration(Math.max(1000, durationMs))}`}
      active={isActive}
      meta={
        captureState !== "STOPPED" && (
          <Badge dot tone={captureState === "RECORDING" ? "danger" : "neutral"}>
            {t(`meetingClient.captureState.${captureState}`)}
          </Badge>
        )
      }
      onOpen={onOpen}
    />
  );
}

interface MeetingListProps {
  readonly selectedId: string | undefined;
  /**
   * Undefined clears the choice.
   */
  readonly onSelect: (id: string | undefined) => void;
}

function MeetingList({ selectedId, onSelect }: MeetingListProps) {
  const t = useTranslate();
  const { client, capture } = useMeetings();
  const [search, setSearch] = useState("");
  // The deferred value lets typing go ahead of the list's rendering. Trimming makes " plan " the
  // same search as "plan", and spaces alone the same as no search.
  const meetings = useMeetingList(client, useDeferredValue(search.trim()));
  // Undefined until the answer is there. The check below is for an explicit false, so the record
  // button shows in the meantime and disappears only when recording is known to be unavailable.
  const capabilities = useScopedFocusLoader(() => client.capabilities(), client.cacheKey);
  // Hooks must run in the same order on every render, so this one and the next three are called
  // even without a capture; the checks for it come in the markup.
  const recoveryId = useCapture(capture, (snapshot) => snapshot.recoveryId);
  const busy = useCapture(capture, (snapshot) => snapshot.busy);
  const isActive = useCapture(capture, ({ active }) => active);
  const isWaiting = useCapture(capture, ({ waiting }) => waiting);
  // Each entry is expected to carry the overall total, so the first is enough. Without a first
  // entry the header gets undefined and not 0.
  const total = meetings.data?.[0]?.total;
  // A saved recording takes the record button away until it is dealt with, whereas an active
  // capture leaves the button in place but not ready. A waiting recording goes before a saved one,
  // so their two panels don't show together even if the snapshot has both.
  return (
    <nav aria-label={t("meetingClient.title")} className="flex min-h-0 grow flex-col">
      <ListHeader
        title={t("meetingClient.title")}
        count={total}
        action={
          capture &&
          recoveryId === undefined &&
          capabilities?.available !== false && (
            <MeetingStartRecordingButton
              label={t("meetingClient.record")}
              isStarting={busy === "start"}
              isReady={!isActive}
              onStart={() => void capture.start()}
            />
          )
        }
      />
      {capture && isWaiting && <WaitingRecording capture={capture} />}
      {capture && !isWaiting && recoveryId !== undefined && <SavedRecording capture={capture} />}
      {capture && <CaptureNotices capture={capture} />}
      <div className="shrink-0 px-3 pb-2">
        <SearchField what={t("nav.meetings")} className="w-full" value={search} onValueChange={setSearch} />
      </div>
      <div className="flex min-h-0 grow flex-col px-2">
        <AsyncView
          query={meetings}
          errors={meetingErrorText}
          empty={
            <EmptyState
              icon={Mic}
              title={t(search === "" ? "meetingClient.empty" : "common.noResults")}
              description={search === "" ? t("meetingClient.emptyHint") : undefined}
            />
          }
        >
          {(items) => (
            <VirtualList
              aria-label={t("meetingClient.title")}
              items={items}
              itemKey={({ id }) => id}
              estimatedHeight={ROW_HEIGHT}
              footer={<LoadMore query={meetings} />}
            >
              {(meeting) => (
                <MeetingRow
                  meeting={meeting}
                  isActive={meeting.id === selectedId}
                  onOpen={() => onSelect(meeting.id)}
                />
              )}
            </VirtualList>
          )}
        </AsyncView>
      </div>
    </nav>
  );
}

interface ProductMeetingsPageProps {
  readonly meetingId: string | undefined;
  /** Shows the meeting without the list, as in its own window. */
  readonly alone?: boolean;
  readonly onSelect: (id: string | undefined) => void;
  /**
   * Passed straight to the meeting's detail; the list has no part in it.
   */
  readonly onEnded?: () => void;
}

export function ProductMeetingsPage({
  meetingId,
  alone = false,
  onSelect,
  onEnded,
}: ProductMeetingsPageProps) {
  const t = useTranslate();
  // The key makes React mount a new detail for each meeting, so no state of the previous one
  // carries over. After a deletion the choice is cleared, which brings back the prompt to choose a
  // meeting.
  const detail =
    meetingId === undefined ? (
      <ChoiceState icon={Mic} title={t("meetingClient.choose")} />
    ) : (
      <MeetingDetail key={meetingId} id={meetingId} onDeleted={() => onSelect(undefined)} onEnded={onEnded} />
    );
  // Leaves before MeetingList is rendered, so a window with a single meeting doesn't load the list
  // or the capabilities.
  if (alone) return detail;
  // With no meeting chosen there is nothing to go back from, so SplitView gets the word
  // "nothingChosen" in place of a function.
  return (
    <div data-slot="page" className="flex h-full min-h-0">
      <SplitView
        startWidth={LIST_WIDTH}
        start={<MeetingList selectedId={meetingId} onSelect={onSelect} />}
        onBack={meetingId === undefined ? "nothingChosen" : () => onSelect(undefined)}
      >
        {detail}
      </SplitView>
    </div>
  );
}
