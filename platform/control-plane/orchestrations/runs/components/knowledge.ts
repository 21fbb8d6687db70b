import { knowledgeDocumentRoute } from "@corvane/client-sdk/knowledge/places.ts";
import { isFilledText, isUuid, valueAt } from "@corvane/client-sdk/validation/values.ts";
import { createTranslator } from "@corvane/localization/translator.ts";
import { isMessageKey } from "@corvane/localization";
import {
  addFileToLibrary,
  filtersOf,
  isOpenTo,
  knownTo,
  markParts,
  requireLibrary,
  retrieveEvidence,
} from "../../../knowledge/services.ts";
import { ApiError } from "../../../module.ts";
import { fragment } from "../../../storage/fragments.ts";
import {
  NodeFailure,
  readersOf,
  type CallComponent,
  type NodeContext,
  type NodeResult,
} from "../component.ts";
import { chosenFileIds, readableFiles } from "./files.ts";

const DEFAULT_RESULTS = 5;
/** A search ranks no more. */
const MAX_FOUND = 100;

const folderIn = (value: unknown): string | undefined => {
  const folderId = valueAt(value, "folderId");
  return isUuid(folderId) ? folderId : undefined;
};

/** What the run's starter may read of the library now, as may all others who read the result. */
async function retrieve(context: NodeContext, libraryId: string): Promise<NodeResult> {
  const { plane, config } = context;
  const reader = context.caller();
  const folderId = folderIn(config["filters"]);
  const wanted = filtersOf(plane, reader, { libraryId, folderId });
  const filter = fragment`${wanted} AND ${knownTo(plane, reader, "", readersOf(context))}`;
  const paging = { page: 1, pageSize: MAX_FOUND };
  const { items } = await retrieveEvidence(
    plane,
    reader,
    context.textFor("models", config["query"]),
    paging,
    filter,
  );
  const threshold = Number(config["threshold"]) || 0;
  const fits = ({ score }: (typeof items)[number]) => score >= threshold;
  const total = items.filter(fits).length;
  const given = items.slice(0, Number(config["topK"]) || DEFAULT_RESULTS).filter(fits);
  const out = markParts(plane, reader, given).map(
    ({ content, title, score, revision, isPart, startMs, ...source }) => ({
      content,
      title,
      score,
      source: {
        ...source,
        // Else the first of a list's steps would pass for all of them.
        ...(isPart && { isOnlyPartOfSection: true }),
        ...(startMs !== undefined && { startMs }),
        route: knowledgeDocumentRoute(source.documentId, {
          passage: { ordinal: Number(source.reference.split(".").at(-1)), revision },
        }),
      },
    }),
  );
  return { outputs: { out, ...(total > out.length && { total }) }, omissions: [] };
}

function refusal({ run }: NodeContext, code: string): string {
  const key = `knowledgeCenter.${code}`;
  return isMessageKey(key, run.locale) ? createTranslator(run.locale)(key) : code;
}

async function write(context: NodeContext, libraryId: string): Promise<NodeResult> {
  const { plane, config } = context;
  const files = readableFiles(context, chosenFileIds(context, "sourceFileIds"));
  if (files.length === 0) throw new NodeFailure("ORCHESTRATION_FILE_MISSING");
  const folderId = folderIn(config["metadata"]) ?? null;
  const out: object[] = [];
  let hasDrafts = false;
  for (const file of files) {
    try {
      const target = { libraryId, folderId };
      const { documentId, reviewerRequired } = await addFileToLibrary(plane, context.caller(), file, target);
      hasDrafts ||= reviewerRequired;
      out.push({ documentId, title: file.fileName, route: knowledgeDocumentRoute(documentId) });
    } catch (failure) {
      if (!(failure instanceof ApiError)) throw failure;
      const details = `${file.fileName}: ${refusal(context, failure.message)}`;
      throw new NodeFailure("ORCHESTRATION_KNOWLEDGE_NOT_ADDED", details);
    }
  }
  return { outputs: { out }, omissions: hasDrafts ? [{ reason: "DRAFT_KEPT" }] : [] };
}

const isWrite = ({ config }: Pick<NodeContext, "config">) => config["operation"] === "WRITE";

function libraryOf({ plane, caller }: NodeContext, id: string) {
  try {
    return requireLibrary(plane, caller(), id);
  } catch (failure) {
    if (!(failure instanceof ApiError)) throw failure;
    throw new NodeFailure("ORCHESTRATION_KNOWLEDGE_UNAVAILABLE");
  }
}

export const knowledge: CallComponent = {
  kind: "call",
  readableFields: { query: "models" },
  acts: isWrite,
  async run(context) {
    const { knowledgeBaseId } = context.config;
    const libraryId = isFilledText(knowledgeBaseId) ? knowledgeBaseId : "";
    const library = libraryOf(context, libraryId);
    if (isWrite(context)) return write(context, libraryId);
    // To find nothing there would look like an answer.
    if (!isOpenTo(readersOf(context), library)) throw new NodeFailure("ORCHESTRATION_KNOWLEDGE_NOT_OPEN");
    return retrieve(context, libraryId);
  },
};
