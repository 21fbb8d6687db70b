import { visibleFileName } from "../files/attachmentNames.ts";
import { createTranslator, isMessageKey, type Locale, type Translate } from "@corvane/localization";
import { connectorCallTitle } from "../connectors/connectorName.ts";
import { firstTextField, readJsonRecord } from "../text/embeddedJson.ts";
import { isFilledText } from "../validation/values.ts";
import { fileSourceLabel } from "./fileSource.ts";
import {
  readableConnection,
  readToolProtocol,
  toolCallName,
  toolDisplayKind,
  type ToolCallHeader,
} from "./names.ts";
import { fileUrlPath } from "./paths.ts";
import { shellCommandDisplay, shellCommandText } from "./shellCommands.ts";

/** The copy of a delegated run's image has a fingerprint before its name. */
const MIRRORED_PREVIEW = /(?:^|\/)\.corvane-agentic\/delegated-previews\/[^/]+\/[\da-f]{12}-([^/]+)$/;

export function resourceDisplayName(given: string, t: Translate): string {
  const path = given.trim().replace(/(?<![\\/])[\\/]+$/, "");
  if (path === ".") return t("desktop.workbench.transcript.toolResult.projectRoot");
  if (/(?:^|[\\/])\.corvane-agentic[\\/]attachments[\\/][\da-f-]{36}$/i.test(path)) {
    return t("desktop.workbench.transcript.toolResult.currentTaskAttachments");
  }
  return visibleFileName(MIRRORED_PREVIEW.exec(path)?.[1] ?? path.split(/[\\/]/).findLast(Boolean) ?? given);
}

/** Models copy the addresses of attached files, in which letters and blanks are encoded. */
export function toolCallTargetPath({ input }: ToolCallHeader): string | undefined {
  const given = firstTextField(readJsonRecord(input), "path", "file_path", "filePath", "file");
  return given && (fileUrlPath(given) ?? given);
}

const NAMED_ACTIONS = [
  "agent_run",
  "analysis",
  "attachment_upload",
  "context_compaction",
  "finish",
  "model_reconnect",
  "offer_to_remember",
  "request_user_input",
  "run_script",
  "search_history",
  "skill_list",
  "skill_read",
  "squad_dispatch",
  "team_dispatch",
  "update_plan",
  "workbench_ui",
] as const;

/** For calls whose input is kept from the reader, or names nothing. */
const PLAIN_ACTIONS = [
  "delete_file",
  "edit_file",
  "knowledge_read",
  "knowledge_search",
  "read_file",
  "run_command",
  "search_files",
  "write_file",
] as const;

const WRITING_TOOLS = new Set([
  "copy_file",
  "export_pdf",
  "generate_image",
  "generate_video",
  "write_document",
  "write_file",
]);

/** Titles are worded in the language of the turn; these follow the screen's. */
function specificLabel(call: ToolCallHeader, t: Translate): string | undefined {
  const name = toolCallName(call);
  // A call that was refused for its input has only a title.
  const named = NAMED_ACTIONS.find((each) => each === (name ?? call.title.trim()));
  if (named) return t(`desktop.workbench.transcript.action.${named}`);
  const path = toolCallTargetPath(call);
  if (name === "list_files")
    return t("desktop.workbench.transcript.action.list", { name: resourceDisplayName(path ?? ".", t) });
  const kind = toolDisplayKind(call);
  if (kind === "web") return webActivityCallLabel(call, t);
  if (kind === "execute") {
    const command = shellCommandDisplay(shellCommandText(call));
    return command ? t("desktop.workbench.transcript.action.execute", { command }) : undefined;
  }
  if (kind === "search") {
    const query = firstTextField(readJsonRecord(call.input), "query", "pattern");
    return query && t("desktop.workbench.transcript.action.search", { query });
  }
  if (!path || (kind !== "read" && kind !== "edit" && kind !== "delete" && kind !== "move")) return undefined;
  return t(`desktop.workbench.transcript.action.${WRITING_TOOLS.has(name ?? "") ? "write" : kind}`, {
    name: resourceDisplayName(path, t),
  });
}

/** A title counts when it says more than the tool's name. */
function titleLabel({ title }: ToolCallHeader, protocolName: string | undefined): string | undefined {
  const bare = title
    .trim()
    .replace(/^(?:执行|execute|run)\s+/i, "")
    .toLowerCase();
  return bare && bare !== protocolName && !(protocolName && bare.endsWith(`.${protocolName}`))
    ? title.trim()
    : undefined;
}

/** Managed connectors word their own operations, so their name is enough. */
const KNOWN_CONNECTORS = new Set(["12306", "feishu", "kelt", "lark", "wecom", "zsxq"]);

export function toolActionLabel(call: ToolCallHeader, t: Translate): string {
  const { protocolName, connectionName: name, operationName: operation } = readToolProtocol(call);
  const label = specificLabel(call, t) ?? titleLabel(call, protocolName);
  if (label) return name ? connectorCallTitle(label, t) : label;
  const source = fileSourceLabel(readJsonRecord(call.input) ?? {});
  const withSource = (text: string) => (source === undefined ? text : `${text} · ${visibleFileName(source)}`);
  if (name && operation) {
    const connector = readableConnection(name);
    return withSource(
      connector === undefined || KNOWN_CONNECTORS.has(name)
        ? t("desktop.workbench.transcript.action.connector", { name: connector ?? operation })
        : t("desktop.workbench.transcript.action.connectorOperation", { name: connector, operation }),
    );
  }
  const plain = PLAIN_ACTIONS.find((each) => each === protocolName);
  if (plain) return withSource(t(`desktop.workbench.transcript.action.plain.${plain}`));
  return protocolName
    ? withSource(t("desktop.workbench.transcript.action.namedTool", { name: protocolName }))
    : t("desktop.workbench.transcript.action.unknownName");
}

export function webActivityLabel(
  { kind, subject }: { readonly kind: string; readonly subject: string },
  t: Translate = createTranslator("zh-CN"),
): string | undefined {
  if (kind === "WEB_SEARCH") return t("work.execution.tool.webSearch", { query: subject });
  if (kind === "WEB_FIND") return t("work.execution.tool.webFind", { query: subject });
  if (kind === "WEB_OPEN") return t("work.execution.tool.webOpen", { target: subject });
  return kind === "WEB_BROWSE" ? t("work.execution.tool.webBrowse") : undefined;
}

export function webActivityCallLabel(call: ToolCallHeader, t: Translate): string {
  const input = readJsonRecord(call.input);
  const query = firstTextField(input, "query", "pattern");
  if (query) return t("desktop.workbench.webActivity.search", { query });
  const targets = [input?.["url"], input?.["urls"], input?.["targets"]].flat().filter(isFilledText);
  if (targets.length > 0) return targets.join(" · ");
  const provider = firstTextField(input, "provider");
  return provider
    ? t("desktop.workbench.webActivity.provider", { provider })
    : t("desktop.workbench.webActivity.unspecified");
}

export function webActivitySummary(statuses: readonly string[], t: Translate): string {
  const count = statuses.length;
  if (statuses.every((status) => status === "completed"))
    return t("desktop.workbench.activityComplete", { count });
  const part = (name: "running" | "pending" | "incomplete", ...counted: string[]) => {
    const { length } = statuses.filter((status) => counted.includes(status));
    return length > 0 ? [t(`desktop.workbench.webActivity.${name}`, { count: length })] : [];
  };
  return [
    t("desktop.workbench.webActivity.total", { count }),
    ...part("running", "in_progress"),
    ...part("pending", "pending"),
    ...part("incomplete", "failed", "stopped"),
  ].join(" · ");
}

export function formatAnalysisDuration(locale: Locale, elapsedSeconds: number, t: Translate): string {
  const total = Math.max(0, Math.floor(elapsedSeconds) || 0);
  const format = (value: number) => Math.floor(value).toLocaleString(locale);
  const parts = {
    hours: format(total / 3600),
    minutes: format((total / 60) % 60),
    seconds: format(total % 60),
  };
  const unit = total >= 3600 ? "Hours" : total >= 60 ? "Minutes" : "Seconds";
  return t(`desktop.workbench.transcript.analysis.duration${unit}`, parts);
}

export interface ArtifactEditTarget {
  readonly viewport?: unknown;
  readonly sheetName?: string;
  readonly rangeAddress?: string;
  readonly elementType?: string;
  readonly page?: number;
  readonly bounds?: unknown;
}

export function artifactEditTargetLabel(target: ArtifactEditTarget, locale: Locale, t: Translate): string {
  const page = target.page?.toLocaleString(locale);
  if (target.viewport) return t("desktop.workbench.artifactEdits.visibleRegion");
  if (target.sheetName) return `${target.sheetName} · ${target.rangeAddress ?? ""}`;
  if (target.elementType) {
    const key = `desktop.workbench.artifactEdits.type.${target.elementType}`;
    const type = isMessageKey(key, locale)
      ? t(key as "desktop.workbench.artifactEdits.type.other")
      : t("desktop.workbench.artifactEdits.type.other");
    return page ? `${t("desktop.workbench.artifactEdits.page", { page })} · ${type}` : type;
  }
  if (page) return t(`desktop.workbench.artifactEdits.${target.bounds ? "pageRegion" : "page"}`, { page });
  return t(`desktop.workbench.artifactEdits.${target.bounds ? "imageRegion" : "wholeFile"}`);
}
