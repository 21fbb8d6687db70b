/*
 * Joins dictation, transcription of recordings, media analysis and generation into one control
 * plane module. The handlers check the caller's file or job and choose an offering that the caller
 * may use. Dictation chunks and analysis are answered within the request; transcription of files
 * and generation go to `startJob`, and clients ask for the outcome by job id. `start` prunes
 * expired jobs periodically and returns the shutdown step, which ends what the shared maps of
 * dictations and running jobs still hold.
 */
import { readFile } from "node:fs/promises";
import {
  mediaOperations,
  SPEECH_STREAM_PATH,
  type MediaAnalysisRequest,
  type SpeechFileJob,
} from "@corvane/client-sdk/controlPlane/operations/media.ts";
import { shownPicture } from "@corvane/office/shownPicture.ts";
import type { WebSocket } from "ws";
import { contentPath } from "../files/contentStore.ts";
import { contentGrant, deleteFile, findFile, requireReadableFile, storeFile } from "../files/fileStore.ts";
import { newId } from "../ids.ts";
import { generatedKind, hasHearing, hasVision } from "../models/modelTraits.ts";
import {
  findOffering,
  listOfferings,
  mayUse,
  requireUsable,
  upstreamOf,
  type Offering,
} from "../models/offerings.ts";
import { resolvePurpose } from "../models/purposes.ts";
import { listSpeechOfferings, speechUpstreamOf } from "../models/speechOfferings.ts";
import { answerOffering } from "../models/answerOffering.ts";
import { beginMediaCall } from "../models/metering.ts";
import { generateImage } from "../models/upstream/visual/images.ts";
import { generateVideo } from "../models/upstream/visual/videos.ts";
import { MAX_AUDIO_BYTES, transcribeFile } from "../models/upstream/speech/recognizer.ts";
import { ApiError, controlPlaneModule, type ControlPlane, type WorkspaceCaller } from "../module.ts";
import { runPeriodically } from "../periodic.ts";
import { provide } from "../services.ts";
import { dictations, serveSpeechStream, transcribeChunk } from "./dictation.ts";
import { cancelJob, getJob, jobsMigration, pruneJobs, runningJobs, startJob } from "./jobs.ts";

/**
 * Measured on the stored file. Base64 makes audio and video a third larger on the way to the
 * provider, so 20 MiB become about 27 MiB.
 */
const MAX_ANALYSIS_BYTES = 20 * 1024 * 1024;
const PRUNE_INTERVAL_MS = 60 * 60_000;

const namesOf = ({ configuration, name }: Offering) => ({ provider: configuration.provider, model: name });

/**
 * Takes the job id from outside, so that a retry can replace the row of the earlier attempt. All
 * checks come before `startJob`, so a refusal fails the request itself and leaves no failed job
 * behind.
 */
function startSpeechJob(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  id: string,
  fileId: string,
): SpeechFileJob {
  const file = requireReadableFile(plane, caller, fileId);
  if (file.length > MAX_AUDIO_BYTES) throw new ApiError(413, "SPEECH_FILE_TOO_LARGE");
  const offerings = listSpeechOfferings(plane, caller);
  const forFiles = offerings.filter(({ mode }) => mode === "BATCH");
  // Tells a workspace whose speech offerings can't take files from one that has no speech offering
  // at all. The latter goes on to `requireUsable` with an empty list.
  if (offerings.length > 0 && forFiles.length === 0)
    throw new ApiError(409, "SPEECH_FILE_PROVIDER_UNSUPPORTED");
  const offering = requireUsable(forFiles, caller);
  const upstream = speechUpstreamOf(plane, offering);
  const count = beginMediaCall(plane, caller, offering);
  // `fileId` is stored with the job because a retry gets only the job's id and must find the
  // recording through it.
  const job = startJob(plane, caller, "SPEECH_FILE", { id, fileId, ...namesOf(offering) }, async (signal) => {
    const content = await readFile(contentPath(plane, file.id));
    const text = await transcribeFile(upstream, { ...file, content }, signal);
    // Comes after the transcription, so a failed or aborted one isn't counted.
    count();
    return { text };
  });
  return { ...job, fileId };
}

/** The conversation's own model if it can see or hear the file, or else the workspace's model for that. */
function analysisModel(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  { provider = "", model = "" }: MediaAnalysisRequest,
  isAudio: boolean,
): Offering {
  const own = findOffering(plane, caller, "CHAT", provider, model);
  // Video is judged by vision, like a picture; only audio asks for hearing.
  const suits = ({ configuration, name }: Offering) =>
    isAudio ? hasHearing(name) : hasVision(configuration, name);
  if (own && mayUse(own, caller) && suits(own)) return own;
  // For audio, the other chat offerings are searched for one that can hear. Pictures and video go
  // to the workspace's WORKSPACE_VISION purpose instead.
  if (isAudio) return requireUsable(listOfferings(plane, caller, "CHAT").filter(suits), caller);
  try {
    return resolvePurpose(plane, caller, "WORKSPACE_VISION");
  } catch (failure) {
    // Whatever the reason for which the purpose can't be resolved, the client gets one code.
    // Unexpected errors pass through unchanged.
    throw failure instanceof ApiError ? new ApiError(404, "MODEL_PROVIDER_NOT_CONFIGURED") : failure;
  }
}

const AUDIO_FORMATS = new Map<string, string>([
  ["mpeg", "mp3"],
  ["mp4", "m4a"],
]);

async function mediaPart(mediaType: string, content: Buffer): Promise<object> {
  // The x- prefix is dropped first: "audio/x-wav" becomes kind "audio" and subtype "wav".
  const [kind = "", subtype = ""] = mediaType.replace("/x-", "/").split("/");
  if (kind === "image") {
    const url = await shownPicture(content, mediaType).catch(() => {
      throw new ApiError(415, "MEDIA_ANALYSIS_TYPE_UNSUPPORTED");
    });
    return { type: "image_url", image_url: { url } };
  }
  const data = content.toString("base64");
  if (kind === "video") return { type: "video_url", video_url: { url: `data:${mediaType};base64,${data}` } };
  // This part takes a bare format name and not a media type. "audio/mpeg" gives "mp3" and
  // "audio/mp4" gives "m4a", while "audio/wav" isn't in the map and stays "wav".
  return { type: "input_audio", input_audio: { data, format: AUDIO_FORMATS.get(subtype) ?? subtype } };
}

/** Dictation, transcription, analysis and generation, passed on to the workspace's providers. */
export const media = controlPlaneModule({
  name: "media",
  dependsOn: ["models"],
  operations: mediaOperations,
  migrations: { "create-media-jobs": jobsMigration },
  provides: [provide(dictations, () => new Map()), provide(runningJobs, () => new Map())],
  webSockets: (plane) => ({ [SPEECH_STREAM_PATH]: (socket: WebSocket) => serveSpeechStream(plane, socket) }),
  start(plane) {
    const stopPruning = runPeriodically(PRUNE_INTERVAL_MS, () => {
      // A generated file may have been deleted before its job expires. `findFile` then finds
      // nothing, and the empty list drops that id.
      for (const file of pruneJobs(plane).flatMap((id) => findFile(plane, id) ?? [])) deleteFile(plane, file);
    });
    // Aborted jobs don't store an outcome, so their rows stay RUNNING. After the next start the
    // map of running jobs is empty, and `getJob` reports them as interrupted.
    return () => {
      for (const dictation of plane.service(dictations).values()) dictation.end();
      for (const job of plane.service(runningJobs).values()) job.abort();
      return stopPruning();
    };
  },
  handlers: (plane) => ({
    // Without a usable offering the mode and the empty names only fill the shape of the answer;
    // `available` is what counts.
    getWorkspaceSpeechAvailabilityV1(caller) {
      const offering = listSpeechOfferings(plane, caller).find((each) => mayUse(each, caller));
      return offering
        ? { available: true, mode: offering.mode, ...namesOf(offering), language: offering.language }
        : { available: false, mode: "STREAMING" as const, provider: "", model: "", language: "" };
    },

    transcribeWorkspaceSpeechV1: (caller, _tenantId, _workspaceId, request) =>
      transcribeChunk(plane, caller, request),

    startSpeechFileJobV1: (caller, _tenantId, _workspaceId, { fileId }) =>
      startSpeechJob(plane, caller, newId(), fileId),
    getSpeechFileJobV1: (caller, _tenantId, _workspaceId, jobId) =>
      getJob(plane, caller, "SPEECH_FILE", jobId) as SpeechFileJob,
    cancelSpeechFileJobV1: (caller, _tenantId, _workspaceId, jobId) =>
      cancelJob(plane, caller, "SPEECH_FILE", jobId) as SpeechFileJob,
    retrySpeechFileJobV1(caller, _tenantId, _workspaceId, jobId) {
      const job = getJob(plane, caller, "SPEECH_FILE", jobId) as SpeechFileJob;
      // A job that was interrupted reads as FAILED here and can be retried too. The retry keeps
      // the id, so a client goes on asking for the same job. One that is running or has succeeded
      // is returned as it is.
      return job.status === "FAILED" || job.status === "CANCELLED"
        ? startSpeechJob(plane, caller, job.id, job.fileId)
        : job;
    },

    async analyzeMediaV1(caller, _tenantId, _workspaceId, request) {
      const file = requireReadableFile(plane, caller, request.fileId);
      // Browsers and older systems don't know what is in an Ogg file.
      const mediaType = file.mediaType === "application/ogg" ? "audio/ogg" : file.mediaType;
      if (!/^(?:audio|image|video)\//.test(mediaType))
        throw new ApiError(415, "MEDIA_ANALYSIS_TYPE_UNSUPPORTED");
      // Type and size are checked before a model is chosen and the content is read into memory.
      if (file.length > MAX_ANALYSIS_BYTES) throw new ApiError(413, "MEDIA_ANALYSIS_TOO_LARGE");
      const offering = analysisModel(plane, caller, request, mediaType.startsWith("audio/"));
      const content = [
        { type: "text", text: request.question },
        await mediaPart(mediaType, await readFile(contentPath(plane, file.id))),
      ];
      const { text } = await answerOffering(plane, caller, offering, content);
      return { text, ...namesOf(offering) };
    },

    startMediaGenerationJobV1(caller, _tenantId, _workspaceId, request) {
      // A request without a kind means an image. The choice of generator below agrees with that,
      // as it tests only for VIDEO.
      const candidates = listOfferings(plane, caller, "VISUAL").filter(
        ({ configuration, name }) => generatedKind(configuration, name) === (request.kind ?? "IMAGE"),
      );
      const offering = requireUsable(candidates, caller);
      const count = beginMediaCall(plane, caller, offering, () => [
        { role: "user", content: request.prompt },
      ]);
      const upstream = upstreamOf(plane, offering);
      return startJob(
        plane,
        caller,
        "MEDIA_GENERATION",
        { id: newId(), ...namesOf(offering) },
        async (signal) => {
          const { content, mediaType } = await (request.kind === "VIDEO"
            ? generateVideo(upstream, request, signal)
            : generateImage(upstream, request, signal));
          // Counted as soon as the provider has delivered, so generation counts even if storing
          // the file then fails.
          count();
          // "image/png" gives the name "image.png".
          const fileName = mediaType.replace("/", ".");
          const { id, length } = await storeFile(
            plane,
            caller,
            { type: "ACTOR", id: caller.actorId },
            { fileName, mediaType, content },
          );
          // The content handler and the pruning of expired jobs both find the file through this
          // `fileId`.
          return { fileId: id, mediaType, length };
        },
      );
    },
    getMediaGenerationJobV1: (caller, _tenantId, _workspaceId, jobId) =>
      getJob(plane, caller, "MEDIA_GENERATION", jobId),
    getMediaGenerationContentV1(caller, _tenantId, _workspaceId, jobId) {
      // Going through `getJob` keeps the file to whoever started the job. The file itself may be
      // gone although the job still names it.
      const file = findFile(plane, getJob(plane, caller, "MEDIA_GENERATION", jobId).fileId ?? "");
      if (!file) throw new ApiError(404, "MEDIA_GENERATION_CONTENT_UNAVAILABLE");
      return contentGrant(plane, file);
    },
  }),
});
