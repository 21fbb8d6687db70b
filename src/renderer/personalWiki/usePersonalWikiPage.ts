/*
 * Turns a route and a workspace into the props of the wiki's screen and carries the screen's
 * actions out through the host's controller. A snapshot is loaded first; it and the navigation
 * settle which path is selected, an effect reads that note, and the result becomes the open
 * document. Answers may arrive in any order, so state is tagged with the session it belongs to,
 * and counters and cancel flags drop what is outdated. Actions check after waiting that their wiki
 * is still the active one before they touch the page. Failed loads, note reads and refreshes in
 * the background raise a shared attempt count later, which starts the loading effects again.
 */
import { failureText } from "@corvane/client-sdk/errors/failures.ts";
import { parseRoute } from "@corvane/client-sdk/navigation/routes.ts";
import { createTranslator, type Locale } from "@corvane/localization";
import { productToast } from "@corvane/product-ui/components/feedback/ProductToaster.tsx";
import { isWikiPreviewableFile, renamedWikiPath } from "@corvane/product-ui/personalWiki/entries.ts";
import { usePersonalWikiNavigation } from "@corvane/product-ui/personalWiki/navigation.ts";
import type { PersonalWikiPageProps } from "@corvane/product-ui/personalWiki/screen.ts";
import {
  isExternalDocument,
  type PersonalWikiEntry,
  type PersonalWikiLocalSnapshot,
  type WikiDocument,
} from "@corvane/product-ui/personalWiki/types.ts";
import { useCallback, useEffect, useEffectEvent, useMemo, useRef, useState } from "react";
import type { DesktopBridgeApi } from "../../bridge/api.ts";
import { isMarkdownPath, parentOfWikiPath } from "@corvane/client-sdk/personalWiki/paths.ts";
import type { PersonalWikiDocument, PersonalWikiFilePreview } from "../../shared/personalWiki/records.ts";
import { personalWikiRenameErrorMessage, personalWikiRepositoryErrorMessage } from "./errors.ts";

export interface DesktopPersonalWikiPageProps {
  readonly actorId?: string | undefined;
  readonly controller: DesktopBridgeApi["personalWiki"];
  readonly locale: Locale;
  readonly onNavigate: (route: string) => unknown;
  readonly presentation?: PersonalWikiPageProps["presentation"];
  readonly route: string;
  readonly givenSearch?: PersonalWikiPageProps["givenSearch"];
  readonly workspaceId: string;
  readonly onUnsavedChange?: PersonalWikiPageProps["onUnsavedChange"];
}

/** Whatever takes longer to read leaves the time to draw the choice meanwhile. */
const MAX_WAIT_MS = 10;
/**
 * Resolves to undefined, the same as a failed read in `show`, so both mean that there is no text
 * yet.
 */
const aMoment = () => new Promise<undefined>((resolve) => setTimeout(resolve, MAX_WAIT_MS));

const RETRY_MS = 5000;

/** For documents from outside, which need no wiki. */
const NO_WIKI: PersonalWikiLocalSnapshot = {
  repositories: [],
  entries: [],
  graphNodes: [],
  graphEdges: [],
  generatedAt: "",
};

/** `attempt` rises some time after each call of `tryLater`, and at once with `tryNow`. */
function useAttempts() {
  const [attempt, setAttempt] = useState(0);
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  // Without this a retry could still fire after the page is gone.
  useEffect(() => () => clearTimeout(timer.current), []);
  const tryNow = useCallback(() => setAttempt((last) => last + 1), []);
  // Restarts the wait, so several failures close together lead to one attempt, five seconds after
  // the last of them.
  const tryLater = useCallback(() => {
    clearTimeout(timer.current);
    timer.current = setTimeout(tryNow, RETRY_MS);
  }, [tryNow]);
  return { attempt, tryNow, tryLater };
}

/**
 * The 36 characters are captured as the source's id. For another route, such as /wiki, the result
 * is undefined, which the hook takes to mean that a wiki is shown.
 */
const externalMarkdownSourceId = (path: string) => /^\/wiki\/external\/([0-9a-f-]{36})$/i.exec(path)?.[1];

function previewResult({ kind, bytes, content, mediaType, contentOnly, comments }: PersonalWikiFilePreview) {
  // A viewer's address is a frame's.
  const isViewer = (kind === "OFFICE" || kind === "SPREADSHEET") && /^https?:/.test(content ?? "");
  // Bytes win over text and become a Blob with the file's media type. With neither, the content is
  // an empty string rather than undefined.
  return {
    status: "ready" as const,
    kind,
    ...(contentOnly && { contentOnly }),
    ...(comments && { comments }),
    ...(isViewer && content && { frameUrl: content }),
    content: bytes ? new Blob([bytes as Uint8Array<ArrayBuffer>], { type: mediaType }) : (content ?? ""),
  };
}

/**
 * The slash keeps neighbours apart: the folder "plans" contains "plans/Rome.md" but not
 * "plans2/Rome.md".
 */
const isInside = (path: string, { kind, path: entryPath }: PersonalWikiEntry) =>
  path === entryPath || (kind === "DIRECTORY" && path.startsWith(`${entryPath}/`));

/** Binds the wiki's screen to the host. Answers that come too late are dropped; the latest request wins. */
export function usePersonalWikiPage({
  actorId,
  controller,
  locale,
  onNavigate,
  presentation = "workspace",
  route,
  workspaceId,
}: DesktopPersonalWikiPageProps) {
  // Kept between renders because the effect for a denied location depends on it; a new translator
  // each time would repeat that message with every render.
  const t = useMemo(() => createTranslator(locale), [locale]);
  const { pathname, searchParams } = parseRoute(route);
  const sourceId = externalMarkdownSourceId(pathname);
  const wantedRepository = searchParams.get("repository") ?? undefined;
  const wantedPath = searchParams.get("path") ?? undefined;

  /** Its identity stands for the actor, workspace and controller that answers belong to. */
  // oxlint-disable-next-line react/exhaustive-deps -- a new object whenever one of them changes
  const session = useMemo(() => ({}), [actorId, controller, workspaceId]);
  // Tagged with its session, so a snapshot stops counting in the very render in which the
  // workspace changes, before an effect could clear it.
  const [owned, setOwned] = useState<{
    readonly owner: object;
    readonly snapshot: PersonalWikiLocalSnapshot;
  }>();
  /** What the last finished read was for, and what it gave. From then on the note's session has the text. */
  const [lastRead, setLastRead] = useState<{
    readonly owner: object;
    readonly key: string | undefined;
    /**
     * Undefined if the read ended without a note: for a folder, a file that isn't Markdown, or a
     * failure.
     */
    readonly document: WikiDocument | undefined;
  }>();
  const [failedLoad, setFailedLoad] = useState<{ readonly owner: object; readonly message: string }>();
  const { attempt, tryNow, tryLater } = useAttempts();
  const loadFailure = failedLoad?.owner === session ? failedLoad.message : undefined;
  const loaded = owned?.owner === session ? owned.snapshot : undefined;
  // A document from outside can be shown although the wikis failed to load. A snapshot that
  // arrives later replaces this empty one.
  const snapshot = loaded ?? (loadFailure !== undefined && sourceId !== undefined ? NO_WIKI : undefined);
  // The route's path counts only in the wiki that the route names. If that one couldn't be
  // selected and another is active, the same path there might be a different note.
  const navigation = usePersonalWikiNavigation({
    actorId,
    workspaceId,
    platform: "desktop",
    snapshot,
    preferredPath: wantedRepository === snapshot?.activeRepositoryId ? wantedPath : undefined,
    enabled: presentation === "workspace",
  });
  const { selectedPath, setSelectedPath } = navigation;

  // What is true now, for code that continues after an await; its own variables still have the
  // values of the render in which it began.
  const current = useRef({ session, activeRepositoryId: snapshot?.activeRepositoryId });
  useEffect(() => {
    current.current = { session, activeRepositoryId: snapshot?.activeRepositoryId };
  });
  // Shared by the first load, refreshes and switches of the wiki. A request takes the next number,
  // and its answer counts only while no later one has been given out.
  const sequence = useRef(0);

  const isCurrentSession = () => current.current.session === session;
  // To be asked after each await that precedes a change of the page, as the user may have gone to
  // another wiki or workspace meanwhile.
  const currentRepository = (repositoryId: string) =>
    isCurrentSession() && current.current.activeRepositoryId === repositoryId;

  function report(failure: unknown): void {
    const isTooLarge = failureText(failure).includes("TOO_LARGE");
    productToast.error(
      isTooLarge ? t("personalWiki.fileTooLarge") : personalWikiRepositoryErrorMessage(failure, locale),
    );
  }

  function replaceSnapshot(next: PersonalWikiLocalSnapshot): void {
    if (!isCurrentSession()) return;
    const isOther = next.activeRepositoryId !== current.current.activeRepositoryId;
    // The last read belongs to the wiki that is left. A document from outside belongs to none and
    // stays open.
    if (isOther && sourceId === undefined) setLastRead(undefined);
    // Set at once and not just by the effect, because another answer can be compared with it
    // before the next render.
    current.current = { session, activeRepositoryId: next.activeRepositoryId };
    setOwned({ owner: session, snapshot: next });
  }

  // An outdated answer is dropped silently, since a later request is under way. Failures go to the
  // caller, which decides whether to try again.
  async function refresh(): Promise<void> {
    const own = ++sequence.current;
    const next = await controller.localSnapshot(workspaceId);
    if (own === sequence.current) replaceSnapshot(next);
  }

  // Runs an operation of the host that may change the active wiki. False means that the user
  // cancelled, and the page then stays as it is; a failure is thrown with a message in the user's
  // language.
  async function switchSnapshot(operation: () => Promise<PersonalWikiLocalSnapshot>): Promise<boolean> {
    const own = ++sequence.current;
    let next: PersonalWikiLocalSnapshot;
    try {
      next = await operation();
    } catch (cause) {
      throw new Error(personalWikiRepositoryErrorMessage(cause, locale), { cause });
    }
    // Something else has asked meanwhile, maybe before the host had switched.
    if (own !== sequence.current) await refresh();
    else if (next.openStatus !== "CANCELLED") replaceSnapshot(next);
    return next.openStatus !== "CANCELLED";
  }

  const requestSnapshot = useEffectEvent(async () => {
    if (wantedRepository === undefined) return controller.localSnapshot(workspaceId);
    try {
      return await controller.selectRepository(workspaceId, wantedRepository);
    } catch (failure) {
      // Its folder may be gone, which keeps nobody from the others.
      const others = await controller.localSnapshot(workspaceId);
      // Comes after the second request on purpose of order: if that fails too, its failure is
      // thrown and shown as a load failure, and this message would be one too many.
      report(failure);
      return others;
    }
  });
  // Effect events see the values of the latest render, so the effects below need not list them and
  // don't run again when they change.
  const onSnapshot = useEffectEvent(replaceSnapshot);
  const onFailure = useEffectEvent(report);
  const onLoadFailure = useEffectEvent((failure: unknown) => {
    setFailedLoad({ owner: session, message: personalWikiRepositoryErrorMessage(failure, locale) });
    tryLater();
  });
  useEffect(() => {
    let isCancelled = false;
    const own = ++sequence.current;
    // Late in two ways: the effect was cleaned up, or a refresh or switch has taken a later number
    // while this request was running.
    const isLate = () => isCancelled || own !== sequence.current;
    requestSnapshot().then(
      (answer) => isLate() || onSnapshot(answer),
      (failure: unknown) => {
        if (!isLate()) onLoadFailure(failure);
      },
    );
    return () => void (isCancelled = true);
  }, [session, wantedRepository, locale, attempt]);

  const onChanged = useEffectEvent((changed: string) => {
    if (changed === workspaceId) refresh().catch(tryLater);
  });
  // What the controller returns becomes the effect's cleanup, so a new controller ends the old
  // subscription.
  useEffect(() => controller.onRepositoryChanged((changed) => onChanged(changed)), [controller]);

  const repositoryId = snapshot?.activeRepositoryId;
  // The wiki is part of the key, so Plan.md in one wiki isn't taken for Plan.md in another. A NUL
  // can't occur in a file's path and separates the two without doubt.
  const readKey = (path: string) => `${repositoryId}\0${path}`;
  const selectedRead = selectedPath === undefined ? undefined : readKey(selectedPath);
  const wantedRead = sourceId ?? selectedRead;
  // Turns false in the same render in which another note is selected, so the previous text isn't
  // shown under the new name while the read runs.
  const isSettled = lastRead?.owner === session && lastRead.key === wantedRead;
  // Without an index, the snapshot knows whether the note is still there.
  const isListed =
    sourceId !== undefined ||
    !snapshot ||
    snapshot.index ||
    snapshot.entries.some(({ path }) => path === selectedPath);
  const document = isSettled && isListed ? lastRead?.document : undefined;
  // A dependency of the reading effect below. While a note is open, a new attempt doesn't read it
  // again; once its document is dropped, the effect reads it anew.
  const isOpen = document !== undefined;
  /** The host reads a note while the page still draws that it was chosen. */
  const readAhead = useRef<{ readonly key: string; readonly answer: Promise<PersonalWikiDocument> }>(
    undefined,
  );
  // Gives the answer away once. A later attempt must ask the host again instead of getting the
  // same failed promise.
  const takeReadAhead = useEffectEvent(() => {
    const ahead = readAhead.current;
    readAhead.current = undefined;
    return ahead?.key === selectedRead ? ahead?.answer : undefined;
  });
  const readSelected = useEffectEvent(async (ahead?: Promise<PersonalWikiDocument>) => {
    if (!snapshot || repositoryId === undefined || selectedPath === undefined) return undefined;
    const read = () => ahead ?? controller.readRepositoryDocument(workspaceId, repositoryId, selectedPath);
    // Without an index the snapshot lists the entries itself, so the kind is known before anything
    // is read.
    if (!snapshot.index)
      return snapshot.entries.find(({ path }) => path === selectedPath)?.kind === "MARKDOWN"
        ? read()
        : undefined;
    // What is no note is the screen's to show.
    if (!isMarkdownPath(selectedPath)) return undefined;
    try {
      return await read();
    } catch (failure) {
      // Only then does it matter what the index knows: it may be a folder, or gone since the last visit.
      const query = { kind: "entry", path: selectedPath } as const;
      const [entry] = (await controller.queryRepository(workspaceId, repositoryId, query)).entries;
      // The note is listed, so the failure is real and goes on to be reported and retried. For a
      // folder or a missing entry the read ends quietly without a document.
      if (entry?.kind === "MARKDOWN") throw failure;
      return undefined;
    }
  });
  const onReadFailure = useEffectEvent((failure: unknown) => {
    // Said once for each note; the screen itself shows one that can't be read here.
    if (!isSettled && !failureText(failure).includes("DOCUMENT_INVALID")) report(failure);
    // Raises the attempt, on which the effect depends, so a note that can't be read is tried again
    // while it stays selected.
    tryLater();
  });
  useEffect(() => {
    // Taken before the early return, so an answer that is no longer needed, because the note is
    // already open, doesn't lie around for a later read.
    const ahead = takeReadAhead();
    if (sourceId !== undefined || isOpen) return;
    let isCancelled = false;
    void readSelected(ahead)
      .catch((failure: unknown) => {
        if (!isCancelled) onReadFailure(failure);
        return undefined;
      })
      .then((read) => isCancelled || setLastRead({ owner: session, key: selectedRead, document: read }));
    // After this a late answer for the previous note can neither open nor report anything.
    return () => void (isCancelled = true);
  }, [session, selectedRead, sourceId, isOpen, attempt]);

  // The attempt isn't a dependency here: a document from outside that fails to load is reported
  // and not retried by the timer.
  useEffect(() => {
    if (sourceId === undefined) return;
    let isCancelled = false;
    void controller
      .readExternalMarkdown(sourceId)
      .catch((failure: unknown) => {
        if (!isCancelled) onFailure(failure);
        return undefined;
      })
      .then((read) => isCancelled || setLastRead({ owner: session, key: sourceId, document: read }));
    return () => void (isCancelled = true);
  }, [session, sourceId, controller, locale]);

  const errorCode = snapshot?.index?.errorCode;
  const isDenied = errorCode === "DESKTOP_PERSONAL_WIKI_REPOSITORY_LOCATION_DENIED";
  // Depends on the flag and not on the snapshot, so the message comes once when access is denied
  // and not with each refresh in that state.
  useEffect(() => {
    if (isDenied) productToast.error(t("personalWiki.repositoryLocationDenied"));
  }, [isDenied, t]);

  // Counts choices of files apart from `sequence`, because choosing a note doesn't make a snapshot
  // request outdated.
  const latestShow = useRef(0);
  /** The selected file is then read, or shown in a preview. False if another one was chosen meanwhile. */
  async function show(path: string): Promise<boolean> {
    const own = ++latestShow.current;
    let read: PersonalWikiDocument | undefined;
    if (repositoryId !== undefined && isMarkdownPath(path)) {
      const answer = controller.readRepositoryDocument(workspaceId, repositoryId, path);
      // This branch can't fail, so the race gives undefined instead of throwing. It also handles
      // the rejection in case nobody takes the answer itself.
      const found = answer.catch(() => undefined);
      // A note that is chosen already may have been closed, and changed since it was read.
      if (path === selectedPath) read = await found;
      else {
        readAhead.current = { key: readKey(path), answer };
        // Most notes are there by then, and the page is drawn once.
        // Whoever takes the answer hears of a failure.
        read = await Promise.race([found, aMoment()]);
      }
      // Nothing of the page has been changed up to here, so an outdated choice leaves no trace.
      if (own !== latestShow.current || !currentRepository(repositoryId)) return false;
    }
    // If the note that is already selected can't be read again, its last read stays and the text
    // remains open. For another path without an answer yet, the last read is cleared and the
    // effect picks up the one under way.
    if (read || path !== selectedPath)
      setLastRead(read && { owner: session, key: readKey(path), document: read });
    setSelectedPath(path);
    // The source's id in the route takes precedence over the selection, so the chosen file would
    // stay hidden without this.
    if (sourceId !== undefined) await onNavigate("/wiki");
    return true;
  }

  // The props left out of the type come from the hook's own state and are added in the returned
  // object.
  const actions: Omit<
    PersonalWikiPageProps,
    | "snapshot"
    | "document"
    | "loadingDocument"
    | "selectedPath"
    | "expandedPaths"
    | "locale"
    | "draftScope"
    | "presentation"
  > = {
    onQueryRepository: snapshot?.index
      ? (repository, query) => controller.queryRepository(workspaceId, repository, query)
      : undefined,
    onSelectEntry: async (repository, entry) =>
      currentRepository(repository) && entry.kind === "MARKDOWN" && show(entry.path),
    async onOpenFile(repository, entry) {
      if (!currentRepository(repository)) return;
      if (isWikiPreviewableFile(entry)) await show(entry.path);
      else await controller.openRepositoryEntry(workspaceId, repository, entry.path);
    },
    onOpenFileExternally: (repository, { path }) =>
      controller.openRepositoryEntry(workspaceId, repository, path),
    onRevealEntry: (repository, { path, kind }) =>
      controller.revealRepositoryEntry(workspaceId, repository, path, kind),
    async onCreateEntry(repository, input) {
      const created = await controller.createRepositoryEntry(workspaceId, repository, input);
      // The entry exists on the host even if the user has moved on, so its path is returned while
      // the page is left alone.
      if (!currentRepository(repository)) return created.path;
      replaceSnapshot(created.snapshot);
      if (input.kind === "MARKDOWN") await show(created.path);
      return created.path;
    },
    async onDeleteEntry(repository, entry) {
      const next = await controller.deleteRepositoryEntry(workspaceId, repository, entry.path, entry.kind);
      if (!currentRepository(repository)) return;
      replaceSnapshot(next);
      // The selection also goes when a folder around it is deleted: with "plans" removed,
      // "plans/Rome.md" is deselected.
      if (selectedPath === undefined || !isInside(selectedPath, entry)) return;
      setLastRead(undefined);
      setSelectedPath(undefined);
    },
    async onRenameEntry(repository, entry, name) {
      let next: PersonalWikiLocalSnapshot;
      try {
        next = await controller.renameRepositoryEntry(workspaceId, repository, entry.path, entry.kind, name);
      } catch (cause) {
        throw new Error(personalWikiRenameErrorMessage(cause, locale), { cause });
      }
      if (!currentRepository(repository)) return;
      const renamed = renamedWikiPath(entry, name);
      // Without an index the snapshot must list the new path, or the selection would point to
      // something the page can't find.
      const isKnown = next.index !== undefined || next.entries.some(({ path }) => path === renamed);
      replaceSnapshot(next);
      if (!isKnown || selectedPath === undefined || !isInside(selectedPath, entry)) return;
      setLastRead(undefined);
      // Keeps the part below a renamed folder. If "plans" becomes "trips", the selected
      // "plans/Rome.md" keeps "/Rome.md" and gives "trips/Rome.md"; for the file itself the rest
      // is empty.
      setSelectedPath(renamed + selectedPath.slice(entry.path.length));
    },
    async onSaveDocument(open, body) {
      if (isExternalDocument(open))
        return controller.saveExternalMarkdown(open.sourceId, body, open.modifiedAt);
      const { repositoryId: repository, path, modifiedAt } = open;
      // Passes on the version that the text is based on, by which the host can tell that the file
      // has changed since.
      const saved = await controller.saveRepositoryDocument(workspaceId, repository, path, body, modifiedAt);
      // Not awaited, so the screen gets its saved document without delay, and a refresh that fails
      // doesn't make the save look failed.
      if (currentRepository(repository)) refresh().catch(tryLater);
      return saved;
    },
    async onNameDocument(open) {
      const { repositoryId: repository, path } = open;
      const named = await controller.nameRepositoryDocument(workspaceId, repository, path);
      if (named.path !== path && currentRepository(repository)) refresh().catch(tryLater);
      return named.path;
    },
    // The key, the document's path and the selection move together. If the key stayed, the read
    // would no longer count as settled, and the note would close under the writer's hands and be
    // read anew.
    onDocumentMoved(from, to) {
      if (selectedPath !== from) return;
      setLastRead((last) =>
        last?.key === readKey(from) && last.document
          ? { ...last, key: readKey(to), document: { ...last.document, path: to } }
          : last,
      );
      setSelectedPath(to);
    },
    // Hands the text to the caller and leaves the last read as it is, since the open note's
    // session holds the text by then.
    onReadDocument: (open) =>
      isExternalDocument(open)
        ? controller.readExternalMarkdown(open.sourceId)
        : controller.readRepositoryDocument(workspaceId, open.repositoryId, open.path),
    onSaveCopy(open, bodyMarkdown) {
      // A heading may be longer than a title.
      const title = t("personalWiki.conflict.copyTitle", { title: open.title.slice(0, 100).trim() });
      return isExternalDocument(open)
        ? controller.saveExternalMarkdownCopy(open.sourceId, title, bodyMarkdown)
        : controller.saveRepositoryDocumentCopy(workspaceId, open.repositoryId, {
            bodyMarkdown,
            parentPath: parentOfWikiPath(open.path),
            title,
          });
    },
    // Links are opened here only for documents from outside. The host's failure is told apart by
    // its text; ENOENT, for example, leads to the message that the target was not found.
    async onOpenDocumentLink(open, href) {
      if (!isExternalDocument(open)) return;
      try {
        await controller.openExternalMarkdownLink(open.sourceId, href);
      } catch (cause) {
        const text = failureText(cause);
        const key = text.includes("EXTERNAL_DOCUMENT_DENIED")
          ? "personalWiki.documentLinkDenied"
          : /ENOENT|ENOTDIR/.test(text)
            ? "personalWiki.documentLinkNotFound"
            : "personalWiki.documentLinkFailed";
        throw new Error(t(key), { cause });
      }
    },
    async onCreateRepository(name) {
      await switchSnapshot(() => controller.createRepository(workspaceId, name));
    },
    // Passes the result on, so the screen learns of a cancelled choice; the other three switches
    // return nothing.
    onOpenRepository: () => switchSnapshot(() => controller.openRepository(workspaceId)),
    async onSelectRepository(id) {
      await switchSnapshot(() => controller.selectRepository(workspaceId, id));
    },
    async onRemoveRepository(id) {
      await switchSnapshot(() => controller.removeRepository(workspaceId, id));
    },
    async onRefresh() {
      // The index is renewed before the snapshot is fetched, so that the snapshot can show its new
      // state.
      if (snapshot?.index && repositoryId !== undefined)
        await controller.queryRepository(workspaceId, repositoryId, { kind: "refresh" });
      await refresh();
    },
    async onLoadFilePreview(repository, { path }, signal) {
      const preview = await controller
        .readRepositoryFilePreview(workspaceId, repository, path)
        .catch((cause: unknown) => {
          throw new Error(t("attachment.loadFailed"), { cause });
        });
      // The signal doesn't reach the host, so the file is read to its end and the unwanted result
      // is dropped here.
      if (signal.aborted) throw new DOMException("The preview is no longer wanted", "AbortError");
      return previewResult(preview);
    },
    onExpandedPathsChange: navigation.setExpandedPaths,
    onOpenCopies: () => void onNavigate("/wiki/copies"),
  };

  // A failed read also ends loadingDocument, as it counts as settled. With a document from outside
  // no path is selected, so the tree doesn't mark a note that isn't shown. The draftScope, such as
  // "ann:fast", keeps the drafts of two users or workspaces apart.
  return {
    snapshot,
    loadFailure,
    onRetryLoad: tryNow,
    document,
    loadingDocument: wantedRead !== undefined && !isSettled,
    selectedPath: document && isExternalDocument(document) ? undefined : selectedPath,
    expandedPaths: navigation.expandedPaths,
    presentation,
    locale,
    draftScope: `${actorId ?? ""}:${workspaceId}`,
    ...actions,
  };
}
