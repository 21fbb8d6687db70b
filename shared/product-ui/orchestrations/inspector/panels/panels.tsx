/*
 * Maps the id of each component to the panel that edits it and to the settings that are folded
 * away. Larger panels are imported, and small ones are written here or made by functions that take
 * field names and return a component. They all read the selected node and its values from the
 * inspector context and write back through it, so the map needs to pass no props. Some also show
 * samples or outputs, which are derived from the current values at render and not stored.
 */
import { endNodeLoopResultSchema } from "@corvane/client-sdk/orchestrations/flow/schemas.ts";
import { graphStructure } from "@corvane/client-sdk/orchestrations/graphStructure.ts";
import {
  renderYamlLikeSample,
  sampleOutputNodeResult,
  sampleValueFromJsonSchema,
  webhookCurlSample,
} from "@corvane/client-sdk/orchestrations/samples/samples.ts";
import { valueText } from "@corvane/client-sdk/orchestrations/typedValues.ts";
import { nodeVariableOptions } from "@corvane/client-sdk/orchestrations/variables/options.ts";
import { useMemo, type ComponentType } from "react";
import { Textarea } from "../../../components/forms/Input.tsx";
import { CodeBlock } from "../../../components/text/code/CodeBlock.tsx";
import { useTranslate } from "../../../i18n/useTranslate.ts";
import { useInspector } from "../context.ts";
import { JsonText } from "../fields/JsonText.tsx";
import { useSettingLabels } from "../fields/labels.ts";
import { NamedValues } from "../fields/NamedValues.tsx";
import { SchemaFields } from "../fields/SchemaFields.tsx";
import { Setting } from "../fields/Setting.tsx";
import { SettingRow } from "../fields/SettingRow.tsx";
import { TextList } from "../fields/TextList.tsx";
import { DocumentSetting } from "../knowledge/DocumentSetting.tsx";
import { FolderSetting } from "../knowledge/FolderSetting.tsx";
import { InstructionPreviewButton } from "../text/InstructionPreviewButton.tsx";
import { ConditionPanel } from "./ConditionPanel.tsx";
import { HttpPanel } from "./HttpPanel.tsx";
import { JoinPanel } from "./JoinPanel.tsx";
import { LlmPanel } from "./LlmPanel.tsx";
import { LoopPanel } from "./LoopPanel.tsx";
import { McpCallPanel, McpToolsPanel } from "./McpPanel.tsx";
import { MemberPanel } from "./MemberPanel.tsx";
import { MockDataPanel } from "./MockDataPanel.tsx";
import { SqlPanel } from "./SqlPanel.tsx";
import { SubflowPanel } from "./SubflowPanel.tsx";
import { UserInputPanel } from "./UserInputPanel.tsx";

/**
 * Folded at first, though the sample is rendered to text even while it is closed.
 */
function Preview({ value }: { readonly value: unknown }) {
  const t = useTranslate();
  return (
    <details className="mb-4 text-sm">
      <summary className="cursor-pointer text-muted">{t("orchestration.inspector.preview")}</summary>
      <pre className="mt-1 overflow-x-auto rounded-md bg-canvas p-2 font-mono text-xs">
        {renderYamlLikeSample(value)}
      </pre>
    </details>
  );
}

/** What later steps can take from the step that begins the flow. */
function EntryOutputs() {
  const t = useTranslate();
  const { graph, node } = useInspector();
  // Computed again only when the node, the graph or the translation changes, not at each render of
  // the panel.
  const options = useMemo(() => nodeVariableOptions(node, graph, t), [node, graph, t]);
  return (
    <section aria-label={t("orchestration.node.outputStructure")} className="mb-4">
      <h3 className="font-medium">{t("orchestration.node.outputStructure")}</h3>
      <p className="mb-1.5 text-sm text-muted">{t("orchestration.configuration.startInputDescription")}</p>
      <ul className="divide-y divide-line rounded-md border border-line text-sm">
        {options.map(({ value, label, type }) => (
          <li key={value} className="flex items-baseline justify-between gap-3 px-2.5 py-1.5">
            <span className="min-w-0 wrap-anywhere">{label}</span>
            <span className="shrink-0 text-muted">{type}</span>
          </li>
        ))}
      </ul>
    </section>
  );
}

/**
 * Returns a new component with the outputs below the given one. Call it once while the module
 * loads, as the map does: a call during a render would give a new component type each time, and
 * React would then mount the panel afresh and lose its state. As a const it must also stand above
 * the map.
 */
const withOutputs = (Main: ComponentType) => () => (
  <>
    <Main />
    <EntryOutputs />
  </>
);

/** References to lists, such as the files of earlier steps. */
function ReferenceList({ field }: { readonly field: string }) {
  // The value is passed on as it is, without a check that it is a list; writing replaces the whole
  // list.
  const { values, set } = useInspector();
  const { fieldLabel } = useSettingLabels();
  return (
    <SettingRow field={field}>
      <TextList
        aria-label={fieldLabel(field)}
        value={values[field]}
        onValueChange={(list) => set(field, list)}
      />
    </SettingRow>
  );
}

/** Who does the work, and what they are to do. */
const workerSettings = (workerField: string, taskField: string) => () => (
  <>
    <Setting field={workerField} />
    <Setting
      multiline
      field={taskField}
      className="min-h-40"
      action={<InstructionPreviewButton field={taskField} />}
    />
  </>
);

/**
 * Made once, outside the panel that uses it, so that it remains the same component from render to
 * render.
 */
const AgentSettings = workerSettings("agent_id", "task_template");

/**
 * The worker's settings come first, then the schema of its result. The schema editor is given two
 * settings: one for the schema and one for its rows.
 */
function AgentPanel() {
  return (
    <>
      <AgentSettings />
      <SchemaFields field="result_schema" rowsField="requestParameters" />
    </>
  );
}

/**
 * Each mode has its own setting, and the others are hidden but not cleared, so going back to a
 * former mode finds its value again. An unknown mode shows only the choice of mode.
 */
function OutputPanel() {
  const { values } = useInspector();
  const mode = values["outputMode"];
  return (
    <>
      <Setting field="outputMode" />
      {mode === "text" && <Setting multiline field="template" className="min-h-32" />}
      {mode === "json" && <NamedValues field="output_variables" />}
      {mode === "files" && <ReferenceList field="file_sources" />}
      {mode === "json" && <Preview value={sampleOutputNodeResult(values)} />}
    </>
  );
}

/**
 * The preview shows what this end step gives to the loop around it: the loop's result schema is
 * built for this node alone, and the sample is made from its "out" property. Outside a loop only
 * the named values appear.
 */
function EndPanel() {
  const t = useTranslate();
  const { graph, node } = useInspector();
  // The groupId is tested first, so the structure of the graph is worked out only for a node that
  // lies in a group.
  const isInLoop = node.groupId !== undefined && graphStructure(graph).loopsOf(node).length > 0;
  return (
    <>
      <NamedValues field="output_variables" />
      {isInLoop && (
        <Preview
          value={sampleValueFromJsonSchema(endNodeLoopResultSchema(graph, [node.id], t).properties?.["out"])}
        />
      )}
    </>
  );
}

/**
 * The sample request is made from the same values as the editor above it, so it follows an edit of
 * the payload as soon as that is stored.
 */
function WebhookPanel() {
  const t = useTranslate();
  const { values, set } = useInspector();
  const { fieldLabel } = useSettingLabels();
  return (
    <>
      <SettingRow field="payload">
        <JsonText
          aria-label={fieldLabel("payload")}
          value={values["payload"]}
          onValueChange={(payload) => set("payload", payload)}
        />
      </SettingRow>
      <p className="mb-1.5 font-medium">{t("orchestration.inspector.webhookSample")}</p>
      <CodeBlock language="sh" code={webhookCurlSample(values)} />
    </>
  );
}

/**
 * The content passes through valueText because the box needs a text, whatever the setting holds.
 * What is typed is stored as it stands.
 */
function NotePanel() {
  const { values, set, disabled } = useInspector();
  const { fieldLabel } = useSettingLabels();
  return (
    <SettingRow field="content">
      <Textarea
        autoGrow
        aria-label={fieldLabel("content")}
        disabled={disabled}
        value={valueText(values["content"])}
        onValueChange={(content) => set("content", content)}
      />
    </SettingRow>
  );
}

/**
 * The target fields matter only when single fields are extracted. In other modes they are hidden,
 * and their list stays stored.
 */
function DocumentPanel() {
  const { values } = useInspector();
  return (
    <>
      <ReferenceList field="attachments" />
      <Setting field="extraction_mode" />
      <Setting field="model" />
      {values["extraction_mode"] === "fields" && <ReferenceList field="targetFields" />}
      <Setting multiline field="instruction" />
    </>
  );
}

/**
 * One setting, source, is edited in different ways: by picking a document for an upload, or else
 * as a text. For an upstream file the text control gets the replaces flag. Changing sourceType
 * here does not empty source.
 */
function FilePanel() {
  const { values } = useInspector();
  return (
    <>
      <Setting field="sourceType" />
      {values["sourceType"] === "upload" ? (
        <DocumentSetting field="source" />
      ) : (
        <Setting field="source" replaces={values["sourceType"] === "upstream"} />
      )}
      <Setting field="mode" />
    </>
  );
}

/**
 * The folder control edits another setting depending on the operation: metadata for WRITE, filters
 * for anything else, an unset operation included. What was entered under one is therefore not
 * carried over to the other. Source files are asked for only when writing.
 */
function KnowledgePanel() {
  const { values } = useInspector();
  return (
    <>
      <Setting field="operation" />
      <Setting field="knowledgeBaseId" />
      <FolderSetting field={values["operation"] === "WRITE" ? "metadata" : "filters"} />
      <Setting multiline field="query" />
      {values["operation"] === "WRITE" && <ReferenceList field="sourceFileIds" />}
    </>
  );
}

/**
 * Makes a panel out of field names alone, in the order given. A plain "url" gives an ordinary
 * setting, and ["query", "multiline"] gives one with several lines. The names also serve as React
 * keys, so a field may be listed only once in a call. Like the other functions of this kind, it
 * belongs at module level and above the map.
 */
const settings =
  (...fields: readonly (string | readonly [field: string, multiline: "multiline"])[]) =>
  () =>
    fields.map((entry) =>
      typeof entry === "string" ? (
        <Setting key={entry} field={entry} />
      ) : (
        <Setting key={entry[0]} multiline field={entry[0]} />
      ),
    );

/**
 * Both parts are optional: native.group has an entry with neither, so whoever reads the map must
 * allow for a panel without content as well as for an id that has no entry.
 */
interface Panel {
  /**
   * Takes no props, so a panel finds all it needs in the inspector context and can only be drawn
   * inside it.
   */
  readonly Main?: ComponentType;
  /** Rarely changed: they fold into one line. */
  readonly more?: readonly string[];
}

/** What each component offers. To give a new component its panel, add a line. */
export const panels: ReadonlyMap<string, Panel> = new Map<string, Panel>([
  ["native.start", { Main: EntryOutputs }],
  [
    "native.user-input",
    { Main: withOutputs(UserInputPanel), more: ["showInput", "inputRequired", "filesRequired"] },
  ],
  ["native.webhook", { Main: withOutputs(WebhookPanel) }],
  ["native.output", { Main: OutputPanel }],
  ["native.end", { Main: EndPanel }],
  ["native.ai-worker", { Main: AgentPanel, more: ["errorMode"] }],
  ["native.squad", { Main: workerSettings("squad_id", "instructions"), more: ["errorMode"] }],
  ["native.digital-employee", { Main: workerSettings("employee_id", "instructions"), more: ["errorMode"] }],
  [
    "native.member",
    {
      Main: MemberPanel,
      more: ["notify", "responseRequired", "pauseForResult", "timeoutSeconds", "timeoutAction", "errorMode"],
    },
  ],
  [
    "native.member-info",
    {
      Main: settings("member_id", "returnOrganization", "returnSupervisor", "returnAvatar"),
      more: ["errorMode"],
    },
  ],
  ["native.llm", { Main: LlmPanel, more: ["temperature", "maxTokens", "retryCount", "errorMode"] }],
  ["native.mcp-tools", { Main: McpToolsPanel }],
  ["native.mcp-call", { Main: McpCallPanel, more: ["errorMode"] }],
  ["native.condition", { Main: ConditionPanel }],
  ["native.group", {}],
  ["native.note", { Main: NotePanel }],
  ["native.mock-data", { Main: MockDataPanel }],
  [
    "native.http-request",
    { Main: HttpPanel, more: ["timeoutSeconds", "successBodyPath", "successBodyValue", "errorMode"] },
  ],
  ["native.sql-database", { Main: SqlPanel, more: ["maxRows", "readOnly", "timeoutSeconds", "errorMode"] }],
  [
    "native.web-crawler",
    {
      Main: settings("url", "contentScope", "depth", "maxPages"),
      more: ["requestsPerSecond", "sameHostOnly", "respectRobotsTxt", "timeoutSeconds", "errorMode"],
    },
  ],
  [
    "native.web-search",
    { Main: settings("query", "timeRange", "limit"), more: ["domains", "timeoutSeconds", "errorMode"] },
  ],
  ["native.document-extractor", { Main: DocumentPanel, more: ["output_format", "errorMode"] }],
  ["native.file", { Main: FilePanel, more: ["errorMode"] }],
  [
    "native.knowledge",
    {
      Main: KnowledgePanel,
      more: ["topK", "threshold", "errorMode"],
    },
  ],
  ["native.loop", { Main: LoopPanel, more: ["max_iterations", "interval_seconds", "errorMode"] }],
  ["native.join", { Main: JoinPanel }],
  ["native.orchestration", { Main: SubflowPanel, more: ["errorMode"] }],
]);
