/*
 * Turns an unknown value into a stored conversation or throws. The metadata, common to both forms
 * of record, is read first; then a record without a version key gets its history migrated, while
 * any other must have the current version and gets its entries and outputs parsed. The result is
 * built from known names, so further members of the record are dropped. Two orders matter here:
 * the members of the literals stand in the order in which they are stored, and the order of
 * reading decides which error is thrown when several members are wrong.
 */
import {
  isWorkbenchOwnerScope,
  type WorkbenchOwnerScope,
} from "@corvane/client-sdk/identity/sessionScope.ts";
import { trimText } from "@corvane/client-sdk/text/trimText.ts";
import {
  IDENTIFIER_PATTERN,
  isRecord,
  isUuid,
  isUuidShaped,
  present,
  type ValueRecord,
} from "@corvane/client-sdk/validation/values.ts";
import {
  isGeneratedTaskTitleConversationalReply,
  isGeneratedTaskTitleMetaInstruction,
  provisionalWorkbenchSessionTitle,
} from "@corvane/client-sdk/workbench/titles.ts";
import { isLocalAutomationConversation } from "../../../shared/automations/localConversations.ts";
import { workbenchMcpIds } from "../../../shared/workbench/mcpIds.ts";
import { workbenchReasoningEfforts } from "@corvane/client-sdk/workbench/models.ts";
import {
  chosenPolicy,
  SESSION_SCHEMA_VERSION,
  workbenchApprovalPolicies,
  workbenchDirectoryBindings,
  workbenchExecutionLocations,
  workbenchExperiences,
  workbenchProtocolSources,
  workbenchRunModes,
  workbenchSessionStates,
  workbenchTitleStatuses,
  type StoredWorkbenchSession,
  type WorkbenchProjectLink,
  type WorkbenchQueuedMessage,
  type WorkbenchSessionContext,
} from "@corvane/client-sdk/workbench/sessions.ts";
import { parseStoredAttachments } from "./attachments.ts";
import { parseStoredContextUsage, parseStoredModel } from "./contextUsage.ts";
import { parseStructuredHistoryEntry } from "./historyEntries.ts";
import { migrateLegacyHistory } from "./legacyHistory.ts";
import { parseOutputSnapshot } from "./outputSnapshot.ts";
import {
  boolean,
  boundedString,
  invalidSession,
  list,
  matching,
  oneOf,
  optional,
  record,
  timestamp,
  unique,
} from "./storedValues.ts";

const identifier = (value: unknown) => matching(value, IDENTIFIER_PATTERN);
const directory = (value: unknown) => boundedString(value, 4096);
const bookmark = (value: unknown) => boundedString(value, 65_536);

/**
 * An owner of another workspace than the session's own is refused and not corrected. The scope is
 * built anew, so that only the three ids are kept.
 */
function parseOwner(value: unknown, workspaceId: string): WorkbenchOwnerScope {
  if (!isWorkbenchOwnerScope(value) || value.workspaceId !== workspaceId) return invalidSession();
  const { tenantId, actorId } = value;
  return { tenantId, workspaceId, actorId };
}

function parseProjectLink(value: unknown): WorkbenchProjectLink {
  const link = record(value);
  return {
    directory: directory(link["directory"]),
    directoryBookmark: bookmark(link["directoryBookmark"]),
  };
}

/**
 * A null context is a value of its own and is kept, as distinct from an absent one, which stays
 * undefined.
 */
export function parseSessionContext(value: unknown): WorkbenchSessionContext | null {
  if (value === null) return null;
  const context = record(value);
  // Only an explicit null stands for no project. A missing path goes on to directory() and is
  // refused.
  const projectPath = context["projectPath"] === null ? null : directory(context["projectPath"]);
  // A blank path is refused, but one with blanks around it is returned untrimmed.
  if (projectPath?.trim() === "") invalidSession();
  return {
    projectPath,
    executionLocation: oneOf(context["executionLocation"], workbenchExecutionLocations),
    mode: oneOf(context["mode"], workbenchRunModes),
    dedicated: boolean(context["dedicated"]),
  };
}

function parseQueuedMessage(value: unknown): WorkbenchQueuedMessage {
  const message = record(value);
  const { id } = message;
  // Trimming comes before the test for emptiness, so " " counts as no text. Such a message is
  // valid only with at least one attachment, and its prompt is then stored as "".
  const prompt = trimText(boundedString(message["prompt"]));
  const attachments = optional(message["attachments"], parseStoredAttachments);
  if (prompt === "" && !attachments?.length) invalidSession();
  return present({
    id: isUuid(id) ? id : invalidSession(),
    prompt,
    // Messages of older versions count whole.
    userText: optional(message["userText"], boundedString) ?? prompt,
    attachments,
    createdAt: timestamp(message["createdAt"]),
  });
}

/** The title; where a model gave an answer in place of one, the user's own words take its place. */
function parseTitle(
  session: ValueRecord,
  prompt: string,
): Pick<StoredWorkbenchSession, "title" | "titleStatus"> {
  // A title that is there but blank is an error, not a missing title. Others are trimmed.
  const title = optional(session["title"], (given) => boundedString(given).trim() || invalidSession());
  const titleStatus = optional(session["titleStatus"], (given) => oneOf(given, workbenchTitleStatuses));
  // Only titles marked as generated are judged; one that a user typed stays even if it reads like
  // an answer. For example, a generated "好的，我来整理周报" becomes "整理周报" with the status "fallback", and
  // that status keeps the new title from being judged on the next read.
  const isNoTitle =
    title !== undefined &&
    titleStatus === "generated" &&
    (isGeneratedTaskTitleMetaInstruction(title, prompt) ||
      isGeneratedTaskTitleConversationalReply(title, prompt));
  return isNoTitle
    ? { title: provisionalWorkbenchSessionTitle(prompt), titleStatus: "fallback" }
    : { title, titleStatus };
}

/** Older versions never asked anybody who went on with an automation's conversation, or wrote on the home page. */
function parsePolicy(session: ValueRecord, id: string) {
  // A missing policy and a null one both become "on-request"; an unknown one is refused.
  const policy = oneOf(session["approvalPolicy"] ?? "on-request", workbenchApprovalPolicies);
  // Only a literal true counts as a choice. The session "automation-1" with "never" is read as
  // "on-request" without this mark and keeps "never" with it.
  const isOthersChoice =
    session["isPolicyChosen"] !== true &&
    (isLocalAutomationConversation(id) || session["experience"] === "digital-companion");
  // Policies other than "never" pass through whoever set them. In an ordinary session "never"
  // counts as chosen and comes back with isPolicyChosen set.
  return policy === "never" && isOthersChoice
    ? { approvalPolicy: "on-request" as const }
    : chosenPolicy(policy);
}

/** All that a conversation holds beside its history and outputs. */
function parseMetadata(session: ValueRecord) {
  // These three come first because the owner, the title and the policy are checked against them.
  const id = identifier(session["id"]);
  const workspaceId = identifier(session["workspaceId"]);
  const prompt = boundedString(session["prompt"]);
  // The title and policy members are spread in at the places where they are stored; moving a
  // spread changes the order of the saved record.
  const settings = {
    workspaceId,
    ownerScope: optional(session["ownerScope"], (owner) => parseOwner(owner, workspaceId)),
    experience: optional(session["experience"], (given) => oneOf(given, workbenchExperiences)),
    directory: directory(session["directory"]),
    directoryBookmark: bookmark(session["directoryBookmark"]),
    directoryBinding: oneOf(session["directoryBinding"] ?? "project", workbenchDirectoryBindings),
    projectLink: optional(session["projectLink"], parseProjectLink),
    ...parseTitle(session, prompt),
    prompt,
    desensitizationEnabled: optional(session["desensitizationEnabled"], boolean),
    promptAttachments: optional(session["promptAttachments"], parseStoredAttachments),
    queuedMessages: optional(session["queuedMessages"], (given) =>
      unique(list(given).map(parseQueuedMessage)),
    ),
    goalObjective: optional(session["goalObjective"], (given) => boundedString(given)),
    mode: optional(session["mode"], (given) => oneOf(given, workbenchRunModes)),
    ...parsePolicy(session, id),
    model: optional(session["model"], parseStoredModel),
    reasoningEffort: optional(session["reasoningEffort"], (given) => oneOf(given, workbenchReasoningEfforts)),
  };
  const progress = {
    state: oneOf(session["state"], workbenchSessionStates),
    createdAt: timestamp(session["createdAt"]),
    updatedAt: timestamp(session["updatedAt"]),
  };
  // An empty id is refused, and so is one with a slash, a dot or a blank.
  const agenticSessionId = optional(session["agenticSessionId"], (given) =>
    matching(given, /^[A-Za-z0-9_-]{1,128}$/),
  );
  // Its failure has a code of its own, which what comes below doesn't hide.
  const mcpServerIds = workbenchMcpIds(session["mcpServerIds"]);
  // The settings and the progress were read further up but take their places here, so the order of
  // the result is independent of the order of reading. cloudSynced is true or undefined, never
  // false, and a missing execution location means "local".
  return {
    id,
    legacyWorkerId: optional(session["legacyWorkerId"], (given) =>
      isUuidShaped(given) ? given : invalidSession(),
    ),
    sessionContext: optional(session["sessionContext"], parseSessionContext),
    agenticSessionId,
    mcpServerIds,
    executionLocation: oneOf(session["executionLocation"] ?? "local", workbenchExecutionLocations),
    cloudSynced: session["cloudSynced"] === true ? (true as const) : undefined,
    ...settings,
    contextUsage: optional(session["contextUsage"], parseStoredContextUsage),
    ...progress,
  };
}

/** Whether this has the form from before there were schema versions. */
export const isLegacyStoredWorkbenchSession = (value: unknown): boolean =>
  isRecord(value) && !Object.hasOwn(value, "schemaVersion");

/**
 * Reads a conversation from a file, the cloud or another service, in the form in which it is stored.
 *
 * Every entry is read by itself, and entries are replaced and never changed in place. So a store need
 * not have a long conversation re-read with every streamed update: it detects by object identity which
 * entries and outputs are other than those it knows, and hands in the record with these alone.
 */
export function parseStoredWorkbenchSession(value: unknown): StoredWorkbenchSession {
  const session = record(value);
  // This comes before the version is looked at, so a record with wrong metadata and a wrong
  // version fails for its metadata.
  const metadata = parseMetadata(session);
  // What counts is whether the key exists. A record whose schemaVersion is null or undefined isn't
  // an old one and fails the comparison below.
  if (isLegacyStoredWorkbenchSession(session)) {
    // Old records hold no protocol source, so it is set here. Outputs are not read from them, even
    // if there are some.
    return present<StoredWorkbenchSession>({
      schemaVersion: SESSION_SCHEMA_VERSION,
      protocolSource: "legacy-stdio",
      ...metadata,
      history: migrateLegacyHistory(session["history"]),
    });
  }
  // There is no conversion between numbered versions: a lower number is refused just like a higher
  // one.
  if (session["schemaVersion"] !== SESSION_SCHEMA_VERSION) return invalidSession();
  // Nothing is caught here, so one entry that throws makes the whole record fail and is not
  // skipped.
  return present<StoredWorkbenchSession>({
    schemaVersion: SESSION_SCHEMA_VERSION,
    protocolSource: oneOf(session["protocolSource"], workbenchProtocolSources),
    ...metadata,
    history: list(session["history"]).map(parseStructuredHistoryEntry),
    outputs: optional(session["outputs"], parseOutputSnapshot),
  });
}
