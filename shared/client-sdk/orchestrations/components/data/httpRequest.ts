/*
 * Declares the HTTP request step as one plain object: its ports, its settings with their defaults,
 * older names for some settings, and a check. The `out` and hidden `body` ports share one schema,
 * beside hidden `status` and `headers` ports and an error port. The credentials shown depend on
 * `authType`: the reference for bearer, basic and api-key, the username for basic alone, the
 * header name for api-key alone. The check hands the stored configuration, not the first argument,
 * to `checkHttpParameters` and turns each finding into a warning.
 */
import {
  anyInput,
  dataOutput,
  errorAliases,
  errorMode,
  errorOutput,
  hidden,
  schemaIn,
  timeoutSeconds,
  type OrchestrationComponent,
} from "../component.ts";
import { checkHttpParameters } from "../../http/parameters.ts";

/**
 * The `out` and `body` ports use this one result of `schemaIn`, which is given the name of the
 * `outputSchema` field below. Renaming that field means changing the text here too, since nothing
 * else links them.
 */
const body = schemaIn("outputSchema");

/** `requestParameters` and `responseParameters` are what the user edits; the other fields are made from them. */
export const httpRequest: OrchestrationComponent = {
  key: "native.http-request",
  name: "HTTP 请求",
  description: "向指定 HTTP 接口发送请求并处理响应。",
  category: "数据获取",
  glyph: "网",
  role: "step",
  inputs: anyInput,
  outputs: [
    dataOutput("out", body),
    hidden(dataOutput("body", body)),
    hidden({ ...dataOutput("status"), schema: { type: "number" } }),
    hidden(dataOutput("headers", { type: "object" })),
    errorOutput,
  ],
  fields: {
    method: {
      type: "string",
      enum: ["GET", "POST", "PUT", "PATCH", "DELETE", "HEAD", "OPTIONS"],
      default: "GET",
    },
    url: { type: "string", default: "", mandatory: true },
    headers: { type: "object", default: { "Content-Type": "application/json" } },
    query: { type: "object", default: {} },
    bodyMode: {
      type: "string",
      enum: ["none", "raw", "JSON", "form-data", "x-www-form-urlencoded"],
      default: "none",
    },
    body: { default: {} },
    timeoutSeconds,
    errorMode: { ...errorMode, default: "fail" },
    requestParameters: { type: "array", items: { type: "object" } },
    responseParameters: { type: "array", items: { type: "object" } },
    body_form_data: { type: "object" },
    body_urlencoded: { type: "object" },
    bodyContentType: { type: "string" },
    outputSchema: { type: "object" },
    authType: { type: "string", enum: ["none", "bearer", "basic", "api-key"] },
    authReference: {
      type: "string",
      sensitive: true,
      mandatory: true,
      visibleWhen: { field: "authType", in: ["bearer", "basic", "api-key"] },
    },
    authUsername: { type: "string", visibleWhen: { field: "authType", in: ["basic"] } },
    apiKeyHeader: { type: "string", visibleWhen: { field: "authType", in: ["api-key"] } },
    successConditionSuggestion: { type: "object" },
    successBodyPath: { type: "string" },
    successBodyValue: {},
  },
  aliases: {
    query: ["params"],
    bodyMode: ["body_type"],
    authType: ["auth_mode"],
    authReference: ["api_key"],
    ...errorAliases,
  },
  // Runs send what the other fields say, whatever the tables show.
  validate: (_configuration, stored) =>
    checkHttpParameters(stored).map((finding) => ({ ...finding, severity: "warning" })),
};
