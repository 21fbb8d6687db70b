/*
 * Turns failures of skill operations into sentences for the user and recognizes two special cases
 * of adding to the hub. The translation goes from the specific to the general: a name mismatch,
 * then a refused path, then the table of code patterns, then the general error text.
 */
import { failureCode, failureField, failureText } from "@corvane/client-sdk/errors/failures.ts";
import { isString } from "@corvane/client-sdk/validation/values.ts";
import type { MessageKey, Translate } from "@corvane/localization";
import { errorMessage } from "../data/errorMessage.ts";

/** The first pattern that the code matches decides. */
const SKILL_ERRORS: readonly (readonly [RegExp, MessageKey])[] = [
  [/KNOWLEDGE_(?:NAME|IMPORT)_CONFLICT/, "skills.nameConflict"],
  [/SKILL_NAME_INVALID/, "skills.nameInvalid"],
  [/SKILL_DESCRIPTION_INVALID/, "skills.descriptionInvalid"],
  [/SKILL_REPLACE_VERSION_CHANGED/, "skills.detail.replaceVersionChanged"],
  [/SKILL_REPLACE_TARGET_CHANGED/, "skills.detail.replaceTargetChanged"],
  [/KNOWLEDGE_VERSION_CONFLICT|DOWNLOAD_VERSION_CHANGED/, "skills.versionConflict"],
  [/HUB_CATEGORY_CONFLICT/, "skills.skillHub.categoryConflict"],
  [/HUB_CATEGORY_NOT_FOUND/, "skills.skillHub.categoryUnavailable"],
  [/HUB_CATEGORY_IN_USE/, "skills.skillHub.categoryDeleteInUse"],
  [/HUB_OWNER_REQUIRED/, "skills.skillHub.uploadOwnerOnly"],
  [/KNOWLEDGE_(?:SKILL_HUB_)?NOT_FOUND/, "skills.notFound"],
  [/ROUTE_NOT_FOUND/, "skills.serverTooOld"],
  [/SKILL_REMOTE_(?:FILE|BUNDLE)_/, "skills.urlTooLarge"],
  [/FILE_TOO_LARGE/, "skills.uploadFileTooLarge"],
  [/(?:ZIP|ZIP_EXPANDED|BUNDLE)_TOO_LARGE/, "skills.uploadPackageTooLarge"],
  [/FILE_COUNT_INVALID/, "skills.detail.replaceFilesRequired"],
  [/TOO_MANY_FILES/, "agents.skills.errorTooManyFiles"],
  [/MANIFEST_(?:MISSING|REQUIRED)/, "agents.skills.errorManifestMissing"],
  [/MULTIPLE_MANIFESTS/, "agents.skills.errorMultipleManifests"],
  [/SKILL_(?:REMOTE_)?ZIP_/, "agents.skills.errorZipInvalid"],
  [/(?:SKILL|KNOWLEDGE)_PATH_INVALID/, "agents.skills.errorPathInvalid"],
  [/DUPLICATE_PATH|FILE_EXISTS/, "skills.duplicatePath"],
  [/IMPORT_URL_REQUIRED/, "skills.urlRequired"],
  [/IMPORT_URL_EXAMPLE/, "skills.urlExampleInvalid"],
  [/URL_(?:UNSUPPORTED|DENIED|HOST_DENIED)/, "skills.urlUnsupported"],
  [/REMOTE_NOT_FOUND|DOWNLOAD_HTTP_404|SKILLS_SH_NOT_FOUND|CLAWHUB_VERSION/, "skills.urlNotFound"],
  [/URL_(?:INVALID|FORMAT)|GITHUB_(?:BRANCH|FILE|PATH)_|CLAWHUB_SLUG/, "skills.urlInvalid"],
  [/DOWNLOAD_HTTP_409/, "skills.urlUnavailable"],
  [/DOWNLOAD_HTTP_429/, "skills.urlRateLimited"],
  [/SKILL_DOWNLOAD_TIMEOUT/, "skills.urlTimeout"],
  [/DESKTOP_SKILL_(?:DOWNLOAD|REMOTE|GITHUB)_/, "skills.urlDownloadFailed"],
  [/RUNTIME_|SCAN_FAILED/, "skills.scanFailed"],
  [/AVATAR_INVALID/, "skills.avatar.failed"],
  [/ATTACHMENT_/, "skills.saveFailed"],
];

/** The sentence for a failure. `skillName` is the skill that a replacement was meant for. */
export function skillOperationError(failure: unknown, t: Translate, skillName = ""): string {
  // The name follows the code after a colon, so it is read from the failure's text rather than its
  // code. `SKILL_REPLACE_NAME_MISMATCH:report-tool` yields `report-tool`. The capture ends at the
  // first character outside the class or after 120 characters; if no permitted character follows
  // the colon, the later steps decide.
  const actual = /SKILL_REPLACE_NAME_MISMATCH:([\w.\u4e00-\u9fff-]{1,120})/.exec(failureText(failure))?.[1];
  if (actual) return t("skills.detail.replaceNameMismatch", { actual, expected: skillName });
  const path = failureField(failure, "path");
  // A path in the failure wins over its code, so the user learns which file is meant, and the
  // table is not consulted.
  if (isString(path)) return t("skills.fileNameRefused", { path });
  // A failure without a code becomes an empty string, which no pattern in the table matches, and
  // so ends at the fallback.
  const code = failureCode(failure) ?? "";
  // The patterns are unanchored and overlap, so their order matters. `SKILL_REMOTE_FILE_TOO_LARGE`
  // meets the remote pattern before `FILE_TOO_LARGE` and gets the text about the URL.
  // `DESKTOP_SKILL_DOWNLOAD_HTTP_404` is likewise caught as not found before the broad download
  // pattern. A broad pattern therefore belongs below the narrow ones.
  const key = SKILL_ERRORS.find(([pattern]) => pattern.test(code))?.[1];
  return key ? t(key) : errorMessage(failure, { fallback: "skills.operationFailed" }, t);
}

/**
 * Searches the failure's text, so the code is also found when it is embedded in a longer message.
 */
export const isAlreadyAdded = (failure: unknown): boolean =>
  /KNOWLEDGE_SKILL_HUB_(?:ALREADY_ADDED|PERSONAL_CONFLICT)/.test(failureText(failure));

export const isNameTakenInHub = (failure: unknown): boolean =>
  failureText(failure).includes("KNOWLEDGE_SKILL_HUB_NAME_TAKEN");
