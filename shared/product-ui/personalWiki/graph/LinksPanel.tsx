/*
 * Shows two lists for one note, drawn from the link graph around it. The graph hook delivers nodes
 * and edges; the panel splits the edges by the end that touches the note, turns the ids at the
 * other end into nodes and hands each list to the same small component. A click passes the chosen
 * note's path to the caller, which does the opening.
 */
import { LoadingState } from "../../components/feedback/AsyncView.tsx";
import { useFormat, useTranslate } from "../../i18n/useTranslate.ts";
import type { OpenWiki } from "../context.ts";
import { wikiFolderText } from "../entries.ts";
import type { PersonalWikiGraphNode } from "../types.ts";
import { useWikiGraph } from "./useWikiGraph.ts";

interface LinksPanelProps {
  readonly wiki: OpenWiki;
  readonly path: string;
  /** Until every note has been read, an absent link may only be unknown. */
  readonly isIncomplete: boolean;
  readonly onOpen: (path: string) => void;
}

interface LinkListProps {
  readonly title: string;
  readonly empty: string;
  readonly nodes: readonly PersonalWikiGraphNode[];
  readonly onOpen: (path: string) => void;
}

/**
 * The heading counts the nodes it is given, so duplicates have to be gone before they arrive here;
 * the path is also the key of each row.
 */
function LinkList({ title, empty, nodes, onOpen }: LinkListProps) {
  const format = useFormat();
  return (
    <section>
      <h3 className="flex gap-2 px-2 pb-1 text-sm text-muted">
        {title}
        <span className="tabular-nums">{format.number(nodes.length)}</span>
      </h3>
      {nodes.length === 0 && <p className="px-2 text-sm text-muted">{empty}</p>}
      <ul>
        {nodes.map(({ path, label }) => (
          <li key={path}>
            <button
              type="button"
              title={path}
              className="block w-full rounded-md px-2 py-1 text-left hover:bg-fill"
              onClick={() => onOpen(path)}
            >
              <span className="block truncate">{label}</span>
              <span className="block truncate text-sm text-muted empty:hidden">{wikiFolderText(path)}</span>
            </button>
          </li>
        ))}
      </ul>
    </section>
  );
}

/** Which notes link here, and where this one leads. */
export function LinksPanel({ wiki, path, isIncomplete, onOpen }: LinksPanelProps) {
  const t = useTranslate();
  const { compare } = useFormat();
  const { data } = useWikiGraph(wiki, path, true);
  // There is no data until the first graph has arrived; an empty graph is data and leads to two
  // empty lists instead.
  if (!data) return <LoadingState />;
  const nodes = new Map(data.graphNodes.map((node) => [node.id, node]));
  // Several edges may join the same two notes, so ids are made unique first. An id without a node
  // in this graph drops out, as flatMap flattens the empty array. For ids b, a, b with only a and
  // b known, two rows remain, ordered by label.
  const sorted = (ids: readonly string[]) =>
    [...new Set(ids)]
      .flatMap((id) => nodes.get(id) ?? [])
      .toSorted((one, other) => compare(one.label, other.label));
  // Edges name nodes by id, and a note's id is compared with its path here. A note that links to
  // itself appears in both lists.
  const incoming = data.graphEdges.filter(({ targetNodeId }) => targetNodeId === path);
  const outgoing = data.graphEdges.filter(({ sourceNodeId }) => sourceNodeId === path);
  return (
    <div className="flex min-h-0 grow flex-col gap-5 overflow-y-auto px-2 py-3">
      <LinkList
        title={t("personalWiki.backlinks")}
        empty={t(isIncomplete ? "personalWiki.linksPending" : "personalWiki.noBacklinks")}
        nodes={sorted(incoming.map(({ sourceNodeId }) => sourceNodeId))}
        onOpen={onOpen}
      />
      <LinkList
        title={t("personalWiki.outgoingLinks")}
        empty={t(isIncomplete ? "personalWiki.linksPending" : "personalWiki.noOutgoingLinks")}
        nodes={sorted(outgoing.map(({ targetNodeId }) => targetNodeId))}
        onOpen={onOpen}
      />
    </div>
  );
}
