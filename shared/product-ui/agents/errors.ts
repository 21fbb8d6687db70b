/*
 * Maps error codes to the message keys that tell a user what went wrong, with a table for each
 * kind of action. Larger tables are built by spreading smaller ones into them when the module
 * loads; a later entry replaces an earlier one with the same code, so the order of the lines
 * matters. The same code can be worded differently in two tables, so a lookup needs the table of
 * the action that failed.
 */
import type { MessageKey } from "@corvane/localization";
import type { ErrorTable } from "../data/errorMessage.ts";

/**
 * Gives each code the same key: all("k", "A", "B") returns { A: "k", B: "k" }, ready to be spread
 * into a table. With no codes it returns an empty table.
 */
const all = (key: MessageKey, ...codes: string[]): ErrorTable =>
  Object.fromEntries(codes.map((code) => [code, key]));

/**
 * Spread first in the tables that use it, so that their own entries can replace these. It has no
 * fallback; each of those tables adds its own. A code added here reaches the worker, owned skill,
 * memory and knowledge tables at once, but not the archive and category tables, which don't spread
 * it.
 */
const SHARED_ERRORS: ErrorTable = {
  ...all(
    "agents.notice.versionConflict",
    "RUDUZOROR_VERSION_CONFLICT",
    "RUDUZOROR_MCP_VERSION_CONFLICT",
    "AGENT_TEST_VERSION_CHANGED",
    "AGENT_SKILL_VERSION_CONFLICT",
    "KNOWLEDGE_SOURCE_VERSION_CONFLICT",
    "KNOWLEDGE_SOURCE_STATE_CONFLICT",
    "KNOWLEDGE_UPLOAD_POLICY_VERSION_CONFLICT",
    "MEMORY_POLICY_VERSION_CONFLICT",
    "MEMORY_STATE_CONFLICT",
  ),
  ...all(
    "common.error.denied",
    "RUDUZOROR_ACCESS_DENIED",
    "RUDUZOROR_MCP_ACCESS_DENIED",
    "WORKER_OWNER_REQUIRED",
  ),
  WORKER_NOT_FOUND: "agents.notice.unavailable",
  WORKER_ARCHIVED: "agents.notice.isArchived",
};

/**
 * Holds nothing but the fallback, so no code gets wording of its own.
 */
export const LOAD_ERRORS: ErrorTable = { fallback: "agents.notice.serviceUnavailable" };

/**
 * CreateWorkerDialog spreads this table and puts its own fallback over the last entry, which keeps
 * the specific messages. DIGITAL_EMPLOYEE_SUPERVISOR_INVALID has a different key in
 * ARCHIVE_ERRORS, while the supervisor cycle code has the same key in both.
 */
export const WORKER_ERRORS: ErrorTable = {
  ...SHARED_ERRORS,
  WORKER_NAME_CONFLICT: "digitalEmployees.notice.nameConflict",
  WORKER_REASONING_EFFORT_NOT_SUPPORTED: "agents.notice.reasoningNotSupported",
  WORKER_HAS_ACTIVE_EXECUTIONS: "digitalEmployees.notice.archiveActiveFailed",
  WORKER_RUNTIME_NOT_AVAILABLE: "agents.runtime.unavailable",
  DIGITAL_EMPLOYEE_SUPERVISOR_INVALID: "digitalEmployees.notice.supervisorInvalid",
  DIGITAL_EMPLOYEE_SUPERVISOR_CYCLE: "digitalEmployees.archive.cycle",
  DIGITAL_EMPLOYEE_DIRECT_REPORTS_INVALID: "digitalEmployees.archive.forbidden",
  ...all("agents.model.reselect", "WORKER_MODEL_NOT_AVAILABLE", "WORKER_MODEL_RESELECTION_REQUIRED"),
  ...all(
    "agents.form.environmentInvalid",
    "DESKTOP_AGENT_ENVIRONMENT_KEY_INVALID",
    "DESKTOP_AGENT_ENVIRONMENT_MASK_INVALID",
    "DESKTOP_AGENT_ENVIRONMENT_REFERENCE_INVALID",
    "DESKTOP_AGENT_MCP_ENVIRONMENT_INVALID",
  ),
  DESKTOP_AGENT_PARAMETER_INVALID: "agents.form.parametersInvalid",
  DESKTOP_AGENT_FORM_INVALID: "agents.form.duplicateKey",
  ...all("agents.mcp.commandInvalid", "DESKTOP_AGENT_MCP_COMMAND_INVALID", "RUDUZOROR_MCP_INVALID"),
  fallback: "agents.notice.operationFailed",
};

/**
 * Lists its codes in full instead of spreading SHARED_ERRORS. RUDUZOROR_VERSION_CONFLICT and
 * RUDUZOROR_ACCESS_DENIED therefore carry wording about archiving, and WORKER_NOT_FOUND, for one,
 * has no entry here. A new shared code has to be added by hand if archiving should word it
 * specially.
 */
export const ARCHIVE_ERRORS: ErrorTable = {
  DIGITAL_EMPLOYEE_HAS_ACTIVE_DIRECT_REPORTS: "digitalEmployees.archive.required",
  DIGITAL_EMPLOYEE_ARCHIVE_REPORTS_CHANGED: "digitalEmployees.archive.changed",
  DIGITAL_EMPLOYEE_ARCHIVE_REPORTS_FORBIDDEN: "digitalEmployees.archive.forbidden",
  DIGITAL_EMPLOYEE_SUPERVISOR_CYCLE: "digitalEmployees.archive.cycle",
  DIGITAL_EMPLOYEE_SUPERVISOR_INVALID: "digitalEmployees.archive.invalidSupervisor",
  DIGITAL_EMPLOYEE_ARCHIVE_RESOLUTION_INVALID: "digitalEmployees.archive.choose",
  WORKER_HAS_ACTIVE_EXECUTIONS: "digitalEmployees.notice.archiveActiveFailed",
  WORKER_NAME_CONFLICT: "digitalEmployees.notice.nameConflict",
  RUDUZOROR_VERSION_CONFLICT: "digitalEmployees.notice.archiveConflict",
  ...all(
    "digitalEmployees.notice.archiveForbidden",
    "WORKER_OWNER_REQUIRED",
    "RUDUZOROR_ACCESS_DENIED",
    "DIGITAL_EMPLOYEE_MANAGEMENT_FORBIDDEN",
  ),
  fallback: "digitalEmployees.notice.deleteFailed",
};

/** The page, the host and the control plane each report these problems under their own prefix. */
const skillProblems = (key: MessageKey, ...problems: string[]) =>
  all(
    key,
    ...["AGENT_SKILL", "DESKTOP_AGENT_SKILL", "DESKTOP_SKILL"].flatMap((prefix) =>
      problems.map((problem) => `${prefix}_${problem}`),
    ),
  );

/**
 * RUDUZOROR_ACCESS_DENIED occurs in SHARED_ERRORS and again below; the later entry wins, so it
 * ends as agents.skills.errorAccessDenied and not common.error.denied. Moving the SHARED_ERRORS
 * spread to the end would undo that. Each skillProblems call multiplies its problems by three
 * prefixes: MANIFEST_REQUIRED and MANIFEST_MISSING become six codes, among them
 * DESKTOP_SKILL_MANIFEST_MISSING. KNOWLEDGE_IMPORT_MANIFEST_REQUIRED fits none of the prefixes and
 * so needs its own line, with the same key.
 */
export const OWNED_SKILL_ERRORS: ErrorTable = {
  ...SHARED_ERRORS,
  ...all(
    "digitalEmployees.skills.personal.stale",
    "SKILL_DOWNLOAD_VERSION_CHANGED",
    "DESKTOP_SKILL_DOWNLOAD_VERSION_CHANGED",
    "AGENT_SKILL_PERSONAL_VERSION_CONFLICT",
  ),
  ...all(
    "agents.skills.errorAccessDenied",
    "SKILL_DOWNLOAD_SCOPE_DENIED",
    "DESKTOP_SKILL_DOWNLOAD_SCOPE_DENIED",
    "AGENT_SKILL_PERSONAL_NOT_FOUND",
    "AGENT_SKILL_ACCESS_DENIED",
    "RUDUZOROR_ACCESS_DENIED",
  ),
  AGENT_SKILL_PERSONAL_LIBRARY_CONTENT_FORBIDDEN: "digitalEmployees.skills.personal.readonlyContent",
  AGENT_SKILL_PERSONAL_DISABLED: "digitalEmployees.skills.personal.disabled",
  AGENT_SKILL_PERSONAL_ALREADY_LINKED: "digitalEmployees.skills.personal.exists",
  AGENT_SKILL_PERSONAL_LINK_INVALID: "digitalEmployees.skills.personal.failed",
  KNOWLEDGE_IMPORT_MANIFEST_REQUIRED: "agents.skills.errorManifestMissing",
  ...skillProblems("agents.skills.errorNameConflict", "NAME_CONFLICT"),
  ...skillProblems("skills.nameInvalid", "NAME_INVALID"),
  ...skillProblems("agents.skills.errorManifestInvalid", "MANIFEST_INVALID"),
  ...skillProblems("agents.skills.errorTooManyFiles", "TOO_MANY_FILES"),
  ...skillProblems("agents.skills.errorManifestMissing", "MANIFEST_REQUIRED", "MANIFEST_MISSING"),
  ...skillProblems("agents.skills.errorMultipleManifests", "MULTIPLE_MANIFESTS"),
  ...skillProblems("agents.skills.errorFilesRequired", "FILE_COUNT_INVALID", "FILES_INVALID"),
  ...skillProblems(
    "agents.skills.errorZipInvalid",
    "ZIP_INVALID",
    "ZIP_EMPTY",
    "ZIP_COUNT_INVALID",
    "ZIP_DIRECTORY_INVALID",
    "ZIP_ENTRY_INVALID",
    "ZIP_COMPRESSION_UNSUPPORTED",
  ),
  ...skillProblems(
    "agents.skills.errorPackageTooLarge",
    "BUNDLE_TOO_LARGE",
    "PACKAGE_TOO_LARGE",
    "ZIP_TOO_LARGE",
    "ZIP_EXPANDED_TOO_LARGE",
  ),
  ...skillProblems("agents.skills.errorFileTooLarge", "FILE_TOO_LARGE"),
  ...skillProblems("agents.skills.errorPathInvalid", "PATH_INVALID", "DUPLICATE_PATH"),
  ...skillProblems("agents.skills.errorManifestUnreadable", "CONTENT_INVALID"),
  ...skillProblems("agents.skills.errorMediaType", "MEDIA_TYPE_FORBIDDEN"),
  fallback: "agents.skills.operationFailed",
};

/**
 * Words denied access and version conflicts for categories, without the general entries of
 * SHARED_ERRORS. It is the one exported table without a fallback key, so a code outside this list
 * finds nothing here.
 */
export const CATEGORY_ERRORS: ErrorTable = {
  RUDUZOROR_CATEGORY_IN_USE: "agents.category.errorInUse",
  RUDUZOROR_CATEGORY_HAS_CHILDREN: "agents.category.errorHasChildren",
  RUDUZOROR_CATEGORY_PARENT_ARCHIVED: "agents.category.errorParentArchived",
  RUDUZOROR_CATEGORY_NAME_CONFLICT: "agents.category.errorNameConflict",
  ...all("agents.category.errorAccessDenied", "RUDUZOROR_CATEGORY_ACCESS_DENIED", "RUDUZOROR_ACCESS_DENIED"),
  RUDUZOROR_VERSION_CONFLICT: "agents.category.errorVersionConflict",
};

/**
 * Adds only a fallback: MEMORY_POLICY_VERSION_CONFLICT and MEMORY_STATE_CONFLICT come from
 * SHARED_ERRORS, where both map to the version conflict message.
 */
export const MEMORY_ERRORS: ErrorTable = {
  ...SHARED_ERRORS,
  fallback: "agents.memory.notice.operationFailed",
};

/** Also for the failure code of a source. */
export const KNOWLEDGE_ERRORS: ErrorTable = {
  ...SHARED_ERRORS,
  ...all(
    "agents.knowledge.uploadSizeInvalid",
    "KNOWLEDGE_SOURCE_FILE_TOO_LARGE",
    "DESKTOP_AGENT_KNOWLEDGE_SIZE_INVALID",
  ),
  ...all(
    "agents.knowledge.uploadTypeInvalid",
    "KNOWLEDGE_SOURCE_TYPE_NOT_ALLOWED",
    "DESKTOP_AGENT_KNOWLEDGE_TYPE_INVALID",
  ),
  ...all(
    "agents.knowledge.access.validation",
    "KNOWLEDGE_SOURCE_ACL_INVALID",
    "DESKTOP_AGENT_KNOWLEDGE_ACCESS_INVALID",
  ),
  ...all(
    "agents.knowledge.error.tooLong",
    "KNOWLEDGE_SOURCE_TEXT_TOO_LARGE",
    "KNOWLEDGE_SOURCE_PROCESSING_TIMEOUT",
  ),
  KNOWLEDGE_PREVIEW_SIZE_INVALID: "agents.knowledge.previewSizeInvalid",
  KNOWLEDGE_SOURCE_TOO_MANY_FILES: "agents.knowledge.error.tooManyFiles",
  KNOWLEDGE_SOURCE_FILE_PATH_CHANGED: "agents.knowledge.error.fileChanged",
  KNOWLEDGE_SOURCE_TEXT_EMPTY: "agents.knowledge.error.noText",
  KNOWLEDGE_SOURCE_UNREADABLE: "agents.knowledge.error.unreadable",
  KNOWLEDGE_SEMANTIC_RETRIEVAL_UNAVAILABLE: "agents.knowledge.error.noSemantic",
  NO_QUESTIONS: "agents.knowledge.error.noQuestions",
  TOO_MANY_QUESTIONS: "agents.knowledge.error.tooManyQuestions",
  INVALID_WORKBOOK: "agents.knowledge.error.invalidWorkbook",
  fallback: "agents.knowledge.notice.operationFailed",
};
