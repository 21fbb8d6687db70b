/*
 * Serves the operations with which members see and change the libraries, folders and documents
 * that a digital employee has been given to know. Each handler first checks the caller's right on
 * the employee, VIEW for reading and UPDATE for changing, and then the rights on the libraries, so
 * that members see and give links only as far as they may read what is linked. The changing
 * handlers write the links, an audit record and an event in one transaction. Beside the handlers,
 * the module drops the links of a deleted employee and adds an instruction to executions of
 * employees that have links.
 */
import type { KnowledgeLibraryEntry } from "@corvane/client-sdk/agents/knowledge.ts";
import type { Page } from "@corvane/client-sdk/agents/directory.ts";
import { employeeLibraryOperations } from "@corvane/client-sdk/controlPlane/operations/employeeKnowledge.ts";
import { PERSONAL_LIBRARY, type KnowledgePage } from "@corvane/client-sdk/knowledge/records.ts";
import { agentDirectory, workerRemovalObservers } from "../agents/services.ts";
import { appendEvent } from "../events/eventLog.ts";
import { executionResources } from "../executions/services.ts";
import { recordAudit } from "../governance/services.ts";
import { ApiError, controlPlaneModule, type ControlPlane, type WorkspaceCaller } from "../module.ts";
import { provide } from "../services.ts";
import { fragment } from "../storage/fragments.ts";
import { parseCount, parsePageSize } from "../storage/paging.ts";
import { field } from "../storage/records.ts";
import { libraryRights, readableDocuments, requireDocument, requireLibrary } from "./access.ts";
import { foldersOf } from "./folders.ts";
import { listLibraries } from "./libraries.ts";
import { filtersOf, readDocuments } from "./documentList.ts";
import { documents, folders, libraries } from "./store.ts";
import {
  forgetEmployee,
  KNOWLEDGE_KINDS,
  knowledgeOfEmployee,
  setKnowledgeOfEmployee,
  type KnowledgeKind,
} from "./workers.ts";

/**
 * Limit on how many documents one choice by folder may match. It is compared before the excluded
 * ones are taken off, so 5001 matches with ten excluded are still refused.
 */
const MAX_SELECTED = 5000;

/**
 * The directory checks that the caller may do the action. Workers of another kind get a 404 as if
 * they didn't exist, so the handlers below work on digital employees alone.
 */
function requireEmployee(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  id: string,
  action: "VIEW" | "UPDATE",
) {
  const employee = plane.service(agentDirectory).require(caller, id, action);
  if (employee.workerKind !== "DIGITAL_EMPLOYEE") throw new ApiError(404, "WORKER_NOT_FOUND");
  return employee;
}

/** Personal documents are their owner's alone, so an employee can't be given any. */
function requireTeamLibrary(plane: ControlPlane, caller: WorkspaceCaller, id: string) {
  // A library that doesn't exist and one that the caller may not read get the same 404, so the
  // answer doesn't tell that a closed library exists.
  const library = libraries.find(plane, caller, id);
  if (!library || !libraryRights(caller, library).read)
    throw new ApiError(404, "KNOWLEDGE_LIBRARY_NOT_FOUND");
  return requireLibrary(plane, caller, id);
}

/**
 * There is at least one page, also when nothing was found: a total of 0 gives 1, and a total of 41
 * with 20 on a page gives 3.
 */
const withPageCount = <Item>(found: KnowledgePage<Item>): Page<Item> => ({
  ...found,
  totalPages: Math.max(1, Math.ceil(found.total / found.pageSize)),
});

/**
 * Reduces found rows to id and name, and marks those whose own id is among the employee's links of
 * that kind. A folder inside a linked library therefore isn't marked unless it is linked itself.
 */
const entries = (
  { items, ...paging }: KnowledgePage<{ readonly id: string; readonly name: string }>,
  bound: readonly string[],
): Page<KnowledgeLibraryEntry> =>
  withPageCount({
    ...paging,
    items: items.map(({ id, name }) => ({ id, name, bound: bound.includes(id) })),
  });

/**
 * Cuts one page out of a list that is already complete in memory. Pages count from 1, so page 3
 * with 20 entries is slice(40, 60). Behind the last page the items are empty, while the total
 * stays right.
 */
function pageOf<Item>(
  all: readonly Item[],
  asked: { readonly page?: string | number; readonly pageSize?: string | number },
): KnowledgePage<Item> {
  // A count of 0 becomes page 1 too. Otherwise the slice would start at a negative index.
  const page = parseCount(asked.page, "page") || 1;
  const pageSize = parsePageSize(asked.pageSize);
  return { items: all.slice((page - 1) * pageSize, page * pageSize), total: all.length, page, pageSize };
}

/** All that an employee has been given to know, as far as the caller may read it. */
function boundEntries(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  employeeId: string,
): (KnowledgeLibraryEntry & { readonly kind: KnowledgeKind })[] {
  const known = (kind: KnowledgeKind) => knowledgeOfEmployee(plane, caller, employeeId, kind);
  // Gives undefined for a library that is gone as well as for one that the caller may not read.
  // The steps below then drop the entry.
  const readable = (id: string) => {
    const library = libraries.find(plane, caller, id);
    return library && libraryRights(caller, library).read ? library : undefined;
  };
  // Links to what the caller can't read are left out of the answer but stay stored, so two members
  // can get different lists for the same employee. Folders are judged by their library. Documents
  // go through one query, with all linked ids handed over as a single JSON array.
  const found = {
    library: known("library").flatMap((id) => readable(id) ?? []),
    folder: known("folder")
      .flatMap((id) => folders.find(plane, caller, id) ?? [])
      .filter(({ libraryId }) => readable(libraryId)),
    document: documents
      .list(plane, caller, {
        filter: fragment`(${readableDocuments(plane, caller)})
          AND ${field("id")} IN (SELECT value FROM json_each(${JSON.stringify(known("document"))}))`,
      })
      .map(({ id, title, libraryId }) => ({ id, name: title, libraryId })),
  };
  // The kinds keep the order of KNOWLEDGE_KINDS, and names are sorted within each kind. The caller
  // cuts pages from this list, so the order has to be the same at every request.
  return KNOWLEDGE_KINDS.flatMap((kind) =>
    found[kind]
      .toSorted((one, other) => one.name.localeCompare(other.name))
      .map((entry) => ({
        kind,
        id: entry.id,
        name: entry.name,
        bound: true,
        ...("libraryId" in entry && { libraryId: entry.libraryId }),
      })),
  );
}

/**
 * Only the desktop's conversations have tools for the libraries, and employees that work there as an execution have none,
 * either. Else an employee would say that there is nothing.
 */
const OUT_OF_REACH =
  "You have been given documents of the company's knowledge libraries to know, but can't read them in this task. When your work needs something that you don't find and that may stand there, don't say that there is nothing: say that it can be looked up in the workbench, with a message that doesn't mention you. Else don't mention it.";

/** What digital employees have been given to know of the libraries. */
export const employeeLibraries = controlPlaneModule({
  name: "employee libraries",
  dependsOn: ["knowledge centre", "agents"],
  operations: employeeLibraryOperations,
  provides: [
    provide(workerRemovalObservers, (plane) => (scope, workerId, change) => {
      // Other changes to a worker leave its links as they are.
      if (change === "DELETED") forgetEmployee(plane, scope, workerId);
    }),
    provide(executionResources, (plane) => (execution, { id }) => {
      // One link of any kind is enough, and some() stops at the first kind that has one. The check
      // doesn't look at whether a member could read what is linked.
      const isGiven = (kind: KnowledgeKind) => knowledgeOfEmployee(plane, execution, id, kind).length > 0;
      return { instructions: KNOWLEDGE_KINDS.some(isGiven) ? OUT_OF_REACH : "" };
    }),
  ],
  handlers: (plane) => {
    const known = (caller: WorkspaceCaller, employeeId: string, kind: KnowledgeKind) =>
      knowledgeOfEmployee(plane, caller, employeeId, kind);
    // Called as the last step inside the transactions below, so that the audit record and the
    // event are written together with the links they tell of.
    const changed = (
      caller: WorkspaceCaller,
      { id, name }: { readonly id: string; readonly name: string },
    ) => {
      recordAudit(plane, caller, {
        action: "employee.knowledge-changed",
        targetType: "digital-employee",
        targetId: id,
        targetDisplayName: name,
      });
      // Pages show the links beside the employee's own sources.
      appendEvent(plane, caller, {
        aggregateType: "knowledge_source",
        aggregateId: id,
        aggregateVersion: 0,
        eventType: "EmployeeLibrariesChanged",
        payload: { workerId: id },
      });
    };

    return {
      // Has two kinds of answer. With the scope "bound" it lists the employee's links of all
      // kinds; otherwise it lists the libraries that listLibraries finds for the caller, each
      // marked as linked or not.
      digitalEmployeeLibraries(caller, _tenant, _workspace, id, { scope, query = "", page, pageSize }) {
        requireEmployee(plane, caller, id, "VIEW");
        if (scope === "bound") {
          // An empty search text is contained in every name, so it filters nothing out.
          const text = query.trim().toLowerCase();
          const found = boundEntries(plane, caller, id).filter(({ name }) =>
            name.toLowerCase().includes(text),
          );
          return withPageCount(pageOf(found, { page, pageSize }));
        }
        // listLibraries cuts the page itself, so page and pageSize are passed on, and left out
        // altogether when they weren't given.
        return entries(
          listLibraries(plane, caller, { query, ...(page && { page }), ...(pageSize && { pageSize }) }),
          known(caller, id, "library"),
        );
      },

      // The flag comes as text. Only "true" links the library; any other value removes the link.
      bindDigitalEmployeeLibrary(caller, _tenant, _workspace, id, libraryId, bound) {
        const employee = requireEmployee(plane, caller, id, "UPDATE");
        // Removing a link doesn't need the right to read the library. A link can thus be taken
        // away after the caller has lost that right, or after the library is gone.
        if (bound === "true") requireTeamLibrary(plane, caller, libraryId);
        plane.transaction(() => {
          setKnowledgeOfEmployee(plane, caller, id, "library", libraryId, bound === "true");
          changed(caller, employee);
        });
      },

      digitalEmployeeKnowledgeFolders(caller, _tenant, _workspace, id, libraryId, query) {
        requireEmployee(plane, caller, id, "VIEW");
        requireTeamLibrary(plane, caller, libraryId);
        // A missing or empty parent means the top level, where folders have null as their parent.
        const parentId = query.parentId ? query.parentId : null;
        // foldersOf sorts by place, and filtering keeps that order, so the pages follow the order
        // in which the folders are shown.
        const found = foldersOf(plane, caller, libraryId).filter((folder) => folder.parentId === parentId);
        return entries(pageOf(found, query), known(caller, id, "folder"));
      },

      async digitalEmployeeKnowledgeDocuments(caller, _tenant, _workspace, id, request) {
        requireEmployee(plane, caller, id, "VIEW");
        const { libraryId, folderId, query = "" } = request;
        // Without a library the request goes across libraries, and the filter below has to keep
        // out what an employee can't be given.
        if (libraryId) requireTeamLibrary(plane, caller, libraryId);
        const text = query.trim().toLowerCase();
        // A search looks into folders; without one, what is in them is listed there.
        const within = text === "" && libraryId && !folderId ? "none" : folderId;
        // The condition on the personal library matters when no libraryId was given, as then no
        // requireTeamLibrary has run. Without it the caller's own documents could be offered here,
        // and would be refused on linking.
        const filter = fragment`${filtersOf(plane, caller, { libraryId, folderId: within })}
          AND ${field("libraryId")} <> ${PERSONAL_LIBRARY} AND holds_words(${field("title")}, ${text})`;
        // Titles are sorted without regard to case and accents. Among equal titles the higher
        // position comes first, so that documents with one title don't change places between
        // pages.
        const order = fragment`without_accents(lower(${field("title")})), position DESC`;
        const found = await readDocuments(plane, caller, filter, order, request);
        const items = found.items.map(({ id: documentId, title: name }) => ({ id: documentId, name }));
        return entries({ ...found, items }, known(caller, id, "document"));
      },

      // Applies a whole selection at once: single documents, folders, libraries and, through
      // folderFiles, all documents that a filter finds except the excluded ones. All targets to be
      // added are checked before the first link is written.
      associateDigitalEmployeeKnowledgeDocuments(caller, _tenant, _workspace, id, request) {
        const employee = requireEmployee(plane, caller, id, "UPDATE");
        const { documentIds, folderIds, libraryIds, folderFiles } = request;
        // requireDocument settles whether the caller may reach the document. A personal one passes
        // that for its owner, so it needs this refusal of its own.
        const requireTeamDocument = (documentId: string) => {
          if (requireDocument(plane, caller, documentId).libraryId === PERSONAL_LIBRARY)
            throw new ApiError(404, "KNOWLEDGE_LIBRARY_NOT_FOUND");
        };
        // The checks run inside the transaction as well, so the links are written to the same
        // state that was checked.
        plane.transaction(() => {
          for (const libraryId of libraryIds) requireTeamLibrary(plane, caller, libraryId);
          for (const folderId of folderIds)
            requireTeamLibrary(plane, caller, folders.get(plane, caller, folderId).libraryId);
          documentIds.forEach(requireTeamDocument);
          // A copy, as the documents found by folder are added to it below and the request's own
          // list should stay as it came.
          const chosen = [...documentIds];
          if (folderFiles) {
            requireTeamLibrary(plane, caller, folderFiles.libraryId);
            const text = folderFiles.query.trim().toLowerCase();
            const found = documents.list(plane, caller, {
              filter: fragment`(${readableDocuments(plane, caller)}) AND (${filtersOf(plane, caller, folderFiles)})
                AND holds_words(${field("title")}, ${text})`,
            });
            if (found.length > MAX_SELECTED) throw new ApiError(422, "KNOWLEDGE_SELECTION_TOO_LARGE");
            // A document that was named singly and is found here too stands in the list twice. It
            // is then just set to known twice.
            chosen.push(
              ...found.map((document) => document.id).filter((each) => !folderFiles.excluded.includes(each)),
            );
          }
          // The lists of removals may be missing from a request, which counts as an empty list.
          const change = (kind: KnowledgeKind, ids: readonly string[] = [], isKnown: boolean) => {
            for (const target of ids) setKnowledgeOfEmployee(plane, caller, id, kind, target, isKnown);
          };
          // Removals come first, so an id that is both removed and added ends up linked. As with a
          // single library, they aren't checked against the right to read.
          change("document", request.removedDocumentIds, false);
          change("folder", request.removedFolderIds, false);
          change("library", request.removedLibraryIds, false);
          change("document", chosen, true);
          change("folder", folderIds, true);
          change("library", libraryIds, true);
          changed(caller, employee);
        });
      },
    };
  },
});
