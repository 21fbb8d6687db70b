/*
 * Edits an HTTP request step: its address, parameters and body, authentication, and the reading of
 * the response. The sections read the step's configuration from the inspector and write back to
 * it, so a change in one reaches the others, as when a header row makes the authentication warn.
 * The tables for request and response work on rows that are derived from the configuration and
 * written back on a change. Where the parameter check has a finding for a table, the table shows
 * it beside a button that rebuilds the rows from other parts of the configuration.
 */
import {
  HTTP_BODY_CONTENT_TYPES,
  checkHttpParameters,
  httpBodyContentType,
  httpRequestRows,
  isRawHttpBody,
  pendingSuccessConditionSuggestion,
  resolveSuccessConditionSuggestion,
  setHttpBodyContentType,
  suggestSuccessCondition,
} from "@corvane/client-sdk/orchestrations/http/parameters.ts";
import {
  HTTP_PARAMETER_LOCATIONS,
  httpParameterNameIssues,
  readHttpParameterRows,
  resolveHttpParameterPaths,
  resultSchemaParameterRows,
  type HttpParameterLocation,
  type HttpParameterRow,
} from "@corvane/client-sdk/orchestrations/http/rows.ts";
import {
  DEFAULT_API_KEY_HEADER,
  HTTP_AUTH_KINDS,
  httpAuthSettings,
  httpHeaderNames,
  splitHttpUrl,
} from "@corvane/client-sdk/orchestrations/http/settings.ts";
import { isString } from "@corvane/client-sdk/validation/values.ts";
import { useMemo, useState } from "react";
import { Button } from "../../../components/buttons/Button.tsx";
import { TextButton } from "../../../components/buttons/TextButton.tsx";
import { Alert } from "../../../components/feedback/Alert.tsx";
import { FieldContext } from "../../../components/forms/Field.tsx";
import { SegmentedControl } from "../../../components/forms/SegmentedControl.tsx";
import { Select } from "../../../components/forms/Select.tsx";
import { useTranslate } from "../../../i18n/useTranslate.ts";
import { useInspector } from "../context.ts";
import { JsonImportDialog } from "../fields/JsonImportDialog.tsx";
import { useSettingLabels } from "../fields/labels.ts";
import { ParameterRows } from "../fields/ParameterRows.tsx";
import { Setting } from "../fields/Setting.tsx";
import { SettingRow } from "../fields/SettingRow.tsx";
import { VariableText } from "../text/VariableText.tsx";

function Address() {
  const t = useTranslate();
  const { values, set, disabled } = useInspector();
  const { fieldLabel } = useSettingLabels();
  const url = isString(values["url"]) ? values["url"] : "";
  /** A host alone is no address that can be called. */
  function complete() {
    const { scheme, host, path } = splitHttpUrl(url);
    if (host && !url.trim().startsWith("{{") && !/^https?:\/\//i.test(url.trim()))
      set("url", `${scheme}://${host}${path}`);
  }
  return (
    <SettingRow field="url">
      <div className="grid grid-cols-[6.5rem_1fr] items-start gap-1.5" onBlur={complete}>
        <FieldContext value={undefined}>
          <Select
            aria-label={fieldLabel("method")}
            disabled={disabled}
            value={String(values["method"])}
            choices={["GET", "POST", "PUT", "PATCH", "DELETE", "HEAD", "OPTIONS"].map((value) => ({
              value,
              label: value,
            }))}
            onValueChange={(method) => set("method", method)}
          />
        </FieldContext>
        <VariableText
          aria-label={fieldLabel("url")}
          placeholder={t("orchestration.setting.url")}
          disabled={disabled}
          value={url}
          onValueChange={(next) => set("url", next)}
        />
      </div>
    </SettingRow>
  );
}

function Authentication() {
  const t = useTranslate();
  const { node, patch, disabled } = useInspector();
  const { fieldLabel, optionLabel } = useSettingLabels();
  // Choosing "api-key" below writes a header name along with the type: the present one or else the
  // default, so that kind doesn't begin without a header.
  const { type, headerName } = httpAuthSettings(node.config);
  // The header that the chosen kind is taken to use: an API key has a name of its own, the other
  // kinds share Authorization.
  const header = type === "api-key" ? headerName : "Authorization";
  // HTTP header names ignore case, so a header row named "authorization" also counts as a repeat.
  // The kind "none" has no header that could clash.
  const isRepeated =
    type !== "none" &&
    httpHeaderNames(node.config).some((name) => name.toLowerCase() === header.toLowerCase());
  return (
    <>
      <SettingRow
        field="authType"
        description={isRepeated && t("orchestration.apiConfig.authorizationTwice", { name: header })}
      >
        <Select
          aria-label={fieldLabel("authType")}
          disabled={disabled}
          value={type}
          choices={HTTP_AUTH_KINDS.map((value) => ({ value, label: optionLabel("authType", value) }))}
          onValueChange={(authType) =>
            patch({
              authType,
              ...(authType === "api-key" && { apiKeyHeader: headerName || DEFAULT_API_KEY_HEADER }),
            })
          }
        />
      </SettingRow>
      <Setting field="authUsername" />
      <Setting isPlain field="apiKeyHeader" />
      <Setting field="authReference" />
    </>
  );
}

/** The problem of a table, which runs don't read, and what rebuilds it from what they do. */
function useTableProblem(isOwn: (field: string) => boolean, rebuild: () => void) {
  // Returns the error and aside that a setting row takes as props, or undefined without a finding,
  // and spreading undefined adds nothing. The first matching finding is shown, so a second one
  // appears once the first is solved.
  const t = useTranslate();
  const { node, disabled } = useInspector();
  const finding = checkHttpParameters(node.config).find(({ path }) => isOwn(path));
  return (
    finding && {
      error: t(`orchestration.problem.${finding.code}`),
      aside: (
        <TextButton className="text-sm" disabled={disabled} onClick={rebuild}>
          {t("orchestration.apiConfig.rebuild")}
        </TextButton>
      ),
    }
  );
}

/**
 * Splits the findings between the two tables: the response takes these paths and the request the
 * rest, so a finding shows in just one of them.
 */
const isOfResponse = (field: string) => field === "responseParameters" || field === "outputSchema";

function RequestParameters() {
  const t = useTranslate();
  const { node, patch, run, disabled } = useInspector();
  const { fieldLabel, optionLabel } = useSettingLabels();
  const { config } = node;
  // Derived anew when the configuration changes, but not when a render comes from local state,
  // such as a switch of location.
  const rows = useMemo(() => httpRequestRows(config), [config]);
  const contentType = httpBodyContentType(config);
  // A body is absent only if bodyMode is "none" and no row lies in the body; a missing bodyMode
  // counts as having one.
  const hasBody = config["bodyMode"] !== "none" || rows.some(({ location }) => location === "body");
  // A stored bodyContentType takes precedence over "none". With bodyMode "none", no stored type
  // and no body rows, the choice reads "none"; a single body row is enough to show the type from
  // httpBodyContentType instead.
  const shownType = config["bodyContentType"] === undefined && !hasBody ? "none" : contentType;
  const rawBody = isString(config["body"]) ? config["body"] : "";
  // Which rows are shown, and which location an import is given. It belongs to the view and isn't
  // written to the configuration.
  const [location, setLocation] = useState<HttpParameterLocation>("query");
  // An import into the body while its type is "none" also sets application/json, so that the
  // imported rows come with a type.
  const [isImporting, setImporting] = useState(false);
  // A raw body is one text instead of rows: a text field replaces its table, and the JSON import
  // is hidden whatever location is shown.
  const isRaw = isRawHttpBody(shownType);
  // The way back for rows, type and raw text alike. What a caller leaves out keeps its present
  // value, so an edit of the rows doesn't lose the type or the text. A type outside the offered
  // list becomes application/json.
  const apply = (next: readonly HttpParameterRow[], type = shownType, raw = rawBody) =>
    patch(
      setHttpBodyContentType(next, HTTP_BODY_CONTENT_TYPES.includes(type) ? type : "application/json", raw),
    );
  // Counts top rows and leaves out those with a parent: an object with two fields below it adds 1
  // to its label, not 3.
  const count = (each: HttpParameterLocation) =>
    rows.filter((row) => row.location === each && !row.parentId).length;
  const problem = useTableProblem(
    (field) => !isOfResponse(field),
    () => {
      // Without requestParameters the rows are derived from the remaining fields. The
      // configuration is replaced as a whole, so that the key is gone from it.
      const { requestParameters: _rows, ...sent } = config;
      run([{ type: "UPDATE_NODE", nodeId: node.id, config: sent }]);
    },
  );
  return (
    <SettingRow
      field="requestParameters"
      aside={
        !isRaw && (
          <TextButton className="text-sm" disabled={disabled} onClick={() => setImporting(true)}>
            {t("orchestration.apiConfig.importJson")}
          </TextButton>
        )
      }
      {...problem}
    >
      <FieldContext value={undefined}>
        <SegmentedControl
          aria-label={fieldLabel("requestParameters")}
          className="mb-2"
          value={location}
          choices={HTTP_PARAMETER_LOCATIONS.map((value) => ({
            value,
            label: `${optionLabel("location", value)}${count(value) > 0 ? ` ${count(value)}` : ""}`,
          }))}
          onValueChange={setLocation}
        />
        {location === "body" && (
          <Select
            aria-label={fieldLabel("bodyContentType")}
            className="mb-2"
            disabled={disabled}
            value={shownType}
            choices={HTTP_BODY_CONTENT_TYPES.map((value) => ({
              value,
              label: optionLabel("contentType", value),
            }))}
            onValueChange={(type) => apply(rows, type)}
          />
        )}
        {location === "body" && isRaw && (
          <VariableText
            multiline
            aria-label={fieldLabel("body")}
            disabled={disabled}
            value={rawBody}
            onValueChange={(raw) => apply(rows, shownType, raw)}
          />
        )}
        {!(location === "body" && (isRaw || shownType === "none")) && (
          <ParameterRows
            rows={rows}
            location={location}
            holds="values"
            issues={httpParameterNameIssues(rows, [])}
            onRowsChange={(next) => apply(next)}
          />
        )}
      </FieldContext>
      {isImporting && (
        <JsonImportDialog
          rows={rows}
          location={location}
          onImport={(next) =>
            apply(next, location === "body" && shownType === "none" ? "application/json" : shownType)
          }
          onClose={() => setImporting(false)}
        />
      )}
    </SettingRow>
  );
}

function Response() {
  const t = useTranslate();
  const { node, set, patch, disabled } = useInspector();
  const { config } = node;
  // Parameters that can't be read give an empty table; the stored ones stay until rows are edited,
  // imported or rebuilt.
  const rows = useMemo(() => readHttpParameterRows(config["responseParameters"]) ?? [], [config]);
  const [isImporting, setImporting] = useState(false);
  // Rebuilds the rows from outputSchema and stores them, unlike the request's table, which is
  // removed and derived again. Their paths are resolved before the write, as they are after an
  // edit in the table.
  const problem = useTableProblem(isOfResponse, () =>
    set(
      "responseParameters",
      resolveHttpParameterPaths(resultSchemaParameterRows({ result_schema: config["outputSchema"] })),
    ),
  );
  // An import writes its rows and what its sample suggests in one patch. A suggestion that is
  // still pending brings up the notice with the two buttons.
  const suggestion = pendingSuccessConditionSuggestion(config);
  // Both answers go through here. Accepting a suggestion with the path "code" writes "code" and
  // the suggested value to the two success fields; dismissing it sets both to undefined. The two
  // stand after the spread, so they win over equal keys in it.
  const decide = (accepted: boolean) =>
    patch({
      ...resolveSuccessConditionSuggestion(config, accepted),
      successBodyPath: accepted ? suggestion?.path : undefined,
      successBodyValue: accepted ? suggestion?.value : undefined,
    });
  return (
    <>
      <SettingRow
        field="responseParameters"
        aside={
          <TextButton className="text-sm" disabled={disabled} onClick={() => setImporting(true)}>
            {t("orchestration.apiConfig.importJson")}
          </TextButton>
        }
        {...problem}
      >
        <ParameterRows
          rows={rows}
          location="body"
          holds="descriptions"
          issues={httpParameterNameIssues([], resolveHttpParameterPaths(rows))}
          onRowsChange={(next) => set("responseParameters", resolveHttpParameterPaths(next))}
        />
        {isImporting && (
          <JsonImportDialog
            isResponse
            rows={rows}
            location="body"
            onImport={(next, sample) =>
              patch({ responseParameters: next, ...suggestSuccessCondition(config, sample) })
            }
            onClose={() => setImporting(false)}
          />
        )}
      </SettingRow>
      {suggestion && (
        <Alert
          tone="info"
          className="mb-4"
          action={
            <span className="flex gap-1">
              <Button size="compact" disabled={disabled} onClick={() => decide(true)}>
                {t("orchestration.apiConfig.useSuggestion")}
              </Button>
              <Button size="compact" tone="ghost" disabled={disabled} onClick={() => decide(false)}>
                {t("orchestration.apiConfig.dismissSuggestion")}
              </Button>
            </span>
          }
        >
          {t("orchestration.apiConfig.successSuggestion", { path: suggestion.path, value: suggestion.value })}
        </Alert>
      )}
    </>
  );
}

/**
 * The order is that of display alone: the sections meet in the configuration and pass nothing to
 * one another.
 */
export function HttpPanel() {
  return (
    <>
      <Address />
      <RequestParameters />
      <Authentication />
      <Response />
    </>
  );
}
