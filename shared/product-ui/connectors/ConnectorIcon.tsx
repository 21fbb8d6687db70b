/*
 * Draws the small square that stands for a connector. The catalog id decides between a glyph on a
 * neutral background and the first character of the name on a tint. The tint is computed from the
 * connector's id, so it needs no storage and stays the same from one render to the next.
 */
import BookOpen from "lucide-react/icons/book-open";
import Building2 from "lucide-react/icons/building-2";
import ClipboardList from "lucide-react/icons/clipboard-list";
import Database from "lucide-react/icons/database";
import FileSpreadsheet from "lucide-react/icons/file-spreadsheet";
import FileText from "lucide-react/icons/file-text";
import Files from "lucide-react/icons/files";
import FolderOpen from "lucide-react/icons/folder-open";
import GitBranch from "lucide-react/icons/git-branch";
import Hotel from "lucide-react/icons/hotel";
import Mail from "lucide-react/icons/mail";
import MessagesSquare from "lucide-react/icons/messages-square";
import NotebookText from "lucide-react/icons/notebook-text";
import Orbit from "lucide-react/icons/orbit";
import Plug from "lucide-react/icons/plug";
import Presentation from "lucide-react/icons/presentation";
import Table from "lucide-react/icons/table";
import TrainFront from "lucide-react/icons/train-front";
import Video from "lucide-react/icons/video";
import { cn } from "../components/cn.ts";
import { decorativeIcon, type Icon } from "../components/icon.tsx";

/**
 * Keyed by catalog id, and several ids may share a glyph. An entry missing here still gets the
 * plug, so a new catalog entry works without a change to this map.
 */
const GLYPHS = new Map<string, Icon>([
  ["12306-mcp", TrainFront],
  ["csv-mcp-server", Table],
  ["ctrip-mcp", Hotel],
  ["email-mcp-server", Mail],
  ["excel-mcp-server", FileSpreadsheet],
  ["feishu-cli", MessagesSquare],
  ["feishu-mcp", MessagesSquare],
  ["filesystem-mcp-server", FolderOpen],
  ["gitlab-mcp-server", GitBranch],
  ["ima-mcp-server", NotebookText],
  ["mcp-server-markdown-docs", BookOpen],
  ["mcp-server-office-parser", Files],
  ["mcp-server-sql-lite", Database],
  ["notion-mcp-server", NotebookText],
  ["pdf-mcp-server", FileText],
  ["powerpoint-mcp-server", Presentation],
  ["qcc-company", Building2],
  ["tencent-docs-mcp", FileText],
  ["tencent-meeting-mcp", Video],
  ["tencent-survey", ClipboardList],
  ["tencent-survey-mcp", ClipboardList],
  ["tianyancha", Building2],
  ["tianyancha-mcp", Building2],
  ["wecom-bot-mcp", MessagesSquare],
  ["wecom-mcp", MessagesSquare],
  ["wps-mcp", Files],
  ["zsxq-cli", Orbit],
  ["zsxq-mcp", Orbit],
]);

/**
 * The order and the number of tints both enter into tintOf, so changing either recolours existing
 * connectors.
 */
const TINTS = [
  "bg-accent-soft text-accent-ink",
  "bg-success-soft text-success-ink",
  "bg-warning-soft text-warning-ink",
];

/**
 * Adds up the character codes and takes the remainder: "ab" is 97 + 98 = 195, and 195 % 3 = 0
 * gives the first tint, while "ad" is 197 and gives the third. An empty id sums to 0 and gets the
 * first.
 */
const tintOf = (id: string) =>
  TINTS[Array.from(id).reduce((sum, mark) => sum + mark.charCodeAt(0), 0) % TINTS.length];

interface ConnectorIconProps {
  /**
   * Matters only without a catalogId, as the source of the tint.
   */
  readonly id: string;
  readonly name: string;
  readonly catalogId?: string | undefined;
  readonly className?: string;
}

/** A catalog entry's glyph; a custom connector gets its initial on a tint of its own. */
export function ConnectorIcon({ id, name, catalogId, className }: ConnectorIconProps) {
  // Undefined means a custom connector, which is why the plug is the fallback only inside the
  // other branch. The initial is taken with Array.from, so a character made of a surrogate pair
  // isn't cut in half. The square is hidden from assistive technology, so the name has to appear
  // as text beside it.
  const glyph = catalogId === undefined ? undefined : (GLYPHS.get(catalogId) ?? Plug);
  return (
    <span
      aria-hidden="true"
      className={cn(
        "grid size-7 shrink-0 place-items-center rounded-md text-sm font-semibold uppercase",
        glyph ? "bg-fill text-muted" : tintOf(id),
        className,
      )}
    >
      {glyph ? decorativeIcon(glyph, "size-3/5") : Array.from(name)[0]}
    </span>
  );
}
