/*
 * Shows one knowledge source in a sheet with three tabs: its passages, its graph and its file. The
 * passage tab loads the source's whole passage list, then searches and pages through it in memory.
 * Each passage can be edited in place or deleted when the sheet is editable, and both writes carry
 * a version of the passage. Only the selected tab is mounted, so leaving the passages drops the
 * search text and any edit still open.
 */
import { visibleFileName } from "@corvane/client-sdk/files/attachmentNames.ts";
import type { KnowledgeSource } from "@corvane/client-sdk/agents/knowledge.ts";
import type { AgentKnowledgeChunk } from "@corvane/client-sdk/agents/knowledgeChunks.ts";
import Pencil from "lucide-react/icons/pencil";
import Trash from "lucide-react/icons/trash";
import { useDeferredValue, useMemo, useState } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { IconButton } from "../../components/buttons/IconButton.tsx";
import { AsyncView } from "../../components/feedback/AsyncView.tsx";
import { EmptyState } from "../../components/feedback/EmptyState.tsx";
import { FieldMessage } from "../../components/forms/Field.tsx";
import { FormError } from "../../components/forms/FormError.tsx";
import { Textarea } from "../../components/forms/Input.tsx";
import { SearchField } from "../../components/forms/SearchField.tsx";
import { PageBody, Toolbar } from "../../components/layout/Page.tsx";
import { Tabs } from "../../components/layout/Tabs.tsx";
import { NumberedPagination } from "../../components/lists/NumberedPagination.tsx";
import { Sheet } from "../../components/overlays/Sheet.tsx";
import { useConfirmDeletion } from "../../components/overlays/useConfirm.tsx";
import { useQuery } from "../../data/useQuery.ts";
import { useSharedEdit } from "../../data/useSharedEdit.ts";
import { useWriteForm } from "../../data/useWriteForm.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { usePagedView } from "../../memberships/PagedTable.tsx";
import { AGENTS, useAgentsScreen } from "../context.ts";
import { KNOWLEDGE_ERRORS } from "../errors.ts";
import { agentsWrite, useWrite } from "../writes.ts";
import { GraphView } from "./GraphView.tsx";
import { Passage } from "./Passage.tsx";

const CHUNKS_PER_PAGE = 20;

interface SourceProps {
  readonly source: KnowledgeSource;
  readonly editable: boolean;
}

/**
 * Stands in for a passage's text while it is being edited. The draft starts from the chunk's
 * content when the editor mounts and is not reset by later renders, so a reload of the list does
 * not overwrite what has been typed.
 */
function ChunkEditor({
  chunk,
  onClose,
}: {
  readonly chunk: AgentKnowledgeChunk;
  readonly onClose: () => void;
}) {
  const t = useTranslate();
  const { api } = useAgentsScreen();
  const [content, setContent] = useState(chunk.content);
  // Pairs the draft with the chunk it came from. The save below uses the fields and version handed
  // to its callback, not the chunk's own, so keep taking both from there.
  const write = useSharedEdit(
    chunk,
    { content },
    {
      fieldsOf: (shown) => ({ content: shown.content }),
      reloads: agentsWrite.invalidates,
      labels: { content: t("agents.knowledge.chunks") },
    },
  );
  const form = useWriteForm(
    () =>
      write((fields, { version }) =>
        api.updateKnowledgeChunk(chunk.sourceId, chunk.id, version, fields.content),
      ),
    {
      ...agentsWrite,
      successMessage: t("agents.knowledge.notice.chunkUpdated"),
      errors: KNOWLEDGE_ERRORS,
      onClose,
    },
  );
  // Array.from splits by code point, so an emoji such as "😀" counts as 1 where the string's own
  // length would say 2. Space at the ends is left out: " a😀 " counts as 2, and a draft of spaces
  // alone counts as 0, which disables saving.
  const { length } = Array.from(content.trim());
  // The limit itself is still allowed: with a maximum of 500, a draft of 500 can be saved and one
  // of 501 cannot.
  const isTooLong = length > chunk.maximumCharacters;
  return (
    <div className="grid gap-2">
      <Textarea
        autoFocus
        autoGrow
        aria-label={t("agents.knowledge.editChunk")}
        aria-invalid={isTooLong}
        className="max-h-120 min-h-24"
        readOnly={form.busy}
        value={content}
        onValueChange={setContent}
      />
      <FormError text={form.error} />
      <div className="flex items-center gap-2">
        <FieldMessage invalid={isTooLong} className="mr-auto tabular-nums">
          {length} / {chunk.maximumCharacters}
        </FieldMessage>
        <Button size="compact" disabled={form.busy} onClick={onClose}>
          {t("common.cancel")}
        </Button>
        <Button
          size="compact"
          tone="primary"
          busy={form.busy}
          disabled={length === 0 || isTooLong}
          onClick={() => form.onSubmit()}
        >
          {t("common.save")}
        </Button>
      </div>
    </div>
  );
}

/**
 * The number is the passage's place in the whole source, counted from 1, and not its place among
 * the search results. It appears in the label and in the question asked before deleting.
 */
function Chunk({
  chunk,
  number,
  editable,
}: {
  readonly chunk: AgentKnowledgeChunk;
  readonly number: number;
  readonly editable: boolean;
}) {
  const t = useTranslate();
  const confirmDeletion = useConfirmDeletion();
  const { api } = useAgentsScreen();
  const [isEditing, setEditing] = useState(false);
  // Sends the version of the chunk as last rendered, so the request names the state that the user
  // was looking at.
  const remove = useWrite(() => api.deleteKnowledgeChunk(chunk.sourceId, chunk.id, chunk.version), {
    errors: KNOWLEDGE_ERRORS,
    successMessage: t("agents.knowledge.notice.chunkDeleted"),
  });
  // Nothing is deleted unless the confirmation resolves to a truthy value.
  async function askToRemove() {
    const title = t("agents.knowledge.deleteChunkTitle", { number });
    if (await confirmDeletion(title)) remove.mutate();
  }
  // Evaluates to false when the source is not editable or the editor is open, and React renders
  // false as nothing. Hiding the buttons during an edit also keeps delete out of reach of an open
  // draft.
  const controls = editable && !isEditing && (
    <span className="-mr-2 flex shrink-0">
      <IconButton
        size="compact"
        icon={Pencil}
        label={t("agents.knowledge.editChunk")}
        onClick={() => setEditing(true)}
      />
      <IconButton
        size="compact"
        icon={Trash}
        label={t("common.delete")}
        busy={remove.isPending}
        onClick={() => void askToRemove()}
      />
    </span>
  );
  // The undefined matters: Passage falls back to its text with ??, which false would not trigger.
  // Writing isEditing && … here would leave the passage blank whenever it is not being edited.
  return (
    <Passage label={`#${number}`} passage={chunk} end={controls}>
      {isEditing ? <ChunkEditor chunk={chunk} onClose={() => setEditing(false)} /> : undefined}
    </Passage>
  );
}

function ChunkList({ source, editable }: SourceProps) {
  const t = useTranslate();
  const { api, onChanges } = useAgentsScreen();
  const [view, setView] = usePagedView({ query: "" });
  const chunks = useQuery({
    key: [AGENTS, "chunks", source.id],
    load: () => api.listKnowledgeChunks(source.id),
    invalidateOn: [onChanges(["knowledge_source"], source.employeeId)],
  });
  // A large source has thousands of passages, and typing must not wait for the search through them.
  const query = useDeferredValue(view.query).trim().toLowerCase();
  // Lowercases headings and content once per load instead of on each keystroke. The entries line
  // up with chunks.data by index, which the filter below depends on. The newline keeps the end of
  // one heading and the start of the next from forming a match together.
  const texts = useMemo(
    () =>
      (chunks.data ?? []).map(({ content, headingPath }) =>
        [...headingPath, content].join("\n").toLowerCase(),
      ),
    [chunks.data],
  );
  // Pairs each chunk with its original index before filtering, so a lone match at index 6 is still
  // shown as #7. An empty query keeps all chunks, since every string includes the empty one.
  const matches = useMemo(
    () => [...(chunks.data ?? []).entries()].filter(([index]) => texts[index]?.includes(query)),
    [chunks.data, texts, query],
  );
  // Pulls the page back when a search or a deletion shortens the list: on page 3 of 45 matches,
  // narrowing to 12 gives Math.min(3, 1), so page 1. With no matches the page is 0, but the empty
  // state is shown then. The body below is keyed by this number, so a new page mounts it afresh.
  const page = Math.min(view.page, Math.ceil(matches.length / CHUNKS_PER_PAGE));
  return (
    <>
      <Toolbar>
        <SearchField
          what={t("agents.knowledge.chunks")}
          value={view.query}
          onValueChange={(text) => setView({ query: text })}
        />
      </Toolbar>
      <PageBody key={page} className="gap-3">
        <AsyncView
          query={chunks}
          errors={KNOWLEDGE_ERRORS}
          isEmpty={() => matches.length === 0}
          empty={<EmptyState title={t(query ? "common.noResults" : "agents.knowledge.noChunks")} />}
        >
          {() =>
            matches
              .slice((page - 1) * CHUNKS_PER_PAGE, page * CHUNKS_PER_PAGE)
              .map(([index, chunk]) => (
                <Chunk key={chunk.id} chunk={chunk} number={index + 1} editable={editable} />
              ))
          }
        </AsyncView>
        {matches.length > CHUNKS_PER_PAGE && (
          <NumberedPagination
            page={page}
            pageSize={CHUNKS_PER_PAGE}
            pageSizes={[]}
            total={matches.length}
            onChange={setView}
          />
        )}
      </PageBody>
    </>
  );
}

export function SourceSheet({ onClose, ...props }: SourceProps & { readonly onClose: () => void }) {
  const t = useTranslate();
  const { renderSourceFile } = useAgentsScreen();
  // Only source is taken out here; props stays whole so that it can be spread into the two tabs
  // that also need editable.
  const { source } = props;
  const [tab, setTab] = useState<"chunks" | "graph" | "file">("chunks");
  return (
    <Sheet
      isForm
      size="wide"
      title={visibleFileName(source.displayName)}
      bodyClassName="flex flex-col p-0 last-of-type:pb-0"
      onClose={onClose}
    >
      <Tabs
        aria-label={source.displayName}
        value={tab}
        onValueChange={setTab}
        tabs={[
          { value: "chunks", label: t("agents.knowledge.chunks"), count: source.chunkCount },
          { value: "graph", label: t("agents.knowledge.graph.title") },
          { value: "file", label: t("agents.knowledge.original") },
        ]}
      >
        {tab === "chunks" && <ChunkList {...props} />}
        {tab === "graph" && <GraphView {...props} />}
        {tab === "file" && renderSourceFile(source)}
      </Tabs>
    </Sheet>
  );
}
