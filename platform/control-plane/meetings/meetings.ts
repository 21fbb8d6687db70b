/*
 * Ties the parts of the meetings feature together: it provides their services, resumes unfinished
 * work at start, and answers the API operations. Handlers pass the caller to getMeeting,
 * updateMeeting or a function that takes it, and then leave longer work to services that are woken
 * and go on after the answer. Clients see that work through the state fields of a meeting. Changes
 * that touch several tables, such as a note and its count, run in one transaction. Sound lives
 * outside the database, so deleted meetings are noted in a table until their sound is gone too.
 */
import { readdir } from "node:fs/promises";
import {
  MEETING_LIVE_PATH,
  meetingOperations,
} from "@corvane/client-sdk/controlPlane/operations/meetings.ts";
import type { MeetingMinutes, MeetingTranscript } from "@corvane/client-sdk/meetings/records.ts";
import { isPassingModelFailure } from "@corvane/client-sdk/modelProviders/modelFailures.ts";
import { wordsOfQuery } from "@corvane/localization/nameSearch.ts";
import { createTranslator } from "@corvane/localization/translator.ts";
import type { WebSocket } from "ws";
import { documentSources } from "../documents/services.ts";
import { ORDER_MS } from "../executions/services.ts";
import { recordAudit, requireAllowed } from "../governance/services.ts";
import { newId } from "../ids.ts";
import { ApiError, controlPlaneModule, type ControlPlane, type WorkspaceCaller } from "../module.ts";
import { provide } from "../services.ts";
import { deletedContent, removeDeletedContents } from "../storage/deletedContent.ts";
import { fragment, joinFragments, type Fragment } from "../storage/fragments.ts";
import { pageByNumber, parseCount } from "../storage/paging.ts";
import { field } from "../storage/records.ts";
import { hasRole } from "../workspaces/membership.ts";
import { endFailure } from "./analysis/failureNotices.ts";
import { MinutesWriter, minutesWriter, previewOf } from "./analysis/minutes.ts";
import { ask, findMinutes, questionsOf, runningAnswers } from "./analysis/questions.ts";
import { transcriptions } from "./analysis/services.ts";
import { nameSpeaker } from "./analysis/speakers.ts";
import { Transcriber } from "./analysis/transcriber.ts";
import {
  DOCUMENTS_PATH,
  exportMeeting,
  previewMeeting,
  sendDocument,
  summaryPictures,
  wordDocument,
} from "./exports/exports.ts";
import { placesLike, placesNear } from "./places.ts";
import { controlCapture, requireCapture } from "./recording/control.ts";
import { LiveRecordings, liveRecordings } from "./recording/liveRecordings.ts";
import { playMeeting } from "./recording/playback.ts";
import { MeetingSounds, soundFolder } from "./recording/sound.ts";
import { isOwnMeeting, meetingMinutes } from "./services.ts";
import {
  announceMeeting,
  createMeeting,
  findMeeting,
  getMeeting,
  hashKey,
  meetingSounds,
  meetingsInState,
  migrations,
  missingRequirements,
  pageMeetings,
  removeMeeting,
  selectNotes,
  timeOf,
  toMeeting,
  toNote,
  updateMeeting,
  utterancesOf,
  type StoredMeeting,
  stopped,
} from "./store.ts";

/** Ten seconds. */
const DELAYED_BYTES = 320_000;
/**
 * Both the default and the upper limit for one page of a transcript.
 */
const MAX_UTTERANCES = 500;
/** A longer text was pasted, and is looked for as it is. */
const MAX_SEARCHED_WORDS = 20;

/**
 * What getMeetingMinutesV2 answers while a meeting has no minutes, so that clients get empty lists
 * and version 0 instead of an error.
 */
const NO_MINUTES: MeetingMinutes = {
  resultVersion: 0,
  summary: "",
  discussion: { title: { text: "" }, topics: [] },
  decisions: [],
  tasks: [],
};

/**
 * An empty list is still named, as in "Tasks: none", so a reader of the text can tell that there
 * are none from their having been left out.
 */
const listed = (heading: string, lines: readonly string[]) => [
  `${heading}:${lines.length > 0 ? "" : " none"}`,
  ...lines.map((line) => `- ${line}`),
];

/** What was agreed stands before the topics: whoever shortens a text keeps its beginning. */
const toldMinutes = ({ summary, decisions, tasks, discussion }: MeetingMinutes): string =>
  [
    summary,
    ...listed(
      "Decisions",
      decisions.map(({ text }) => text),
    ),
    ...listed(
      "Tasks",
      tasks.map(({ text, owner, due }) => [text, owner, due].filter(Boolean).join(" · ")),
    ),
    ...listed(
      "Topics",
      discussion.topics.map(({ groupTitle, heading, text }) =>
        [groupTitle, heading, text].filter(Boolean).join(": "),
      ),
    ),
  ].join("\n");

/**
 * Works out the missing requirements for each call. The list of meetings calls toMeeting itself,
 * to do this once for a whole page.
 */
const viewFor = (plane: ControlPlane, caller: WorkspaceCaller, meeting: StoredMeeting) =>
  toMeeting(plane, meeting, missingRequirements(plane, caller));

/**
 * Refers to the meetings row of the query around it, so it can only stand in a condition on that
 * table.
 */
const inPassages = (condition: Fragment) =>
  fragment`EXISTS (SELECT 1 FROM meeting_utterances WHERE meeting_id = meetings.id AND ${condition})`;

/** The index knows groups of three characters; two are the beginning of some, and one is nearly everywhere. */
function wasSaid(wanted: string) {
  // Counted in code points, so a character outside the basic plane counts as one and not as two.
  const length = Array.from(wanted).length;
  if (length < 2) return inPassages(fragment`instr(text, ${wanted}) > 0`);
  // The bits above the lowest 20 of a row's number are the position of its meeting: row 5,242,883
  // is 5 × 1,048,576 + 3 and leads to position 5. For two characters, the range takes in all terms
  // that begin with them. From three on, the text is matched as one quoted phrase, in which quotes
  // are doubled so that they can't end it.
  return length === 2
    ? fragment`position IN (SELECT doc >> 20 FROM meeting_text_terms WHERE term >= ${wanted} AND term < ${`${wanted}\u{10ffff}`})`
    : fragment`position IN (SELECT rowid >> 20 FROM meeting_text WHERE meeting_text MATCH ${`"${wanted.replaceAll('"', '""')}"`})`;
}

/**
 * Looks in the title, the notes and the utterances; one of them is enough. Callers can pass their
 * own condition for the utterances, as contains does for very short words.
 */
const mentions = (wanted: string, said = wasSaid(wanted)) =>
  fragment`(holds_words(${field("title")}, ${wanted})
    OR EXISTS (SELECT 1 FROM meeting_notes WHERE meeting_id = meetings.id AND holds_words(text, ${wanted}))
    OR ${said})`;

/** What was said is stored in lower case for this. Several words may stand anywhere in the meeting. */
function contains(q: string) {
  // Has to be lower case before it is split, since the stored text is compared as it stands.
  const wanted = q.replaceAll("\0", "").toLowerCase();
  const words = wordsOfQuery(wanted);
  if (words.length === 0 || words.length > MAX_SEARCHED_WORDS) return mentions(wanted);
  // "Plan b" means a word: nearly each passage has a "b" somewhere. In Chinese, no space need stand before it.
  const each = words.map((word) => {
    // Only one or two ASCII letters or digits take the path below. Longer words and other scripts
    // are looked for anywhere in the text.
    if (!/^[a-z\d]{1,2}$/.test(word)) return mentions(word);
    // The character before the word must not be of the same sort as its first one. "q3" gives
    // "*[^a-z]q3*", which finds "项目从q3" but not "faq3"; "42" is not found in "142". The space put
    // before the text lets a word at its very start match. The word's end is left open, so "b"
    // also finds "bread".
    const beginning = `*[^${/^\d/.test(word) ? "0-9" : "a-z"}]${word}*`;
    return mentions(word, inPassages(fragment`instr(text, ${word}) > 0 AND ' ' || text GLOB ${beginning}`));
  });
  // Each word is looked for on its own, so one may be in the title and another in a note or a
  // different utterance, but none may be absent.
  return joinFragments(each, " AND ");
}

function readTranscript(
  plane: ControlPlane,
  meeting: StoredMeeting,
  after: string,
  limit: string,
): MeetingTranscript {
  // A limit of 0 becomes 500, and a larger one is cut to 500.
  const size = Math.min(parseCount(limit, "limit") || MAX_UTTERANCES, MAX_UTTERANCES);
  const items = utterancesOf(plane, meeting.id, parseCount(after, "after"), size);
  // The seq of the last item doubles as the cursor. With 1200 utterances, a page that ends at seq
  // 500 gives next 500, and one that ends at 1200 gives none. This needs seq to count up to
  // utteranceCount.
  const last = items.at(-1)?.seq;
  const partial = plane.service(transcriptions).partial(meeting.id);
  return {
    items,
    total: meeting.utteranceCount,
    ...(last !== undefined && last < meeting.utteranceCount && { next: last }),
    ...(partial && { partial }),
  };
}

/**
 * Runs at start and as this module's part of removing deleted contents.
 */
async function removeDeletedSounds(plane: ControlPlane): Promise<void> {
  for (const { id } of plane.sql.all`SELECT id FROM deleted_meetings`) {
    // The sound goes first and the row after it. If the removal fails or the process ends in
    // between, the row is still there and the next run tries again; the other way round, the file
    // would be forgotten.
    await plane.service(meetingSounds).remove(id as string);
    plane.sql.run`DELETE FROM deleted_meetings WHERE id = ${id as string}`;
  }
}

/** What a crash has left, and what nothing had noted before there was a table for it. */
async function removeForgottenSounds(plane: ControlPlane): Promise<void> {
  await removeDeletedSounds(plane);
  // A folder that can't be read, for instance because nothing was recorded yet, counts as empty.
  // File names are meeting ids with ".pcm", and those whose meeting still exists are left alone.
  for (const name of await readdir(soundFolder(plane)).catch(() => []))
    if (!findMeeting(plane, name.replace(/\.pcm$/, "")))
      await plane.service(meetingSounds).remove(name.replace(/\.pcm$/, ""));
}

/** Recordings with their text, minutes and answers. Each belongs to the member who made it. */
export const meetings = controlPlaneModule({
  name: "meetings",
  dependsOn: ["models", "documents", "governance", "knowledge centre"],
  operations: meetingOperations,
  migrations,
  audits: {
    createMeetingV2: { action: "meeting.recorded", targetType: "meeting" },
    deleteMeetingV2: { action: "meeting.deleted", targetType: "meeting", target: "meetingId" },
  },
  provides: [
    provide(meetingSounds, (plane) => new MeetingSounds(plane)),
    provide(liveRecordings, (plane) => new LiveRecordings(plane)),
    provide(transcriptions, (plane) => new Transcriber(plane)),
    provide(minutesWriter, (plane) => new MinutesWriter(plane)),
    provide(isOwnMeeting, (plane) => ({ workspaceId, actorId }, id) => {
      // An unknown id gives false as well, so callers can't tell it from somebody else's meeting.
      const meeting = findMeeting(plane, id);
      return meeting?.workspaceId === workspaceId && meeting.actorId === actorId;
    }),
    provide(meetingMinutes, (plane) => (owner, id) => {
      // Ownership is checked before anything is read. Somebody else's meeting, an unknown one and
      // one whose minutes are not READY all give undefined.
      const meeting = plane.service(isOwnMeeting)(owner, id) ? findMeeting(plane, id) : undefined;
      const minutes = meeting?.minutesState === "READY" ? findMinutes(plane, id) : undefined;
      return minutes && { title: meeting?.title ?? "", text: toldMinutes(minutes) };
    }),
    provide(runningAnswers, () => new Map()),
    provide(deletedContent, (plane) => () => removeDeletedSounds(plane)),
    provide(documentSources, (plane) => (id) => wordDocument(plane, id)),
  ],
  webSockets: (plane) => ({
    [MEETING_LIVE_PATH]: (socket: WebSocket) => plane.service(liveRecordings).serve(socket),
  }),
  // No caller is passed to this route; sendDocument goes by the signature in the URL.
  rawRoutes: (plane) => ({ [`GET ${DOCUMENTS_PATH}`]: sendDocument(plane) }),
  start(plane) {
    for (const meeting of meetingsInState(plane, "RECORDING")) plane.service(liveRecordings).watch(meeting);
    // Sound of 480,000 samples with only 320,000 transcribed is taken up again here, as are
    // minutes that were RUNNING when the process ended.
    for (const meeting of unfinishedTranscripts(plane)) plane.service(transcriptions).wake(meeting);
    // Not awaited, so a slow disk doesn't delay the start, and a failure is only logged.
    removeForgottenSounds(plane).catch((failure: unknown) =>
      console.error("[control-plane] Old recordings were not removed.", failure),
    );
    // Live recordings close first and running answers are aborted. The rest is awaited one by one,
    // so the sounds close only after the transcriptions and the minutes writer are done with
    // closing.
    return async () => {
      plane.service(liveRecordings).close();
      for (const answer of plane.service(runningAnswers).values()) answer.abort();
      await plane.service(transcriptions).close();
      await plane.service(minutesWriter).close();
      await plane.service(meetingSounds).close();
    };
  },
  handlers: (plane) => ({
    getMeetingCapabilitiesV2: (caller) => ({
      available: hasRole(caller.role, "MEMBER"),
      queueBytes: DELAYED_BYTES,
      missing: missingRequirements(plane, caller),
    }),
    listMeetingsV2(caller, _tenant, _workspace, page, pageSize, q) {
      const missing = missingRequirements(plane, caller);
      // The actorId keeps the list to the caller's own meetings, whatever the search finds.
      const found = pageMeetings(
        plane,
        caller,
        { page, pageSize },
        {
          where: { actorId: caller.actorId },
          // One whose creation was answered to nobody never began.
          filter: fragment`${field("epoch")} > 0 AND (${q.trim() === "" ? fragment`1` : contains(q.trim())})`,
          orderBy: "createdAt",
          descending: true,
        },
      );
      return { ...found, items: found.items.map((meeting) => toMeeting(plane, meeting, missing)) };
    },
    getMeetingV2(caller, _tenant, _workspace, id) {
      const meeting = getMeeting(plane, caller, id);
      // Taken before any work is woken, so the answer shows the state as it was; a later read
      // shows the progress.
      const view = viewFor(plane, caller, meeting);
      // A provider may have been set up only after the meeting.
      if (view.captureState === "STOPPED" && view.analysisState === "FINALIZING")
        plane.service(transcriptions).wake(meeting);
      // Covers a meeting whose transcript is complete but whose minutes still wait. Together with
      // the wake above, opening a meeting is enough to get stalled work going.
      if (view.analysisState === "COMPLETED" && view.minutesState === "WAITING")
        plane.service(minutesWriter).wake(meeting);
      return view;
    },
    renameMeetingV2: (caller, _tenant, _workspace, id, { title }) =>
      viewFor(plane, caller, updateMeeting(plane, caller, id, { title, isTitled: true })),
    deleteMeetingV2(caller, _tenant, _workspace, id) {
      // A new meeting is PAUSED at epoch 0. Without the test of the epoch, one that never got
      // further could not be deleted.
      const { captureState, epoch } = getMeeting(plane, caller, id);
      // Its computer may still have sound that would have nowhere to go.
      if (captureState !== "STOPPED" && epoch > 0) throw new ApiError(409, "MEETING_STATE_CONFLICT");
      removeMeeting(plane, caller, id);
      removeDeletedContents(plane);
    },

    // Permission is asked for before anything is stored. A startedAt that is absent or can't be
    // parsed gives NaN, which turns into Infinity, so the minimum is the present time.
    createMeetingV2(caller, _tenant, _workspace, _key, { captureKey, locale, startedAt }) {
      requireAllowed(plane, caller, {
        capability: "meeting.record",
        resourceType: "meeting",
        resourceId: "live",
      });
      // A recording may have waited for a connection. None begins after it has arrived, whatever its clock says.
      const begun = new Date(Math.min(plane.now(), Date.parse(startedAt ?? "") || Infinity));
      const time = timeOf(plane, caller, locale, begun, "medium");
      const fields = {
        actorId: caller.actorId,
        captureKeyHash: hashKey(captureKey),
        title: createTranslator(locale)("meetingDocument.defaultTitle", { time }),
        isTitled: false,
        locale,
        epoch: 0,
        captureState: "PAUSED",
        transcribedSamples: 0,
        utteranceCount: 0,
        noteCount: 0,
        resultVersion: 0,
      } as const;
      const created = createMeeting(plane, caller, fields, begun);
      return viewFor(plane, caller, created);
    },
    // This and the next four handlers differ only in the action they name; controlCapture decides
    // whether the meeting's state allows it.
    connectMeetingV2: (caller, _tenant, _workspace, id, _key, body) =>
      viewFor(plane, caller, controlCapture(plane, caller, id, "connect", body)),
    resumeMeetingV2: (caller, _tenant, _workspace, id, _key, body) =>
      viewFor(plane, caller, controlCapture(plane, caller, id, "resume", body)),
    pauseMeetingV2: (caller, _tenant, _workspace, id, _key, body) =>
      viewFor(plane, caller, controlCapture(plane, caller, id, "pause", body)),
    finishMeetingV2: (caller, _tenant, _workspace, id, _key, body) =>
      viewFor(plane, caller, controlCapture(plane, caller, id, "finish", body)),
    interruptMeetingV2: (caller, _tenant, _workspace, id, _key, body) =>
      viewFor(plane, caller, controlCapture(plane, caller, id, "interrupt", body)),
    // requireCapture is evaluated first, so if it throws, no ticket is issued.
    issueMeetingTicketV2: (caller, _tenant, _workspace, id, body) => ({
      ticket: plane.service(liveRecordings).issueTicket(caller, requireCapture(plane, caller, id, body)),
    }),
    // Asks the recording computer to stop, rather than stopping it from here. Only a finish that
    // no computer is there to carry out ends the meeting at once.
    requestMeetingStopV2(caller, _tenant, _workspace, id, { stop }) {
      const recordings = plane.service(liveRecordings);
      const change = (meeting: StoredMeeting) => {
        const { captureState, requestedStop } = meeting;
        if (captureState === "STOPPED" || captureState === "STOPPING")
          throw new ApiError(409, "MEETING_STATE_CONFLICT");
        // Nobody is there to do it: the computer is off or lost, or has left the first request unanswered.
        const isAlone = captureState === "INTERRUPTED" || requestedStop === "finish";
        // A first "finish" to a computer that is not marked INTERRUPTED is only noted. A second
        // one ends the meeting, provided that the computer is not connected by then; if it is, it
        // is asked again.
        if (stop === "finish" && isAlone && !recordings.isConnected(id))
          return { ...stopped(plane, meeting), isAbandoned: true };
        // Once a finish was asked for, a later request of another kind doesn't take it back.
        return { requestedStop: requestedStop === "finish" ? "finish" : stop } as const;
      };
      const changed = updateMeeting(plane, caller, id, change, { kind: "capture.stop.requested", stop });
      // The change above throws for a meeting that was already STOPPED, so this state means that
      // this very request ended it. Recordings are told only after the commit, when the new state
      // is certain to be stored.
      if (changed.captureState === "STOPPED") plane.afterCommit(() => recordings.controlled(changed));
      else recordings.requestStop(id, stop);
      return viewFor(plane, caller, changed);
    },

    getMeetingAudioV2: (caller, _tenant, _workspace, id, range) =>
      playMeeting(plane, getMeeting(plane, caller, id), range),
    getMeetingTranscriptV2: (caller, _tenant, _workspace, id, after, limit) =>
      readTranscript(plane, getMeeting(plane, caller, id), after, limit),
    nameMeetingSpeakerV2(caller, _tenant, _workspace, id, speakerId, { label }) {
      // The name, the preview text and the version change together or not at all.
      plane.transaction(() => {
        const { resultVersion } = getMeeting(plane, caller, id);
        nameSpeaker(plane, id, speakerId, label);
        // Read after nameSpeaker, so that the preview is made from the minutes as they are once
        // the speaker has the new name.
        const minutes = findMinutes(plane, id);
        // With minutes, a version of 4 becomes 5, and an export still asked for with "4" is
        // refused with a 409. Without minutes the version stays, but the change is announced all
        // the same.
        const named = minutes && { resultVersion: resultVersion + 1, previewText: previewOf(minutes) };
        announceMeeting(plane, updateMeeting(plane, caller, id, named ?? {}), "transcript.changed");
      });
    },
    getMeetingMinutesV2: (caller, _tenant, _workspace, id) =>
      findMinutes(plane, getMeeting(plane, caller, id).id) ?? NO_MINUTES,
    analyzeMeetingV2(caller, _tenant, _workspace, id) {
      const missing = missingRequirements(plane, caller);
      // Clears the old failures and the state of the minutes first, so the view returned below no
      // longer shows them.
      const meeting = updateMeeting(plane, caller, id, {
        transcriptFailure: null,
        minutesFailure: null,
        minutesState: null,
      });
      endFailure(plane, meeting);
      // Without speech recognition no more text can be made, but utterances that are already there
      // suffice for new minutes. In all other cases the transcript comes first.
      if (missing.includes("speech") && meeting.utteranceCount > 0)
        plane.service(minutesWriter).wake(meeting);
      else plane.service(transcriptions).wake(meeting, true);
      return toMeeting(plane, meeting, missing);
    },

    listMeetingNotesV2(caller, _tenant, _workspace, id, page, pageSize) {
      const { id: meetingId } = getMeeting(plane, caller, id);
      const found = pageByNumber(plane, selectNotes(meetingId), { page, pageSize });
      return { ...found, items: found.items.map(toNote) };
    },
    addMeetingNoteV2: (caller, _tenant, _workspace, id, _key, { text, atMs }) =>
      plane.transaction(() => {
        // The count is raised from its stored value, in the same transaction as the insert, so
        // noteCount and the rows can't drift apart.
        updateMeeting(plane, caller, id, ({ noteCount }) => ({ noteCount: noteCount + 1 }), {
          kind: "note.created",
        });
        const noteId = newId();
        plane.sql.run`INSERT INTO meeting_notes (meeting_id, id, text, at_ms, created_at)
          VALUES (${id}, ${noteId}, ${text}, ${atMs}, ${plane.now()})`;
        return toNote({ id: noteId, text, at_ms: atMs, created_at: plane.now() });
      }),
    deleteMeetingNoteV2: (caller, _tenant, _workspace, id, noteId) =>
      plane.transaction(() => {
        // The DELETE below knows only the meeting and the note, not the caller, so access has to
        // be settled here.
        getMeeting(plane, caller, id);
        const { changes } = plane.sql
          .run`DELETE FROM meeting_notes WHERE meeting_id = ${id} AND id = ${noteId}`;
        // Deleting the same note twice lowers the count once.
        if (changes === 0) return;
        updateMeeting(plane, caller, id, ({ noteCount }) => ({ noteCount: noteCount - 1 }), {
          kind: "note.deleted",
        });
      }),

    listMeetingQuestionsV2: (caller, _tenant, _workspace, id) => ({
      items: questionsOf(plane, getMeeting(plane, caller, id).id),
    }),
    askMeetingV2: (caller, _tenant, _workspace, id, _key, { question }) => ask(plane, caller, id, question),

    async exportMeetingV2(caller, _tenant, _workspace, id, kind, version) {
      // The audit entry is written only after the files exist; a version conflict or an unknown
      // kind leaves none.
      const exported = await exportMeeting(plane, getMeeting(plane, caller, id), kind, version);
      recordAudit(plane, caller, {
        action: "meeting.exported",
        targetType: "meeting",
        targetId: id,
        payload: { kind },
      });
      return exported;
    },
    previewMeetingV2: (caller, _tenant, _workspace, id, kind, version) =>
      previewMeeting(plane, getMeeting(plane, caller, id), kind, version),
    getMeetingArtifactV2: (caller, _tenant, _workspace, id, kind, version) =>
      summaryPictures(plane, getMeeting(plane, caller, id), kind, version),

    setMeetingLocationV2: (caller, _tenant, _workspace, id, { location }) =>
      viewFor(plane, caller, updateMeeting(plane, caller, id, { location })),
    listMeetingPlacesV2(caller, _tenant, _workspace, latitude, longitude, q) {
      const position = { latitude: Number(latitude), longitude: Number(longitude) };
      // Number("") is 0, so without the tests for empty text a request with no position would look
      // for places near 0, 0. Anything that isn't a finite number falls back to the search by
      // text.
      const isNear = latitude !== "" && longitude !== "" && Object.values(position).every(Number.isFinite);
      return { locations: isNear ? placesNear(plane, caller, position) : placesLike(plane, caller, q) };
    },
  }),
});

/**
 * Those that ended, or were interrupted, before all was turned into text, or that waited for their model. What has failed
 * longer ago than any order waits is tried again only when somebody asks.
 */
const unfinishedTranscripts = (plane: ControlPlane): StoredMeeting[] =>
  meetingsInState(plane, "STOPPED").filter(
    ({ sound, transcribedSamples, transcriptFailure, minutesState, minutesFailure, updatedAt }) =>
      transcriptFailure || minutesFailure
        ? isPassingModelFailure(transcriptFailure ?? minutesFailure ?? "") &&
          plane.now() - Date.parse(updatedAt) < ORDER_MS
        : transcribedSamples > 0 &&
          ((sound?.samples ?? 0) > transcribedSamples || minutesState === "RUNNING"),
  );
