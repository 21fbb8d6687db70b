import { knowledgeDocumentRoute } from "@corvane/client-sdk/knowledge/places.ts";
import { valueText } from "@corvane/client-sdk/orchestrations/typedValues.ts";
import { isFilledText, isUuid, valueAt } from "@corvane/client-sdk/validation/values.ts";
import { createTranslator } from "@corvane/localization/translator.ts";
import { isMessageKey } from "@corvane/localization";
import {
  addFileToLibrary,
  filtersOf,
  requireLibrary,
  retrieveEvidence,
} from "../../../knowledge/services.ts";
import { ApiError } from "../../../module.ts";
import { NodeFailure, type CallComponent, type NodeContext, type NodeResult } from "../component.ts";
import { fileIdsIn, incomingFileIds, readableFiles } from "./files.ts";

const DEFAULT_RESULTS = 5;

const folderIn = (value: unknown): string | undefined => {
  const folderId = valueAt(value, "folderId");
  return isUuid(folderId) ? folderId : undefined;
};

/** What the run's starter may read of the library now. */
async function retrieve(context: NodeContext, libraryId: string): Promise<NodeResult> {
  const { plane, config } = context;
  const reader = context.caller();
  const folderId = folderIn(config["filters"]);
  const filter = filtersOf(plane, reader, { libraryId, folderId });
  const paging = { page: 1, pageSize: Number(config["topK"]) || DEFAULT_RESULTS };
  const { items } = await retrieveEvidence(plane, reader, valueText(config["query"]), paging, filter);
  const threshold = Number(config["threshold"]) || 0;
  const out = items
    .filter(({ score }) => score >= threshold)
    .map(({ reference, documentId, title, libraryName, headingPath, content, startMs, score }) => ({
      content,
      title,
      score,
      source: {
        reference,
        documentId,
        libraryName,
        headingPath,
        ...(startMs !== undefined && { startMs }),
        route: knowledgeDocumentRoute(documentId, { passage: Number(reference.split(".").at(-1)) }),
      },
    }));
  return { outputs: { out } };
}

function refusal({ run }: NodeContext, code: string): string {
  const key = `knowledgeCenter.${code}`;
  return isMessageKey(key, run.locale) ? createTranslator(run.locale)(key) : code;
}

async function write(context: NodeContext, libraryId: string): Promise<NodeResult> {
  const { plane, config } = context;
  const named = fileIdsIn(config["sourceFileIds"]);
  const files = readableFiles(context, named.length > 0 ? named : incomingFileIds(context));
  if (files.length === 0) throw new NodeFailure("ORCHESTRATION_FILE_MISSING");
  const folderId = folderIn(config["metadata"]) ?? null;
  const out: object[] = [];
  for (const file of files) {
    try {
      const { documentId } = await addFileToLibrary(plane, context.caller(), file, { libraryId, folderId });
      out.push({ documentId, title: file.fileName, route: knowledgeDocumentRoute(documentId) });
    } catch (failure) {
      if (!(failure instanceof ApiError)) throw failure;
      const details = `${file.fileName}: ${refusal(context, failure.message)}`;
      throw new NodeFailure("ORCHESTRATION_KNOWLEDGE_NOT_ADDED", details);
    }
  }
  return { outputs: { out } };
}

const isWrite = ({ config }: Pick<NodeContext, "config">) => config["operation"] === "WRITE";

export const knowledge: CallComponent = {
  kind: "call",
  acts: isWrite,
  async run(context) {
    const { knowledgeBaseId } = context.config;
    const libraryId = isFilledText(knowledgeBaseId) ? knowledgeBaseId : "";
    try {
      requireLibrary(context.plane, context.caller(), libraryId);
    } catch (failure) {
      if (!(failure instanceof ApiError)) throw failure;
      throw new NodeFailure("ORCHESTRATION_KNOWLEDGE_UNAVAILABLE");
    }
    return isWrite(context) ? write(context, libraryId) : retrieve(context, libraryId);
  },
};
