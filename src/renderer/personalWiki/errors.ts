/*
 * Turns failures of wiki operations into sentences in the user's language. A pattern finds the
 * error code in the failure's text and a table leads from the code to a message key. The two
 * exported functions differ only in pattern and table.
 */
import { failureText, isDiskFullFailure } from "@corvane/client-sdk/errors/failures.ts";
import { createTranslator, type Locale, type MessageKey } from "@corvane/localization";

type ErrorKeys = Readonly<Record<string, MessageKey>>;

/**
 * Several codes may share a sentence: ENOENT and ENOTDIR read the same as an unavailable
 * repository.
 */
const repositoryErrorKeys: ErrorKeys = {
  DESKTOP_PERSONAL_WIKI_EXTERNAL_DOCUMENT_DENIED: "personalWiki.externalUnavailable",
  DESKTOP_PERSONAL_WIKI_REPOSITORY_EXISTS: "personalWiki.repositoryAlreadyExists",
  DESKTOP_PERSONAL_WIKI_REPOSITORY_LOCATION_DENIED: "personalWiki.repositoryLocationDenied",
  DESKTOP_PERSONAL_WIKI_REPOSITORY_STATE_INVALID: "personalWiki.repositoryStateReadFailed",
  DESKTOP_PERSONAL_WIKI_REPOSITORY_STATE_READ_FAILED: "personalWiki.repositoryStateReadFailed",
  DESKTOP_PERSONAL_WIKI_REPOSITORY_STATE_SAVE_FAILED: "personalWiki.repositoryStateSaveFailed",
  DESKTOP_PERSONAL_WIKI_REPOSITORY_UNAVAILABLE: "personalWiki.repositoryUnavailable",
  DESKTOP_PERSONAL_WIKI_REPOSITORY_NAME_INVALID: "personalWiki.repositoryNameInvalid",
  EACCES: "personalWiki.repositoryAccessDenied",
  EPERM: "personalWiki.repositoryAccessDenied",
  ENOENT: "personalWiki.repositoryUnavailable",
  ENOTDIR: "personalWiki.repositoryUnavailable",
};

const renameErrorKeys: ErrorKeys = {
  DESKTOP_PERSONAL_WIKI_ENTRY_BUSY: "personalWiki.entryBusy",
  DESKTOP_PERSONAL_WIKI_ENTRY_EXISTS: "personalWiki.entryExists",
  DESKTOP_PERSONAL_WIKI_ENTRY_ACCESS_DENIED: "personalWiki.entryAccessDenied",
  DESKTOP_PERSONAL_WIKI_ENTRY_UNAVAILABLE: "personalWiki.entryUnavailable",
};

/** The transport may put words before a code, so it is found anywhere in the message. */
const messageBy = (keys: ErrorKeys, codes: RegExp) => (failure: unknown, locale: Locale) =>
  createTranslator(locale)(
    isDiskFullFailure(failure)
      ? "desktop.workbench.error.storageFull"
      : (keys[codes.exec(failureText(failure))?.[0] ?? ""] ?? "personalWiki.actionFailed"),
  );

/**
 * "Error: ENOENT: no such file" yields ENOENT and so the sentence for an unavailable repository.
 * The pattern takes any REPOSITORY or EXTERNAL code, and one that the table lacks gets the general
 * sentence. A full disk is tested before either.
 */
export const personalWikiRepositoryErrorMessage = messageBy(
  repositoryErrorKeys,
  /\b(?:DESKTOP_PERSONAL_WIKI_(?:REPOSITORY|EXTERNAL)_[A-Z_]+|EACCES|EPERM|ENOENT|ENOTDIR)\b/,
);

/**
 * Lists its codes one by one, so a new code must be added to both the table and this pattern.
 */
export const personalWikiRenameErrorMessage = messageBy(
  renameErrorKeys,
  /\bDESKTOP_PERSONAL_WIKI_ENTRY_(?:BUSY|EXISTS|ACCESS_DENIED|UNAVAILABLE)\b/,
);
