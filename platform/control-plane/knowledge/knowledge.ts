/*
 * Registers the knowledge centre with the control plane: its operations and migrations, the
 * services that it hands to other modules, its preview routes, its background work and its request
 * handlers. Most handlers are thin. They pick the values they need out of the request, hand them
 * with the plane and the caller to the functions of this folder, and shape the result for display.
 * Rights are settled on the way, often by fetching the document or library through a require
 * function before anything else is read. Between requests, tickets live in maps held in memory,
 * which do not outlast the process, while libraries, documents and settings go through their
 * stores.
 */
import {
  knowledgeOperations,
  knowledgeUploadOperations,
} from "@corvane/client-sdk/controlPlane/operations/knowledge.ts";
import { attachmentContentDisposition } from "@corvane/client-sdk/files/attachmentResponses.ts";
import { knowledgeDocumentRoute } from "@corvane/client-sdk/knowledge/places.ts";
import { PERSONAL_LIBRARY } from "@corvane/client-sdk/knowledge/records.ts";
import { createReadStream } from "node:fs";
import { contentPath } from "../files/contentStore.ts";
import { fileOwnerKinds } from "../files/owners.ts";
import { strandedWork } from "../memberships/services.ts";
import { resolvePurpose } from "../models/purposes.ts";
import { mayUse } from "../models/offerings.ts";
import { listSpeechOfferings } from "../models/speechOfferings.ts";
import {
  ApiError,
  byName,
  controlPlaneModule,
  StreamedResponse,
  type ControlPlane,
  type WorkspaceCaller,
} from "../module.ts";
import { runPeriodically } from "../periodic.ts";
import { replacedFiles } from "../personalWiki/personalWiki.ts";
import { provide } from "../services.ts";
import { DatabaseReader, databaseReader } from "../storage/databaseReader.ts";
import { fragment } from "../storage/fragments.ts";
import { parseCount, parsePageSize } from "../storage/paging.ts";
import { field } from "../storage/records.ts";
import { hasRole, memberRights } from "../workspaces/membership.ts";
import { documentRights, libraryRights, requireDocument, requireLibrary } from "./access.ts";
import { changeFolders, foldersOf, listFolders, withSubfolders } from "./folders.ts";
import {
  FEEDBACK_OWNER,
  forgetSearches,
  homeOf,
  listContributions,
  listFeedback,
  MAX_PICTURE_BYTES,
  noteVisit,
  rateSearch,
  rateWithPictures,
  setFavorite,
} from "./home.ts";
import {
  createLibrary,
  deleteLibrary,
  listLibraries,
  listMembers,
  updateLibrary,
  withdrawFromLibraries,
} from "./libraries.ts";
import { filtersOf, listDocuments } from "./documentList.ts";
import { changeDocument, createDocumentReviews } from "./lifecycle.ts";
import { pageOfPassages } from "./passages.ts";
import { openDocument, previewRoutes, previewTickets, requireReadableRevision } from "./previews.ts";
import { documentProcessor, DocumentProcessor } from "./processor.ts";
import { changeDeleted, emptyRecycleBins, listDeleted, restoreDocument } from "./recycleBin.ts";
import { FILE_OWNER, listHistory, listRevisions, revisionFile } from "./revisions.ts";
import { documentReviews } from "./services.ts";
import { knowledgeQueries } from "./queries.ts";
import { searchDocuments } from "./search.ts";
import { MAX_MEDIA_BYTES } from "./settings.ts";
import {
  endCollaboration,
  getCollaboration,
  listCollaborations,
  listShares,
  shareDocument,
} from "./sharing.ts";
import {
  documents,
  invalidInput,
  knowledgeCenterMigrations,
  libraries,
  settings,
  strandedReviews,
} from "./store.ts";
import { addWikiPage, changesOf, createText, findReplacedFiles, readContent, saveContent } from "./texts.ts";
import { issuePageTicket, issueSourceToken, knowledgeTickets, redeemPageTicket } from "./tickets.ts";
import {
  discardSources,
  dropExpiredSources,
  importSources,
  receiveMedia,
  requireTarget,
  uploadFile,
} from "./uploads.ts";
import { documentView, libraryView } from "./views.ts";
import { requireKnown } from "./workers.ts";

/**
 * One hour: 60 times 60,000 ms is 3,600,000 ms.
 */
const CLEAN_UP_INTERVAL_MS = 60 * 60_000;

/**
 * Both ways of having no model, an undefined result and a thrown error, come out as false. Without
 * the catch, getKnowledgeBootstrap would fail as a whole because one optional service cannot be
 * had.
 */
const hasModel = (plane: ControlPlane, caller: WorkspaceCaller) => {
  try {
    return resolvePurpose(plane, caller, "WORKSPACE_UTILITY") !== undefined;
  } catch {
    return false;
  }
};

/** Pending documents that this member may decide on. */
function pendingFilter(plane: ControlPlane, caller: WorkspaceCaller) {
  // Rights are computed in code for each library, so the ids are collected first and the query
  // gets a finished list. A member who reviews nowhere yields an empty list, and then no document
  // matches.
  const reviewed = libraries
    .list(plane, caller)
    .filter((library) => libraryRights(caller, library).review)
    .map(({ id }) => id);
  // Administrators may also decide on what they submitted themselves, hence a condition that is
  // true for each row. For others, IS NOT also keeps rows whose submitter is null, which a plain
  // <> would drop, as comparing with null gives null in SQL.
  const others = hasRole(caller.role, "ADMIN")
    ? fragment`1`
    : fragment`${field("submittedBy")} IS NOT ${caller.actorId}`;
  // The count in getKnowledgeBootstrap and the page in listKnowledgeReviews both use this
  // condition, so a change here keeps the number and the list in step. The libraries travel as one
  // JSON array, which gives the SQL the same shape for no library as for fifty.
  return {
    where: { reviewStatus: "pending", deletedAt: null } as const,
    // The plus leaves the search to the index of what is pending, which is little.
    filter: fragment`+(${field("libraryId")}) IN (SELECT value FROM json_each(${JSON.stringify(reviewed)})) AND ${others}`,
  };
}

/**
 * Several keys under provides are imported from other modules, which reach this one through them
 * instead of importing it. fileOwnerKinds is provided twice, once for each type of file owner,
 * because the two differ in their size limit and in who may read.
 */
export const knowledgeCenter = controlPlaneModule({
  name: "knowledge centre",
  dependsOn: ["agents", "documents", "models", "personal wiki", "notifications"],
  operations: { ...knowledgeOperations, ...knowledgeUploadOperations },
  migrations: knowledgeCenterMigrations,
  provides: [
    provide(previewTickets, () => new Map()),
    provide(knowledgeTickets, () => new Map()),
    provide(documentReviews, createDocumentReviews),
    provide(
      replacedFiles,
      (plane) =>
        (...files) =>
          findReplacedFiles(plane, ...files),
    ),
    provide(strandedWork, (plane) => () => strandedReviews(plane)),
    provide(
      memberRights,
      (plane) =>
        (...member) =>
          withdrawFromLibraries(plane, ...member),
    ),
    provide(documentProcessor, (plane) => new DocumentProcessor(plane)),
    provide(databaseReader, (plane) => new DatabaseReader(plane)),
    provide(fileOwnerKinds, () => ({
      type: FILE_OWNER,
      maxBytes: MAX_MEDIA_BYTES,
      // A file of a version is reached through its document only, which knows who may see that version.
      canRead: () => false,
      // Neither answer looks at the caller, so administrators are turned away here as well.
      // Reading goes through downloadKnowledgeDocument, which checks the revision first.
      canDelete: () => false,
    })),
    provide(fileOwnerKinds, () => ({
      type: FEEDBACK_OWNER,
      maxBytes: MAX_PICTURE_BYTES,
      // Pictures sent with feedback are for administrators. A member without that role is refused
      // even for a picture of their own.
      canRead: (caller) => hasRole(caller.role, "ADMIN"),
      canDelete: () => false,
    })),
  ],
  rawRoutes: previewRoutes,
  // Takes up the processor's work, then sets up the clean-up. What it returns is the way to end
  // both, and the database reader with them.
  start(plane) {
    plane.service(documentProcessor).resume();
    // The three steps share one callback and run in this order, so an error thrown by one skips
    // those after it for that run.
    const stop = runPeriodically(CLEAN_UP_INTERVAL_MS, () => {
      dropExpiredSources(plane);
      emptyRecycleBins(plane);
      forgetSearches(plane);
    });
    // The periodic clean-up is ended first, and only then the two services, which stop side by
    // side. Promise.all rejects on the first failure without waiting for the other service.
    return async () => {
      await stop();
      await Promise.all([plane.service(documentProcessor).stop(), plane.service(databaseReader).stop()]);
    };
  },
  // Arguments after the caller arrive by position. Unused ones keep their place with an
  // underscore, since leaving one out would shift those behind it. Tenant and workspace are not
  // needed, as the caller already carries the workspace.
  handlers: (plane) => {
    // documentView first binds the plane and the caller and then takes one document. The parameter
    // type is derived from that inner function, so it follows when documentView changes.
    const show = (caller: WorkspaceCaller, document: Parameters<ReturnType<typeof documentView>>[0]) =>
      documentView(plane, caller)(document);
    // The same four queries exist in two sets that differ only in this audience. Each handler
    // below is tied to one set, the ones with Open in their name to askOpenly, and the request has
    // no say in it.
    const ask = knowledgeQueries(plane, "member");
    const askOpenly = knowledgeQueries(plane, "everybody");

    return {
      getKnowledgeBootstrap(caller) {
        // This holds the caller's rights in each library, not the libraries. In a workspace
        // without any, some() gives false, so both contribute and review are off.
        const all = libraries.list(plane, caller).map((library) => libraryRights(caller, library));
        // Whatever is not taken out here ends up in limits. A setting added later is therefore
        // sent to clients by itself, unless it is named in this pattern.
        const {
          version: _version,
          aiTags,
          transcription,
          ...limits
        } = settings.read(plane, caller, caller.workspaceId);
        // The switches in the settings count only together with what this caller can use. With
        // aiTags on but no model to resolve, the answer is false; with aiTags off, no model is
        // looked for. Speech needs at least one offering in BATCH mode that the caller may use.
        return {
          enabled: true,
          capabilities: {
            manageLibraries: hasRole(caller.role, "ADMIN"),
            contribute: all.some(({ contribute }) => contribute),
            review: all.some(({ review }) => review),
          },
          pendingReviews: documents.count(plane, caller, pendingFilter(plane, caller)),
          limits,
          services: {
            officePreview: true,
            aiTags: aiTags && hasModel(plane, caller),
            speech:
              transcription &&
              listSpeechOfferings(plane, caller).some(
                (offering) => offering.mode === "BATCH" && mayUse(offering, caller),
              ),
          },
        };
      },

      getKnowledgeHome: (caller) => homeOf(plane, caller),
      // Goes through requireDocument, so a document that the caller cannot get ends in an error
      // and not in a plain false.
      getKnowledgeFavorite(caller, _tenant, _workspace, documentId) {
        return { favorite: show(caller, requireDocument(plane, caller, documentId)).favorite };
      },
      // The action becomes a boolean: "add" sets the favorite, and any other value clears it.
      setKnowledgeFavorite: (caller, _tenant, _workspace, documentId, { action }) =>
        setFavorite(plane, caller, documentId, action === "add"),

      searchKnowledge: (caller, _tenant, _workspace, request) =>
        searchDocuments(plane, caller, request, filtersOf(plane, caller, request)),
      rateKnowledgeSearch: (caller, _tenant, _workspace, rating) => rateSearch(plane, caller, rating),

      queryKnowledgeLibraries: (caller, _tenant, _workspace, workerId, request) =>
        ask.libraries(caller, workerId, request),
      queryKnowledgeDocuments: (caller, _tenant, _workspace, workerId, request) =>
        ask.documents(caller, workerId, request),
      retrieveKnowledgeEvidence: (caller, _tenant, _workspace, workerId, request) =>
        ask.retrieve(caller, workerId, request),
      readKnowledgeEvidence: (caller, _tenant, _workspace, workerId, request) =>
        ask.read(caller, workerId, request),
      queryOpenKnowledgeLibraries: (caller, _tenant, _workspace, workerId, request) =>
        askOpenly.libraries(caller, workerId, request),
      queryOpenKnowledgeDocuments: (caller, _tenant, _workspace, workerId, request) =>
        askOpenly.documents(caller, workerId, request),
      retrieveOpenKnowledgeEvidence: (caller, _tenant, _workspace, workerId, request) =>
        askOpenly.retrieve(caller, workerId, request),
      readOpenKnowledgeEvidence: (caller, _tenant, _workspace, workerId, request) =>
        askOpenly.read(caller, workerId, request),
      // Finds the document behind a reference and builds the route to the cited passage. Revision
      // and ordinal are taken from the text of the reference and passed on as numbers, without
      // being looked up here.
      resolveKnowledgeReference(caller, _tenant, _workspace, workerId, { reference }) {
        // A reference is a document id of 36 characters, a revision and an ordinal, joined by
        // dots: an id followed by .4.12 means passage 12 of revision 4. Any other form leaves the
        // id empty and the numbers undefined, which Number would turn into NaN. The lines below
        // therefore count on requireKnown to throw for it.
        const [, documentId = "", revision, ordinal] = /^([\da-f-]{36})\.(\d+)\.(\d+)$/.exec(reference) ?? [];
        const document = requireKnown(plane, caller, workerId, documentId, "member");
        return {
          reference,
          documentId,
          title: document.title,
          revision: Number(revision),
          ordinal: Number(ordinal),
          route: knowledgeDocumentRoute(documentId, {
            passage: { ordinal: Number(ordinal), revision: Number(revision) },
          }),
        };
      },

      // Page and page size go on as received, because listLibraries parses them itself.
      // listKnowledgePassages has to parse them first, as pageOfPassages is given numbers.
      listKnowledgeLibraries: (caller, _tenant, _workspace, query, page, pageSize) =>
        listLibraries(plane, caller, { query, page, pageSize }),
      getKnowledgeLibrary: (caller, _tenant, _workspace, libraryId) =>
        libraryView(plane, caller, requireLibrary(plane, caller, libraryId)),
      listKnowledgeFolders: (caller, _tenant, _workspace, libraryId) => listFolders(plane, caller, libraryId),
      // Lists the folders of the personal library, less the branch named by exclude. That suits
      // the choice of a new parent, since a folder put beneath itself would come loose from the
      // tree.
      listPersonalKnowledgeFolders(caller, _tenant, _workspace, _picker, _parent, exclude) {
        const { items } = listFolders(plane, caller, PERSONAL_LIBRARY);
        // Without exclude nothing is left out, and the folders are not read a second time.
        const left = exclude ? withSubfolders(foldersOf(plane, caller, PERSONAL_LIBRARY), exclude) : [];
        return { items: items.filter(({ id }) => !left.includes(id)) };
      },
      changePersonalKnowledgeFolders: (caller, _tenant, _workspace, mutation) =>
        changeFolders(plane, caller, PERSONAL_LIBRARY, mutation),
      addKnowledgeWikiPage: (caller, _tenant, _workspace, { documentId }) =>
        addWikiPage(plane, caller, documentId),

      listKnowledgeDocuments: (caller, _tenant, _workspace, request) => listDocuments(plane, caller, request),
      createKnowledgeDocument: async (caller, _tenant, _workspace, request) =>
        show(caller, await createText(plane, caller, request)),
      getKnowledgeDocument(caller, _tenant, _workspace, documentId) {
        return show(caller, requireDocument(plane, caller, documentId));
      },
      listKnowledgePassages(caller, _tenant, _workspace, documentId, revision, page, pageSize) {
        const document = requireDocument(plane, caller, documentId);
        // A revision that parses to 0 or to nothing is passed on as undefined, which leaves the
        // choice to requireReadableRevision. A page of that kind becomes 1. The revision is
        // checked for this caller before any passage is fetched.
        return pageOfPassages(
          plane,
          document,
          requireReadableRevision(plane, caller, document, parseCount(revision, "revision") || undefined),
          parseCount(page, "page") || 1,
          parsePageSize(pageSize),
        );
      },
      getKnowledgeText: (caller, _tenant, _workspace, documentId, revision) =>
        readContent(plane, caller, documentId, parseCount(revision, "revision") || undefined),
      saveKnowledgeText: async (caller, _tenant, _workspace, documentId, request) =>
        show(caller, await saveContent(plane, caller, documentId, request)),
      downloadKnowledgeDocument(caller, _tenant, _workspace, documentId, asked) {
        const document = requireDocument(plane, caller, documentId);
        // This check has to come before revisionFile, which is not given the caller and so cannot
        // judge who may see the revision.
        const revision = requireReadableRevision(
          plane,
          caller,
          document,
          parseCount(asked, "revision") || undefined,
        );
        const file = revisionFile(plane, document, revision);
        // The content is streamed from disk, so a large recording need not fit into memory. The
        // length comes from the file's record and must agree with the stored bytes, as the client
        // relies on it to know where the body ends.
        return new StreamedResponse(
          200,
          {
            "Content-Type": file.mediaType,
            "Content-Length": String(file.length),
            "Content-Disposition": attachmentContentDisposition(file.fileName),
          },
          createReadStream(contentPath(plane, file.id)),
        );
      },
      async openKnowledgeDocument(caller, _tenant, _workspace, documentId, request) {
        // The visit is noted only once the document has opened. If openDocument rejects, the line
        // after it is not reached and no visit is recorded.
        const preview = await openDocument(plane, caller, documentId, request);
        noteVisit(plane, caller, documentId);
        return preview;
      },

      getKnowledgeLifecycle(caller, _tenant, _workspace, documentId) {
        const document = requireDocument(plane, caller, documentId);
        // Without the right to drafts, revisions and history come back as empty lists and not as
        // an error, so the rest of the answer stays usable.
        const hasDrafts = documentRights(plane, caller, document).draft;
        return {
          document: show(caller, document),
          title: document.title,
          rowVersion: document.version,
          revisions: hasDrafts ? listRevisions(plane, caller, document) : [],
          history: hasDrafts ? listHistory(plane, caller, document) : [],
        };
      },
      changeKnowledgeLifecycle: (caller, _tenant, _workspace, documentId, action, input) =>
        show(caller, changeDocument(plane, caller, documentId, action, input)),
      restoreKnowledgeDocument: (caller, _tenant, _workspace, documentId, { rowVersion }) =>
        show(caller, restoreDocument(plane, caller, documentId, rowVersion)),
      listDeletedKnowledge: (caller, _tenant, _workspace, scope, libraryId, page, pageSize) =>
        listDeleted(plane, caller, scope, libraryId, { page, pageSize }),
      changeDeletedKnowledge: (caller, _tenant, _workspace, { action, items }) =>
        changeDeleted(plane, caller, action, items),
      // Applies one action to many documents, each through changeDocument with its own row
      // version. A refused document is reported in failed and does not keep the others from being
      // changed.
      changeKnowledgeDocuments(caller, _tenant, _workspace, { action, items, libraryId, folderId, tags }) {
        const failed: { id: string; code: string }[] = [];
        // Moving and tagging are both changes of metadata to changeDocument. Every other action
        // keeps its name.
        const single = action === "move" || action === "tag" ? "metadata" : action;
        // Library and folder are passed on for a move only, and tags for tagging only. Values sent
        // along with another action thus never reach changeDocument.
        const place = action === "move" ? { libraryId, folderId } : {};
        for (const { id, rowVersion } of items) {
          try {
            changeDocument(plane, caller, id, single, {
              rowVersion,
              ...place,
              ...(action === "tag" && { tags }),
            });
          } catch (failure) {
            // An ApiError is a refusal of this one document, and its message becomes the code that
            // the client gets. Any other error is unexpected and ends the whole request, so it is
            // not mistaken for a refusal.
            if (!(failure instanceof ApiError)) throw failure;
            failed.push({ id, code: failure.message });
          }
        }
        // With five items of which two were refused, count is 3 and failed has two entries.
        return { count: items.length - failed.length, failed };
      },

      listKnowledgeReviews(caller, _tenant, _workspace, page, pageSize) {
        // Paging happens in the database under the same condition as the count of pending reviews.
        // The view is bound to the caller once and then used for the whole page.
        const found = documents.pageByNumber(
          plane,
          caller,
          { page, pageSize },
          { ...pendingFilter(plane, caller), orderBy: "updatedAt" },
        );
        return { ...found, items: found.items.map(documentView(plane, caller)) };
      },
      getKnowledgeChanges: (caller, _tenant, _workspace, documentId) => changesOf(plane, caller, documentId),

      listKnowledgeCollaborations: (caller, _tenant, _workspace, direction, page, pageSize) =>
        listCollaborations(plane, caller, direction, { page, pageSize }),
      getKnowledgeCollaboration: (caller, _tenant, _workspace, id) => getCollaboration(plane, caller, id),
      endKnowledgeCollaboration: (caller, _tenant, _workspace, id) => endCollaboration(plane, caller, id),
      listKnowledgeShares: (caller, _tenant, _workspace, documentId) => listShares(plane, caller, documentId),
      shareKnowledgeDocument: (caller, _tenant, _workspace, documentId, request) =>
        shareDocument(plane, caller, documentId, request),
      listKnowledgeMembers: (caller, _tenant, _workspace, request) => listMembers(plane, caller, request),

      importKnowledgeSources: (caller, _tenant, _workspace, request) => importSources(plane, caller, request),
      discardKnowledgeSources: (caller, _tenant, _workspace, { sourceIds }) =>
        discardSources(plane, caller, sourceIds),
      authorizeKnowledgeCapture(
        caller,
        _tenant,
        _workspace,
        { libraryId, maintenance, checkOnly, metadata },
      ) {
        // The target is checked in every case, so checkOnly tells a client whether it may capture
        // without a token being issued.
        requireTarget(plane, caller, libraryId, maintenance);
        if (checkOnly) return {};
        // Metadata has to be present for a token, but its content is not used here. The token is
        // issued for the library that was checked above.
        if (!metadata) throw invalidInput();
        return { sourceToken: issueSourceToken(plane, caller, libraryId) };
      },
      issueKnowledgeTicket: (caller, _tenant, _workspace, { origin, operation }) =>
        issuePageTicket(plane, caller, origin, operation),
      // A ticket that is not accepted has to show as an error thrown by redeemPageTicket, since
      // the answer is ok as soon as that call returns.
      redeemKnowledgeTicket(caller, _tenant, _workspace, request) {
        redeemPageTicket(plane, caller, request);
        return { ok: true as const };
      },

      rateKnowledgeSearchWithPictures: (caller, _tenant, _workspace, contentType, content) =>
        rateWithPictures(plane, caller, contentType, content),
      // Takes the content along with its content type. uploadKnowledgeMedia below is given a
      // length and a file name instead and gets its arguments by name. There, maintenance arrives
      // as text, so it is compared with "true"; a mere truth test would also accept "false".
      uploadKnowledgeFile: (caller, _tenant, _workspace, contentType, content) =>
        uploadFile(plane, caller, contentType, content),
      uploadKnowledgeMedia: byName(
        knowledgeUploadOperations.uploadKnowledgeMedia,
        (caller, to, length, content) =>
          receiveMedia(
            plane,
            caller,
            { libraryId: to.libraryId, maintenance: to.maintenance === "true" },
            to.filename,
            length,
            content,
          ),
      ),

      createKnowledgeLibrary: (caller, _tenant, _workspace, input) => createLibrary(plane, caller, input),
      updateKnowledgeLibrary: (caller, _tenant, _workspace, id, input) =>
        updateLibrary(plane, caller, id, input),
      deleteKnowledgeLibrary: (caller, _tenant, _workspace, id, { version }) =>
        deleteLibrary(plane, caller, id, version),
      getKnowledgeLibraryFolders(caller, _tenant, _workspace, id) {
        // changeFolders and listFolders also serve the personal library, under the id
        // PERSONAL_LIBRARY. The right to edit a shared library is therefore asked for here, before
        // either is called.
        requireLibrary(plane, caller, id, "edit");
        return listFolders(plane, caller, id);
      },
      changeKnowledgeLibraryFolders(caller, _tenant, _workspace, id, mutation) {
        // Must stay ahead of the change, so that a caller without the right to edit is stopped
        // before any folder is touched.
        requireLibrary(plane, caller, id, "edit");
        return changeFolders(plane, caller, id, mutation);
      },
      // Settings are kept once per workspace, with the workspace id as their key. The version is
      // part of the answer, because updateKnowledgeSettings wants it back.
      getKnowledgeSettings: (caller) => settings.read(plane, caller, caller.workspaceId),
      // The version is split off from the values and put in quotes, so 7 becomes "7", the tag form
      // that updateLibrary uses as well.
      updateKnowledgeSettings: (caller, _tenant, _workspace, { version, ...values }) =>
        settings.write(plane, caller, caller.workspaceId, `"${version}"`, values),
      listKnowledgeSearchFeedback: (caller, _tenant, _workspace, page, pageSize) =>
        listFeedback(plane, caller, { page, pageSize }),
      listKnowledgeContributions: (caller, _tenant, _workspace, page, pageSize) =>
        listContributions(plane, caller, { page, pageSize }),
    };
  },
});
